// csel's knowledge lies in files of the data folder, one for each kind of knowledge and language: "ocengb.bin" holds
// the shapes of English letters.
//
// A file begins with five lines of text (the project, the kind, the language, the version, one that is empty) and a
// check sum. A table says where its sections lie, which follow each other to the file's end. Files are read whole and
// checked once, here; a damaged one leaves nothing behind. Reader and writer stand in one source.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "host/base/types.h"

namespace zenk {

// The numbers that kinds have in file names and calls.
enum CSEL_KIND : int {
  CSEL_SHAPES = 1,    // classes, pair tests, clusters
  CSEL_LANGUAGE = 5,  // tables of a language
  CSEL_COMMON = 6,    // tables of all languages; read for the first one only
  CSEL_ZONES = 9,     // tables of zone kinds
};
inline constexpr int CSEL_KINDS = 12, CSEL_LANGUAGES = 18;

class CSEL_FILES {
 public:
  // The kind; 0, with a log line, when there is no sound file. What is loaded for this language already stays; another
  // language's goes first. Without a file of its own a language uses the English one, whose shapes cover all Latin
  // letters.
  int csel_bin_load(int kind, int language);
  bool csel_bin_is_loaded(int kind, int language) const;
  std::span<const u8> csel_bin_section(int kind, int section) const;   // empty when there is none
  std::span<const u8> csel_bin_first_section(int kind, int language);  // loads the file
  void csel_bin_unload(int kind);
  void csel_bin_free_all();

 private:
  struct LOADED {
    int language = -1;
    std::vector<u8> bytes;
    std::vector<std::span<const u8>> sections;
  };
  std::array<LOADED, CSEL_KINDS> loaded_;
};

// The name of a file in the data folder; empty for an unknown kind or language.
std::string csel_file_name(int kind, int language);

// The sections of a file; none when it is damaged or of another kind.
std::vector<std::span<const u8>> csel_file_sections(std::span<const u8> file, int kind);

// 1 to 50 sections of 1 to 32767 bytes become a file.
std::vector<u8> csel_file_of_sections(std::span<const std::vector<u8>> sections, int kind, int language);

}  // namespace zenk
