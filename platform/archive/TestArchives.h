/*
 * Helpers that build cpio archives byte by byte, capture what a shell command prints, and move
 * folders to and from a table. writeTree() and readTree() use the same notation, so a test can
 * write a tree, pack and unpack it, and compare the two tables.
 */
#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <cstdio>
#include <map>
#include <random>

#include "platform/values/Files.h"

// For tests: archives made by hand or by other people's tools, and folders as tables.
namespace testArchives {

inline std::string cpioEntry(const std::string& name, const std::string& body = {}, unsigned mode = S_IFREG | 0644,
                             unsigned links = 1) {
    char header[100];
    // The old portable format, all octal digits: 76 characters, which fit the buffer with their
    // terminator. The name's size counts its closing NUL, so "a" with the body "hi" gives 000002
    // and 00000000002.
    std::snprintf(header, sizeof header, "070707%06o%06o%06o%06o%06o%06o%06o%011o%06zo%011zo", 1, 1, mode, 0, 0, links,
                  0, 1000000, name.size() + 1, body.size());
    return header + name + '\0' + body;
}
inline std::string cpioEnd() { return cpioEntry("TRAILER!!!"); }

inline std::string outputOf(const std::string& command, const Path& folder) {
    const TemporaryFolder scratch;
    const Path output = scratch.path() / "output";
    // The parentheses send the output of a whole command list through the pipe, not just that of
    // its last command.
    CHECK(std::system(("cd '" + folder.native() + "' && (" + command + ") | cat >" + output.native()).c_str()) == 0);
    return std::string(asText(*readFile(output)));
}

inline std::string randomText(std::size_t size) {
    std::string text(size, 0);
    // The engine keeps its default seed, so each run gives the same bytes, and a shorter text is
    // the beginning of a longer one.
    std::minstd_rand random;
    for (char& byte : text) byte = random() >> 8;
    return text;
}

// Path to content. A folder's content is "/", a symbolic link's "->" and its target.
using Tree = std::map<std::string, std::string>;

inline void writeTree(const Path& folder, const Tree& tree) {
    for (const auto& [name, content] : tree) {
        const Path path = folder / name;
        *makeFolders(content == "/" ? path : path.parent_path());
        // "->../x" makes a link to "../x". A regular file's content must therefore not begin with
        // "->", nor be just "/".
        if (content.starts_with("->"))
            create_symlink(content.substr(2), path);
        else if (content != "/")
            *writeAll(openFile(path, O_WRONLY | O_CREAT)->get(), asBytes(content));
    }
}

inline Tree readTree(const Path& folder) {
    Tree tree;
    // is_symlink() is asked first because is_directory() follows links and would turn a link to a
    // folder into "/".
    for (const auto& item : std::filesystem::recursive_directory_iterator(folder))
        tree[item.path().lexically_relative(folder)] = item.is_symlink()     ? "->" + read_symlink(item).native()
                                                       : item.is_directory() ? "/"
                                                                             : std::string(asText(*readFile(item)));
    return tree;
}

}  // namespace testArchives
