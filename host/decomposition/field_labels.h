// The labels of a form: boxes to fill in stand one below the other, each with a few words on its left.
#pragma once

#include <optional>
#include <span>

#include "host/base/geometry.h"
#include "host/image/image.h"

namespace zenk {

// Where the labels begin. None unless nearly all boxes have one, with paper between them, as running text has not.
std::optional<i32> find_field_labels(const CImage& bw, std::span<const tagRECT> boxes);

}  // namespace zenk
