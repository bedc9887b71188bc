// Collections of letter patterns that a developer builds from real pages.
//
// There are four for the whole process. Each keeps its patterns in the order of their characters; a pattern stays where
// it is in memory until it is removed. One thread at a time: the one that shows the debug windows.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/image/debug_window.h"
#include "host/image/image.h"
#include "host/text/letter_patterns.h"

namespace zenk {

struct PATTERN_REC {
  PATTERN_HEADER header;
  PIXELS bitmap;     // one bit a pixel, 300 dpi; empty when a side is 0
  std::string file;  // that it came from; empty: it was never saved
  tagRECT place{};   // among all patterns, as the browser window lays them out
  i32 key = 0;       // what it is sorted by
};

struct CHPATTERN {
  enum KIND : u32 { PAT, FU, GEN, CURR, KINDS };  // the master collection, a glyph's, a page's, the letter in work
  enum STATE : u32 { HAS_UNICODE = 0x10 };        // a pattern with such codes was added

  KIND kind = PAT;
  u32 state = 0;
  std::vector<std::unique_ptr<PATTERN_REC>> patterns;  // by ascending key; equal ones as they came
  std::string source;                                  // what was loaded: a pattern file, or "@" and a list
  std::vector<std::string> files;                      // in the order in which they were loaded
  std::vector<std::string> damaged_files;              // those that could not be read to their end
  std::vector<std::string> sections;                   // names, by section number
  u32 highest_id = 0;

  // --- What is being looked at ---
  PATTERN_REC* in_work = nullptr;          // one of the patterns, or the copy
  std::unique_ptr<PATTERN_REC> work_copy;  // a pattern that belongs to no list yet
  bool edits = false, tests = false;
  std::unique_ptr<MANWIN> browser, pattern, features;  // its windows, as far as they are open
  i32 content_height = 0, view_top = 0;                // of the browser: all patterns, and where it begins to show them
  std::optional<std::size_t> highlight;                // the browser's layer with the frame around the pattern in work

  const char* name() const;
  bool is_master() const { return kind == PAT; }

  // Reads a pattern file, or the files that a list names: "@LIST". False when one cannot be read to its end; what was
  // read before stays.
  bool load(const std::string& name);
  bool load1(const std::string& file);  // with the names of its sections, from the ".sect" file beside it
};

// A glyph of the host's module, which patterns of the store "FU" are laid over.
struct SHOWN_GLYPH {
  PIXELS bitmap;                // with the columns of the page
  i32 first_row = 0;            // of the page, in the bitmap
  I2BOX box;                    // on the page
  std::optional<i32> baseline;  // row of the page
};

// The process's collections. What the display tells them about is false and null until it does.
struct PATTERN_DESK {
  std::array<CHPATTERN, CHPATTERN::KINDS> stores;

  // Switches of the developer.
  bool click_deletes = false, click_copies = false;  // in the browser
  bool shown_are_edited = false;
  bool makes_patches = false;  // captured letters become shapes to compare with
  std::optional<SHOWN_GLYPH> glyph;
  // Called with the number of the page's pattern that is looked at, or NO_ID.
  void (*highlight)(u32 pattern) = nullptr;
  // Asks the developer; null: nobody can be asked, and then what he has changed is saved.
  bool (*confirms)(const std::string& question) = nullptr;

  u16 section = 0;  // the one that was chosen last

  PATTERN_DESK();
};
PATTERN_DESK& pattern_desk();
inline CHPATTERN& pattern_store(CHPATTERN::KIND kind) { return pattern_desk().stores[kind]; }

// A copy without a number, in no list.
std::unique_ptr<PATTERN_REC> pattern_clone(const PATTERN_REC& pattern);
// Bytes of a row in a file, and of a record there.
std::size_t pattern_row_bytes(const PATTERN_HEADER& header);
std::size_t pattern_record_bytes(const PATTERN_HEADER& header);
inline constexpr std::size_t LONGEST_PATTERN = 65535;  // bytes of a record

// Gives a new pattern the next number. It is its own parent, unless it stands in a section.
void pattern_store_number(CHPATTERN& store, PATTERN_HEADER& header);
// Puts the pattern behind `after`, or where its key belongs. One without a number gets the next.
PATTERN_REC& pattern_store_add(CHPATTERN& store, std::unique_ptr<PATTERN_REC> pattern,
                               const PATTERN_REC* after = nullptr);
std::unique_ptr<PATTERN_REC> pattern_store_remove(CHPATTERN& store, const PATTERN_REC& pattern);
void pattern_store_clear(CHPATTERN& store);
// Puts a pattern where it belongs after its character or its section has changed.
void pattern_store_sort_in(CHPATTERN& store, PATTERN_REC& pattern);
PATTERN_REC* pattern_store_find(const CHPATTERN& store, u32 id);
// Place in the list, or its size for a pattern that is not in it.
std::size_t pattern_store_index(const CHPATTERN& store, const PATTERN_REC* pattern);
const std::string& pattern_section_name(const CHPATTERN& store, u32 section);  // empty for a number without a name

}  // namespace zenk
