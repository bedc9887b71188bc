#include "drawn/typesetting.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>

#ifdef __SANITIZE_ADDRESS__
// Fontconfig keeps offsets where others keep pointers, so the leak check does not see that its patterns are in use.
extern "C" const char* __lsan_default_suppressions();
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig"; }
#endif

namespace zenk::drawn {
namespace {

constexpr f64 kAscent = 0.8;         // of the font size: from a line's top to its baseline, before leading
constexpr f64 kLetterTop = 0.75;     // of the font size: height of tall letters over the baseline
constexpr f64 kLetterBottom = 0.25;  // and depth of low ones
constexpr f64 kNarrowest = 5;        // font sizes; a line is not set beside a picture in less room
constexpr f64 kWidestSpace = 4;      // times its own width; a line that needs more stays ragged
constexpr f64 kStackedPitch = 1.05;  // font sizes from letter to letter, one below the other
constexpr f64 kCellLeading = 1.15;   // font sizes between the lines of a table's cell
constexpr f64 kLabelGap = 0.6;       // font sizes between a list item's label and its text
constexpr char32_t kSoftHyphen = 0xad;

f64 points(i32 pango_units) { return static_cast<f64>(pango_units) / PANGO_SCALE; }

struct FreeLater {
  void operator()(PangoFontDescription* d) const { pango_font_description_free(d); }
  void operator()(PangoAttrList* l) const { pango_attr_list_unref(l); }
  void operator()(PangoGlyphString* g) const { pango_glyph_string_free(g); }
  void operator()(PangoFontMetrics* m) const { pango_font_metrics_unref(m); }
  void operator()(char* s) const { g_free(s); }
};
template <class T>
using Held = std::unique_ptr<T, FreeLater>;

Held<PangoFontDescription> description_of(const Font& font) {
  // Read as text, so that width and weight may be part of the name, as in "DejaVu Sans Condensed" and "Lato Light".
  Held<PangoFontDescription> d(pango_font_description_from_string(font.family.c_str()));
  pango_font_description_set_absolute_size(d.get(), font.size * PANGO_SCALE);
  if (font.bold) pango_font_description_set_weight(d.get(), PANGO_WEIGHT_BOLD);
  pango_font_description_set_style(d.get(), font.italic ? PANGO_STYLE_ITALIC : PANGO_STYLE_NORMAL);
  return d;
}

Font font_of(PangoFontDescription& d) {
  Font font;
  font.size = points(pango_font_description_get_size(&d));
  font.bold = pango_font_description_get_weight(&d) >= PANGO_WEIGHT_SEMIBOLD;
  font.italic = pango_font_description_get_style(&d) != PANGO_STYLE_NORMAL;
  pango_font_description_unset_fields(
      &d, static_cast<PangoFontMask>(PANGO_FONT_MASK_SIZE | PANGO_FONT_MASK_WEIGHT | PANGO_FONT_MASK_STYLE));
  font.family = Held<char>(pango_font_description_to_string(&d)).get();
  return font;
}

std::string name_of(const Font& font) {
  return "'" + font.family + (font.bold ? " Bold" : "") + (font.italic ? " Italic" : "") + "'";
}

// What the markup says about a run of text.
struct RunStyle {
  bool underlined = false;
  f64 rise = 0;
  RGB8 colour;

  RunStyle(const GSList* attributes, RGB8 ink) : colour(ink) {
    for (; attributes; attributes = attributes->next) {
      auto* a = static_cast<PangoAttribute*>(attributes->data);
      if (const PangoAttrInt* number = pango_attribute_as_int(a)) {
        if (a->klass->type == PANGO_ATTR_UNDERLINE) underlined = number->value != PANGO_UNDERLINE_NONE;
        if (a->klass->type == PANGO_ATTR_RISE) rise = points(number->value);
      } else if (const PangoAttrColor* c = pango_attribute_as_color(a)) {
        if (a->klass->type == PANGO_ATTR_FOREGROUND)
          colour = {static_cast<u8>(c->color.red >> 8), static_cast<u8>(c->color.green >> 8),
                    static_cast<u8>(c->color.blue >> 8)};
      }
    }
  }
};

}  // namespace

// --- From text to clusters: a letter with all its glyphs, or a space ---

struct TextSetter::Cluster {
  char32_t character = 0;
  u32 first_glyph = 0, glyphs = 0;
  f64 width = 0;   // that it takes of the line
  f64 across = 0;  // its own; differs for stacked letters only
  i32 font = 0;
  f64 rise = 0;
  RGB8 colour;
  bool space = false, underlined = false;
  bool may_break = false;  // a line may begin here
  i32 hyphen = -1;         // of a soft hyphen: what is drawn where the word is broken, in `hyphens`
};

struct TextSetter::Shaped {
  struct Glyph {
    u32 glyph = 0;
    Point offset;
  };
  std::vector<Cluster> clusters;
  std::vector<Glyph> glyphs;
  std::vector<Cluster> hyphens;

