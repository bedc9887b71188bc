/*
 * Runs the zlv engine as a classifier. The control entry compares resolution and languages with
 * those in use and reloads the engine's data files only on a change. Loading picks one group of
 * languages, reads its shapes, and then reads or selects each language that fits them. For
 * reading, the letter's bitmap is converted to the engine's pixels and runs, and the candidates
 * that come back are spelled out in Unicode with their scores turned round. One ZLV_MODULE, shared
 * by all entries, holds the state.
 */
#include <algorithm>
#include <array>
#include <memory>
#include <span>
#include <vector>

#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Engine/classifiers/modules/modules.h"
#include "Engine/classifiers/zlv/engine_lifecycle.h"
#include "Engine/classifiers/zlv/recognize_glyph.h"
#include "Engine/classifiers/zlv/zlv_files.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

// `languages` is the list last asked for, against which zlv_slot_control detects a change.
// `last_file` is set before the file is opened, so after a failure it names the file at fault.
struct ZLV_MODULE {
  ZLV_ENGINE engine;
  bool is_loaded = false;
  std::vector<u32> languages;  // of the host
  std::string last_file;       // that it read, or could not read
};

// --- Languages ---

// By LANGUAGE::GROUP. Languages of one group share a code page, and with it the shapes.
struct GROUP {
  int code_page;  // of the host
  const char* shapes;
};
// Indexed by group number, so the order must follow LANGUAGE::GROUP.
constexpr GROUP GROUPS[] = {{2, "latin1.shp"}, {6, "latin2.shp"}, {7, "turkish.shp"},
                            {5, "greek.shp"},  {8, "baltic.shp"}, {9, "cyrillic.shp"}};

bool has(std::span<const u32> languages, u32 language) {
  return std::ranges::find(languages, language) != languages.end();
}

// The one with most of the languages; on a tie the later, whose letters include those of plain English.
int group_of(std::span<const u32> languages) {
  std::array<int, std::size(GROUPS)> counts{};
  for (const LANGUAGE& row : all_languages())
    counts[row.group] += row.zlv != 0 && has(languages, static_cast<u32>(row.number));
  // Group 0 is the answer when no language counts. The test for more than zero is needed because
  // of the >=: without it, empty groups would tie and the last would win. Counts of 1, 0, 0, 1, 0,
  // 0 give group 3.
  int best = 0;
  for (int group = 1; group < static_cast<int>(counts.size()); ++group)
    if (counts[static_cast<std::size_t>(group)] > 0 &&
        counts[static_cast<std::size_t>(group)] >= counts[static_cast<std::size_t>(best)])
      best = group;
  return best;
}

// Opens a file of the data folder and has it read. Below 1: no such file, or a damaged one.
template <class Reader>
i32 read_file(ZLV_MODULE& module, const std::string& name, Reader read) {
  CIoFileObj file;
  module.last_file = zTorGetDataPathU8() + name;
  const i32 status = file.Open(module.last_file) ? read(module.engine, file) : i32{ZLV_BAD_FILE};
  // Only a negative status is logged, though callers that need a number also give up on 0.
  if (status < 0) ZENK_LOG(LOG_GENERAL, 1, "zlv: %s is missing or damaged (%d)\n", name.c_str(), status);
  return status;
}

