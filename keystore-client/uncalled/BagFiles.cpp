#include "keystore-client/uncalled/BagFiles.h"

#include "platform/keystore/KeyStoreInterface.h"

namespace {

// Why no file can be made there, if that is known beforehand.
Error obstacleAt(const Path& path) {
    std::error_code ignored;
    if (is_symlink(path, ignored)) return errnoError(ELOOP);
    const Path folder = path.has_parent_path() ? path.parent_path() : ".";
    return ::access(folder.c_str(), W_OK) == 0 ? Error{} : errnoError(errno);
}

}  // namespace

bool _vkx_save_file(const Path& path, ByteView data) {
    if (path.empty()) return false;
    if (const Error obstacle = obstacleAt(path)) {
        keystore_log.error("could not create file: %s (%s)\n", path, obstacle);
        return false;
    }
    const Result<void> written = replaceFile(path, data);
    if (!written) keystore_log.error("failed to write restore bag to disk %s\n", written.error());
    return bool(written);
}

bool _vkx_load_file(const Path& path, SecureBytes* data) {
    std::error_code ignored;
    if (!data || !exists(path, ignored)) return false;
    Result<Bytes> read = readFile(path);
    if (!read) {
        keystore_log.error("could not open file: %s (%s)\n", path, read.error());
        return false;
    }
    *data = secureCopy(*read);
    if (!read->empty()) wipe(read->data(), read->size());
    return true;
}
