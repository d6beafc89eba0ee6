#pragma once

#include "platform/values/Value.h"
#include "vuvidir/OperationKeys.h"

// The dictionary messages of the legacy endpoint. A connection carries one browser or one operation. Nothing is
// answered: the daemon sends messages of its own.
namespace legacy {

// From the client.
inline constexpr std::string_view objectKey = "Object", browserObject = "Browser", operationObject = "Operation";
inline constexpr std::string_view functionKey = "Function";
inline constexpr std::string_view create = "Create";  // Kind, and a browser's root as Node; or Operation
inline constexpr std::string_view resume = "Resume";
inline constexpr std::string_view setProperty = "SetProperty";  // Name, Value
inline constexpr std::string_view openNode = "OpenNode";        // Node, Protocol, Flags
inline constexpr std::string_view closeNode = "CloseNode", addNode = "AddNode", removeNode = "RemoveNode";  // Node
inline constexpr std::string_view setMode = "SetMode";                                                      // Mode
inline constexpr std::string_view kindKey = "Kind", nameKey = "Name", valueKey = "Value", nodeKey = "Node",
                                  protocolKey = "Protocol", flagsKey = "Flags", modeKey = "Mode";

// From the daemon: an operation's Events and Results; a browser's Node, Protocol, Error, Children and Sidebar.
inline constexpr std::string_view eventsKey = "Events", resultsKey = "Results";
inline constexpr std::string_view errorKey = "Error", childrenKey = "Children", sidebarKey = "Sidebar";

// In a listener's results: the name of a new receiver operation. A "Create" with that name takes it over.
inline constexpr std::string_view operationKey = "Operation";

// One property or result as it travels, and back. Null for what cannot travel, and for what is not of its key's type.
Value toMessageValue(std::string_view key, const Value& value);
Value fromMessageValue(std::string_view key, const Value& value);

Dictionary eventMessage(SFOperationEvent event, const Dictionary& results);
Dictionary resultsIn(const Dictionary& eventMessage);

}  // namespace legacy