bool zlv_slot_setup_languages(ZLV_MODULE& module) {
  constexpr std::size_t MOST_LANGUAGES = 10;
  constexpr i32 ENGLISH = 1;
  ZLV_ENGINE& engine = module.engine;
  const int group = group_of(module.languages);
  engine.vietnamese = has(module.languages, LANG_VIETNAMESE);
  engine.section_signs = has(module.languages, LANG_NO_RECOGNITION);
  // The shapes come first: they decide which languages can be used at all.
  if (read_file(module, GROUPS[group].shapes, zlv_load_shape_file) < 1) return false;
  std::vector<i32> numbers;
  for (const LANGUAGE& row : all_languages()) {
    const bool is_wanted = row.zlv != 0 && has(module.languages, static_cast<u32>(row.number));
    // Languages beyond the tenth are passed over without an error.
    if (!is_wanted || numbers.size() == MOST_LANGUAGES) continue;
    // A language without a file of its own is selected by this number; for the others the number
    // returned by the reader takes its place.
    i32 number = row.zlv;
    if (row.zlv_file) {
      // English can accompany every group, but beside other shapes it needs a file of its own.
      // With Greek and English the Greek shapes win the tie, and English is read from
      // asciieng.lng.
      const bool is_foreign_english = row.number == LANG_ENGLISH && group != LANGUAGE::WESTERN;
      if (row.group != group && !is_foreign_english) continue;  // its letters are none of these shapes
      number = read_file(module, is_foreign_english ? "asciieng.lng" : row.zlv_file, zlv_load_language_file);
      // One unreadable language file makes the whole setup fail, not just that language.
      if (number < 1) return false;
    }
    numbers.push_back(number);
  }
  if (numbers.empty()) numbers.push_back(ENGLISH);
  zlv_activate_languages(engine, zlv_select_languages(engine, numbers));
  return true;
}

// --- Starting ---

bool load(ZLV_MODULE& module) {
  ZLV_ENGINE& engine = module.engine;
  constexpr ZLV_OPTION START[] = {{ZLV_START_MODE, 2}};
  constexpr ZLV_OPTION PAGE[] = {{26, 3}, {ZLV_USES_NETWORKS, 1}, {ZLV_RESOLUTION_MODE, 1}};
  if (zlv_engine_init(engine, START) != ZLV_OK) return false;
  zlv_set_options(engine, PAGE);
  if (read_file(module, "charsettable.chr", zlv_load_charset_table) == ZLV_OK && zlv_slot_setup_languages(module)) {
    zlv_apply_resolution_options(engine);
    return true;
  }
  // Undoes the successful start, so that a later control call can begin again from
  // zlv_engine_init.
  zlv_engine_shutdown(engine);
  return false;
}

// A resolution of zero or an empty language list means no change. The first call loads; the same
// settings again do nothing; another resolution shuts the engine down and loads anew. After a
// failed load is_loaded stays false, so the next call tries again.
u32 zlv_slot_control(ZLV_MODULE& module, const CLASSIFIER_SETTINGS& settings) {
  bool changed = !module.is_loaded;
  if (const i32 resolution = static_cast<i32>(settings.resolution); resolution > 0) {
    changed |= resolution != module.engine.x_resolution;
    module.engine.x_resolution = module.engine.y_resolution = resolution;
  }
  if (!settings.languages.empty()) {
    std::vector<u32> languages(settings.languages.begin(), settings.languages.end());
    // Done before the comparison: the stored list lacks English too, and would otherwise differ on
    // every call.
    if (zlv_vie_disables_eng && has(languages, LANG_VIETNAMESE)) std::erase(languages, u32{LANG_ENGLISH});
    changed |= languages != module.languages;
    module.languages = std::move(languages);
  }
  if (changed) {
    if (module.is_loaded) zlv_engine_shutdown(module.engine);
    module.is_loaded = load(module);
  }
  return module.is_loaded ? CHOICE::ZLV : CHOICE::UNKNOWN;
}

// --- Reading ---

ZLV_GLYPH_CONTEXT glyph_of(const LETTER_REC& letter, const PIXELS& image) {
  // The engine's edges include the last row and column, hence the - 1: y0 100 with 20 rows gives
  // bottom 119.
  ZLV_GLYPH_CONTEXT glyph{.top = letter.box.y0,
                          .bottom = static_cast<i16>(letter.box.y0 + image.y_size() - 1),
                          .left = letter.box.x0,
                          .right = static_cast<i16>(letter.box.x0 + image.x_size() - 1),
                          .image = ZLV_IMAGE(image.x_size(), image.y_size())};
  // The whole letter is entered as a single part. The reference stays valid because no further
  // part is added.
  ZLV_GLYPH_PART& part = glyph.parts.emplace_back(
      ZLV_GLYPH_PART{.top = glyph.top, .bottom = glyph.bottom, .left = glyph.left, .right = glyph.right});
  for (i32 y = 0; y < glyph.image.height; ++y) {
    const u8* bits = image.image_data(0, y);
    u8* row = glyph.image.row(y);
    for (i32 x = 0; x < glyph.image.width; ++x) {
      // The leftmost pixel is the highest bit of its byte: column 10 is bit 5 of byte 1.
      if (!(bits[x / 8] >> (7 - x % 8) & 1)) continue;
      const i16 column = static_cast<i16>(glyph.left + x);
      // Ink directly to the left extends the current run; otherwise a new one begins. With left at
      // 0, ink in columns 3, 4 and 7 makes the runs 3 to 4 and 7 to 7.
      if (x > 0 && row[x - 1])
        part.runs.back().last = column;
      else
        part.runs.push_back({static_cast<i16>(glyph.top + y), column, column});
      row[x] = 1;
      ++glyph.ink;
    }
  }
  part.ink = glyph.ink;
  return glyph;
}

