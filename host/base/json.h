// Texts for pages in a browser.
#pragma once

#include <string>
#include <string_view>

namespace zenk {

std::string json_string(std::string_view text);  // in quotes; UTF-8 stays as it is

}  // namespace zenk
