// All that a zlv engine knows. The slot owns one; every step is handed it.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "Engine/classifiers/zlv/records/char_info.h"
#include "Engine/classifiers/zlv/records/charset_table.h"
#include "Engine/classifiers/zlv/records/engine_options.h"
#include "Engine/classifiers/zlv/records/network.h"
#include "Engine/classifiers/zlv/records/template_set.h"
#include "Engine/classifiers/zlv/records/word_automaton.h"

namespace zenk {

struct ZLV_ENGINE {
  ZLV_ENGINE();
  ~ZLV_ENGINE();
  ZLV_ENGINE(const ZLV_ENGINE&) = delete;
  ZLV_ENGINE& operator=(const ZLV_ENGINE&) = delete;

  ZLV_PARAMS engine_params, classifier_params, page_params;
  i32 x_resolution = 300, y_resolution = 300;  // never 0
  bool vietnamese = false;                     // language switch A
  bool section_signs = false;                  // language switch B

  // Characters. `charset` is the current one, null before the shape file is read.
  std::vector<ZLV_TEXT> strings;                         // at most 256, of up to 4 codes
  std::map<i32, std::unique_ptr<ZLV_CHARSET>> charsets;  // by engine language; 0 has all
  ZLV_CHARSET* charset = nullptr;
  ZLV_CHARSET_TABLE charset_table;
  std::vector<ZLV_GROUP_ROW> groups;  // of the shape file

  // Shapes.
  std::array<ZLV_TEMPLATE_SET, 3> template_sets;    // ordinary letters, small ones, low resolution
  std::vector<ZLV_TEMPLATE_ENTRY> extra_templates;  // built in, for all sets
  ZLV_NETWORKS networks;

  // Words.
  std::map<i32, ZLV_WORD_MACHINE> models;  // by key
  std::vector<std::string> model_strings;
  std::array<i32, 23> language_numbers{};  // kept

  // Engine languages by selection; the one that is read with.
  std::map<i32, std::vector<i32>> selections;
  i32 last_selection = 255, active_selection = 0;

  u32 code_page() const { return classifier_params[ZLV_SHAPE_SET]; }  // 1252 for Western letters
};

}  // namespace zenk