// What an answer spells. A vulgar fraction is three characters to the rest of the engine.
std::vector<u16> text_of(const ZLV_ENGINE& engine, const ZLV_TEXT& codes) {
  std::vector<u16> text;
  for (const u8 code : codes) {
    // These three codes are fractions only in code page 1252: 0xBD has index 1 and becomes 1/2.
    // Elsewhere they go through the charset like the rest, where codes that are unknown or below
    // the space are dropped.
    if (code >= 0xBC && code <= 0xBE && engine.code_page() == 1252) {
      constexpr u16 FRACTIONS[][3] = {{'1', '/', '4'}, {'1', '/', '2'}, {'3', '/', '4'}};
      const auto& fraction = FRACTIONS[code - 0xBC];
      text.insert(text.end(), std::begin(fraction), std::end(fraction));
    } else if (const ZLV_CHAR_INFO* info = engine.charset->info(code); info && info->unicode >= ' ') {
      text.push_back(info->unicode);
    }
  }
  return text;
}

i32 zlv_slot_classify_letter(ZLV_ENGINE& engine, const LETTER_TO_READ& letter, const PIXELS& image,
                             CHOICE_LIST& found) {
  constexpr i32 MODE = 2;
  const CLUMP* clump = letter.letter.first_clump;
  // The four writing lines come from the clump, so a letter without one cannot be read here.
  if (!clump || image.empty()) return 0;
  ZLV_GLYPH_CONTEXT glyph = glyph_of(letter.letter, image);
  const bool is_more = zlv_recognize_glyph(engine, glyph, MODE, true,
                                           {clump->cap_line, clump->x_line, clump->baseline, clump->descender_line});
  i32 count = 0;
  for (const ZLV_CANDIDATE& candidate : glyph.candidates) {
    const std::vector<u16> text = text_of(engine, candidate.codes);
    if (text.empty()) continue;
    // The engine's best is high, a choice's best is low: 1000 becomes 0 and 600 becomes 50. The
    // first engine code is kept as the class code, by which lp_source_confidence looks up the raw
    // score.
    CHOICE choice = choice_init_codes(CHOICE::ZLV, (1000 - candidate.score) / 8, text, candidate.codes[0]);
    // Applies to all candidates of the glyph; lp_agreement leaves choices marked this way out of
    // its votes.
    choice.set(CHOICE::NNRej, is_more);
    choice_list_add(found, choice);
    ++count;
  }
  return count;
}

}  // namespace

CLASSIFIER_ENTRIES zlv_module() {
  // Each lambda holds a share, so the engine lives until the last copy of the entries is gone.
  const auto module = std::make_shared<ZLV_MODULE>();
  return {.control = [module](const CLASSIFIER_SETTINGS& settings) { return zlv_slot_control(*module, settings); },
          .trained_file = [module] { return module->last_file; },
          .classify_image =
              [module](const LETTER_TO_READ& letter, const PIXELS& image, CHOICE_LIST& found) {
                return zlv_slot_classify_letter(module->engine, letter, image, found);
              },
          .shutdown =
              [module] {
                // Clearing the flag makes a second shutdown harmless and lets a later control call
                // load again.
                if (module->is_loaded) zlv_engine_shutdown(module->engine);
                module->is_loaded = false;
              }};
}

}  // namespace zenk
