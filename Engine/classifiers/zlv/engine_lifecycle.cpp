/*
 * Takes an engine from its first options to the point where glyphs may come, and back again.
 * Progress is kept as bits in classifier_params[ZLV_STATE]; starting and resetting stop when
 * zlv_check_operation refuses, while shutting down goes on regardless. Languages are chosen in two
 * steps: a selection is stored under a number, then activation makes that number the current one.
 * The resolution step comes last, because it builds the character sets from what has been read.
 */
#include "Engine/classifiers/zlv/engine_lifecycle.h"

#include "Engine/classifiers/zlv/records/language_charsets.h"
#include "Engine/classifiers/zlv/zlv_files.h"

namespace zenk {
namespace {

constexpr std::string_view VERSION_TEXT = "ZLV12.6f";
// Sets of several languages are numbered upwards from here, so the first gets 256 and stays clear
// of languages numbered up to 255.
constexpr i32 FIRST_SET_OF_LANGUAGES = 255;
constexpr i32 LOW_DPI = 230, LOW_DPI_MODE = 3;

void zlv_release_models(ZLV_ENGINE& engine) {
  zlv_release_language_data(engine);
  zlv_release_charset_table(engine);
  engine.selections.clear();
  engine.last_selection = FIRST_SET_OF_LANGUAGES;
  engine.active_selection = 0;
}

void forget_everything(ZLV_ENGINE& engine) {
  zlv_release_models(engine);
  for (ZLV_PARAMS* block : {&engine.engine_params, &engine.classifier_params, &engine.page_params}) block->reset();
  engine.classifier_params[ZLV_STATE] = 0;
}

bool has_sound_limits(const ZLV_PARAMS& params) {
  // Read as signed, so that -1 is recognised as no limit. Otherwise the reserve must be smaller
  // than the limit: 100 with a reserve of 99 passes, 100 with 100 does not.
  const i64 limit = static_cast<i32>(params[ZLV_MEMORY_LIMIT]), reserve = static_cast<i32>(params[ZLV_MEMORY_RESERVE]);
  constexpr i64 NO_LIMIT = -1;
  return limit == NO_LIMIT || (limit >= 1 && reserve >= 0 && reserve < limit);
}

// Options, limits, and the language that is there before any is chosen.
i32 start(ZLV_ENGINE& engine, std::span<const ZLV_OPTION> options) {
  for (const ZLV_OPTION& option : options)
    if (const i32 status = zlv_apply_option(option, engine.engine_params, 0); status != ZLV_OK) return status;
  if (!has_sound_limits(engine.engine_params)) return ZLV_BAD_LIMIT;
  constexpr i32 NO_LANGUAGE[] = {0};
  zlv_activate_languages(engine, zlv_select_languages(engine, NO_LANGUAGE));
  zlv_apply_option({.id = ZLV_VERSION, .text = VERSION_TEXT}, engine.classifier_params, 0);
  engine.classifier_params[17] = 1;
  engine.classifier_params[ZLV_MODE] = engine.engine_params[ZLV_START_MODE];
  engine.classifier_params[ZLV_STATE] = ZLV_STARTED;
  return ZLV_OK;
}

}  // namespace

i32 zlv_engine_init(ZLV_ENGINE& engine, std::span<const ZLV_OPTION> options) {
  if (const i32 status = zlv_check_operation(engine, ZLV_START); status != ZLV_OK) return status;
  forget_everything(engine);
  const i32 status = start(engine, options);
  // Options applied before the one that failed would otherwise stay in force.
  if (status != ZLV_OK) forget_everything(engine);
  return status;
}

i32 zlv_engine_shutdown(ZLV_ENGINE& engine) {
  const i32 status = zlv_check_operation(engine, ZLV_SHUT_DOWN);
  forget_everything(engine);
  return status;
}

i32 zlv_reset_language_state(ZLV_ENGINE& engine) {
  if (const i32 status = zlv_check_operation(engine, ZLV_FORGET_LANGUAGES); status != ZLV_OK) return status;
  zlv_release_language_data(engine);
  // The other state bits stay, so the engine still counts as started.
  engine.classifier_params[ZLV_STATE] &= ~u32{ZLV_HAS_SHAPES};
  return ZLV_OK;
}

// --- Languages ---

i32 zlv_select_languages(ZLV_ENGINE& engine, std::span<const i32> languages) {
  const i32 selection = languages.size() > 1 ? ++engine.last_selection : languages.empty() ? 0 : languages.front();
  // A list already stored under the number is kept, so choosing the same single language twice
  // changes nothing.
  engine.selections.try_emplace(selection, languages.begin(), languages.end());
  return selection;
}

void zlv_activate_languages(ZLV_ENGINE& engine, i32 selection) {
  engine.active_selection = selection;
  // The set of one language would refuse the letters of the others.
  const auto all = engine.charsets.find(0);
  if (engine.selections[selection].size() > 1 && all != engine.charsets.end()) zlv_select_charset(engine, *all->second);
}

void zlv_apply_resolution_options(ZLV_ENGINE& engine) {
  // One coarse axis is enough: 300 by 200 dpi counts as low.
  if (engine.x_resolution < LOW_DPI || engine.y_resolution < LOW_DPI)
    engine.page_params[ZLV_RESOLUTION_MODE] = LOW_DPI_MODE;
  zlv_build_language_charsets(engine);
  engine.classifier_params[ZLV_STATE] |= ZLV_RESOLUTION_SET;
  zlv_reset_page_counters(engine);
}

}  // namespace zenk
