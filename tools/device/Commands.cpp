#include "tools/device/AccountCommands.h"
#include "tools/device/AlertCommands.h"
#include "tools/device/AppCommands.h"
#include "tools/device/Command.h"
#include "tools/device/ContactCommands.h"
#include "tools/device/FactCommands.h"
#include "tools/device/FieldCommand.h"
#include "tools/device/JobCommands.h"
#include "tools/device/KeyboardCommand.h"
#include "tools/device/KeychainCommands.h"
#include "tools/device/LifeCommands.h"
#include "tools/device/LockCommands.h"
#include "tools/device/LogCommand.h"
#include "tools/device/NFCCommands.h"
#include "tools/device/NearbyCommand.h"
#include "tools/device/PairCommands.h"
#include "tools/device/PasscodeCommand.h"
#include "tools/device/PaymentCardCommands.h"
#include "tools/device/PowerCommand.h"
#include "tools/device/PreferenceCommands.h"
#include "tools/device/PushCommand.h"
#include "tools/device/ScreenCommands.h"
#include "tools/device/SetupCommands.h"
#include "tools/device/StoreCommand.h"
#include "tools/device/WalletCommands.h"

std::span<const DeviceCommand> allDeviceCommands() {
    using enum DeviceCommand::Needs;
    // clang-format off
    static constexpr DeviceCommand commands[] = {
        {"", "", "Devices", nothing, nullptr},
        {"start", "[DEVICE] [--class CLASS] [--manifests FOLDER]... [--until-exit-of PROCESS]", "Starts the device; makes it if it is new, with the facts of that class", nothing, startCommand},
        {"stop", "[DEVICE] [--now]", "Stops it; --now gives its programs no time before TERM", nothing, stopCommand},
        {"list", "", "Lists the devices that have a name", nothing, listCommand},
        {"programs", "", "Lists the running programs with their process numbers", folder, programsCommand},
        {"run", "IDENTIFIER [ARGUMENT]...", "Becomes that program of the device, in this terminal", folder, runCommand},
        {"log", "[--follow]", "Prints the device's log", folder, logCommand},
        {"", "", "What a device is, and its settings", nothing, nullptr},
        {"facts", "", "Lists all facts by topic, with their values and meanings", device, factsCommand},
        {"get", "FACT", "Prints a fact", device, getCommand},
        {"set", "FACT VALUE", "Sets a fact: yes or no, a number, a text, or JSON, by the fact's kind. Makes a device that is new", newDevice, setCommand},
        {"unset", "FACT", "Puts a fact back to its default", device, unsetCommand},
        {"prefs get", "[KEY] [--domain DOMAIN] [--managed]", "Prints one preference or all; without a domain, of com.velmar.Vuvidir", device, prefsGetCommand},
        {"prefs set", "KEY VALUE [--type bool|int|real|text|hex|date|json] [--domain DOMAIN] [--managed]", "Sets one; without a type, yes, no and numbers are taken as such", device, prefsSetCommand},
        {"prefs remove", "KEY [--domain DOMAIN] [--managed]", "Removes one; --managed means the copy that wins", device, prefsRemoveCommand},
        {"power", "[--level PERCENT] [--plugged|--unplugged]", "Sets the battery; without options lists all power sources", device, powerCommand},
        {"account sign-in", "NAME [--server URL --anchor FILE] [--now]", "Signs in with a password read from standard input; the identity follows in 15 s, or --now", device, accountSignInCommand},
        {"account sign-out", "", "Signs out, and removes the account's keys and tokens", device, accountSignOutCommand},
        {"account show", "", "Prints the state of the account's identity", runningDevice, accountShowCommand},
        {"contacts list", "", "Lists the contacts: identifier, name, addresses and numbers", device, contactsListCommand},
        {"contacts set", "ID [--name NAME|\"\"] [--email ADDRESS|\"\"]... [--im NAME|\"\"]... [--phone NUMBER|\"\"]... [--blocked|--unblocked]", "Adds a contact, or replaces what is given of one; \"\" clears its kind", device, contactsSetCommand},
        {"contacts remove", "ID", "Removes a contact", device, contactsRemoveCommand},
        {"contacts me", "ID", "Makes a contact the user's own card", device, contactsMeCommand},
        {"", "", "Lock and keychain", nothing, nullptr},
        {"passcode", "", "Sets the key bag's passcode to a line read from standard input; an empty line removes it", device, passcodeCommand},
        {"lock", "", "Locks the screen and the key bag", device, lockCommand},
        {"unlock", "", "Unlocks them; reads the passcode, if there is one, from standard input", device, unlockCommand},
        {"lock-state", "[unlocked|locked|locking|disabled|locked-since-boot]", "Prints or sets the key bag's state", device, lockStateCommand},
        {"keychain list", "[ITEM]", "Lists items without their data. ITEM: [--group GROUP] [--service SERVICE] [--account ACCOUNT] [--label LABEL] [--description TEXT] [--sync [VIEW]] [--when-unlocked]", device, keychainListCommand},
        {"keychain add", "ITEM [--hex]", "Adds a password whose data is a line read from standard input", device, keychainAddCommand},
        {"keychain read", "ITEM [--hex]", "Prints the data of the one item that matches", device, keychainReadCommand},
        {"keychain delete", "ITEM [--no-tombstone]", "Deletes all that match; --no-tombstone: only on this device", device, keychainDeleteCommand},
        {"", "", "Other devices", nothing, nullptr},
        {"nearby", "[--all] [--follow]", "Lists the own devices around, or all that advertises, with signal and fields; --follow also prints each change", runningDevice, nearbyCommand},
        {"pair", "PHONE WATCH [--configure SECONDS]", "Pairs two running devices that are near each other; they take 3 s to configure", nothing, pairCommand},
        {"pair list", "", "Lists the pairings: peer, standing, model, system version, pairing ID", folder, pairListCommand},
        {"pair remove", "WATCH", "Unpairs; the other side follows when it can be reached. On a watch, name its phone", folder, pairRemoveCommand},
        {"pair activate", "WATCH", "Makes it the phone's active watch", folder, pairActivateCommand},
        {"pair archive", "WATCH", "Puts it out of use, and keeps its pairing", folder, pairArchiveCommand},
        {"setup repair", "NAME", "Raises the card that repairs the nearby device of that name", runningDevice, setupRepairCommand},
        {"setup profile", "FILE [--tv-boxes] [--speakers]", "Raises the card that installs a profile on a nearby device, of either kind unless one is named; ends with its outcome", runningDevice, setupProfileCommand},
        {"setup accessory", "ADDRESS", "Raises the card that hands an accessory's setup address to the home app", runningDevice, setupAccessoryCommand},
        {"nfc read", "[--purpose TEXT] [--once]", "Plays an app that reads tags: shows the sheet, prints each tag, and ends with the sheet; --once closes it after the first", freeMainQueue, nfcReadCommand},
        {"nfc tag", "TEXT", "Holds a tag with that text to the device", runningDevice, nfcTagCommand},
        {"push", "TOPIC JSON", "Pushes to this device, with that user info; fails if no program has enabled the topic", runningDevice, pushCommand},
        {"", "", "The screen, its apps and the wallet", nothing, nullptr},
        {"ui look", "[--json] [--wait TEXT]", "Prints the screen from the top down; --wait waits up to 10 s for a text or a page's identifier", runningDevice, uiLookCommand},
        {"ui tap", "TEXT|OUTLET|--beside", "Presses a button, chooses a row or enters a field, for which it waits up to 5 s; or taps beside the card", runningDevice, uiTapCommand},
        {"ui type", "[TEXT]", "Types into the field that has the focus; without TEXT, a line of standard input", runningDevice, uiTypeCommand},
        {"ui key", "return|backspace", "Presses a key in that field", runningDevice, uiKeyCommand},
        {"ui scan", "CODE", "Shows a code to the scanner that is up", runningDevice, uiScanCommand},
        {"ui drag", "POINTS [--hold]", "Drags the card down, and lets go unless --hold is given", runningDevice, uiDragCommand},
        {"ui drop", "", "Lets go of the card", runningDevice, uiDropCommand},
        {"ui home", "", "Presses the home button", runningDevice, uiHomeCommand},
        {"ui side-button", "", "Presses the side button twice", runningDevice, uiSideButtonCommand},
        {"ui touch", "", "Touches the screen, which wakes it", runningDevice, uiTouchCommand},
        {"ui picture", "FILE", "Writes a picture of the screen, as PNG", runningDevice, uiPictureCommand},
        {"ui alerts", "[--json]", "Lists the remote alerts with service, class and user info", runningDevice, uiAlertsCommand},
        {"ui notifications", "[--json]", "Lists the notifications with identifier, category and user info", runningDevice, uiNotificationsCommand},
        {"ui open", "NUMBER", "Opens a notification", runningDevice, uiOpenCommand},
        {"ui dismiss", "[NUMBER] | --notification NUMBER", "Takes an alert down, the top one unless a number is given; or clears a notification", runningDevice, uiDismissCommand},
        {"ui show", "CLASS [KEY[:TYPE]=VALUE]... [--service NAME]", "Raises a card, which stays when the command has ended; values and types as in `prefs set`", runningDevice, uiShowCommand},
        {"ui test", "WORD [ARGUMENT]", "Has conveyd run one of its tests", runningDevice, uiTestCommand},
        {"open", "ADDRESS|IDENTIFIER", "Opens an address in its app, or brings an app to the front; ends a suspension", freeMainQueue, openCommand},
        {"app list", "", "Lists the apps with their states", runningDevice, appListCommand},
        {"app opened", "", "Lists the addresses that were opened on the screen", runningDevice, appOpenedCommand},
        {"app suspend", "IDENTIFIER", "Reports a running program as suspended, without stopping it", runningDevice, appSuspendCommand},
        {"app remove", "IDENTIFIER", "Removes an app; a card can have it restored", device, appRemoveCommand},
        {"app shortcut", "APP TYPE [KEY=VALUE]...", "Chooses one of an app's shortcuts on the home screen", runningDevice, appShortcutCommand},
        {"app activity", "APP TYPE [KEY=VALUE]...", "Has an app go on with an activity", runningDevice, appActivityCommand},
        {"app fetch", "APP", "Lets an app fetch its news, in the background unless it is in front", runningDevice, appFetchCommand},
        {"app settings", "APP", "Opens an app's settings for its newest notification", runningDevice, appSettingsCommand},
        {"app test", "APP NAME", "Runs one of an app's performance tests, which may delete its data; needs the fact internal-build", runningDevice, appTestCommand},
        {"field", "[--prompt TEXT] [--title TEXT] [--secure] [--number] [--return-key TYPE] [--keys]", "Plays an app with a focused text field: prints its text at each change, with --keys the key events too, and ends at Return, which --return-key names (6: Search). A line of standard input replaces the text", freeMainQueue, fieldCommand},
        {"keyboard learn", "", "Plays the keyboard: prints each batch of messages that its plug-ins give it to learn from", runningDevice, keyboardLearnCommand},
        {"wallet add-card", "NAME [--kind credit|peer|transit] [--balance AMOUNT]", "Adds a payment pass, and prints its link", runningDevice, walletAddCardCommand},
        {"wallet pay", "CARD (AMOUNT --merchant NAME [--declined] [--ask] | --json FILE)", "Records a transaction and posts its notification; --ask adds the bank's question whether it was the owner's", runningDevice, walletPayCommand},
        {"wallet list", "", "Lists the passes with their links, and the transactions with their questions and answers", runningDevice, walletListCommand},
        {"payment-card issue", "NAME", "Gives the device a card account and an inactive card; reads the activation code from standard input", device, paymentCardIssueCommand},
        {"payment-card tap", "", "Holds a card's tag to the device; reads its activation code from standard input", runningDevice, paymentCardTapCommand},
        {"", "", "For developers", nothing, nullptr},
        {"store", "[KEY]", "Prints the dynamic store, or one value of it", runningDevice, storeCommand},
        {"job list", "", "Lists the programs' jobs with their times and the conditions not yet met", device, jobListCommand},
        {"job run", "NAME", "Makes a job due now, whatever its conditions", device, jobRunCommand},
    };
    // clang-format on
    return commands;
}
