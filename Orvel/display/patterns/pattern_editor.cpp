/*
 * Shows the pattern in work as a picture and as a text with links, and carries out what is clicked
 * or typed there. A stored pattern is changed in place, while a work copy belongs to no collection
 * until pattern_commit adds it to the master. Links are matched by name: the text writes the
 * names, and pattern_features_link and step_value compare them. Reference, offset and marks are
 * one state shared by all stores. After a change the windows are redrawn through
 * pattern_features_draw, which skips those that are not open.
 */
#include "Orvel/display/patterns/pattern_editor.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <span>

#include "Orvel/display/patterns/formatted_text.h"
#include "Orvel/display/patterns/pattern_file.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/image/cell_grid.h"
#include "host/text/pcc.h"
#include "thresholds/startup.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {
namespace {

constexpr std::size_t MOST_MARKS = 10;  // each doubles the variants of a pattern

// What the developer does with the pattern in work.
struct EDITOR {
  bool matches = false;  // `reference` lies over the pattern, moved by `offset`
  PATTERN_REC reference;
  CELL_GRID reference_grid;
  I2COORD offset;
  I2COORD last_pixel{-1, -1};  // that was clicked on
  std::vector<I2COORD> marks;  // pixels that may be one or the other
};
// One state for all stores, so a reference taken in one can be matched with a pattern of another.
ProcessObject<EDITOR> the_editor;

// --- Pixels ---

bool has_ink(const PIXELS& bitmap, i32 x, i32 y) {
  // Pixels outside count as paper, so callers may look past the edges. The leftmost pixel of a
  // byte is its highest bit: x 10 is the bit 0x20, the same one that flip changes.
  return x >= 0 && y >= 0 && x < bitmap.x_size() && y < bitmap.y_size() &&
         (*bitmap.image_data(x, y) >> (7 - x % 8) & 1) != 0;
}

void flip(PIXELS& bitmap, I2COORD pixel) {
  if (pixel.x >= 0 && pixel.y >= 0 && pixel.x < bitmap.x_size() && pixel.y < bitmap.y_size())
    *bitmap.image_data(pixel.x, pixel.y) ^= static_cast<u8>(0x80 >> pixel.x % 8);
}

// What lies under a pattern: the reference, or the glyph that the host's module works on.
struct MATCH {
  const PIXELS& bitmap;
  i32 x = 0, y = 0;  // of the pattern, in this bitmap

