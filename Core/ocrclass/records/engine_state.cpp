/*
 * Defines the global engine state and fills parts of it for a job. The page's enabled languages
 * become a list, a set of script groups and marks for special letters, and the file path is stored
 * with its stem. Progress reports go to a callback held in the same state, whose answer can cancel
 * the job.
 */
#include "Core/ocrclass/records/engine_state.h"

#include <algorithm>

#include "host/base/strings.h"
#include "host/page/page.h"
#include "host/text/languages.h"
#include "thresholds/job_thresholds.h"

namespace zenk {
namespace {

// Of each script group.
constexpr u8 PRIMARY_LANGUAGES[18] = {0, 2, 1, 0, 10, 13, 3, 2, 5, 4, 7, 36, 9, 6, 11, 45, 30, 33};

}  // namespace

#ifdef __clang__  // its strings take their shape when the module is loaded
ENGINE_STATE the_engine_state;
#else
// constinit demands compile-time initialisation, so other static initialisers can already use the
// state.
constinit ENGINE_STATE the_engine_state;
#endif

void setup_enabled_languages() {
  ENGINE_STATE& state = engine_state();
  state.special_script = false;
  state.special_lang = 0;
  state.has_foreign_letters = false;
  state.lang_groups = 0;
  state.lang_list.clear();

  const LANG_ENA* enabled = state.page ? state.page->GetEnabledLanguages() : nullptr;
  for (u32 language = 0; enabled && language < LANGUAGE_NUMBERS; ++language) {
    if (enabled[language] != 1) continue;
    // Languages enter by rising number; the front and back tests at the end rely on that.
    state.lang_list.push_back(language);
    const LANGUAGE::GROUP group = language_row(static_cast<i32>(language)).group;
    const bool cyrillic = group == LANGUAGE::CYRILLIC;
    if (group == LANGUAGE::GREEK || cyrillic) {
      state.special_script = true;
      // With several such languages the last one wins, and numbers above LANG_RUSSIAN are lowered
      // to it.
      state.special_lang = std::min(static_cast<i32>(language), i32{LANG_RUSSIAN});
      state.lang_groups |= cyrillic ? LANG_GROUP_CYRILLIC : LANG_GROUP_GREEK;
    } else {
      state.lang_groups |= LANG_GROUP_LATIN;
    }
  }
  const bool has_vietnamese = std::ranges::find(state.lang_list, LANG_VIETNAMESE) != state.lang_list.end();
  state.has_foreign_letters = state.special_script || has_vietnamese;
  // The list is never left empty: language 0 stands in, though lang_groups stays 0.
  if (state.lang_list.empty()) {
    state.lang_list.push_back(0);
    return;
  }
  // Works only if Vietnamese has the highest number enabled; a later language at the back keeps
  // language 0 in the list.
  if (orv_vie_disables_eng && state.lang_list.front() == 0 && state.lang_list.back() == LANG_VIETNAMESE)
    state.lang_list.erase(state.lang_list.begin());
}

i32 language_script_group(u32 language) {
  return language < LANGUAGE_NUMBERS ? language_row(static_cast<i32>(language)).csel_set : 0;
}

u32 script_group_primary_language(u32 group) {
  return group < std::size(PRIMARY_LANGUAGES) ? PRIMARY_LANGUAGES[group] : 0;
}

void engine_set_file_name(const char* path) {
  ENGINE_STATE& state = engine_state();
  state.has_file_ = true;
  if (!path) {
    state.file_path_ = state.file_stem_ = "none";
    return;
  }
  state.file_path_ = path;
  const char* name = find_name(path);
  state.file_stem_.assign(name, find_ext(name));
}

u32 report_progress(i32 percent) {
  ENGINE_STATE& state = engine_state();
  if (!state.progress_callback) return 0;
  // The cap keeps 100 from being reported here: 100 is sent as 99.
  const PROGRESS_RECORD record{.stage = 4, .percent = std::min(percent, 99)};
  const u32 answer = state.progress_callback(&record, state.progress_context);
  // Any nonzero answer cancels and is also returned, so the caller can stop at once.
  if (answer) state.cancel(answer);
  return answer;
}

}  // namespace zenk
