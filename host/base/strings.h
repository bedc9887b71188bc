// Paths, files and the folders that the engine reads from and writes to; texts in UTF-8.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "host/base/types.h"

namespace zenk {

// The file-name part of a path, after the last "/" or "\"; the extension of a name at its last dot, or the name's end.
const char* find_name(const char* path);
const char* find_ext(const char* name);
inline char* find_name(char* path) { return const_cast<char*>(find_name(const_cast<const char*>(path))); }
inline char* find_ext(char* name) { return const_cast<char*>(find_ext(const_cast<const char*>(name))); }

// The folder of debug files: ZENK_DEBUG_DIR, else "zenk" in the system's temporary folder. Made on first use, with "/"
// at its end.
std::string debug_folder();
// A path as the engine may write it: "\" becomes "/", and what begins with "c:\temp\" lies in the debug folder.
std::string local_path(const char* path);
// Opens a UTF-8 path, mapped by local_path; null on failure. A "t" in the mode is dropped.
std::FILE* fopenU8(const char* path, const char* mode);
bool zTorRemoveU8(const char* path);

// The data folder, with "/" at its end: ZENK_DATA, else "data/" beside the program, else beside this library, else
// where it was installed with the library.
std::string zTorGetDataPathU8();
bool zTorGetDataPathU8(char* buffer, std::size_t size);

// A program that the engine starts: beside this library, else where it was installed with the library.
std::string path_of_tool(const char* name);

// Writes a whole file under a temporary name and puts it in its place, so that a full disk or a crash leaves the old
// one. False, with the old file untouched, when that fails.
bool replace_file(const std::string& path, const void* bytes, std::size_t size);

// Halves of a surrogate pair without the other become replacement characters.
std::string utf8(std::u16string_view text);

}  // namespace zenk