  bool has_ink_at(i32 column, i32 row) const { return has_ink(bitmap, x + column, y + row); }
};

// The result refers to a bitmap of the editor or the desk, so it is for use at once. The offset is
// subtracted: if what lies below moves right by 2, the pattern's column 5 meets its column 3.
MATCH match_of(const CHPATTERN& store) {
  const EDITOR& editor = the_editor.get();
  const std::optional<SHOWN_GLYPH>& glyph = pattern_desk().glyph;
  if (store.kind != CHPATTERN::FU || !glyph) return {editor.reference.bitmap, -editor.offset.x, -editor.offset.y};
  const PATTERN_LINE line = pattern_line(store.in_work->header);
  const bool lines_known = glyph->baseline && line.cap_height > 0;
  // With both baselines known, one is laid on the other: a glyph's baseline at 120 and a pattern's
  // 30 rows down put the pattern's top at 90, before the offset. Otherwise the pattern starts at
  // the top of the glyph's box.
  const i32 top = lines_known ? *glyph->baseline - static_cast<i32>(std::lround(line.baseline)) : glyph->box.y0;
  return {glyph->bitmap, glyph->box.x0 - editor.offset.x, top - editor.offset.y - glyph->first_row};
}

// Both over each other, with a border of one pixel, in which only what lies under the pattern shows.
CImage match_overlay(const CHPATTERN& store) {
  constexpr u8 PAPER[] = {255, 255, 255}, OWN[] = {255, 0, 0}, OF_REFERENCE[] = {0, 0, 255};
  const PIXELS& bitmap = store.in_work->bitmap;
  const MATCH match = match_of(store);
  std::array<u8, 768> palette{};  // black where both have ink
  std::copy_n(PAPER, 3, palette.begin());
  std::copy_n(OWN, 3, palette.begin() + 3);
  std::copy_n(OF_REFERENCE, 3, palette.begin() + 6);
  CImage overlay;
  if (!overlay.Create(bitmap.x_size() + 2, bitmap.y_size() + 2, 8)) return overlay;
  overlay.SetPalette(palette.data());
  // Each pixel becomes a palette index: 1 for the pattern's ink alone, 2 for ink below it, 3 for
  // both. Counting from -1 gives the border, which lands in row and column 0 of the overlay.
  for (i32 y = -1; y <= bitmap.y_size(); ++y)
    for (i32 x = -1; x <= bitmap.x_size(); ++x)
      overlay.row(y + 1)[x + 1] = static_cast<u8>(has_ink(bitmap, x, y) + 2 * match.has_ink_at(x, y));
  return overlay;
}

void draw_pattern(const CHPATTERN& store) {
  MANWIN& window = *store.pattern;
  const EDITOR& editor = the_editor.get();
  const PATTERN_REC& pattern = *store.in_work;
  // The border of match_overlay, which pattern_click takes off again. Both have to agree, or
  // clicks would hit the neighbouring pixel.
  const i32 margin = editor.matches;
  window.clear();
  window.zoom_rectangle({0, 0, pattern.header.width + 2 * margin, pattern.header.height + 2 * margin});
  if (editor.matches)
    window.image(0, 0, match_overlay(store));
  else
    window.image(0, 0, pattern.bitmap);
  // Marks count only when a work copy is committed, so a stored pattern is shown without them.
  if (store.work_copy) {
    window.pen_color(3), window.brush_color(MANWIN::HOLLOW);
    for (const auto& [x, y] : editor.marks) window.rectangle({x + margin, y + margin, x + margin + 1, y + margin + 1});
  }
  window.update();
}

// --- What is known of the pattern ---

const char* font_class_name(u8 font_class) {
  constexpr const char* NAMES[] = {"    Normal     ", "    OCR-A      ", "    Italic     ", "-mesters/kidob-",
                                   "Normal nevonja ", "OCR-A  nevonja ", "Italic nevonja ", "-- szakadt --- ",
                                   "Normal CSUNYA! ", "OCR-A  CSUNYA! ", "Italic CSUNYA! ", "-- ??? CSUNYA! ",
                                   "     -Bug-     "};
  // A class beyond the table gets the last name, so every u8 is a valid argument.
  return NAMES[std::min<std::size_t>(font_class, std::size(NAMES) - 1)];
}

// What pcc takes the pattern for: its answers with their scores, 0 the best.
std::string reading_of(const PATTERN_REC& pattern) {
  // Declared first so that it ends last, after _pcc_end.
  const PCC_VISIT visit;  // the page's own classifier may be in the middle of a word
  _pcc_set_path(nullptr, 300, nullptr, 0);
  const PIXELS& bitmap = pattern.bitmap;
  if (_pcc_init() != 0 ||
      !_pcc_set_bitmap(0, 0, bitmap.image_data(), bitmap.x_size(), bitmap.y_size(), bitmap.bytes_per_line()))
    return "nothing";
  const PATTERN_LINE line = pattern_line(pattern.header);
  if (line.cap_height > 0)
    _pcc_set_sublines(static_cast<i32>(line.cap_height), static_cast<i32>(line.x_height),
                      static_cast<i32>(line.baseline));
  std::string text;
  const PCC_RESULT* const result = _pcc_classify_bitmap1(0);
  for (i32 i = 0; result && i < result->count; ++i) {
    const PCC_ANSWER answer = result->answers[static_cast<std::size_t>(i)];
    std::array<i16, 4> parts{};
    std::u16string letters;
    const i32 count = _pcc_decompose(answer.code, parts.data(), static_cast<i32>(parts.size()));
    for (i32 k = 0; k < count; ++k) letters += static_cast<char16_t>(_pcc_int_2_U(parts[static_cast<std::size_t>(k)]));
    text += (letters.empty() ? "no letter" : utf8(letters)) + " (" + std::to_string(answer.score) + ")  ";
  }
  _pcc_page_end();
  _pcc_end();
  return text;
}

// The text of the features window, with its links.
class FEATURES : public FORMATTED_TEXT {
 public:
  // Builds the whole text at once, in the order in which it is read. It keeps references to the
  // store, to the header of the pattern in work and to the editor, so it is made anew for each
  // drawing and needs a pattern in work.
  explicit FEATURES(const CHPATTERN& store)
      : store_(store), header_(store.in_work->header), editor_(the_editor.get()), edits_(store.edits) {
    tell_origin();
    tell_character();
    tell_shape();
    tell_actions();
    if (pattern_desk().makes_patches) tell_grid();
  }

