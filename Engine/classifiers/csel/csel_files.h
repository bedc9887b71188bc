// csel's knowledge lies in files of the data folder, one for each language: "ocengb.bin" holds the shapes of English
// letters, which cover all Latin ones.
//
// A file begins with five lines of text (the project, the kind, the language, the version, one that is empty) and a
// check sum. A table says where its sections lie, which follow each other to the file's end. Files are read whole and
// checked once, here. Reader and writer stand in one source.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "host/base/types.h"

namespace zenk {

inline constexpr int CSEL_LANGUAGES = 18;

std::string csel_file_name(int language);  // in the data folder; empty for an unknown language
std::string csel_file_path(int language);  // of its own file where it has one, else of the English one

std::vector<u8> csel_bin_load(int language);  // empty when there is no file

// The sections of a file; none when it is damaged.
std::vector<std::span<const u8>> csel_file_sections(std::span<const u8> file);

// 1 to 50 sections of 1 to 32767 bytes become a file.
std::vector<u8> csel_file_of_sections(std::span<const std::vector<u8>> sections, int language);

}  // namespace zenk
