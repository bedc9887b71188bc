/*
 * Does what the developer asks for in the control tool and in the window of the page.
 * serve_developer takes the pending command, carries it out and then draws the views anew from the
 * current controls. Clicks and keys arrive in show_page_on_event, which changes what is picked or
 * focused and raises the redraw signal instead of drawing; that signal ends a wait on the link as
 * a change. Both work on the one display state, whose pointers into the page's outlines must be
 * checked before they are used.
 */
#include "Orvel/display/display_commands.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <string>
#include <utility>

#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Engine/blocking/grid/grid_line_finder.h"
#include "Engine/classifiers/pack/language_pack_report.h"
#include "Engine/pparse/records/parse_views.h"
#include "Orvel/display/page_display.h"
#include "Orvel/display/patterns/pattern_capture.h"
#include "Orvel/display/views/page_view.h"
#include "Orvel/display/views/word_window.h"
#include "Orvel/records/page_context.h"
#include "host/base/threshold.h"
#include "thresholds/blocking_thresholds.h"
#include "thresholds/page_parse_thresholds.h"
#include "thresholds/recognition_thresholds.h"

namespace zenk {

namespace {

using DISPLAY = PAGE_DISPLAY_STATE;

void tell(DISPLAY& display, const std::string& news) { ctrl_link_tell(display.link, news.c_str()); }

// Empty when there is no page or the engine has no context for it yet, so callers need no test of
// their own.
std::span<POLY_REGN* const> text_blocks_of(const DISPLAY& display) {
  const LocateOrvelCtx* const context = display.page ? display.page->engine_ctx : nullptr;
  return context ? std::span<POLY_REGN* const>(context->text_blocks) : std::span<POLY_REGN* const>();
}

// --- Thresholds ---

bool is_number(const char* text) {
  f64 number = 0;
  const char* const end = text + std::char_traits<char>::length(text);
  const auto [rest, error] = std::from_chars(text, end, number);
  return error == std::errc() && rest == end;
}

bool is_numeric(const char* name) {
  char* const value = get_value(name);
  const bool answer = value && is_number(value);
  // The text belongs to the caller of get_value, so it is tested before it is freed here.
  free_value(value);
  return answer;
}

// "NAME=VALUE". Only numbers can be changed here: others name files.
void set_from_link(const MW_EVENT& event) {
  // Split at the first "=": "level=3" gives "level" and "3". With nothing behind the sign the
  // value is no number, and the change is refused.
  const std::size_t equals = event.link.find('=');
  if (event.type != MW_EVENT::LINK || equals == std::string::npos) return;
  const std::string name = event.link.substr(0, equals), value = event.link.substr(equals + 1);
  // The old value must be a number as well as the new one; that is what keeps settings with file
  // names out of reach.
  const bool is_set = is_numeric(name.c_str()) && is_number(value.c_str()) && set_value(name.c_str(), value.c_str());
  tell(page_display_state(), is_set ? name + " is " + value + " from now on" : name + " takes numbers alone");
}

void show_thresholds(DISPLAY& display) {
  display.thresholds = MANWIN::create_text_window("Thresholds");
  if (!display.thresholds) return;
  display.thresholds->set_handler(MW_EVENT::LINK, set_from_link);
  for (const std::string& name : threshold_names()) {
    char* const value = get_value(name.c_str());
    // The same test as in set_from_link, so that no threshold is offered that would be refused
    // there.
    if (value && is_number(value)) display.thresholds->text("\fL[" + name + "=]{" + name + "} " + value + "\n");
    free_value(value);
  }
  display.thresholds->update();
}

// --- The word under the developer's focus ---

// Else all words would come.
bool has_focus() { return !engine_state().debug_focus_box.contains(engine_state().page_box); }

// opened_word_window remembers that the tool's switch raised the level. Switching off lowers it
// only then, so a level that was set elsewhere stays.
void show_word(DISPLAY& display) {
  const bool is_wanted = display.link.controls.word_window;
  if (is_wanted && word_debug_control < CDM_DISPLAY) {
    word_debug_control = CDM_DISPLAY;
    display.opened_word_window = true;
  } else if (!is_wanted && std::exchange(display.opened_word_window, false)) {
    word_debug_control = CDM_ENABLED;
  }
  if (word_debug_control >= CDM_DISPLAY && has_focus())
    word_debug_show_lines(text_blocks_of(display), {.candidate = lp_debug_report});
}

// --- Steps of page parse and blocking, tried on copies ---

void show_grid_lines(DISPLAY& display) {
  CImage* const image = display.page->GetImage(IMAGE_PAGE_PARSE);
  if (!image || image->bpp != 1) return;
  // `copies` owns the regions and `regions` points at them; both must outlive the finder, which
  // may then change them without touching the page.
  std::vector<std::unique_ptr<POLY_REGN>> copies;
  std::vector<POLY_REGN*> regions;
  for (const POLY_REGN* region : text_blocks_of(display))
    regions.push_back(copies.emplace_back(region_for_trial(*region)).get());
  const PIXELS pixels(*image);
  const ParseViews views(&pixels);
  GRID_RESULT_LISTS found;
  // All the work happens in the constructor. `found` is dropped, as the trial is for what the
  // window shows.
  GridLineFinder(regions, found, pixels.x_resolution(), show_parse_image_window("Grid lines"));
}

void inspect(DISPLAY& display, INSPECTION kind) {
  if (!display.window) return;
  // Without this, clicks made during the inspection would also pick nodes or move the focus. The
  // page's handler is put back as soon as the inspection returns.
  display.window->set_handler(0, nullptr);
  object_inspect_page(kind, *display.window, *display.page);
  display.window->set_handler(PAGE_EVENTS, show_page_on_event);
}

// --- Patterns ---

void capture_letters(DISPLAY& display) {
  const CImage* const image = display.page->GetImage(IMAGE_OCR);
  // Emptied first, so that a page without a black and white image does not keep the letters of an
  // earlier capture.
  display.captured.clear();
  if (image && image->bpp == 1) display.captured = capture_page_letters(*image, display.page->GetLetters());
  const std::string count = std::to_string(display.captured.size());
  tell(display, display.captured.empty() ? "There are no letters before the page is read"
                                         : "Captured " + count + " letters: a click can show the pattern of one");
}

void set_switches(const DISPLAY_CONTROLS& controls) {
  // Copied at each serving, so the desk follows the tool's switches before the next click is
  // handled.
  PATTERN_DESK& desk = pattern_desk();
  desk.click_deletes = controls.pattern_click_deletes, desk.click_copies = controls.pattern_click_copies;
  desk.shown_are_edited = controls.patterns_are_edited, desk.makes_patches = controls.makes_patches;
}

// A letter of the page's captured ones is shown as its pattern; else it becomes one to work on.
void pick_pattern(const DISPLAY& display, const I2BOX& box) {
  // A click at 40,60 becomes the box 40,60,41,61, one pixel that a letter can lie under.
  const I2BOX pixels(box.x0, box.y0, box.x1 + 1, box.y1 + 1);  // a click has no extent
  const auto letter = letters_under_box(pixels, display.page->GetLetters());
  const CImage* const image = display.page->GetImage(IMAGE_OCR);
  if (!letter || !image || image->bpp != 1) return;
  const std::size_t index = static_cast<std::size_t>(letter->index);
  // `captured` runs parallel to the letters of the page. It is empty before a capture, and then
  // the letter is captured alone.
  if (index < display.captured.size())
    show_captured_pattern(display.captured[index].pattern);
  else
    capture_current_letter(*image, letter->letter);
}

// Expects display.page to be set, as serve_developer sees to. Numbers that are no known command do
// nothing.
void carry_out(DISPLAY& display, i32 command) {
  DISPLAY_CONTROLS& controls = display.link.controls;
  switch (command) {
    case SHOW_GRID_LINES:
      return show_grid_lines(display);
    case INSPECT_LINE_VOTE:
      return inspect(display, INSPECT_VOTE);
    case INSPECT_FREE_SPACE:
      return inspect(display, INSPECT_GREENBELT);
    case INSPECT_ROW_REPEATS:
      return inspect(display, INSPECT_ROWS);
    case INSPECT_COLUMN_REPEATS:
      return inspect(display, INSPECT_COLUMNS);
    case INSPECT_INK_PROFILE:
      return inspect(display, INSPECT_PROFILE);
    case LOAD_TRUTH:
      return tell(display, gt_display_load(display.truth, display.link, text_blocks_of(display)));
    case SHOW_ERROR:
      // One click is enough: the text is loaded for it.
      if (!display.truth.differences) gt_display_load(display.truth, display.link, text_blocks_of(display));
      // The class must be chosen before the step to the next error, which depends on what is
      // selected.
      gt_display_select_class(display.truth, display.link, controls.truth_class);
      if (display.window)
        tell(display, gt_display_next_error(display.truth, controls.truth_error, *display.window, display.area));
      // Done without a page window, too, so that the block and the engine's copy agree on the
      // index.
      return ctrl_link_store_error(display.link, controls.truth_error);
    case SET_COUNTER:
      return gt_display_set_counter(display.truth, controls.counter, controls.counter_on != 0);
    case CAPTURE_LETTERS:
      return capture_letters(display);
    case PARSE_AGAIN:
      // Just a flag: nothing is parsed here.
      display.parses_again = true;
      return tell(display, "Blocking ends with another parse of the page, then");
    default:
      return;
  }
}

// Where the page has the pattern that is looked at.
void mark_pattern(const DISPLAY& display) {
  const std::vector<LETTER>& letters = display.page->GetLetters().letters();
  // The two lists are matched by index. When their lengths differ, the letters are not those of
  // the capture, and marks would land on wrong ones.
  if (display.pattern == PATTERN_HEADER::NO_ID || display.captured.size() != letters.size()) return;
  display.window->pen_color(8);
  for (std::size_t i = 0; i < letters.size(); ++i) {
    const LETTER& letter = letters[i];
    if (display.captured[i].pattern == display.pattern)
      display.window->rectangle({letter.left, letter.top, letter.left + letter.width, letter.top + letter.height});
  }
  display.window->update();
}

void draw_views(DISPLAY& display) {
  if (!display.window) return;
  // A picked record comes first; the node is marked only when there is none.
  const PICKED_RECORD node = display.node ? PICKED_RECORD{display.node, display.node->box} : PICKED_RECORD{};
  page_view_draw_page(display.link.controls, display.window.get(), *display.page,
                      display.record.record ? display.record : node, display.captured);
  // After the page, or the drawing of it would cover the marks.
  mark_pattern(display);
  if (display.truth.differences && display.truth.shown_class)
    gt_diff_display(*display.truth.differences, *display.window, display.truth.window.get());
}

// --- What he does in the page's window ---

bool is_in_tree(const POLY_BASE* wanted, const POLY_LIST& tree) {
  // Compares addresses and never looks into `wanted`, which may point to a node that is gone.
  bool found = false;
  for (const POLY_BASE* top : tree)
    poly_tree_visit(*top, [&](const POLY_BASE& node) {
      found |= &node == wanted;
      return !found;
    });
  return found;
}

// Name number i in FLAGS belongs to bit i, so the order of the list must follow the bits.
std::string node_info(const POLY_BASE& node) {
  constexpr const char* FLAGS[] = {
      "POLY_INVERSE",      "POLY_CLUMP",        "POLY_PART_OF_LINE", "POLY_INVALID",
      "POLY_WRAPS_CENTRE", "POLY_WRAPS_TESTED", "POLY_LINE_GRAPHIC", "POLY_MAY_BE_ROUNDING",
      "POLY_PPARSED",      "POLY_COLOR",        "POLY_NOTRULE",      "POLY_HOLE",
      "POLY_MASKED",       "POLY_CHOP",         "POLY_SURE_LINE",    "POLY_UNDERLINED"};
  const POLY_REGN* const region = as_region(&node);
  std::string text = region ? "POLY_REGN\n" : "POLY_VECT\n";
  if (region)
    text += (region->type == TEXT_REGN || region->type == BOX_REGN ? region_type_name(region->type) : "") +
            std::string("\n");
  char numbers[160];
  std::snprintf(numbers, sizeof numbers, "box: %d,%d,%d,%d (%d,%d)\nstart: %d, %d, step_count: %d\n", node.box.x0,
                node.box.y0, node.box.x1, node.box.y1, node.box.width(), node.box.height(), node.start.x, node.start.y,
                node.count);
  text += numbers;
  for (std::size_t i = 0; i < std::size(FLAGS); ++i)
    text += std::string(FLAGS[i]) + (node.flags >> i & 1 ? ": Y\n" : ": N\n");
  // Bit 9, the same that the list above shows as POLY_COLOR. The colour is asked for only when
  // that bit is set.
  constexpr u16 HAS_COLOUR = 0x200;
  return text + (node.flags & HAS_COLOUR ? "color: " + std::to_string(poly_color(node)) + "\n" : "color: undefined\n");
}

void show_page_node_info(DISPLAY& display, const POLY_BASE& node) {
  display.node_info = MANWIN::create_text_window("Node");
  if (!display.node_info) return;
  display.node_info->text(node_info(node));
  display.node_info->update();
}

// Left and right go through the siblings, up to the parent, down to the first child. Where there
// is none, the node stays. With nothing picked, down starts at the first outline, and the other
// keys do nothing.
const POLY_BASE* next_of(const POLY_BASE* node, const POLY_LIST& tree, u16 key) {
  constexpr u16 LEFT = 60453, UP = 60454, RIGHT = 60455, DOWN = 60456;
  const POLY_LIST& level = node && node->parent ? node->parent->children : tree;
  const POLY_BASE* next = nullptr;
  if (!node) return key == DOWN ? tree.front() : nullptr;
  if (key == LEFT) next = level.get_prev(node);
  if (key == RIGHT) next = level.get_next(node);
  if (key == UP) next = node->parent;
  if (key == DOWN) next = node->children.front();
  return next ? next : node;
}

void on_key(DISPLAY& display, const POLY_LIST& tree, u16 key) {
  constexpr u16 ESCAPE = 27;
  if (key == 'i') {
    if (display.node) show_page_node_info(display, *display.node);
    return;
  }
  // Escape lets go of the node. Keys without a meaning come here, too, and next_of leaves the node
  // as it was.
  display.node = key == ESCAPE ? nullptr : next_of(display.node, tree, key);
}

// A box for who tries how the page is read with a zone there.
void set_zenktest_user_zone(CPage& page, const I2BOX& box) {
  CZone zone;
  zone.AddRect(box.x0, box.y0, box.x1, box.y1);
  // The index equals the count, so the zone goes behind those that are there.
  page.InsertUserZone(page.UserZoneCount(), zone);
}

// The first case that fits wins: the modifier keys come before the modes of the tool, and among
// those patterns come before records, and records before nodes. Without any of them the place
// becomes the focus for words.
void on_place(DISPLAY& display, LocateOrvelCtx& context, const MW_EVENT& event) {
  enum MODIFIER : u8 { FOCUSES = 2, MAKES_ZONE = 4 };
  // 12.6 becomes 13.1 and is cut to 13; the result is then kept within 16 bits.
  const auto rounded = [](f32 place) { return clamp_i16(static_cast<i32>(place + 0.5f)); };
  // The corners are sorted, so a box drawn from the lower right is the same as one from the upper
  // left.
  const I2BOX box(std::min(rounded(event.x0), rounded(event.x1)), std::min(rounded(event.y0), rounded(event.y1)),
                  std::max(rounded(event.x0), rounded(event.x1)), std::max(rounded(event.y0), rounded(event.y1)));
  const bool is_click = event.type == MW_EVENT::CLICK;
  const DISPLAY_CONTROLS& controls = display.link.controls;
  if (event.modifiers & MAKES_ZONE) {
    if (!box.is_empty()) set_zenktest_user_zone(*display.page, box);
  } else if (is_click && event.modifiers & FOCUSES) {
    engine_state().debug_focus_box = box;
  } else if (controls.picks_patterns) {
    pick_pattern(display, box);
  } else if (controls.report) {
    display.record = record_at_point(controls.report, box.top_left(), context.text_blocks);
  } else if (controls.picks_nodes) {
    if (!is_click) return;
    display.node = object_at_point(box.top_left(), context.outline_tree);
    // The first outline is let go unless picks_inside is set, and then nothing is picked.
    if (!controls.picks_inside && display.node == context.outline_tree.front()) display.node = nullptr;
    // SAME asks for the kind without changing it. Picking nodes while the page is parsed sets the
    // lower level of column cut output, focusing on words the higher one.
    if (ctrl_link_kind(display.link, STAGE_KIND::SAME) == STAGE_KIND::PARSE) colcuts_debug_level = CDM_ENABLED;
  } else {
    word_debug_focus(box, context.text_blocks);
    if (ctrl_link_kind(display.link, STAGE_KIND::SAME) == STAGE_KIND::PARSE) colcuts_debug_level = CDM_DISPLAY;
  }
}

}  // namespace

void show_page_on_event(const MW_EVENT& event) {
  DISPLAY& display = page_display_state();
  LocateOrvelCtx* const context = display.page ? display.page->engine_ctx : nullptr;
  if (!context) return;
  if (event.type == MW_EVENT::KEY)
    on_key(display, context->outline_tree, event.key);
  else
    on_place(display, *context, event);
  // Raises the signal instead of drawing: listen takes it and reports a change.
  if (display.redraw) ctrl_link_signal(*display.redraw);
}

void show_word_in_focus(WORD_ALT& word, POLY_REGN& region) {
  // The focus is tested first, as without one each word that passes here would be shown.
  if (!has_focus() || !debug_window_active(word_window, &word.box)) return;
  word_debug_show(word, region, {.candidate = lp_debug_report});
  word_debug_let_go();
}

void serve_developer(PAGE_DISPLAY_STATE& display) {
  static bool is_busy = false;  // a command may wait for clicks, and what comes meanwhile is drawn alone
  // Taken even when there is no page: the command is dropped then and does not wait for a later
  // page.
  const i32 command = ctrl_link_take_command(display.link);
  if (!display.page) return;
  // The outlines may have been built anew since the node was picked. This has to come before
  // anything that looks into the node.
  if (const LocateOrvelCtx* context = display.page->engine_ctx;
      !context || !is_in_tree(display.node, context->outline_tree))
    display.node = nullptr;
  if (std::exchange(display.link.controls.wants_thresholds, u8{0})) show_thresholds(display);
  // Commands count from 0, so NO_COMMAND (-1) and SKIPPED (-2) do nothing. A call from within a
  // waiting command skips this part; its own command is already taken, and so lost.
  if (!is_busy && command >= 0) {
    is_busy = true;
    carry_out(display, command);
    is_busy = false;
  }
  // Selected again only when the class has changed, not at each serving.
  if (display.truth.differences && display.truth.shown_class != display.link.controls.truth_class)
    gt_display_select_class(display.truth, display.link, display.link.controls.truth_class);
  set_switches(display.link.controls);
  // The word comes before the page's views, and both after the command, so that they show its
  // effects.
  show_word(display);
  draw_views(display);
}

}  // namespace zenk