 private:
  // A pair of links that make a value larger or smaller, while the pattern is edited.
  void add_steps(const char* name) {
    // The name comes back as the link that step_value compares, with a modifier to tell down from
    // up, so both places have to use the same word.
    if (edits_) add(" \fL[%s]{+-}", name);
  }

  void tell_origin() {
    if (header_.id == PATTERN_HEADER::NO_ID)
      add("No id ");
    else
      add("id=\fB{%u} ", header_.id);
    switch (header_.ref_tag) {
      case PATTERN_HEADER::COUNT:
        add("(c=%d)", header_.ref);
        break;
      case PATTERN_HEADER::GROUP:
        add("(g=%d)", header_.ref);
        break;
      case PATTERN_HEADER::SECTION:
        add("(§=%d)", header_.ref);
        add_steps("sectid");
        break;
      // A tag below FIRST_TAG names no kind; the header then gives the number of a parent. Of the
      // rest, a ref of 0xFFFF stands for none and shows nothing.
      default:
        if (header_.ref_tag < PATTERN_HEADER::FIRST_TAG)
          add("(p=%u)", header_.parent());
        else if (header_.ref != 0xFFFF)
          add("(s=%d)", header_.ref);
    }
    add("   \fS10{%dx%d (asp: %d std: %d)}\n", header_.width, header_.height, aspect_of(header_.width, header_.height),
        header_.deviation);
    if (header_.ref_tag == PATTERN_HEADER::SECTION)
      add("Sectname: %s\n", pattern_section_name(store_, header_.ref).c_str());
  }

  void tell_character() {
    const auto [first, second] = pattern_characters(header_);
    add("Code:   U+%04X", first);
    if (second) add(" U+%04X", second);
    // A brace would end what is marked up.
    const std::string shown = utf8(pattern_text(header_));
    add(shown == "}" ? "  %s" : "  \fF[Times New Roman]S18{%s}", shown.c_str());
    if (edits_) add("   \fL{set to:}");
    add(" \fG5{%02x,%02x,%02x}\n", header_.code1, header_.code2, header_.flags);
    add("Font:   ");
    if (edits_) add("\fL[font]{+-} ");
    add("\fC4U{%s}\n", font_class_name(header_.font_class));
  }

  void tell_shape() {
    // In a patch, curves holds a radius, as letter_pattern_header sets it. Otherwise it is a
    // number of curves, or the value that says they are not known.
    if (header_.is_patch) {
      add("Deviation: %d", header_.deviation);
      add_steps("deviation");
      add(" Radius: %d", header_.curves);
      add_steps("radius");
    } else if (header_.curves != PATTERN_HEADER::UNKNOWN_CURVES) {
      add("Curves: %d", header_.curves);
    } else {
      add("Curves: not known");
    }
    add("\nNormed: base=%d", header_.norm_base);
    add_steps("base");
    add("  height=%d", header_.norm_height);
    add_steps("height");
    add("\n");
    if (store_.tests) add("Reads as: %s\n", reading_of(*store_.in_work).c_str());
  }

  void tell_actions() {
    const bool patches = pattern_desk().makes_patches, is_group = header_.ref_tag == PATTERN_HEADER::GROUP;
    const auto add_match = [this] {
      add("\n   \fL{match}  x:%2d \fL[xoffs]{+-}  y:%2d \fL[yoffs]{+-}", editor_.offset.x, editor_.offset.y);
    };
    // A work copy is not among the store's patterns, so copy, delete and keep are not offered for
    // it.
    if (store_.work_copy) {
      // Without a character only shapes may be kept.
      const bool may_commit = header_.flags != 0 || header_.code1 != 0 || (store_.kind == CHPATTERN::CURR && patches);
      add("\nPixels that may be one or the other: %zu (F3 the last one, F4 none)\n", editor_.marks.size());
      add(may_commit ? "   \fL{OK}   \fL{cancel}" : "   OK   \fL{cancel}");
    } else {
      if (store_.is_master() && (patches || !is_group)) add("\n   \fL{copy}   \fL{delete}");
      if (!store_.is_master() || patches || is_group) add_match();
      if (store_.kind == CHPATTERN::GEN) add("\n   \fL{keep}   \fL{keep all}");
    }
    if ((store_.is_master() || store_.kind == CHPATTERN::CURR) && !is_group)
      add("   \fG%dL{edit}   %s \fL{test}\n", edits_ ? 17 : 10, store_.tests ? "☑" : "☐");
    else
      add("\n");
  }

