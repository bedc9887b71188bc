/*
 * Writes each division of a level into a text list, and each block into both the list and a
 * picture, with its number and its path of parts. The open divisions form a stack: begin pushes,
 * next counts up the innermost, end pops. So next and end need an open division, and calls must
 * nest.
 */
#include "Core/ocrclass/regions/reading/reading_view.h"

#include <string>

#include "Core/ocrclass/records/region.h"
#include "host/image/debug_window.h"

namespace zenk {

// Both are defined here because destroying the window pointers needs the complete MANWIN.
READING_VIEW::READING_VIEW() = default;
READING_VIEW::~READING_VIEW() = default;

std::unique_ptr<READING_VIEW> READING_VIEW::create(const I2BOX& level) {
  std::unique_ptr<MANWIN> picture = MANWIN::create_window("reading order", level);
  if (!picture) return nullptr;
  std::unique_ptr<READING_VIEW> view(new READING_VIEW);
  view->picture_ = std::move(picture);
  view->picture_->text_size(static_cast<f32>(level.height()) / 60);
  view->list_ = MANWIN::create_text_window("reading order");
  view->list_->textf("\n--- %d %d to %d %d ---\n", level.x0, level.y0, level.x1, level.y1);
  return view;
}

std::string READING_VIEW::path() const {
  std::string path;
  for (const i32 part : parts_) path.append(path.empty() ? "" : ".").append(std::to_string(part));
  return path;
}

void READING_VIEW::begin(const char* rule, std::size_t parts) {
  // Taken before the push, so the line names the part that is being divided.
  const std::string within = path();
  list_->textf("%s%s%zu parts: %s\n", within.c_str(), within.empty() ? "" : " ", parts, rule);
  // Stays 0 until next() makes it 1 for the first part.
  parts_.push_back(0);
}

void READING_VIEW::next() { ++parts_.back(); }
void READING_VIEW::end() { parts_.pop_back(); }

void READING_VIEW::put(const POLY_REGN& region) {
  constexpr i32 RED = 3, BLUE = 7;
  const I2BOX& box = region.box;
  const std::string where = path();
  ++read_;
  list_->textf("%s  block %d: type %u, %d %d to %d %d\n", where.c_str(), read_, region.type, box.x0, box.y0, box.x1,
               box.y1);
  picture_->pen_color(BLUE);
  picture_->rectangle(box);
  picture_->text_color(RED);
  picture_->move(box.x0, (box.y0 + box.y1) / 2);
  picture_->textf("%d: %s", read_, where.c_str());
}

}  // namespace zenk
