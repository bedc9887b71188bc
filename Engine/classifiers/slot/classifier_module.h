// How a letter is put to a classifier, and what becomes of its answers.
//
// A classifier is a set of entries; the slot that holds them calls them and puts what they found into the letter's
// candidates: corrected by the letter's place in its line, without what the region does not allow, ranked, and in place
// of what the same classifier said before. Every run leaves at least one candidate of its source, if only a reject.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/records/candidate.h"
#include "host/base/lists.h"
#include "host/base/types.h"
#include "host/image/image.h"

namespace zenk {

struct CLUMP;
struct LETTER_REC;
struct POLY_REGN;
struct POLY_STEP;

// A letter on its way through the classifiers. Its images are drawn when the first one asks, and shared by the others:
// make one of these for each letter and pass, and none that outlives a change of the letter's clumps.
class LETTER_TO_READ {
 public:
  // `clumps` is the list in which the letter's clumps stand. `font`: the font index of its word, 0 none. `region` says
  // which characters are allowed; null: all.
  LETTER_TO_READ(LETTER_REC& letter, const DLIST<CLUMP>& clumps, i32 font = 0, const POLY_REGN* region = nullptr)
      : letter(letter), clumps(clumps), font(font), region(region) {}
  LETTER_TO_READ(LETTER_REC& letter, i32 font, const POLY_REGN& region);  // a letter of the region's own clumps

  LETTER_REC& letter;
  const DLIST<CLUMP>& clumps;
  const i32 font;
  const POLY_REGN* const region;

  // The letter's box as a 1-bit image, ink black. Whoever wants to change it takes a copy.
  const PIXELS& image(bool upside_down = false) const;
  // Its outlines when they are those of one clump, or of the joined clump that stands for all of them; else empty.
  std::span<POLY_STEP* const> parts() const;
  std::vector<POLY_STEP*> all_parts() const;  // the same, or those of all clumps in order

 private:
  mutable std::optional<PIXELS> upright_, upside_down_;
};

// What a classifier is to get ready for. What is not set stays as it was.
struct CLASSIFIER_SETTINGS {
  std::string data_path;           // folder of its files, with "/" at its end; empty: not set
  u32 resolution = 0;              // dots per inch; 0: not set
  std::span<const u32> languages;  // host languages; empty: not set
  bool initialise = false;         // read what it needs, forget the page before
};

// What a classifier offers. A missing entry is never called; without `control` there is no classifier.
// Those that classify add their answers to `found`, and return how many they handled, 0 when they cannot read it.
struct CLASSIFIER_ENTRIES {
  // The classifier's number (CHOICE::SOURCE), or CHOICE::UNKNOWN when it cannot start.
  std::function<u32(const CLASSIFIER_SETTINGS&)> control;
  std::function<std::string()> trained_file;  // the path of what it reads, or could not read, when it starts
  std::function<void(u32 option)> set_option;
  std::function<i32()> flush;  // ends a round over the page: a classifier that learns looks through what it has
  // Learns the letter's shape as the codes of `taught`.
  std::function<i32(const LETTER_TO_READ&, const CHOICE& taught)> classify_word_image;
  std::function<i32(const LETTER_TO_READ&, const PIXELS& image, CHOICE_LIST& found)> classify_image;
  // Scores the codes of `scored`, one of the letter's candidates: its csel_score or amm_score, or a candidate of its
  // own.
  std::function<i32(const LETTER_TO_READ&, const PIXELS& image, CHOICE& scored, CHOICE_LIST& found)>
      classify_image_forced;
  // The same for those that read outlines; they go before the entries for images.
  std::function<i32(const LETTER_TO_READ&, std::span<POLY_STEP* const> parts, CHOICE_LIST& found)> classify_parts;
  std::function<i32(const LETTER_TO_READ&, std::span<POLY_STEP* const> parts, CHOICE& scored, CHOICE_LIST& found)>
      classify_parts_forced;
  std::function<void()> shutdown;  // gives back what `control` took; may be called again
};

inline constexpr u32 OPTION_READ_AGAIN = 0x80000000;  // of option words: the letters are read again, whatever was found

struct CLASSIFIER_MODULE {
  std::string name;
  std::string data_path;
  u32 status = CHOICE::UNKNOWN;  // its number, which its candidates carry as their source; UNKNOWN: it could not start
  u32 option_word = 0;           // the bits below OPTION_READ_AGAIN count for letters in the debug focus only
  const DEBUG_WINDOW* debug_window = &null_debug_window;
  CLASSIFIER_ENTRIES entries;

  CLASSIFIER_MODULE() = default;
  CLASSIFIER_MODULE(const CLASSIFIER_MODULE&) = delete;
  CLASSIFIER_MODULE& operator=(const CLASSIFIER_MODULE&) = delete;
  ~CLASSIFIER_MODULE();  // shuts it down
};

// --- The slot ---

// Puts a classifier into the slot and starts it. False, and a line in the log, when it cannot: it is never called then.
bool classifier_module_register(CLASSIFIER_MODULE& slot, const char* name, const DEBUG_WINDOW* window,
                                const CLASSIFIER_SETTINGS& settings, CLASSIFIER_ENTRIES entries);
bool classifier_module_reinit(CLASSIFIER_MODULE& slot);  // these three: false when there is none, or it fails
bool classifier_module_set_resolution(CLASSIFIER_MODULE& slot, u32 resolution);
bool classifier_module_set_languages(CLASSIFIER_MODULE& slot, std::span<const u32> languages);
inline bool classifier_module_is_registered(const CLASSIFIER_MODULE& slot) { return bool(slot.entries.control); }
inline bool classifier_module_has_word_image(const CLASSIFIER_MODULE& slot) {
  return bool(slot.entries.classify_word_image);
}
bool classifier_module_has_failed(const CLASSIFIER_MODULE& slot);  // it is wanted, but could not start
inline u32 classifier_module_status(const CLASSIFIER_MODULE& slot) { return slot.status; }
// Registered, started, and its debug level is not 0, which switches it off.
bool classifier_module_is_on(const CLASSIFIER_MODULE& slot);
void classifier_module_set_option(CLASSIFIER_MODULE& slot, u32 option);
i32 classifier_module_flush(CLASSIFIER_MODULE& slot);      // -1 without that entry
void classifier_module_release(CLASSIFIER_MODULE& slot);   // drops what it learned; it stays registered
void classifier_module_shutdown(CLASSIFIER_MODULE& slot);  // empties the slot

// --- Letters ---

// Teaches the letter's shape. -1 when the classifier does not learn.
i32 classifier_module_train(CLASSIFIER_MODULE& slot, const LETTER_TO_READ& letter, const CHOICE& taught);
// Has the letter read, and puts the answers into `candidates`: the letter's own, or a list of the caller's. With
// `scored`, one of them, only its codes are scored. How many candidates of the classifier came of it; 0 when it is off.
i32 classifier_module_classify(CLASSIFIER_MODULE& slot, const LETTER_TO_READ& letter, CHOICE_LIST& candidates,
                               CHOICE* scored = nullptr, bool upside_down = false);
// The same whatever the debug level, and without showing it.
i32 classifier_module_run(CLASSIFIER_MODULE& slot, const LETTER_TO_READ& letter, CHOICE_LIST& candidates,
                          CHOICE* scored = nullptr, bool upside_down = false);

}  // namespace zenk