  void tell_grid() {
    CELL_GRID grid;
    get_normalized_buffer(store_.in_work->bitmap, grid);
    add("\fS6{");
    for (std::size_t row = 0; row < CELL_GRID::SIDE; ++row) {
      add("\n ");
      for (std::size_t column = 0; column < CELL_GRID::SIDE; ++column) {
        const bool set = grid.rows[row][column];
        // Cells that differ from the reference are coloured: a filled one is set only in the
        // pattern, a hollow one only in the reference.
        const bool differs = editor_.matches && set != editor_.reference_grid.rows[row][column];
        add(differs ? "\fC3{%s} " : "%s ", set ? "■" : differs ? "□" : "▫");
      }
    }
    add("\n}");
    if (!editor_.matches) return;
    const PATTERN_HEADER& reference = editor_.reference.header;
    add("  Match asp: %d std: %d rad: %d\n", aspect_of(reference.width, reference.height), reference.deviation,
        reference.curves);
    // The sign carries a second result: a value below 0 says that the aspect did not fit, and its
    // amount is still shown as the distance.
    const i32 distance = get_normalized_buffer_distance(editor_.reference_grid, grid, reference.deviation);
    if (distance >= 0)
      add("  Distance: %d  OK ASPECT", distance);
    else
      add("  Distance: \fG13{%d  FAILED ASPECT}", -distance);
  }

