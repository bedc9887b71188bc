#include "Orvel/display/records/display_controls.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "host/base/log.h"

namespace zenk {

namespace {

struct SWITCH {
  std::string_view name;
  u8 DISPLAY_CONTROLS::*value;
};
constexpr SWITCH SWITCHES[] = {{"boxes", &DISPLAY_CONTROLS::box_outlines},
                               {"statistics", &DISPLAY_CONTROLS::statistics},
                               {"regions", &DISPLAY_CONTROLS::regions},
                               {"clump_boxes", &DISPLAY_CONTROLS::clump_boxes},
                               {"outlines", &DISPLAY_CONTROLS::clump_outlines},
                               {"rules", &DISPLAY_CONTROLS::rules},
                               {"column_cuts", &DISPLAY_CONTROLS::column_cuts},
                               {"lines", &DISPLAY_CONTROLS::lines},
                               {"profiles", &DISPLAY_CONTROLS::profiles},
                               {"readings", &DISPLAY_CONTROLS::readings},
                               {"words", &DISPLAY_CONTROLS::words},
                               {"letters", &DISPLAY_CONTROLS::letters}};

struct CHOSEN {
  std::string_view name;
  i32 DISPLAY_CONTROLS::*value;
};
constexpr CHOSEN NUMBERS[] = {{"clump_label", &DISPLAY_CONTROLS::clump_label},
                              {"clump_colours", &DISPLAY_CONTROLS::clump_colours},
                              {"region_colours", &DISPLAY_CONTROLS::region_colours},
                              {"word_label", &DISPLAY_CONTROLS::word_label},
                              {"statistic", &DISPLAY_CONTROLS::statistic}};

bool set_control(DISPLAY_CONTROLS& controls, std::string_view name, i32 value) {
  if (name == "cuts") {
    std::ranges::fill(controls.cuts, static_cast<u8>(value != 0));
    return true;
  }
  for (const SWITCH& s : SWITCHES)
    if (s.name == name) return controls.*s.value = value != 0, true;
  for (const CHOSEN& n : NUMBERS)
    if (n.name == name) return controls.*n.value = value, true;
  return false;
}

}  // namespace

DISPLAY_CONTROLS display_controls_of(std::string_view list) {
  DISPLAY_CONTROLS controls;
  while (!list.empty()) {
    const std::string_view item = list.substr(0, list.find(','));
    list.remove_prefix(std::min(item.size() + 1, list.size()));
    const std::size_t equals = std::min(item.find('='), item.size());
    i32 value = 1;
    if (equals < item.size()) std::from_chars(item.data() + equals + 1, item.data() + item.size(), value);
    if (!item.empty() && !set_control(controls, item.substr(0, equals), value))
      ZENK_LOG(LOG_JOB, 1, "page_views: \"%s\" is no view", std::string(item).c_str());
  }
  return controls;
}

}  // namespace zenk
