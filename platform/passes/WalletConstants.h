/*
 * Gives each fixed word one name, so that the code that writes it and the code that reads it
 * agree. The constants are plain character pointers: == between two of them compares addresses, so
 * one side must be a std::string or std::string_view to compare the text. A word is not unique
 * across the groups, as "pass" is a route, a query name and a key of user info, so it has a
 * meaning only in its own place. Links that already exist carry the old word if a value changes.
 */
#pragma once

// The words of the wallet's links, shortcuts, activities and notifications, for all who build or read them.
// docs/inside/wallet-links.md has an example of each.

// Programs and schemes.
inline constexpr const char* WalletAppBundleIdentifier = "com.velmar.Ticketra";
inline constexpr const char* WalletCoreBundleIdentifier = "com.velmar.WalletCore";
inline constexpr const char* WalletServiceBundleIdentifier = "com.velmar.WalletService";
// A scheme stands here without the colon that follows it in a link.
inline constexpr const char* WalletPassURLScheme = "carrelet";
inline constexpr const char* WalletURLScheme = "wallet";

// A link may hold the card web host and this path before its route. The host is a preference of the app's domain.
inline constexpr const char* WalletCardWebHostPreference = "CardWebHost";
// Only the host, without a scheme or a slash, as WalletCardWebPath brings the slash.
inline constexpr const char* WalletCardWebHostDefault = "wallet.velmar.com";
// The slashes at both ends let it follow the host and take a route as it stands: with "pass" the
// path is /velmar-card/pass.
inline constexpr const char* WalletCardWebPath = "/velmar-card/";

// Routes: the host of a link.
inline constexpr const char* WalletUserNotificationActionRoutePassUpdate = "pass-update";
// Routes are in lower case because case does not count in a host and a URL parser may lower it; a
// capital letter here could then fail an exact comparison.
inline constexpr const char* WalletUserNotificationActionRouteViewPass = "pass";
inline constexpr const char* WalletUserNotificationActionRouteViewTransaction = "transaction";
inline constexpr const char* WalletUserNotificationActionRouteSetAutomaticPresentation = "automatic-presentation";
inline constexpr const char* WalletUserNotificationActionRouteAddValueAddedServicePass = "add-loyalty-pass";
inline constexpr const char* WalletUserNotificationActionRoutePeerPaymentTopUp = "peer-top-up";
inline constexpr const char* WalletUserNotificationActionRoutePeerPaymentTermsAcceptance = "peer-terms";
inline constexpr const char* WalletUserNotificationActionRoutePeerPaymentSetup = "peer-setup";
inline constexpr const char* WalletUserNotificationActionRouteAccountServiceSchedulePayment = "schedule-payment";
inline constexpr const char* WalletUserNotificationActionRouteAccountServicePaymentDetails = "payment-details";
inline constexpr const char* WalletUserNotificationActionRouteViewSpendingSummary = "spending";
inline constexpr const char* WalletUserNotificationActionRouteViewBalanceSummary = "balance";
inline constexpr const char* WalletUserNotificationActionRouteViewGlintback = "glintback";
inline constexpr const char* WalletURLActionPaymentSetup = "payment-setup";
inline constexpr const char* WalletURLActionPaymentSetupKRDScardOnFile = "card-on-file";
inline constexpr const char* WalletURLActionPaymentSetupSelectProduct = "select-product";
// Compare the whole host: "payment-setup" and "peer-setup" end in this word too.
inline constexpr const char* WalletURLActionSetup = "setup";
// Also the start of "peer-top-up", "peer-terms" and "peer-setup", so a test for the prefix would
// take those routes for this one.
inline constexpr const char* WalletTradewireActionRoutePeerPaymentPass = "peer";
inline constexpr const char* WalletTradewireActionRouteCreditPaymentPass = "credit";
inline constexpr const char* WalletVirtualCardRoutePass = "virtual-card";
inline constexpr const char* WalletURLRouteDiscovery = "discovery";