  const CHPATTERN& store_;
  const PATTERN_HEADER& header_;
  const EDITOR& editor_;
  const bool edits_;
};

// --- Links ---

constexpr u8 DOWNWARDS = 2, BY_FIVE = 4;  // keys held while a link is clicked on

// Numbers behind "set to:", or a letter before a comma: "a,20,80", "61,20,80".
std::array<u16, 3> codes_of(std::string_view text) {
  std::array<u16, 3> codes{};
  for (u16& code : codes) {
    // The search begins at 1, so that a comma can itself be the letter. One character before a
    // comma is a letter even if it is a digit: "5," gives 0x35, but "05," gives 5. "a,20,80"
    // becomes 0x61, 0x20 and 0x80, and numbers left out become 0.
    const std::size_t comma = std::min(text.find(',', 1), text.size());
    const std::string part(text.substr(0, std::min<std::size_t>(comma, 4)));
    const bool is_letter = comma == 1 && text.size() > 1;
    code = is_letter ? static_cast<u8>(part[0]) : static_cast<u16>(std::strtoul(part.c_str(), nullptr, 16));
    text.remove_prefix(std::min(comma + 1, text.size()));
  }
  return codes;
}

bool is_space(const PATTERN_HEADER& header) { return pattern_characters(header)[0] == ' '; }

void set_codes(PATTERN_HEADER& header, std::string_view text) {
  const auto [code1, code2, flags] = codes_of(text);
  header.code1 = code1, header.code2 = code2, header.flags = flags & 0xFF;
  // Brings a space to one of its two bases, 0 and 64: what was below 15 becomes 0, the rest 64.
  if (!header.is_unicode() && is_space(header)) header.norm_base = header.norm_base < 15 ? 0 : 64;
}

// Changes one value by a link's name; false for any other link.
bool step_value(PATTERN_HEADER& header, const std::string& link, u8 modifiers) {
  const bool down = modifiers & DOWNWARDS;
  const auto step = [down](auto& value, i32 by, i32 least, i32 most) {
    // Clamped before the cast back to the narrow type, so a value stops at its limit instead of
    // wrapping: a height of 255 stays 255.
    value = static_cast<std::remove_reference_t<decltype(value)>>(std::clamp(value + (down ? -by : by), least, most));
  };
  constexpr i32 FONT_CLASSES = 12;
  // Font classes go round: up from 11 comes 0, and down from 0 comes 11, because adding 11 modulo
  // 12 takes 1 away. The other values stop at their limits. A new section number also goes to the
  // desk, from where letter_pattern_header gives it to later patches.
  if (link == "font")
    header.font_class = static_cast<u8>((header.font_class + (down ? FONT_CLASSES - 1 : 1)) % FONT_CLASSES);
  else if (link == "base" && is_space(header))
    header.norm_base = down ? 0 : 64;
  else if (link == "base")
    step(header.norm_base, 1, -128, 127);
  else if (link == "height")
    step(header.norm_height, 1, 0, 255);
  else if (link == "deviation")
    step(header.deviation, 1, 0, 7);
  else if (link == "radius")
    step(header.curves, modifiers & BY_FIVE ? 5 : 1, 0, 255);
  else if (link == "sectid")
    step(header.ref, 1, 0, 65535), pattern_desk().section = header.ref;
  else
    return false;
  return true;
}

void toggle_match(const PATTERN_REC& pattern) {
  EDITOR& editor = the_editor.get();
  editor.matches = !editor.matches;
  if (!editor.matches) return;
  // A full copy, so the reference outlasts changes to the pattern and its deletion. If it cannot
  // be normalized, its deviation and curves become 0.
  editor.reference = pattern;
  if (!get_normalized_buffer(pattern.bitmap, editor.reference_grid))
    editor.reference.header.deviation = editor.reference.header.curves = 0;
}

// Takes patterns of a page into the master collection.
void keep(std::span<const std::unique_ptr<PATTERN_REC>> patterns) {
  // Comes before pattern_master, as in pattern_set_work_copy, so that the file has a name by then.
  if (!pattern_file.is_set()) pattern_file = ".pat";
  CHPATTERN& master = pattern_master();
  for (const auto& pattern : patterns) {
    if (pattern_record_bytes(pattern->header) > LONGEST_PATTERN) continue;  // a picture that passed for a letter
    // The page's store keeps its own pattern. The copy gets its number from the master collection
    // before it is added there.
    std::unique_ptr<PATTERN_REC> copy = pattern_clone(*pattern);
    pattern_store_number(master, copy->header);
    pattern_store_add(master, std::move(copy));
  }
  pattern_windows_open(master, BROWSER_WINDOW);
  pattern_browser_refresh(master);
}

// After a change of the pattern in work.
void value_changed(CHPATTERN& store) {
  // A changed header can change the place in the store, so a stored pattern is sorted in again and
  // the browser laid out anew. A work copy has no place yet. The pixels are as before, so of the
  // editor's windows only the features are redrawn.
  if (!store.work_copy) {
    pattern_store_sort_in(store, *store.in_work);
    pattern_mark_changed(store);
    pattern_browser_refresh(store);
  }
  pattern_features_draw(store, FEATURES_WINDOW);
}

}  // namespace

void pattern_show(CHPATTERN& store, PATTERN_REC* pattern, u32 parts) {
  if (parts & BROWSER_WINDOW) the_editor.get().offset = {};
  // Making the work copy current would destroy it, so it is left as it is. Any other pattern, or
  // null, drops a work copy that was not committed.
  if (pattern != store.work_copy.get()) {
    pattern_set_current(store, pattern);
    store.edits = pattern_desk().shown_are_edited;
  }
  if (!pattern) return;
  pattern_windows_open(store, parts & (PATTERN_WINDOW | FEATURES_WINDOW));
  pattern_features_draw(store, parts);
}

void pattern_features_draw(CHPATTERN& store, u32 parts) {
  // Stands before the test for a pattern in work, so that the old frame goes away when there is
  // none.
  if (parts & BROWSER_WINDOW) pattern_browser_frame(store);
  if (!store.in_work) return;
  if (parts & PATTERN_WINDOW && store.pattern) draw_pattern(store);
  if (parts & FEATURES_WINDOW && store.features) {
    store.features->clear();
    // text() refers into the temporary object, which lives until the end of this statement.
    store.features->text(FEATURES(store).text());
    store.features->update();
  }
}

