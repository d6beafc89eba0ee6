/*
 * Reads launch manifests from property lists. readFolder() checks who can write to the folder and
 * its files, and parse() matches each entry against the known keys, where the take() overloads
 * convert the value and report whether it fits. The first problem stops the whole reading with an
 * error, so a caller never gets a partial list.
 */
#include "platform/launch/Manifest.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/values/PropertyList.h"

namespace {

template <class T>
bool take(const Value& value, T& field) {
    const T* found = value.as<T>();
    if (found) field = *found;
    return found != nullptr;
}

// Comparing the counts catches elements that are not texts: if an array of two yields one text,
// the value is refused. An empty array is fine.
bool take(const Value& value, std::vector<std::string>& field) {
    field = textsIn(value);
    return value.as<Array>() && value.as<Array>()->size() == field.size();
}

// Anything that is not a number becomes 0 and fails together with zero and negative times. Both
// true and false are refused, whatever they would convert to.
bool take(const Value& value, Duration& field) {
    field = fromSeconds(value.to<double>().value_or(0));
    return !value.as<bool>() && field > 0s;
}

Result<Manifest> readManifest(const Path& file) {
    const Bytes data = TRY(readFile(file));
    return Manifest::parse(TRY(plist::readDictionary(data)), file.parent_path());
}

}  // namespace

Result<Manifest> Manifest::parse(const Dictionary& fields, const Path& folder) {
    Manifest manifest;
    std::string program;
    for (const Entry& entry : fields) {
        const std::string& key = entry.key;
        const Value& value = entry.value;
        const auto reads = [&](std::string_view name, auto& field) { return key == name && take(value, field); };
        // An entry counts as understood if its key matches and its value fits, so a misspelt key
        // fails like a wrong type. The idle timeout is created only once its key has matched, and
        // stays empty otherwise.
        const bool understood =
            reads("Identifier", manifest.identifier) || reads("Program", program) ||
            reads("Arguments", manifest.arguments) || reads("Services", manifest.services) ||
            reads("NoWakeServices", manifest.noWakeServices) || reads("NotifyNames", manifest.notifyNames) ||
            reads("RunAtLoad", manifest.runAtLoad) || reads("KeepAlive", manifest.keepAlive) ||
            reads("RestartAfterCrash", manifest.restartAfterCrash) || reads("Entitlements", manifest.entitlements) ||
            reads("Sandboxed", manifest.sandboxed) || reads("DeniedOperations", manifest.deniedOperations) ||
            (key == "IdleTimeout" && take(value, manifest.idleTimeout.emplace()));
        if (!understood) return posixError(posix::invalidArgument, "\"" + key + "\" is unknown or has a wrong value");
    }
    if (manifest.identifier.empty() || program.empty())
        return posixError(posix::invalidArgument, "\"Identifier\" and \"Program\" are needed");
    // A relative program is looked up beside the manifest; an absolute path replaces the folder.
    manifest.program = folder / program;
    return manifest;
}

std::vector<std::string> Manifest::allServices() const {
    std::vector<std::string> all = services;
    all.insert(all.end(), noWakeServices.begin(), noWakeServices.end());
    return all;
}

Result<void> Manifest::checkTrusted(const Path& path) {
    struct stat status;
    if (stat(path.c_str(), &status)) return errnoError(errno, path.native());
    // The owner must be root or the effective user, and neither group nor others may have write
    // permission: mode 0644 passes, 0664 does not.
    if ((status.st_uid != geteuid() && status.st_uid != 0) || status.st_mode & (S_IWGRP | S_IWOTH))
        return posixError(posix::notPermitted, path.native() + ": another user can write to it");
    return {};
}

Result<std::vector<Manifest>> Manifest::readFolder(const Path& folder) {
    // The folder matters as much as its files, since whoever can write to it can replace them.
    TRY(checkTrusted(folder));
    std::vector<Manifest> manifests;
    std::error_code problem;
    for (const Path& file : std::filesystem::directory_iterator(folder, problem)) {
        if (file.extension() != ".plist") continue;
        TRY(checkTrusted(file));
        auto manifest = readManifest(file);
        if (!manifest) return posixError(posix::invalidArgument, file.native() + ": " + manifest.error().text);
        manifests.push_back(*std::move(manifest));
    }
    // A folder that cannot be opened gives an empty loop, so its error is reported here.
    if (problem) return errnoError(problem.value(), folder.native());
    // Directories list files in no particular order; sorting makes the result repeatable.
    std::ranges::sort(manifests, {}, &Manifest::identifier);
    return manifests;
}