// Components of its path.
inline constexpr const char* WalletUserNotificationViewPassPersistentEmulation = "keep-ready";
// Three constants of this group have the value "details", so the route must be known before this
// component can be understood.
inline constexpr const char* WalletUserNotificationActionRouteViewPassDetails = "details";
inline constexpr const char* WalletUserNotificationActionRouteViewPassExpressPromotion = "express";
inline constexpr const char* WalletTradewireActionRouteCreditPaymentPassDetailsAction = "details";
inline constexpr const char* WalletTradewireActionRouteCreditPaymentPassBillPaymentAction = "pay-bill";
// The same word as the route WalletUserNotificationActionRouteViewBalanceSummary; here it stands
// in the path, there as the host.
inline constexpr const char* WalletTradewireActionRouteCreditPaymentPassBalanceDetails = "balance";
inline constexpr const char* WalletURLActionFeature = "feature";
inline constexpr const char* WalletVirtualCardRoutePassDetails = "details";
inline constexpr const char* WalletURLRouteDiscoveryCard = "card";

// Names in its query.
inline constexpr const char* WalletURLParamReferrerIdentifier = "referrer";
// Unlike a scheme or a host, a query name is sensitive to case, so "ID" is another name.
inline constexpr const char* WalletUserNotificationActionQueryItemTransactionIdentifier = "id";
inline constexpr const char* WalletUserNotificationActionQueryItemServiceIdentifier = "service";
inline constexpr const char* WalletUserNotificationActionQueryItemPaymentReferenceIdentifier = "reference";
// A link can hold this word twice, as its host and as a name in its query, and the two are read
// separately.
inline constexpr const char* WalletUserNotificationActionQueryItemPassUniqueIdentifier = "pass";
inline constexpr const char* WalletUserNotificationActionQueryItemSpendingSummaryType = "type";
inline constexpr const char* WalletUserNotificationActionQueryItemSpendingSummaryUnit = "unit";
inline constexpr const char* WalletUserNotificationActionQueryItemDate = "date";
inline constexpr const char* WalletUserNotificationActionQueryItemMarketIdentifier = "market";
inline constexpr const char* WalletUserNotificationActionQueryItemPeerPaymentSetupAmount = "amount";
inline constexpr const char* WalletUserNotificationActionQueryItemPeerPaymentSetupCurrency = "currency";
inline constexpr const char* WalletUserNotificationActionQueryItemPeerPaymentSetupFlowState = "state";
inline constexpr const char* WalletUserNotificationActionQueryItemPeerPaymentSetupSenderAddress = "sender";

// Shortcuts of the home screen and activities, with the keys of their user info.
inline constexpr const char* WalletQuickActionAddCardAction = "add-card";
inline constexpr const char* WalletQuickActionOpenPassAction = "open-pass";
inline constexpr const char* WalletQuickActionLastTransactionAction = "last-transaction";
inline constexpr const char* WalletQuickActionPassUniqueIDKKey = "pass";
// Activity types are full reverse-domain names, while the shortcut actions above are short words,
// so neither kind can equal the other.
inline constexpr const char* WalletViewPassActivityType = "com.velmar.wallet.view-pass";
// Equal to the shortcut's key above, but for another user info, so each can change without the
// other.
inline constexpr const char* WalletViewPassActivityPassKey = "pass";
inline constexpr const char* WalletPassListActivityType = "com.velmar.wallet.pass-list";
// Lies outside the com.velmar.wallet prefix of the two types above, so a test for that prefix
// would miss it.
inline constexpr const char* SearchResultActivityType = "com.velmar.search.result";
inline constexpr const char* SearchResultItemIdentifierKey = "item";

// A transaction's notification, and the keys of its user info.
inline constexpr const char* WalletTransactionNotificationCategory = "wallet-transaction";
// User info says "transaction" where a link's query says "id"; one name does not find the other's
// value.
inline constexpr const char* WalletUserNotificationTransactionIdentifierContextKey = "transaction";
inline constexpr const char* WalletUserNotificationPassUniqueIdentifierContextKey = "pass";
// In camel case, unlike the hyphenated words above; keys match exactly.
inline constexpr const char* WalletUserNotificationQuestionTypeContextKey = "questionType";
inline constexpr const char* WalletTicketraBulletinPassUniqueIdentifierKey = "settingsPass";

// Answers to a question about a transaction.
inline constexpr const char* WalletPaymentTransactionAnswerYes = "yes";
// A pointer to text is true whatever the text says, so an answer must be compared with these words
// and not tested as a Boolean.
inline constexpr const char* WalletPaymentTransactionAnswerNo = "no";
