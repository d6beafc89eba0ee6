#include "tools/air/AdvertiseCommand.h"

#include "platform/bluetooth/Advertiser.h"
#include "platform/ether/ProgramLine.h"
#include "platform/log/Log.h"
#include "platform/values/Text.h"
#include "tools/air/Onlooker.h"
#include "tools/air/things/Body.h"
#include "tools/cli/Commands.h"
#include "tools/cli/Terminal.h"
#include "vuvidir/nearby/AdvertisementFields.h"

namespace {

Error unknownField(const std::string& key) {
    std::vector<std::string> keys;
    for (const adField::Row& row : adField::rows()) keys.emplace_back(row.key);
    return cli::misuse("there is no field '" + key + "'; there are " + join(keys, ", "));
}

Result<Dictionary> withChanges(Dictionary fields, const std::vector<std::string>& changes) {
    for (const std::string& change : changes) {
        const std::size_t equals = change.find('=');
        if (equals == std::string::npos) return cli::misuse("'" + change + "' is not FIELD=VALUE");
        const std::string key = change.substr(0, equals), text = change.substr(equals + 1);
        if (!adField::find(key)) return unknownField(key);
        if (text.empty())
            fields.erase(key);
        else
            fields[key] = TRY(adField::parse(key, text));
    }
    return fields;
}

// A word without "=" belongs to the value before it: "name=Kim's buds lc=1".
std::vector<std::string> changesInLine(std::string_view line) {
    std::vector<std::string> changes;
    for (const std::string& word : split(line, ' '))
        if (word.find('=') == std::string::npos && !changes.empty())
            changes.back() += word.empty() ? "" : " " + word;
        else if (!word.empty())
            changes.push_back(word);
    return changes;
}

// Lives on the main queue.
class AdvertisingThing {
public:
    explicit AdvertisingThing(bluetooth::Kind type) : advertiser_(Program::current().mainQueue, type) {}

    Result<void> advertise(Dictionary fields) {
        TRY(advertiser_.start(TRY(adField::encode(fields)), things::advertisingInterval));
        fields_ = std::move(fields);
        return {};
    }

    // It goes on advertising when the input ends.
    void readChanges() {
        Terminal::current()->ask("", [this](const std::optional<std::string>& line) {
            if (!line) return;
            const Result<Dictionary> fields = withChanges(fields_, changesInLine(*line));
            const Error error = fields ? advertise(*fields).error() : fields.error();
            Terminal::current()->print(error ? "Not changed: " + error.text : "Now: " + adField::show(fields_));
            readChanges();
        });
    }

private:
    bluetooth::Advertiser advertiser_;
    Dictionary fields_;
};

}  // namespace

Result<void> advertiseCommand(Arguments arguments) {
    arguments = TRY(cli::operands(arguments, 2, SIZE_MAX));
    const std::string& name = arguments[0];
    const auto type = parseNumber<std::uint8_t>(arguments[1]);
    if (!type) return cli::misuse("the type is a number: 7 accessory, 16 nearby info, 17 watch in setup, 18 action");
    const Dictionary named{{std::string(adField::name), TRY(adField::parse(adField::name, name))}};
    const Dictionary fields = TRY(withChanges(named, {arguments.begin() + 2, arguments.end()}));

    Program& program = Program::current();
    const std::string identifier = things::identifierOf(name).text();
    program.publish<ether::ProgramLine>(ether::thingLine({.id = identifier, .name = name, .bluetoothID = identifier}));
    const auto thing = std::make_shared<AdvertisingThing>(bluetooth::Kind{*type});
    program.publish<AdvertisingThing>(thing);
    TRY(thing->advertise(fields));
    TRY(Onlooker().resolve({identifier}));
    Terminal::current()->print(formatText("%s advertises as %s. Ctrl-C ends.", name, identifier));
    if (mayReadStandardInput()) thing->readChanges();
    return {};
}
