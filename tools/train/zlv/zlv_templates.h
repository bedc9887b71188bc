// Chooses the letters that zlv keeps as templates.
#pragma once

#include <array>
#include <vector>

#include "Engine/classifiers/zlv/records/template_set.h"
#include "tools/train/zlv/zlv_samples.h"

namespace zenk::train {

// The sets for ordinary and for small letters. A letter further than `near` from all of its character's becomes one.
// The letters should be undamaged: what damage does to them is what the templates' limits are for.
std::array<ZLV_TEMPLATE_SET, 2> choose_zlv_templates(const std::vector<ZlvSample>& letters, i32 near);

}  // namespace zenk::train