void pattern_set_current(CHPATTERN& store, PATTERN_REC* pattern) {
  store.in_work = pattern;
  // Destroys the old work copy, so `pattern` must not point to it; in_work would be left dangling.
  store.work_copy.reset();
  const auto highlight = pattern_desk().highlight;
  if (store.kind == CHPATTERN::GEN && highlight) highlight(pattern ? pattern->header.id : PATTERN_HEADER::NO_ID);
}

void pattern_set_work_copy(CHPATTERN& store, std::unique_ptr<PATTERN_REC> pattern, bool open_master) {
  // Taken before the move, which leaves `pattern` null.
  store.in_work = pattern.get();
  store.work_copy = std::move(pattern);
  the_editor.get().marks.clear();
  if (!open_master) return;
  if (!pattern_file.is_set()) pattern_file = ".pat";
  CHPATTERN& master = pattern_master();
  pattern_windows_open(master, BROWSER_WINDOW);
  pattern_browser_refresh(master);
  pattern_show(store, store.in_work);
}

bool pattern_commit(CHPATTERN& store) {
  if (!store.work_copy) return false;
  // Tested while the work copy is still in place, so that it can be changed or cancelled after a
  // failure. All variants have its size, so one test is enough.
  if (pattern_record_bytes(store.work_copy->header) > LONGEST_PATTERN) {
    global_log.logger("A pattern of %d x %d pixels is too large for a file\n", store.work_copy->header.width,
                      store.work_copy->header.height);
    global_log.log_action(0, 0, __FILE__, __LINE__);
    return false;
  }
  CHPATTERN& master = pattern_master();
  const std::unique_ptr<PATTERN_REC> pattern = std::move(store.work_copy);
  store.in_work = nullptr;
  const std::vector<I2COORD>& marks = the_editor.get().marks;
  PATTERN_REC* first = nullptr;
  // Bit i of `choice` tells whether mark i is flipped. Two marks give four patterns: as drawn, the
  // first flipped, the second, and both; ten marks give 1024. Without marks the loop runs once.
  for (u32 choice = 0; choice < 1u << marks.size(); ++choice) {
    std::unique_ptr<PATTERN_REC> variant = pattern_clone(*pattern);
    for (std::size_t i = 0; i < marks.size(); ++i)
      if (choice >> i & 1) flip(variant->bitmap, marks[i]);
    pattern_store_number(master, variant->header);
    PATTERN_REC& added = pattern_store_add(master, std::move(variant));
    if (!first) first = &added;
  }
  if (&store != &master) pattern_discard(store);
  // Gives the new patterns their places, which the frame drawn by pattern_show needs.
  pattern_browser_refresh(master);
  pattern_show(master, first);
  return true;
}

void pattern_discard(CHPATTERN& store) { pattern_windows_close(store, PATTERN_WINDOW | FEATURES_WINDOW); }

void pattern_delete(CHPATTERN& store, PATTERN_REC& pattern) {
  // Found while the pattern still exists. After the removal the same index belongs to the one that
  // followed, which is shown next; if there was none, the editor's windows close.
  const std::size_t place = pattern_store_index(store, &pattern);
  if (!pattern_store_remove(store, pattern)) return;
  if (store.is_master()) pattern_file_changed = 1;
  pattern_browser_refresh(store);
  if (place < store.patterns.size())
    pattern_show(store, store.patterns[place].get());
  else
    pattern_discard(store);
}

void pattern_copy(CHPATTERN& store, const PATTERN_REC& pattern) {
  PATTERN_REC& copy = pattern_store_add(store, pattern_clone(pattern), &pattern);
  pattern_browser_refresh(store);
  pattern_show(store, &copy);
}

void pattern_mark_changed(const CHPATTERN& store) {
  // A work copy gets into the collection only through pattern_commit, so changes to it do not
  // touch the file yet.
  if (store.is_master() && !store.work_copy) pattern_file_changed = 1;
}

void pattern_match_off() { the_editor.get().matches = false; }

