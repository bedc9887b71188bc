// Sorts letters by the template that they look most like: each group of templates gets a network of its own, which need
// only know what is taken for one of them.
#pragma once

#include <array>
#include <vector>

#include "Engine/classifiers/zlv/records/char_info.h"
#include "drawn/crew.h"
#include "tools/train/zlv/zlv_samples.h"

namespace zenk::train {

// For each sample the character of its best template; 0: none is near. `shapes` is a file with the templates.
std::vector<u16> match_templates(const std::vector<ZlvSample>& samples, const drawn::LetterSamples& letters,
                                 std::span<const u8> shapes, drawn::Crew& crew);

// Characters whose templates match the same letters come together, in groups from 1 on; 0: none.
std::array<u8, ZLV_CODES> group_templates(const std::vector<ZlvSample>& samples, const std::vector<u16>& matched,
                                          size_t groups);

}  // namespace zenk::train
