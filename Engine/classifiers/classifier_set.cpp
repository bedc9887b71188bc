/*
 * Keeps the one set of classifiers of the process, and starts, adjusts and ends them. A
 * classifier's slot is the number that its candidates carry as their source, so the order of the
 * slots matters to the ranges used here. Calls for the whole set go over the text slots alone; the
 * pdf and dummy classifiers are registered one at a time. The set also holds letters that the
 * caller knows beforehand, and turns one that fits a letter exactly into a candidate in zlv's
 * name.
 */
#include "Engine/classifiers/classifier_set.h"

#include <algorithm>

#include "Core/ocrclass/letters/vertical_position.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/modules/modules.h"
#include "Engine/classifiers/modules/reference_boxes.h"
#include "thresholds/recognition_thresholds.h"
#include "thresholds/startup.h"

namespace zenk {

namespace {

constexpr int LAST_TEXT_SLOT = CHOICE::GTRUTH;  // the slots behind it are for page parse

ProcessObject<CLASSIFIER_SET> the_set;

// One more than the index, as first() takes a count and the last text slot belongs to the range.
std::span<CLASSIFIER_MODULE> text_slots(CLASSIFIER_SET& set) { return std::span(set.slots).first(LAST_TEXT_SLOT + 1); }

// A classifier that is there already keeps what it has read.
void start(CLASSIFIER_MODULE& slot, const char* name, const DEBUG_WINDOW& window, CLASSIFIER_ENTRIES (*make)(),
           const CLASSIFIER_SETTINGS& settings) {
  // The entries are moved out before the slot is registered again, so only name, window and
  // settings are replaced. That is why starting may be repeated.
  CLASSIFIER_ENTRIES entries = classifier_module_is_registered(slot) ? std::move(slot.entries) : make();
  classifier_module_register(slot, name, &window, settings, std::move(entries));
}

// A vulgar fraction is three letters to the rest of the engine.
std::u16string_view spelt_out(const u16& code) {
  switch (code) {
    case 0xBC:
      return u"1/4";
    case 0xBD:
      return u"1/2";
    case 0xBE:
      return u"3/4";
    default:
      // The view points at the caller's own code, hence the parameter by reference: the code must
      // outlive the view, and a temporary would not. The fractions point at literals, which last.
      return {reinterpret_cast<const char16_t*>(&code), 1};
  }
}

// pcc is sure of an 'S' that others take for a '5'.
bool is_surely_s(const LETTER_REC& letter) {
  if (!letter_test_flags(letter, LETTER_REC::PCC_CERTAIN)) return false;
  // Only pcc's first candidate is asked, and it must be 'S' alone: a longer reading that begins
  // with 'S' does not count.
  for (const CHOICE* choice : letter.candidates)
    if (choice->source == CHOICE::PCC) return choice->count == 1 && choice->codes[0] == 'S';
  return false;
}

// It knows Latin letters alone: on Greek and Cyrillic pages it would be wrong about every other one.
void start_csel(CLASSIFIER_SET& set, const CLASSIFIER_SETTINGS& settings) {
  // Shut down rather than just not started, since an earlier start for other languages may have
  // left it in the slot.
  if (is_read_without_csel())
    classifier_module_shutdown(set.slots[CHOICE::CSEL]);
  else
    start(set.slots[CHOICE::CSEL], "csel", csel_window, csel_module, settings);
}

}  // namespace

CLASSIFIER_SET& classifier_set() { return the_set.get(); }

// --- Starting and ending ---

void classset_init_all(CLASSIFIER_SET& set, const std::string& data_path, u32 resolution,
                       std::span<const u32> languages) {
  const CLASSIFIER_SETTINGS settings{data_path, resolution, languages, true};
  start_csel(set, settings);
  // As with csel, a classifier that is not wanted now is also taken out if it was started before.
  if (orvel_uses_pcc)
    start(set.slots[CHOICE::PCC], "pcc", pcc_window, pcc_module, settings);
  else
    classifier_module_shutdown(set.slots[CHOICE::PCC]);
  if (orvel_uses_zlv)
    start(set.slots[CHOICE::ZLV], "zlv", zlv_window, zlv_module, settings);
  else
    classifier_module_shutdown(set.slots[CHOICE::ZLV]);
  start(set.slots[CHOICE::AMM], "amm", amm_window, amm_module, settings);
  start(set.slots[CHOICE::SISITS], "sisits", sisits_window, sisits_module, settings);
  start(set.slots[CHOICE::STPM], "stpm", stpm_window, stpm_module, settings);
  start(set.slots[CHOICE::GTRUTH], "pclass", pclass_window, pclass_module, settings);
  chopper_set()[STAGE_PCHOP].find_on_image = pchop_chop;
  set.initialised = true;
}

// The range ends before STPM, so a classifier that can read untaught must have its slot in front
// of that one.
bool classset_can_read(const CLASSIFIER_SET& set) {
  // stpm and amm know only what the others have taught them.
  return std::ranges::any_of(set.slots.begin(), set.slots.begin() + CHOICE::STPM, classifier_module_is_on);
}

// Starts csel alone and names its slot, also when the languages kept it from starting; whether it
// is on has to be asked of the slot.
i32 classset_register_for_mode(CLASSIFIER_SET& set, const std::string& data_path, u32 resolution,
                               std::span<const u32> languages) {
  const CLASSIFIER_SETTINGS settings{data_path, resolution, languages, true};
  start_csel(set, settings);
  return CHOICE::CSEL;
}

i32 classset_register_pdf(CLASSIFIER_SET& set, const CLetterCont& letters) {
  classifier_module_register(set.slots[CHOICE::PDF], "pdf", &pdf_window, {}, pdf_module(letters));
  return CHOICE::PDF;
}

i32 classset_register_dummy(CLASSIFIER_SET& set) {
  classifier_module_register(set.slots[CHOICE::ARABIC], "dummy", &dummy_window, {}, dummy_module());
  return CHOICE::ARABIC;
}

void classset_reinit_all(CLASSIFIER_SET& set) {
  for (CLASSIFIER_MODULE& slot : text_slots(set)) classifier_module_reinit(slot);
}

// The option words go back to 0 as well, so options must be set after the resolution.
void classset_set_resolution_all(CLASSIFIER_SET& set, u32 resolution) {
  for (CLASSIFIER_MODULE& slot : text_slots(set)) classifier_module_set_resolution(slot, resolution);
  classset_reset_option_words(set);
}

void classset_set_languages(CLASSIFIER_SET& set, std::span<const u32> languages) {
  for (CLASSIFIER_MODULE& slot : text_slots(set)) classifier_module_set_languages(slot, languages);
}

void classset_reset_option_words(CLASSIFIER_SET& set) {
  for (CLASSIFIER_MODULE& slot : text_slots(set))
    if (classifier_module_is_registered(slot)) classifier_module_set_option(slot, 0);
}

void classset_release_amm(CLASSIFIER_SET& set) {
  if (amm_debug_control >= 1) classifier_module_release(set.slots[CHOICE::AMM]);
}

void classset_shutdown(CLASSIFIER_SET& set) {
  for (CLASSIFIER_MODULE& slot : text_slots(set)) classifier_module_shutdown(slot);
  set.initialised = false;
}

void classset_shutdown_pdf(CLASSIFIER_SET& set) { classifier_module_shutdown(set.slots[CHOICE::PDF]); }

// Null for a number outside the slots, for a slot with nothing registered, and for one whose
// status is unknown. The index is checked before the slot is touched.
CLASSIFIER_MODULE* classset_get_module(CLASSIFIER_SET& set, i32 source) {
  if (source < 0 || source >= NO_CLASSIFIER_SLOT) return nullptr;
  CLASSIFIER_MODULE& slot = set.slots[source];
  return classifier_module_is_registered(slot) && slot.status != CHOICE::UNKNOWN ? &slot : nullptr;
}

// --- Known letters ---

void classset_load_letter_boxes(CLASSIFIER_SET& set, const KNOWN_LETTERS* letters) {
  // The old letters go in any case, so a null or empty list leaves none known. A negative count
  // must not reach the cast, which would turn it into a huge size.
  set.known_letters.clear();
  if (letters && letters->letters && letters->count > 0)
    grid_build_boxes(set.known_letters, {letters->letters, static_cast<std::size_t>(letters->count)});
}

void classset_clear_letter_boxes(CLASSIFIER_SET& set) { set.known_letters.clear(); }

// True means that a candidate was entered, and run_zlv() then leaves zlv out. A letter that is
// still a reject gets none.
bool classset_known_letter_candidate(CLASSIFIER_SET& set, LETTER_REC& letter) {
  constexpr u8 NO_ANSWER = 0x80;  // of a letter's confidence
  if (!letter.chosen || choice_code(*letter.chosen, 0) == CODE_REJECT) return false;
  const KNOWN_LETTER_BOX* found = nullptr;
  for (const KNOWN_LETTER_BOX* known : set.known_letters.overlapping(letter.box)) {
    // This and the next test come before the boxes are compared, so a known letter that merely
    // overlaps is enough to give up. A confidence of 0x85 has the bit set, 0x05 has not.
    if (known->confidence & NO_ANSWER) return false;
    if (known->code == '5' && is_surely_s(letter)) return false;
    if (grid_box(*known) != letter.box) continue;
    // Two known letters with the very same box contradict each other or say nothing new, so
    // neither is taken.
    if (found) return false;
    found = known;
  }
  if (!found) return false;
  const std::u16string_view text = spelt_out(found->code);
  // Copied code by code, as the candidate is made from u16: 0xBD becomes the three codes '1', '/'
  // and '2', any other character a single one.
  const std::vector<u16> codes(text.begin(), text.end());
  CHOICE choice = choice_init_codes(CHOICE::ZLV, 0, codes);
  choice.rank = 0;
  // The position is judged only for a letter that has clumps.
  if (letter.first_clump) choice_mark_position_misfit(choice, letter);
  choice_list_insert(letter.candidates, choice);
  return true;
}

// True if pclass names a character, at whatever score, or rejects with conviction: a reject scored
// 123 counts, one scored 124 does not. Its candidates stay in the letter's list either way.
bool classset_pclass_match(CLASSIFIER_SET& set, const LETTER_TO_READ& letter) {
  constexpr i32 NO_MATCH = 124;  // scores from here on do not speak for a reject
  CLASSIFIER_MODULE& pclass = set.slots[CHOICE::GTRUTH];
  if (!classset_get_module(set, CHOICE::GTRUTH)) return false;
  CHOICE_LIST& candidates = letter.letter.candidates;
  classifier_module_run(pclass, letter, candidates);
  for (const CHOICE* choice : candidates)
    if (choice->source == CHOICE::GTRUTH && (choice_code(*choice, 0) != CODE_REJECT || choice->score < NO_MATCH))
      return true;
  return false;
}

}  // namespace zenk
