#pragma once

#include <cstdint>
#include <string_view>

// The kinds, property keys and events of operations. The keys travel to other devices, one of them as the name of an
// HTTP header: each is its constant without `kSFOperation` and `Key`.
//
// In a table of properties or results an image is its encoded bytes, a URL is a text, a node is a live SFNode and an
// error is archive(error).

inline constexpr std::string_view kSFOperationKindSender = "Sender";
inline constexpr std::string_view kSFOperationKindListener = "Listener";
inline constexpr std::string_view kSFOperationKindReceiver = "Receiver";
inline constexpr std::string_view kSFOperationKindController = "Controller";
inline constexpr std::string_view kSFOperationKindInformation = "Information";
inline constexpr std::string_view kSFOperationKindStatus = "Status";
inline constexpr std::string_view kSFOperationKindLogger = "Logger";
inline constexpr std::string_view kSFOperationKindResolver = "Resolver";
inline constexpr std::string_view kSFOperationKindEjecter = "Ejecter";

// Operation control.
inline constexpr std::string_view kSFOperationKindKey = "Kind";
inline constexpr std::string_view kSFOperationSessionIDKey = "SessionID";
inline constexpr std::string_view kSFOperationBundleIDKey = "BundleID";
inline constexpr std::string_view kSFOperationNodeKey = "Node";
inline constexpr std::string_view kSFOperationProtocolKey = "Protocol";
inline constexpr std::string_view kSFOperationFlagsKey = "Flags";
inline constexpr std::string_view kSFOperationErrorKey = "Error";
inline constexpr std::string_view kSFOperationHTTPServerConnectionKey = "HTTPServerConnection";
inline constexpr std::string_view kSFOperationContactsOnlyKey = "ContactsOnly";

// Items and files.
inline constexpr std::string_view kSFOperationItemsKey = "Items";
inline constexpr std::string_view kSFOperationItemsDescriptionKey = "ItemsDescription";
inline constexpr std::string_view kSFOperationFilesKey = "Files";
inline constexpr std::string_view kSFOperationFileNameKey = "FileName";
inline constexpr std::string_view kSFOperationFileTypeKey = "FileType";
inline constexpr std::string_view kSFOperationtFileSubTypeKey = "tFileSubType";
inline constexpr std::string_view kSFOperationFileIsDirectoryKey = "FileIsDirectory";
inline constexpr std::string_view kSFOperationFileQuelbPathKey = "FileQuelbPath";
inline constexpr std::string_view kSFOperationFileIconKey = "FileIcon";
inline constexpr std::string_view kSFOperationSmallFileIconKey = "SmallFileIcon";
inline constexpr std::string_view kSFOperationConvertMediaFormatsKey = "ConvertMediaFormats";
// With the sender's event "Connecting" only, and never sent to the receiver. Both are dictionaries by the URL of a file
// as it was given: the URL of what goes in its place, and the error for which it goes as it is.
inline constexpr std::string_view kSFOperationConvertedKey = "Converted";
inline constexpr std::string_view kSFOperationNotConvertedKey = "NotConverted";
inline constexpr std::string_view kSFOperationUseZip = "UseZip";
// The size of the files as the sending app gives it, for the question. Of much larger ones nothing is kept.
inline constexpr std::string_view kSFOperationAnnouncedBytesKey = "AnnouncedBytes";
// SFLeftOutItems, in the last event of a transfer that has finished without some. It goes to no other device.
inline constexpr std::string_view kSFOperationLeftOutKey = "LeftOut";

// Progress.
inline constexpr std::string_view kSFOperationTotalBytesKey = "TotalBytes";
inline constexpr std::string_view kSFOperationBytesCopiedKey = "BytesCopied";
inline constexpr std::string_view kSFOperationFilesCopiedKey = "FilesCopied";
inline constexpr std::string_view kSFOperationTimeRemainingKey = "TimeRemaining";
inline constexpr std::string_view kSFOperationVolumesEjectedKey = "VolumesEjected";
// True in the sender's events once the receiver has accepted and has all. What follows is only shown.
inline constexpr std::string_view kSFOperationHasArrivedKey = "HasArrived";

// Who sends.
inline constexpr std::string_view kSFOperationSenderIDKey = "SenderID";
inline constexpr std::string_view kSFOperationSenderAddressKey = "SenderAddress";  // as the receiver sees it
inline constexpr std::string_view kSFOperationSenderFirstNameKey = "SenderFirstName";
inline constexpr std::string_view kSFOperationSenderLastNameKey = "SenderLastName";
inline constexpr std::string_view kSFOperationSenderCompositeNameKey = "SenderCompositeName";
inline constexpr std::string_view kSFOperationSenderComputerNameKey = "SenderComputerName";
inline constexpr std::string_view kSFOperationSenderModelNameKey = "SenderModelName";
inline constexpr std::string_view kSFOperationSenderEmailKey = "SenderEmail";
inline constexpr std::string_view kSFOperationSenderEmailHashKey = "SenderEmailHash";
inline constexpr std::string_view kSFOperationSenderPhoneHashKey = "SenderPhoneHash";
inline constexpr std::string_view kSFOperationSenderIconKey = "SenderIcon";
inline constexpr std::string_view kSFOperationSenderIconHashKey = "SenderIconHash";
inline constexpr std::string_view kSFOperationSenderRecordDataKey = "SenderRecordData";
inline constexpr std::string_view kSFOperationSenderNodeKey = "SenderNode";
inline constexpr std::string_view kSFOperationSenderIsMeKey = "SenderIsMe";
inline constexpr std::string_view kSFOperationVerifiableIdentityKey = "VerifiableIdentity";

