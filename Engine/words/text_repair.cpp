#include "Engine/words/text_repair.h"

#include <algorithm>
#include <atomic>
#include <vector>

#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/regions/tree_check.h"
#include "Engine/words/page_languages.h"
#include "Engine/words/readings/chosen_text.h"
#include "Engine/words/repair/address_signs.h"
#include "Engine/words/repair/alphabets.h"
#include "Engine/words/repair/commas.h"
#include "Engine/words/repair/edge_marks.h"
#include "Engine/words/repair/figures.h"
#include "Engine/words/repair/letter_case.h"
#include "Engine/words/repair/line_hyphens.h"
#include "Engine/words/repair/list_numbers.h"
#include "Engine/words/repair/note_marks.h"
#include "Engine/words/repair/repeated_words.h"
#include "Engine/words/repair/scrawl.h"
#include "Engine/words/repair/sign_rows.h"
#include "Engine/words/repair/touching_words.h"
#include "Engine/words/repair/typed_cells.h"
#include "Engine/words/repair/worn_letters.h"
#include "Engine/words/repair/worn_types.h"
#include "Engine/words/search/dictionaries.h"
#include "host/page/page.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

using REGIONS = std::span<POLY_REGN* const>;

// Tells of words whose letters have changed whether the dictionary has them now. Those that were put together anew to
// be one of its words stay doubtful: a scan of which many words must be mended so is better read in another way.
void look_up_mended_words(REGIONS regions, PFSM_FACTORY& dictionary) {
  const auto is_changed = [](const WORD_ENTRY& entry) { return entry.choice && entry.choice->repair; };
  const auto is_put_together = [](const WORD_ENTRY& entry) {
    return entry.choice && entry.choice->repair == CHOICE::TOUCHING_WORDS;
  };
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    WORD_CHOICE& reading = word.reading;
    if (std::ranges::none_of(reading.entries, is_changed) || std::ranges::any_of(reading.entries, is_put_together))
      return;
    const bool is_word = dictionary.has_word(reading.text) || is_part_of_known_word(word, dictionary),
               is_number = std::ranges::none_of(reading.text, ChrUIsAlpha);
    word_choice_set_flags(reading, WORD_CHOICE::HEAD, is_word);
    reading.origin = is_word ? WORD_CHOICE::SYS_DICT : WORD_CHOICE::TOPCHOICE;
    reading.dictionary_class = !is_word    ? WORD_CHOICE::CLASS_MIXED
                               : is_number ? WORD_CHOICE::CLASS_PURENUM
                                           : WORD_CHOICE::CLASS_SYS_DICT;
    reading.language = is_word && !is_number ? word.region.language : LANG_ALL;
  });
}

// A step looks at the whole page, or at all text of one language with its dictionary.
struct TEXT_REPAIR {
  const char* name;
  void (*of_page)(REGIONS) = nullptr;
  void (*of_language)(REGIONS, PFSM_FACTORY&) = nullptr;
  bool reads_samples = true;  // else it costs more than it tells of them
};
constexpr TEXT_REPAIR REPAIRS[] = {
    {.name = "sign rows", .of_page = settle_sign_rows},          // by the rhythm of their ink
    {.name = "alphabets", .of_language = settle_alphabets},      // Latin, or that of the page: a word has one
    {.name = "number signs", .of_page = settle_number_signs},    // of Cyrillic text
    {.name = "address signs", .of_page = settle_address_signs},  // slashes and underscores, by their shapes
    {.name = "note marks", .of_page = settle_note_marks},        // raised figures behind words, by their place
    {.name = "edge marks",
     .of_page = drop_stray_edge_marks},  // dirt beside words, by the size of the page's apostrophes
    {.name = "typed words", .of_language = mend_typed_words},  // more letters than cells: strokes of one letter
    {.name = "case", .of_page = settle_case},                  // by the height of the letters beside
    {.name = "commas",
     .of_page = settle_commas,                                 // by the page's full stops, and how the sentence goes on
     .of_language = settle_line_hyphens},                      // by the word that they make with the next line
    {.name = "figures", .of_page = settle_figures},            // letters in numbers; decimal marks by the page's others
    {.name = "list numbers", .of_page = settle_list_numbers},  // by their order
    {.name = "touching words",
     .of_language = mend_touching_words,  // other borders between their letters
     .reads_samples = false},
    {.name = "worn types", .of_language = mend_worn_types},      // what makes words of many is damage of the type
    {.name = "worn letters", .of_language = mend_worn_letters},  // the one letter that keeps a word from being known
    {.name = "repeated words", .of_language = settle_repeated_words},  // names, by where they were read well
    {.name = "mended words", .of_language = look_up_mended_words},
    {.name = "scrawl", .of_page = mark_scrawl},  // what is no text at all; last, as words that were mended are text
};

template <class VISIT>
void for_each_language(REGIONS regions, VISIT visit) {
  std::vector<POLY_REGN*> rest(regions.begin(), regions.end());
  while (!rest.empty()) {
    const i32 language = rest.front()->language;
    const auto other = std::stable_partition(
        rest.begin(), rest.end(), [language](const POLY_REGN* region) { return region->language == language; });
    SetCurrentLanguage(language);
    visit(REGIONS(rest.begin(), other));
    rest.erase(rest.begin(), other);
  }
}

// Whatever a step has read otherwise is its own.
void mark_changes(REGIONS text_blocks, const char* step) {
  const CHOICE::REPAIR mark = choice_repair_number(step);
  for (const POLY_REGN* region : text_blocks)
    for (const REGION_WORD& word : region->chosen_words)
      if (word.reading)
        for (const WORD_ENTRY& entry : word.reading->entries)
          if (entry.choice && entry.choice->repair == CHOICE::THIS_STEP) entry.choice->repair = mark;
}

std::atomic<const TEXT_REPAIR*> left_out = nullptr;
REPAIR_WATCHER done_instead;

}  // namespace

std::vector<const char*> repair_names() {
  std::vector<const char*> names;
  for (const TEXT_REPAIR& repair : REPAIRS) names.push_back(repair.name);
  return names;
}

void leave_out_repair(std::string_view name, REPAIR_WATCHER instead) {
  const auto found = std::ranges::find(REPAIRS, name, &TEXT_REPAIR::name);
  left_out = found == std::end(REPAIRS) ? nullptr : found;
  done_instead = std::move(instead);
}

void repair_text(REGIONS text_blocks) {
  constexpr i32 BEGIN = 85, SHARE = 15;
  const CPage* const page = engine_state().page;
  const bool is_sample = page && page->GetMoreFlag(PAGE_IS_SAMPLE);
  i32 done = 0;
  for (const TEXT_REPAIR& repair : REPAIRS) {
    engine_state().progress = BEGIN + SHARE * done++ / static_cast<i32>(std::size(REPAIRS));
    report_progress(engine_state().progress);
    if (engine_state().cancelled()) return;
    if (is_sample && !repair.reads_samples) continue;
    if (&repair == left_out) {
      if (done_instead) for_each_language(text_blocks, [](REGIONS regions) { done_instead(regions, word_machines()); });
      continue;
    }
    if (repair.of_page) repair.of_page(text_blocks);
    if (repair.of_language)
      for_each_language(text_blocks, [&](REGIONS regions) { repair.of_language(regions, word_machines()); });
    mark_changes(text_blocks, repair.name);
    check_text(text_blocks, repair.name);
  }
}

}  // namespace zenk
