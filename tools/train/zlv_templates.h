// Chooses the letters that zlv keeps as templates.
#pragma once

#include <vector>

#include "Engine/classifiers/zlv/records/template_set.h"
#include "drawn/crew.h"
#include "tools/train/zlv_samples.h"

namespace zenk::train {

// At most `most` of each ASCII character, and half as many of the others. Letters of a character are gathered around
// those that are nearest to most; such a one is a template, and its limit is what most of those around it keep.
ZLV_TEMPLATE_SET fit_zlv_templates(const std::vector<const ZlvSample*>& samples, size_t most, drawn::Crew& crew);

}  // namespace zenk::train
