#include "tools/readpage/explanation.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <utility>

#include "host/base/strings.h"
#include "host/base/threshold.h"

namespace readpage {
namespace {

// The pixel of the OCR image that shows this one of the file. Only the way back is known where lines were bent; it is
// near enough to a shift for a few steps to find the pixel.
std::pair<double, double> on_page(const zenk::CPage& page, double x, double y) {
  const auto& m = page.transform;
  const auto there = [&m](double px, double py) {
    const double w = m[2] * px + m[5] * py + m[8];
    return std::pair((m[0] * px + m[3] * py + m[6]) / w, (m[1] * px + m[4] * py + m[7]) / w);
  };
  std::pair<double, double> place = there(x, y);
  const double scale = page.GetEnhRatePre2Ocr();
  constexpr int STEPS = 4;
  for (int i = 0; i < STEPS; ++i) {
    double back_x = place.first / scale, back_y = place.second / scale;
    page.TransPre2Or(back_x, back_y);
    const std::pair<double, double> wanted = there(x, y), reached = there(back_x, back_y);
    place.first += wanted.first - reached.first;
    place.second += wanted.second - reached.second;
  }
  return place;
}

}  // namespace

void begin_explanation(const zenk::CPage& page, const std::vector<int>& point) {
  if (!std::getenv("ZENK_DEBUG_DIR")) {
    std::string folder = (std::filesystem::temp_directory_path() / "zenk-XXXXXX").string();
    if (mkdtemp(folder.data())) setenv("ZENK_DEBUG_DIR", folder.c_str(), 1);
  }
  const auto [x, y] = on_page(page, point[0], point[1]);
  const std::string place = std::to_string(std::lround(x)) + ' ' + std::to_string(std::lround(y));
  zenk::set_value("debug_focus", place.c_str());
  zenk::set_value("show_debug_windows", "1");
  zenk::set_value("word_debug_letters", "1");
  for (const char* level : {"word_debug_control", "watch_debug_level", "dictionary_debug_level", "vp_join_debug_level",
                            "vectchop_debug_level", "prechop_debug_level"})
    zenk::set_value(level, "2");
}

std::string explanation() {
  std::string text, files;
  for (const auto& entry : std::filesystem::directory_iterator(zenk::debug_folder())) {
    const std::string name = entry.path().filename().string();
    files += "  " + entry.path().string() + '\n';
    if (!name.ends_with("WORD.txt")) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    text.append(std::istreambuf_iterator<char>(file), {});
  }
  if (text.empty()) text = "no word was read there\n";
  return text + "\nMore of it:\n" + files;
}

}  // namespace readpage
