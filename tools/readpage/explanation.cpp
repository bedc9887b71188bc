/*
 * Finds the printed word under a point of the file and builds the text that explains it. The
 * constructor picks the word and the reading it came from, begin() turns the engine's debug output
 * on for that place, and end() turns it off and gathers what was written. Between those two calls
 * the caller has to run the reading. They share nothing but process-wide state, the engine's
 * settings and ZENK_DEBUG_DIR, so two explanations cannot be under way at once.
 */
#include "tools/readpage/explanation.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <span>
#include <utility>

#include "host/base/strings.h"
#include "host/base/threshold.h"
#include "host/loading/page_reading.h"
#include "host/loading/text_sense.h"

namespace readpage {

using namespace zenk;

namespace {

// The pixel of the OCR image that shows this one of the file. Only the way back is known where lines were bent; it is
// near enough to a shift for a few steps to find the pixel.
std::pair<double, double> on_page(const CPage& page, double x, double y) {
  // The 3 by 3 matrix is stored column by column: m[0], m[3] and m[6] give x. Dividing by w allows
  // for perspective; with a last row of 0 0 1 it changes nothing.
  const auto& m = page.transform;
  const auto there = [&m](double px, double py) {
    const double w = m[2] * px + m[5] * py + m[8];
    return std::pair((m[0] * px + m[3] * py + m[6]) / w, (m[1] * px + m[4] * py + m[7]) / w);
  };
  std::pair<double, double> place = there(x, y);
  const double scale = page.GetEnhRatePre2Ocr();
  constexpr int STEPS = 4;
  // Each step takes the guess back to the file and compares where the matrix sends that point and
  // the wanted one. If the wanted point goes to 100 and the guess of 100 comes back as one that
  // goes to 97, the guess moves to 103.
  for (int i = 0; i < STEPS; ++i) {
    double back_x = place.first / scale, back_y = place.second / scale;
    page.TransPre2Or(back_x, back_y);
    const std::pair<double, double> wanted = there(x, y), reached = there(back_x, back_y);
    place.first += wanted.first - reached.first;
    place.second += wanted.second - reached.second;
  }
  return place;
}

struct PRINTED_WORD {
  std::size_t first = 0;  // letter of the page
  std::u16string text;    // empty: there is no word
  i32 reading = 0;
};

PRINTED_WORD word_at(CPage& page, FILE_POINT point) {
  const auto [x, y] = on_page(page, point.x, point.y);
  PRINTED_WORD found;
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> word) {
    tagRECT box = rect_of(word.front());
    for (const LETTER& letter : word) box = united(box, rect_of(letter));
    // Right and bottom edges are outside. The walk goes on after a hit, so where boxes overlap the
    // last word wins.
    if (x < box.left || x >= box.right || y < box.top || y >= box.bottom) return;
    // The span looks into the page's own letters, so the distance from their start is the index
    // that votes_on() searches for.
    found = {static_cast<std::size_t>(word.data() - page.GetLetters().letters().data()), {}, reading_of(word.front())};
    for (const LETTER& letter : word) found.text += static_cast<char16_t>(letter.code);
  });
  return found;
}

// What each reading has there, when they differ.
std::string votes_on(const PRINTED_WORD& word, const LoadReport& report) {
  const auto vote = std::ranges::find(report.votes, word.first, &WORD_VOTE::letter);
  if (vote == report.votes.end()) return {};
  std::string text = "The readings have voted on it, each with its chance to be right:\n";
  for (const WORD_VOTE::VOICE& voice : vote->voices) {
    char chance[16];
    std::snprintf(chance, sizeof chance, "  %3.0f %%  ", 100 * voice.chance);
    text +=
        chance + utf8(voice.text) + "  (" + name_of(report.readings[static_cast<std::size_t>(voice.reading)]) + ")\n";
  }
  return text;
}

}  // namespace

Explanation::Explanation(CPage& printed, const LoadReport& report, FILE_POINT point) : point_(point) {
  const PRINTED_WORD word = word_at(printed, point);
  // Without a word the index is still 0, so the first reading is taken and can be gone through all
  // the same.
  reading_ = report.readings.at(static_cast<std::size_t>(word.reading));
  if (reading_.as_wholes) reading_ = report.readings.front();  // whose letters left it in doubt
  if (word.text.empty()) return;
  heading_ = "Printed: " + utf8(word.text) + '\n' + votes_on(word, report) + "As it was read at " + name_of(reading_) +
             ":\n\n";
}

void Explanation::begin(const CPage& page) const {
  if (!std::getenv("ZENK_DEBUG_DIR")) {
    // mkdtemp() replaces the six X in place, so the string must be writable and holds the real
    // name afterwards.
    std::string folder = (std::filesystem::temp_directory_path() / "zenk-XXXXXX").string();
    if (mkdtemp(folder.data())) setenv("ZENK_DEBUG_DIR", folder.c_str(), 1);
  }
  // The image of this reading begins `top` rows down the file, so the point is moved up by as much
  // before it is mapped.
  const auto [x, y] = on_page(page, point_.x, point_.y - reading_.top);
  const std::string place = std::to_string(std::lround(x)) + ' ' + std::to_string(std::lround(y));
  set_value("debug_focus", place.c_str());
  set_value("show_debug_windows", "1");
  set_value("word_debug_letters", "1");
  for (const char* level : {"word_debug_control", "watch_debug_level", "dictionary_debug_level", "vp_join_debug_level",
                            "vectchop_debug_level", "prechop_debug_level"})
    set_value(level, "2");
}

std::string Explanation::end() const {
  set_value("show_debug_windows", "0");
  set_value("debug_focus", "");
  std::string text, files;
  for (const auto& entry : std::filesystem::directory_iterator(debug_folder())) {
    const std::string name = entry.path().filename().string();
    files += "  " + entry.path().string() + '\n';
    // Only these files go into the text; the others are just listed by path.
    if (!name.ends_with("WORD.txt")) continue;
    std::ifstream file(entry.path(), std::ios::binary);
    text.append(std::istreambuf_iterator<char>(file), {});
  }
  if (text.empty()) text = "no word was read there\n";
  return heading_ + text + "\nMore of it:\n" + files;
}

}  // namespace readpage