  // Appends the clusters of a run. There is one for each character, so that both can be counted alike.
  void add(const char* run, int length, const PangoGlyphString& shape, const Cluster& model, const Font& font) {
    for (int i = 0; i < shape.num_glyphs;) {
      const int start = shape.log_clusters[i];
      const int end = static_cast<int>(g_utf8_next_char(run + start) - run);
      Cluster c = model;
      c.first_glyph = static_cast<u32>(glyphs.size());
      c.character = g_utf8_get_char(run + start);
      for (; i < shape.num_glyphs && shape.log_clusters[i] == start; ++i) {
        const PangoGlyphInfo& g = shape.glyphs[i];
        if (g.glyph & PANGO_GLYPH_UNKNOWN_FLAG)
          throw std::runtime_error("the font " + name_of(font) + " has no letter '" +
                                   std::string(run + start, run + end) + "'");
        if (g.glyph != PANGO_GLYPH_EMPTY)
          glyphs.push_back({g.glyph, {c.width + points(g.geometry.x_offset), points(g.geometry.y_offset)}});
        c.width += points(g.geometry.width);
      }
      c.glyphs = static_cast<u32>(glyphs.size()) - c.first_glyph;
      c.across = c.width;
      clusters.push_back(c);
      const int next = i < shape.num_glyphs ? shape.log_clusters[i] : length;
      if (next != end)
        throw std::runtime_error("the font " + name_of(font) + " draws several letters as one: '" +
                                 std::string(run + start, run + next) + "'");
    }
  }
};

TextSetter::TextSetter() : font_map_(pango_cairo_font_map_new()) {
  pango_cairo_font_map_set_resolution(PANGO_CAIRO_FONT_MAP(font_map_), 72);
  context_ = pango_font_map_create_context(font_map_);
  // Without hinting widths are those of the outlines, whatever the machine's settings.
  cairo_font_options_t* options = cairo_font_options_create();
  cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
  cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
  cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
  pango_cairo_context_set_font_options(context_, options);
  cairo_font_options_destroy(options);
  pango_context_set_round_glyph_positions(context_, FALSE);
  pango_context_set_language(context_, pango_language_from_string("en"));
  pango_context_set_base_dir(context_, PANGO_DIRECTION_LTR);
  plain_ = pango_attr_list_new();
  pango_attr_list_insert(plain_, pango_attr_fallback_new(FALSE));
  // One glyph for each letter, so that each has a box of its own.
  pango_attr_list_insert(plain_, pango_attr_font_features_new("liga=0, clig=0"));
}

TextSetter::~TextSetter() {
  for (const SetFont& font : fonts) g_object_unref(font.pango);
  pango_attr_list_unref(plain_);
  g_object_unref(context_);
  g_object_unref(font_map_);
}

// Numbers the font, and refuses one that the machine has put in the place of a missing one. What was asked for is the
// text's own font with the markup at that byte.
i32 TextSetter::font_number(PangoFont* font, const PangoFontDescription* base, PangoAttrList* markup, int byte) {
  Held<PangoFontDescription> wanted(pango_font_description_copy(base));
  if (markup) {
    PangoAttrIterator* at = pango_attr_list_get_iterator(markup);
    int start = 0, end = 0;
    do {
      pango_attr_iterator_range(at, &start, &end);
    } while (end <= byte && pango_attr_iterator_next(at));
    pango_attr_iterator_get_font(at, wanted.get(), nullptr, nullptr);
    pango_attr_iterator_destroy(at);
  }
  const Font asked = font_of(*wanted);
  const auto [entry, is_new] = font_numbers_.try_emplace(font, static_cast<i32>(fonts.size()));
  if (is_new) {
    Held<PangoFontDescription> got(pango_font_describe_with_absolute_size(font));
    g_object_ref(font);
    fonts.push_back({font_of(*got), font});
  }
  const Font& found = fonts[static_cast<size_t>(entry->second)].font;
  if (found.family != asked.family || found.bold != asked.bold || found.italic != asked.italic)
    throw std::runtime_error("the font " + name_of(asked) + " is not installed (the machine offers " + name_of(found) +
                             "); the packages fonts-liberation2 and fonts-dejavu-extra hold those of the pages here");
  return entry->second;
}

TextSetter::Shaped TextSetter::shape(const std::string& source, const Font& font, RGB8 colour, Direction direction) {
  Shaped shaped;
  if (source.empty()) return shaped;
  Held<PangoFontDescription> base = description_of(font);
  pango_context_set_font_description(context_, base.get());

  Held<char> composed(g_utf8_normalize(source.c_str(), -1, G_NORMALIZE_NFC));
  if (!composed) throw std::runtime_error("text that is not UTF-8: " + source);
  Held<PangoAttrList> attributes;
  if (std::strpbrk(composed.get(), "<&")) {
    GError* error = nullptr;
    PangoAttrList* list = nullptr;
    char* text = nullptr;
    if (!pango_parse_markup(composed.get(), -1, 0, &list, &text, nullptr, &error)) {
      const std::string why = error->message;
      g_error_free(error);
      throw std::runtime_error("markup: " + why);
    }
    composed.reset(text);
    attributes.reset(list);
    pango_attr_list_insert(list, pango_attr_fallback_new(FALSE));
    pango_attr_list_insert(list, pango_attr_font_features_new("liga=0, clig=0"));
  }
  const char* text = composed.get();
  const int length = static_cast<int>(std::strlen(text));
  std::vector<PangoLogAttr> breaks(static_cast<size_t>(g_utf8_strlen(text, length)) + 1);
  pango_get_log_attrs(text, length, 0, pango_context_get_language(context_), breaks.data(),
                      static_cast<int>(breaks.size()));

  GList* items = pango_itemize(context_, text, 0, length, attributes ? attributes.get() : plain_, nullptr);
  // Freed on every way out; the fonts stay with the font map.
  struct Items {
    GList* list;
    ~Items() {
      g_list_free_full(list, [](void* item) { pango_item_free(static_cast<PangoItem*>(item)); });
    }
  } owner{items};

  for (GList* node = items; node; node = node->next) {
    auto* item = static_cast<PangoItem*>(node->data);
    if (!item->analysis.font) throw std::runtime_error("the font " + name_of(font) + " is not installed");
    const i32 number = font_number(item->analysis.font, base.get(), attributes.get(), item->offset);
    const RunStyle style(item->analysis.extra_attrs, colour);
    const Cluster model{.font = number, .rise = style.rise, .colour = style.colour, .underlined = style.underlined};
    const char* run = text + item->offset;
    Held<PangoGlyphString> glyphs(pango_glyph_string_new());
    pango_shape_full(run, item->length, text, length, &item->analysis, glyphs.get());
    const size_t first = shaped.clusters.size();
    shaped.add(run, item->length, *glyphs, model, fonts[number].font);

    i32 hyphen = -1;
    for (size_t i = first; i < shaped.clusters.size(); ++i) {
      Cluster& c = shaped.clusters[i];
      c.space = breaks[i].is_white;
      c.may_break = breaks[i].is_line_break;
      if (direction == Direction::stacked) c.width = fonts[number].font.size * (c.space ? 0.5 : kStackedPitch);
      if (c.character != kSoftHyphen) continue;
      if (hyphen < 0) {
        pango_shape("-", 1, &item->analysis, glyphs.get());
        shaped.add("-", 1, *glyphs, model, fonts[number].font);
        hyphen = static_cast<i32>(shaped.hyphens.size());
        shaped.hyphens.push_back(shaped.clusters.back());
        shaped.clusters.pop_back();
      }
      shaped.clusters[i].hyphen = hyphen;
      shaped.clusters[i].width = 0;
    }
  }
  return shaped;
}

// --- From clusters to lines ---

// Maps a column's own axes, u along the lines and v from line to line, to the page.
struct TextSetter::Frame {
  Area area;
  Direction direction = Direction::across;

