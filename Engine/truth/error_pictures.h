// Pictures of what was misread, for who wants to improve the classifiers: the page with its errors, and sheets of the
// misread words with what they say and what was read, those with the same confusion side by side.
#pragma once

#include <vector>

#include "Engine/truth/difference_report.h"

namespace zenk {

class CImage;

void show_errors(const CImage& image, DIFF_ALL& set, const std::vector<TEXT_ERROR>& errors);

}  // namespace zenk
