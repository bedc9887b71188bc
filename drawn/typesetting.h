// Sets text: breaks paragraphs into lines, and says where on the page each glyph stands.
//
// Pango chooses the glyphs and their widths; the lines are broken here, since a line may be as short as a picture
// beside it leaves room for. All lengths are points of the page.
#pragma once

#include <pango/pangocairo.h>

#include <memory>
#include <span>
#include <unordered_map>
#include <vector>

#include "drawn/drawn_page.h"

namespace zenk::drawn {

enum class Turn : u8 { none, right, left };  // of a glyph, in quarter turns

struct SetGlyph {
  u32 glyph = 0;
  Point origin;
};

struct SetLetter {
  char32_t character = 0;
  i32 first_glyph = 0, glyphs = 0;
  i32 font = 0;
  Turn turn = Turn::none;
  bool starts_word = false;
  RGB8 colour;
};

struct SetLine {
  i32 first_letter = 0, letters = 0;
  Point from, to;  // as Line has them, in points
  f64 size = 0;
  Area strip;       // what the letters cover, from one end of the line to the other
  i32 stretch = 0;  // lines of equal width, one below the other, share this number
  bool starts_zone = false;
  i32 row = -1, column = -1;
  bool hyphenated = false, ends_paragraph = false;
};

struct SetUnderline {
  Point from, to;
  f64 width = 0;
};

struct SetFont {
  Font font;
  PangoFont* pango = nullptr;  // lives as long as the setter
};

class TextSetter {
 public:
  TextSetter();
  ~TextSetter();
  TextSetter(const TextSetter&) = delete;
  TextSetter& operator=(const TextSetter&) = delete;

  void set_text(const Text& text, std::span<const Area> obstacles);
  // Lines in the middle of the area's height, moved down by `shift`.
  void set_cell(const Area& area, const std::string& text, const Font& font, Align align, f64 shift, i32 row,
                i32 column);
  // Each letter in the middle of its place.
  void set_comb(const Comb& comb);

  // What was set so far.
  std::vector<SetLine> lines;
  std::vector<SetLetter> letters;
  std::vector<SetGlyph> glyphs;
  std::vector<SetUnderline> underlines;
  std::vector<SetFont> fonts;

 private:
  struct Cluster;
  struct Shaped;
  struct Frame;
  struct Fit;

  Shaped shape(const std::string& text, const Font& font, RGB8 colour, Direction direction);
  i32 font_number(PangoFont* font, const PangoFontDescription* base, PangoAttrList* markup, int byte);
  Fit fit_line(const Shaped& text, size_t from, f64 room) const;
  void set_line(const Shaped& text, const Fit& fit, const Shaped* label, const Frame& frame, f64 u, f64 baseline,
                f64 room, Align align);
  void put(const Shaped& text, const Cluster& cluster, const Frame& frame, f64 u, f64 baseline, bool starts_word);
  void end_line(SetLine& line, const Frame& frame, f64 from, f64 to, f64 baseline);
  void add_underline(const Cluster& cluster, const Frame& frame, f64 from, f64 to, f64 baseline);

  PangoFontMap* font_map_ = nullptr;
  PangoContext* context_ = nullptr;
  PangoAttrList* plain_ = nullptr;  // attributes of every text
  std::unordered_map<PangoFont*, i32> font_numbers_;
  i32 stretches_ = 0;
};

}  // namespace zenk::drawn