  bool upright() const { return direction == Direction::across; }
  f64 length() const { return upright() ? area.width : area.height; }
  f64 depth() const { return upright() ? area.height : area.width; }
  Point to_page(f64 u, f64 v) const {
    if (upright()) return {area.x + u, area.y + v};
    if (direction == Direction::up) return {area.x + v, area.y + area.height - u};
    return {area.x + area.width - v, area.y + u};
  }
  Area to_page(f64 u0, f64 v0, f64 u1, f64 v1) const {
    const Point a = to_page(u0, v0), b = to_page(u1, v1);
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::abs(a.x - b.x), std::abs(a.y - b.y)};
  }
  // An area of the page in the column's axes: x and width along the lines.
  Area from_page(const Area& a) const {
    if (upright()) return {a.x - area.x, a.y - area.y, a.width, a.height};
    if (direction == Direction::up) return {area.y + area.height - a.y - a.height, a.x - area.x, a.height, a.width};
    return {a.y - area.y, area.x + area.width - a.x - a.width, a.height, a.width};
  }
  // Of a line whose band begins at v.
  f64 baseline(f64 v, f64 pitch, f64 size) const {
    return direction == Direction::stacked ? v + pitch / 2 : v + (pitch - size) / 2 + kAscent * size;
  }
  Turn turn() const {
    return direction == Direction::down ? Turn::right : direction == Direction::up ? Turn::left : Turn::none;
  }
};