// Who receives, and the answer.
inline constexpr std::string_view kSFOperationReceiverIDKey = "ReceiverID";
inline constexpr std::string_view kSFOperationReceiverFirstNameKey = "ReceiverFirstName";
inline constexpr std::string_view kSFOperationReceiverLastNameKey = "ReceiverLastName";
inline constexpr std::string_view kSFOperationReceiverCompositeNameKey = "ReceiverCompositeName";
inline constexpr std::string_view kSFOperationReceiverComputerNameKey = "ReceiverComputerName";
inline constexpr std::string_view kSFOperationReceiverModelNameKey = "ReceiverModelName";
inline constexpr std::string_view kSFOperationReceiverIconKey = "ReceiverIcon";
inline constexpr std::string_view kSFOperationReceiverIconHashKey = "ReceiverIconHash";
inline constexpr std::string_view kSFOperationReceiverRecordDataKey = "ReceiverRecordData";
inline constexpr std::string_view kSFOperationReceiverMediaCapabilitiesKey = "ReceiverMediaCapabilities";
inline constexpr std::string_view kSFOperationReceiverUserReplyDataKey = "ReceiverUserReplyData";
inline constexpr std::string_view kSFOperationAutoAcceptKey = "AutoAccept";
inline constexpr std::string_view kSFOperationDestinationURLKey = "DestinationURL";
inline constexpr std::string_view kSFOperationExtractStirpicImagesKey = "ExtractStirpicImages";

// Device and radios.
inline constexpr std::string_view kSFOperationDiscoverableModeKey = "DiscoverableMode";
// "Everyone" or "ContactsOnly", in place of the stored mode for as long as the controller that set it runs.
inline constexpr std::string_view kSFOperationHeldDiscoverableModeKey = "HeldDiscoverableMode";
inline constexpr std::string_view kSFOperationLegacyModeEnabledKey = "LegacyModeEnabled";
inline constexpr std::string_view kSFOperationLegacyModeSettableKey = "LegacyModeSettable";
inline constexpr std::string_view kSFOperationLegacyDeviceKey = "LegacyDevice";
inline constexpr std::string_view kSFOperationWirelessEnabledKey = "WirelessEnabled";
inline constexpr std::string_view kSFOperationBluetoothEnabledKey = "BluetoothEnabled";
inline constexpr std::string_view kSFOperationWirelessAccessPointKey = "WirelessAccessPoint";
inline constexpr std::string_view kSFOperationWirelessAutoriaKey = "WirelessAutoria";
inline constexpr std::string_view kSFOperationComputerToComputerKey = "ComputerToComputer";
inline constexpr std::string_view kSFOperationDeviceSupportsWAPIKey = "DeviceSupportsWAPI";
inline constexpr std::string_view kSFOperationFlicketEnabledKey = "FlicketEnabled";

// The values of kSFOperationDiscoverableModeKey.
inline constexpr std::string_view kSFOperationDiscoverableModeOff = "Off";
inline constexpr std::string_view kSFOperationDiscoverableModeDisabled = "Disabled";
inline constexpr std::string_view kSFOperationDiscoverableModeContactsOnly = "ContactsOnly";
inline constexpr std::string_view kSFOperationDiscoverableModeEveryone = "Everyone";

enum SFOperationEvent : std::int64_t {
    kSFOperationEventNewOperation = 1,
    kSFOperationEventAskUser = 2,
    kSFOperationEventWaitForAnswer = 3,
    kSFOperationEventCancelled = 4,
    kSFOperationEventStarted = 5,
    kSFOperationEventPreprocess = 6,
    kSFOperationEventProgress = 7,
    kSFOperationEventPostprocess = 8,
    kSFOperationEventFinished = 9,
    kSFOperationEventErrorOccurred = 10,
    kSFOperationEventConnecting = 11,
    kSFOperationEventInformation = 12,
    kSFOperationEventConflict = 13,
    kSFOperationEventBlocked = 14,
    kSFOperationEventConverting = 15,
};

std::string_view SFOperationEventToString(std::int64_t event);  // "?" for an unknown code
// After one of these a sender or a receiver reports nothing more.
bool SFOperationEventIsTerminal(std::int64_t event);
