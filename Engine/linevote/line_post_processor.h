// Cuts back rules that run on beyond the rule that crosses them, where that stretch is none: it runs through a word, or
// the image shows no line there.
#pragma once

#include <array>
#include <vector>

#include "Engine/linevote/oriented_line.h"

namespace zenk {

struct PP_CROSSING {
  i32 along = 0, across = 0;  // seen along the line that is crossed
  u16 width = 0;              // of the other line
};

struct PP_LINE {
  RLINE line;                          // oriented
  std::vector<PP_CROSSING> crossings;  // in their order along the line
};

class LinePostProcessor {
 public:
  enum SIDE { START, END };

  explicit LinePostProcessor(CPage& page);

  // Cuts the lines. They stay with this object until write_back.
  void Run();
  // Puts them into the page in place of its own: upright ones first, the last one ahead. Those that were cut to nothing
  // are gone, and so are lines without a direction.
  void write_back();

  // Each line of that direction with what crosses it. Costs what the lines and their crossings are, and a search each.
  void FindCrossings(int direction);
  void TrimEnds(int direction);

  // Ink and paper on both sides of a point of the image, up to the line's edges and a little further.
  struct ACROSS {
    i32 gap[2] = {}, ink[2] = {};
  };
  ACROSS MeasureAcrossVertical(i32 x, i32 y, u16 width) const { return measure_across(y, x, width, UPRIGHT); }
  ACROSS MeasureAcrossHorizontal(i32 x, i32 y, u16 width) const { return measure_across(x, y, width, LEVEL); }
  void ShowLinesAndRects() const;

 private:
  bool ChopVerticalEnd(std::size_t line, std::size_t crossing, SIDE side) {
    return chop_end(UPRIGHT, line, crossing, side);
  }
  bool ChopHorizontalEnd(std::size_t line, std::size_t crossing, SIDE side) {
    return chop_end(LEVEL, line, crossing, side);
  }
  bool chop_end(int direction, std::size_t line, std::size_t crossing, SIDE side);
  bool OvershootCrossesWord(const RLINE& line, const PP_CROSSING& at, int direction, SIDE side) const;
  bool image_ends_there(const PP_LINE& line, std::size_t crossing, int direction, SIDE side) const;
  ACROSS measure_across(i32 along, i32 across, u16 width, int direction) const;
  void trim(int direction, std::size_t line);

  CPage& page_;
  const CImage* const image_;
  std::array<std::vector<PP_LINE>, 2> lines_;  // by direction, from the first to the last across
  std::array<std::vector<tagRECT>, 2> words_;  // of the page's letters, oriented for each
};

}  // namespace zenk