// The clusters of one line: [begin, end) are drawn, the next line begins at `next`.
struct TextSetter::Fit {
  size_t begin = 0, end = 0, next = 0;
  i32 hyphen = -1;
  f64 width = 0;  // without the hyphen
  i32 spaces = 0;
  f64 space_width = 0;
  bool last = false;
};

// Takes as many words as find room; a word that is longer than a whole line is broken where the line ends.
TextSetter::Fit TextSetter::fit_line(const Shaped& text, size_t from, f64 room) const {
  const auto& clusters = text.clusters;
  while (from < clusters.size() && clusters[from].space) ++from;
  Fit fit{.begin = from, .end = from, .next = from}, best = fit;
  f64 pending = 0;  // white space that counts only when a letter follows
  i32 pending_spaces = 0;
  for (size_t i = from; i < clusters.size(); ++i) {
    const auto& c = clusters[i];
    if (c.may_break && i > from && clusters[i - 1].hyphen < 0) {
      best = fit;
      best.next = i;
    }
    if (c.space) {
      pending += c.width;
      ++pending_spaces;
      continue;
    }
    if (c.hyphen >= 0) {
      if (fit.width + text.hyphens[static_cast<size_t>(c.hyphen)].width <= room) {
        best = fit;
        best.next = i + 1;
        best.hyphen = c.hyphen;
      }
      continue;
    }
    if (fit.width + pending + c.width > room && i > from) {
      if (best.end > from) return best;
      fit.next = i;
      return fit;
    }
    fit.width += pending + c.width;
    fit.space_width += pending;
    fit.spaces += pending_spaces;
    pending = 0, pending_spaces = 0;
    fit.end = i + 1;
  }
  fit.next = clusters.size();
  fit.last = true;
  return fit;
}

void TextSetter::put(const Shaped& text, const Cluster& c, const Frame& frame, f64 u, f64 baseline, bool starts_word) {
  const f64 size = fonts[static_cast<size_t>(c.font)].font.size;
  SetLetter letter{.character = c.character,
                   .first_glyph = static_cast<i32>(glyphs.size()),
                   .glyphs = static_cast<i32>(c.glyphs),
                   .font = c.font,
                   .turn = frame.turn(),
                   .starts_word = starts_word,
                   .colour = c.colour};
  for (u32 g = c.first_glyph; g < c.first_glyph + c.glyphs; ++g) {
    const Shaped::Glyph& glyph = text.glyphs[g];
    if (frame.direction == Direction::stacked) {
      const Point middle = frame.to_page(u + kLetterTop * size, baseline);
      glyphs.push_back({glyph.glyph, {middle.x - c.across / 2 + glyph.offset.x, middle.y + glyph.offset.y}});
    } else {
      glyphs.push_back({glyph.glyph, frame.to_page(u + glyph.offset.x, baseline + glyph.offset.y - c.rise)});
    }
  }
  letters.push_back(letter);
}

