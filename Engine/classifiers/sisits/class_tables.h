// The classes of characters that have a rule set each, in the order in which they are asked.
#pragma once

#include <array>

#include "Engine/classifiers/sisits/records/verdict.h"

namespace zenk {

struct CHARACTER_CLASS {
  std::string_view label;  // its characters, in the classifier's codes
  VERIFIER verify;
};
inline constexpr std::size_t CHARACTER_CLASSES = 89;
extern const std::array<CHARACTER_CLASS, CHARACTER_CLASSES> character_classes;

}  // namespace zenk
