#include "Engine/classifiers/csel/csel_engine.h"

#include <algorithm>

#include "Core/ocrclass/records/candidate.h"
#include "Engine/classifiers/csel/csel_state.h"
#include "host/base/log.h"

namespace zenk {
namespace {

constexpr u8 NO_ANSWER = 255;

// Later candidates count while they are nearly as sure as the first.
// No classifier proposes CODE_JOIN. Behind unsure answers for wide shapes it costs words in typewriting: .887 of them
// come out right, without it .889. From pcc, in place of a reject, it cost a word in a thousand of all pages.
// The keys of the votes keep their digit for it (LETTER_REC::JOIN_WANTED).
void finish_result(CSEL_RESULT& result) {
  constexpr int MORE_FOR_E = 13;  // 'e' with a closed or broken eye reads as 'c'
  const int cut_off = result[0].score * 15 / 10 + 6;
  const bool is_c = result[0].code == 'c';
  for (int i = 1; i < result.size();) {
    const CSEL_CANDIDATE& one = result[i];
    if (one.score < cut_off || (is_c && one.code == 'e' && one.score < cut_off + MORE_FOR_E))
      ++i;
    else
      result.erase(i);
  }
}

// What the shapes say, without a look at what was read before.
CSEL_RESULT score_shapes(const LANGUAGE_SHAPES& known, const GLYPH_FEATURES& features) {
  const SHAPE_TABLES& tables = known.shapes.tables();
  CSEL_RESULT result;
  std::array<SHAPE_MATCH, CSEL_RESULT::CAPACITY> matches;
  std::size_t count = 0;
  if (features.width > 0) count = known.shapes.find(features, choose_libset(known, features), matches);
  if (count == 0 || matches[0].distance > tables.limit) {
    result.push_back({CODE_REJECT, NO_ANSWER});
    return result;
  }
  for (const SHAPE_MATCH& match : std::span(matches).first(count)) {
    const i32 score = std::min(csel_score(tables, match.distance), 63);
    const u16 code = tables.classes[match.shape_class].code;
    result.push_back({code, static_cast<u8>(score)});
  }
  finish_result(result);
  return result;
}

}  // namespace

CSEL_ENGINE::CSEL_ENGINE() : state_(std::make_unique<CSEL_STATE>()) {}
CSEL_ENGINE::~CSEL_ENGINE() = default;

void csel_page_init(CSEL_ENGINE& engine, i32 language, i32 resolution) {
  CSEL_STATE& state = engine.state();
  state.read_before.start_page(resolution, language);
  if (state.language == language) return;
  state.language = -1, state.known = nullptr;
  auto known = state.languages.find(language);
  if (known == state.languages.end()) known = state.languages.emplace(language, csem_init(language)).first;
  state.language = language, state.known = &known->second;
}

CSEL_GLYPH csel_fill_result(const GLYPH_BITS& bits) { return {.bits = &bits, .features = glyph_features(bits)}; }

// There is no second look at what passes for a comma, point or hyphen: of 63,000 letters in unknown fonts 30 do.
CSEL_RESULT csel_classify_message(CSEL_ENGINE& engine, const CSEL_GLYPH& glyph) {
  CSEL_STATE& state = engine.state();
  if (!state.known) s_halt(735, "cs: data gft after EOP before NPG");
  const GLYPH_FEATURES& features = glyph.features;
  if (auto known = state.read_before.bquick_entry(features);
      known || (known = state.read_before.recent_match(features))) {
    CSEL_RESULT result;
    result.push_back(*known);
    return result;
  }
  const CSEL_RESULT result = score_shapes(*state.known, features);
  state.read_before.bquick_store(features, result);
  state.read_before.recent_push(features, result);
  return result;
}

i32 csel_classify_as_code(CSEL_ENGINE& engine, i32 code, const CSEL_GLYPH& glyph) {
  constexpr i32 RAW = 256, MOST_SCORE = 127;
  const LANGUAGE_SHAPES* const known = engine.state().known;
  if (!known || code < 0 || code >= CLASS_CODES || glyph.features.width == 0) return CSEL_NO_SCORE;
  const i16 shape_class = known->class_of[code];
  if (shape_class < 0) return CSEL_NO_SCORE;
  SHAPE_MATCH match;
  const SHAPE_SELECTION asked = known->shapes.select(SHAPE_CLASS_MASK().set(static_cast<std::size_t>(shape_class)));
  known->shapes.nearest(glyph.features, asked, {&match, 1});
  return RAW * std::min(csel_score(known->shapes.tables(), match.distance), MOST_SCORE);
}

}  // namespace zenk