// Sets a line whose room begins at u. The label stands before it.
void TextSetter::set_line(const Shaped& text, const Fit& fit, const Shaped* label, const Frame& frame, f64 u,
                          f64 baseline, f64 room, Align align) {
  const f64 hyphen_width = fit.hyphen >= 0 ? text.hyphens[static_cast<size_t>(fit.hyphen)].width : 0;
  const f64 slack = room - fit.width - hyphen_width;
  f64 stretch = 1;  // of the spaces
  if (align == Align::centre) u += slack / 2;
  if (align == Align::right) u += slack;
  if (align == Align::justified && !fit.last && fit.spaces > 0) {
    stretch = 1 + slack / fit.space_width;
    if (stretch > kWidestSpace) stretch = 1;
  }
  f64 start = u;
  SetLine line{
      .first_letter = static_cast<i32>(letters.size()), .hyphenated = fit.hyphen >= 0, .ends_paragraph = fit.last};
  bool starts_word = true;
  if (label && !label->clusters.empty()) {
    start -= kLabelGap * fonts[static_cast<size_t>(label->clusters[0].font)].font.size;
    for (const Cluster& c : label->clusters) start -= c.width;
    f64 at = start;
    for (const Cluster& c : label->clusters) {
      put(*label, c, frame, at, baseline, starts_word);
      starts_word = false;
      at += c.width;
    }
    starts_word = true;
  }
  f64 underline_from = -1;
  const Cluster* underlined = nullptr;
  auto end_underline = [&](f64 to) {
    if (underlined) add_underline(*underlined, frame, underline_from, to, baseline);
    underlined = nullptr;
  };
  for (size_t i = fit.begin; i < fit.end; ++i) {
    const Cluster& c = text.clusters[i];
    if (!c.underlined) end_underline(u);
    if (c.underlined && !underlined) underlined = &c, underline_from = u;
    if (!c.space && c.hyphen < 0) {
      put(text, c, frame, u, baseline, starts_word);
      line.size = std::max(line.size, fonts[static_cast<size_t>(c.font)].font.size);
    }
    if (c.hyphen < 0) starts_word = c.space;
    u += c.width * (c.space ? stretch : 1);
  }
  if (fit.hyphen >= 0) {
    put(text, text.hyphens[static_cast<size_t>(fit.hyphen)], frame, u, baseline, false);
    u += hyphen_width;
  }
  end_underline(u);
  end_line(line, frame, start, u, baseline);
}

void TextSetter::end_line(SetLine& line, const Frame& frame, f64 from, f64 to, f64 baseline) {
  line.letters = static_cast<i32>(letters.size()) - line.first_letter;
  line.from = frame.to_page(from, baseline), line.to = frame.to_page(to, baseline);
  const bool stacked = frame.direction == Direction::stacked;
  line.strip = frame.to_page(from, baseline - (stacked ? 0.5 : kLetterTop) * line.size, to,
                             baseline + (stacked ? 0.5 : kLetterBottom) * line.size);
  lines.push_back(line);
}

// As thick and as deep as the font wants it; it cuts through the letters that hang below the line.
void TextSetter::add_underline(const Cluster& c, const Frame& frame, f64 from, f64 to, f64 baseline) {
  Held<PangoFontMetrics> metrics(pango_font_get_metrics(fonts[static_cast<size_t>(c.font)].pango, nullptr));
  const f64 width = points(pango_font_metrics_get_underline_thickness(metrics.get()));
  const f64 middle = baseline - points(pango_font_metrics_get_underline_position(metrics.get())) + width / 2;
  underlines.push_back({frame.to_page(from, middle), frame.to_page(to, middle), width});
}

// --- From lines to columns ---

namespace {

struct Room {
  f64 from = 0, to = 0;
  f64 blocked_until = 0;  // where the highest obstacle of the band ends

  f64 width() const { return to - from; }
};

// The widest free stretch of the band [top, bottom) of a column.
Room free_room(std::span<const Area> obstacles, f64 length, f64 top, f64 bottom) {
  Room best, gap;
  best.blocked_until = 1e9;
  std::vector<const Area*> hit;
  for (const Area& o : obstacles) {
    if (o.y >= bottom || o.y + o.height <= top || o.x >= length || o.x + o.width <= 0) continue;
    hit.push_back(&o);
    best.blocked_until = std::min(best.blocked_until, o.y + o.height);
  }
  std::sort(hit.begin(), hit.end(), [](const Area* a, const Area* b) { return a->x < b->x; });
  for (const Area* o : hit) {
    gap.to = o->x;
    if (gap.width() > best.width()) best.from = gap.from, best.to = gap.to;
    gap.from = std::max(gap.from, o->x + o->width);
  }
  gap.to = length;
  if (gap.width() > best.width()) best.from = gap.from, best.to = gap.to;
  return best;
}

}  // namespace