void pattern_key(const MW_EVENT& event) {
  constexpr u16 KEY_MARK = 60534, KEY_NO_MARKS = 60535;  // F3 and F4
  CHPATTERN* const store = pattern_window_owner(event).store;
  if (!store || !store->in_work) return;
  EDITOR& editor = the_editor.get();
  if (event.key == KEY_NO_MARKS) {
    editor.marks.clear();
  } else if (event.key == KEY_MARK && editor.last_pixel.x >= 0) {
    // A second press on the same pixel takes its mark away. With ten marks set, a further one is
    // ignored.
    const bool was_marked = std::erase(editor.marks, editor.last_pixel) > 0;
    if (!was_marked && editor.marks.size() < MOST_MARKS) editor.marks.push_back(editor.last_pixel);
  } else {
    return;
  }
  pattern_features_draw(*store, PATTERN_WINDOW | FEATURES_WINDOW);
}

void pattern_click(const MW_EVENT& event) {
  CHPATTERN* const store = pattern_window_owner(event).store;
  if (!store || !store->in_work || !store->edits) return;
  EDITOR& editor = the_editor.get();
  const f32 margin = editor.matches;
  const f32 x = event.x0 - margin, y = event.y0 - margin;
  PATTERN_REC& pattern = *store->in_work;
  // Tested before the cast to whole pixels, which would turn -0.5 into 0 and flip a pixel that was
  // not hit.
  const bool inside = x >= 0 && y >= 0 && x < pattern.header.width && y < pattern.header.height;
  if (!inside) return;
  editor.last_pixel = {static_cast<i16>(x), static_cast<i16>(y)};
  flip(pattern.bitmap, editor.last_pixel);
  pattern_mark_changed(*store);
  pattern_features_draw(*store, PATTERN_WINDOW | FEATURES_WINDOW);
}

void pattern_features_link(const MW_EVENT& event) {
  CHPATTERN* const store = pattern_window_owner(event).store;
  if (!store || !store->in_work) return;
  PATTERN_REC& pattern = *store->in_work;
  const std::string& link = event.link;
  constexpr std::string_view SET_TO = "set to:";
  EDITOR& editor = the_editor.get();
  const i32 step = event.modifiers & DOWNWARDS ? -1 : 1;
  if (event.type == MW_EVENT::KEY) {  // the letter that the pattern shows
    if (!store->edits || event.key < ' ') return;
    set_pattern_character(pattern.header, event.key);
    value_changed(*store);
  } else if (link == "copy") {
    if (!store->work_copy) pattern_copy(*store, pattern);
  } else if (link == "delete") {
    // Deleting, committing and cancelling can destroy the record, so `pattern` is not to be used
    // after them.
    pattern_delete(*store, pattern);
  } else if (link == "edit" || link == "test") {
    bool& mode = link == "edit" ? store->edits : store->tests;
    mode = !mode;
    pattern_features_draw(*store, PATTERN_WINDOW | FEATURES_WINDOW);
  } else if (link == "OK") {
    pattern_commit(*store);
  } else if (link == "cancel") {
    pattern_discard(*store);
  } else if (store->kind == CHPATTERN::GEN && link == "keep") {
    // A span over one element of the store's list, so that keep serves one pattern and all of them
    // alike. The pattern in work has to be in that list.
    keep({&store->patterns[pattern_store_index(*store, &pattern)], 1});
  } else if (store->kind == CHPATTERN::GEN && link == "keep all") {
    keep(store->patterns);
  } else if (link == "match" || link == "xoffs" || link == "yoffs") {
    if (link == "match") toggle_match(pattern);
    if (link == "xoffs") editor.offset.x += step;
    if (link == "yoffs") editor.offset.y += step;
    pattern_features_draw(*store, PATTERN_WINDOW | FEATURES_WINDOW);
  } else if (store->edits && link.starts_with(SET_TO) && link.size() > SET_TO.size()) {
    set_codes(pattern.header, std::string_view(link).substr(SET_TO.size()));
    value_changed(*store);
  } else if (store->edits && step_value(pattern.header, link, event.modifiers)) {
    value_changed(*store);
  } else if (!link.empty() && std::ranges::all_of(link, [](char c) { return c >= '0' && c <= '9'; })) {
    const u64 number = std::strtoull(link.c_str(), nullptr, 10);
    // Limited before the cast, which would cut 4294967301 down to 5 and show a pattern that was
    // not asked for.
    pattern_show(*store, pattern_store_find(*store, static_cast<u32>(std::min<u64>(number, store->highest_id))));
  }
}

}  // namespace zenk