void TextSetter::set_text(const Text& text, std::span<const Area> obstacles) {
  size_t column = 0;
  Frame frame;
  std::vector<Area> in_the_way;  // in the column's axes
  f64 v = 0;
  bool new_zone = true;
  Room last_room;
  const auto enter_column = [&] {
    frame = {text.columns[column], text.direction};
    in_the_way.clear();
    for (const Area& o : obstacles) in_the_way.push_back(frame.from_page(o));
    v = 0;
    new_zone = true;
  };
  if (text.columns.empty()) return;
  enter_column();

  for (const Paragraph& p : text.paragraphs) {
    const f64 size = p.font.size, pitch = p.leading * size;
    const Shaped shaped = shape(p.text, p.font, p.colour, text.direction);
    const Shaped label = shape(p.label, p.font, p.colour, text.direction);
    if (v > 0) v += p.space_above;
    size_t next = 0;
    bool first = true;
    while (next < shaped.clusters.size()) {
      // A heading wants room for two lines of text below it.
      if (v + pitch * (p.heading && first ? 3 : 1) > frame.depth() + 0.01) {
        if (++column == text.columns.size()) return;
        enter_column();
      }
      Room room = free_room(in_the_way, frame.length(), v, v + pitch);
      if (room.width() < std::min(kNarrowest * size, frame.length())) {
        if (room.blocked_until > 1e8) return;  // the column itself is too narrow
        v = room.blocked_until;
        new_zone = true;
        continue;
      }
      const f64 u = room.from + p.indent + (first ? p.first_indent : 0);
      const Fit fit = fit_line(shaped, next, room.to - u);
      if (fit.begin == fit.end) break;
      const f64 baseline = frame.baseline(v, pitch, size);
      set_line(shaped, fit, first ? &label : nullptr, frame, u, baseline, room.to - u, p.align);
      SetLine& line = lines.back();
      line.starts_zone = new_zone;
      if (new_zone || room.from != last_room.from || room.to != last_room.to) ++stretches_;
      line.stretch = stretches_;
      last_room = room;
      new_zone = false;
      first = false;
      next = fit.next;
      v += pitch;
    }
  }
}

void TextSetter::set_cell(const Area& area, const std::string& text, const Font& font, Align align, f64 shift, i32 row,
                          i32 column) {
  const Frame frame{area};
  const Shaped shaped = shape(text, font, {}, Direction::across);
  std::vector<Fit> fits;
  for (size_t next = 0; next < shaped.clusters.size(); next = fits.back().next)
    fits.push_back(fit_line(shaped, next, area.width));
  const f64 pitch = kCellLeading * font.size;
  f64 v = (area.height - pitch * static_cast<f64>(fits.size())) / 2 + shift;
  for (const Fit& fit : fits) {
    if (fit.begin == fit.end) continue;
    set_line(shaped, fit, nullptr, frame, 0, frame.baseline(v, pitch, font.size), area.width, align);
    lines.back().row = row, lines.back().column = column;
    lines.back().stretch = ++stretches_;
    v += pitch;
  }
}

void TextSetter::set_comb(const Comb& comb) {
  const Frame frame{comb.area};
  const Shaped shaped = shape(comb.text, comb.font, {}, Direction::across);
  const f64 place = comb.area.width / std::max(1, comb.places);
  const f64 baseline = frame.baseline(0, comb.area.height, comb.font.size);
  SetLine line{.first_letter = static_cast<i32>(letters.size()), .size = comb.font.size, .ends_paragraph = true};
  f64 u = 0, from = 0, to = 0;
  bool starts_word = true;
  for (const Cluster& c : shaped.clusters) {
    const bool starts_line = static_cast<size_t>(line.first_letter) == letters.size();
    if (u + place > comb.area.width + 0.01) break;
    if (!c.space) {
      if (starts_line) from = u + (place - c.width) / 2;
      to = u + (place + c.width) / 2;
      put(shaped, c, frame, u + (place - c.width) / 2, baseline, starts_word);
    }
    starts_word = c.space;
    u += place;
  }
  if (static_cast<size_t>(line.first_letter) == letters.size()) return;
  line.starts_zone = true;
  line.stretch = ++stretches_;
  end_line(line, frame, from, to, baseline);
}

}  // namespace zenk::drawn
