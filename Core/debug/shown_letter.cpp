/*
 * Shows a letter with its candidates and carries out what the developer answers: read it again, or
 * invert a part of its bitmap first. The waiting form loops over redraw, wait and answer until an
 * answer ends it. The live form stores the letter by window and returns; a handler later finds it
 * through the pane that the event came from. Both begin by ending what the window showed live.
 */
#include "Core/debug/shown_letter.h"

#include <map>
#include <memory>
#include <utility>

#include "Core/debug/debug_log.h"
#include "Core/debug/debug_windows.h"
#include "Core/ocrclass/letters/letter_image.h"
#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/engine_state.h"
#include "Core/ocrclass/records/letter.h"
#include "host/image/debug_window.h"
#include "thresholds/startup.h"

namespace zenk {
namespace {

constexpr u16 ESCAPE = 27, SPACE_BAR = ' ';
constexpr u32 ANSWERED = MW_EVENT::SELECTION | MW_EVENT::KEY;

// Window, clumps and letter are only referred to and must outlast this object; the reader is
// copied. After read() `candidates` points into the object itself, so it must not be moved from
// then on.
struct SHOWN_LETTER {
  const DEBUG_WINDOW& window;
  const DLIST<CLUMP>& clumps;
  LETTER_READER reader;
  LETTER_REC* letter;
  const CHOICE_LIST* candidates;
  I2BOX box = letter->box;
  std::unique_ptr<LETTER_REC> owned{};  // a letter made for a box
  CHOICE_LIST read_again{};             // takes the place of the candidates
  PIXELS image{};                       // as the window shows it; empty: still to be drawn

  void redraw();
  bool answer(const MW_EVENT& event);  // false: the developer has seen enough

 private:
  void read(const CHOICE* forced);
  void invert(const MW_EVENT& selection);
};

ProcessObject<std::map<const DEBUG_WINDOW*, std::unique_ptr<SHOWN_LETTER>>> live_letters;
void (*wait_signal)() = nullptr;

void SHOWN_LETTER::redraw() {
  MANWIN *const graphics = debug_window_graphics(window), *const text = debug_window_text(window);
  if (graphics) {
    // Drawn once and kept, so that another reading of the same bitmap does not render it again.
    if (image.empty()) image = (window.upside_down ? letter_render_bitmap : letter_render_pixels)(*letter, clumps, {});
    graphics->clear();
    graphics->image(box.x0, box.y0, image);
    graphics->pen_color(3);
    graphics->rectangle(box);
    I2BOX view = box;
    view.outset(1);
    graphics->zoom_rectangle(view);
  }
  // Only the picture is cleared above; a new reading adds its candidates to the text that is
  // there.
  if (text)
    for (const CHOICE* choice : *candidates) text->text(choice_text(*choice));
  // Comes before the updates, so that the reader's additions appear with the rest.
  if (reader.draw) reader.draw(reader.context, graphics, text, *letter, *candidates);
  if (text) text->update();
  if (graphics) graphics->update();
}

bool SHOWN_LETTER::answer(const MW_EVENT& event) {
  if (event.type == MW_EVENT::KEY && event.key != ESCAPE) {
    CHOICE forced;
    choice_set_code(forced, event.key);
    read(event.key == SPACE_BAR ? nullptr : &forced);
    return true;
  }
  if (event.type == MW_EVENT::SELECTION && *window.level >= CDM_DOCTOR) {
    invert(event);
    return true;
  }
  return false;
}

// The first list belongs to the caller and stays as it was. The new one is emptied before each
// reading, and remains empty when the reader cannot read.
void SHOWN_LETTER::read(const CHOICE* forced) {
  read_again.delete_all();
  candidates = &read_again;
  if (reader.read) reader.read(reader.context, *letter, clumps, read_again, window.upside_down, forced);
}

void SHOWN_LETTER::invert(const MW_EVENT& selection) {
  // Adding a half before cutting rounds to the nearest edge, for positions from 0 up: 12.4 gives
  // 12, 12.6 gives 13.
  const auto rounded = [](f32 p) { return static_cast<i32>(p + 0.5f); };
  tagRECT part{rounded(selection.x0) - box.x0, rounded(selection.y0) - box.y0, rounded(selection.x1) - box.x0,
               rounded(selection.y1) - box.y0};
  // Cut, not rounded: with box.x0 at 100, a click at 103.7 lies in pixel 3, where rounding would
  // give 4.
  if (part.is_empty()) {  // a click: the pixel under it
    part.left = static_cast<i32>(selection.x0) - box.x0, part.top = static_cast<i32>(selection.y0) - box.y0;
    part.right = part.left + 1, part.bottom = part.top + 1;
  }
  CImage bits;
  // Works on the memory of `image` itself, so the inversion needs no copying back.
  bits.Attach(image.image_data(), image.x_size(), image.y_size(), image.bytes_per_line(), 1, 300, 300);
  // A part that is refused changes nothing; the letter is just drawn again.
  if (!bits.RectValidate(part)) return;
  bits.InvertRect(&part);
  // The image is held as shown; another half turn brings it back to the letter's own position.
  if (window.upside_down) image.rotate(2);
  letter_set_image_clump(*letter, std::make_unique<PIXELS>(std::move(image)), box.top_left());
  // The new bitmap may have given the letter another box, from which drawing and the next
  // selection count.
  box = letter->box;
  read(nullptr);
}

// Ends what the window shows live. False when it is not to show that box.
bool begin_show(const DEBUG_WINDOW& window, const I2BOX& box) {
  MANWIN* const graphics = debug_window_graphics(window);
  if (!graphics) return false;
  // The handler goes first, so that no event arrives for a letter that is gone.
  graphics->set_handler(0, nullptr);
  live_letters.get().erase(&window);
  // Tested last: the former letter is ended even when the new box lies outside the focus.
  return debug_window_active(window, &box);
}

void show_and_wait(SHOWN_LETTER shown) {
  // The pane is fetched anew in each round, so the loop also ends once the window no longer shows.
  while (MANWIN* const graphics = debug_window_graphics(shown.window)) {
    shown.redraw();
    if (*shown.window.level < CDM_PAUSE) return;
    if (wait_signal) wait_signal();
    if (!shown.answer(graphics->await_event(ANSWERED))) return;
  }
}

void answer_live(const MW_EVENT& event) {
  const DEBUG_WINDOW* const window = debug_window_find(event.window);
  const auto place = live_letters.get().find(window);
  // An unknown pane gives a null window, which is never a key; the level is therefore read only
  // from a window that was found.
  if (place == live_letters.get().end() || *window->level < CDM_PAUSE) return;
  if (place->second->answer(event)) place->second->redraw();
}

void show_live(std::unique_ptr<SHOWN_LETTER> shown) {
  shown->redraw();
  // begin_show() must have answered true for this window: its pane is not tested again.
  debug_window_graphics(shown->window)->set_handler(ANSWERED, answer_live);
  // The key can still be read from `shown`, which gives up its letter only in the assignment
  // itself.
  live_letters.get()[&shown->window] = std::move(shown);
}

std::unique_ptr<LETTER_REC> letter_for_box(const I2BOX& box) {
  auto letter = std::make_unique<LETTER_REC>();
  letter->box = box;
  return letter;
}

void log_candidates(const CHOICE_LIST& candidates, const LETTER_READER& reader) {
  const char* const stem = current_file_stem();
  debug_log_printf("%s - %s\n", stem ? stem : "", reader.name);
  debug_log_write();
  // The list may hold candidates of other sources; only this reader's are logged.
  for (const CHOICE* choice : candidates)
    if (choice->source == reader.source) debug_log_write_text(choice_text(*choice));
}

}  // namespace

void debug_window_set_wait_signal(void (*signal)()) { wait_signal = signal; }

void debug_window_show_list(const DEBUG_WINDOW& window, LETTER_REC& letter, const DLIST<CLUMP>& clumps,
                            const CHOICE_LIST& candidates, const LETTER_READER& reader) {
  // The log does not depend on the window: it is written even when nothing is shown.
  if (debug_log_is_on() && reader.name) log_candidates(candidates, reader);
  if (begin_show(window, letter.box)) show_and_wait({window, clumps, reader, &letter, &candidates});
}

void debug_window_show_box(const DEBUG_WINDOW& window, const I2BOX& box, const DLIST<CLUMP>& clumps,
                           const LETTER_READER& reader) {
  if (!begin_show(window, box)) return;
  const std::unique_ptr<LETTER_REC> letter = letter_for_box(box);
  show_and_wait({window, clumps, reader, letter.get(), &letter->candidates});
}

// Letter and clumps are not copied, so they must stay until the window shows something else or is
// closed.
void debug_window_show_letter_live(const DEBUG_WINDOW& window, LETTER_REC& letter, const DLIST<CLUMP>& clumps,
                                   const LETTER_READER& reader) {
  if (!begin_show(window, letter.box)) return;
  show_live(std::unique_ptr<SHOWN_LETTER>(new SHOWN_LETTER{window, clumps, reader, &letter, &letter.candidates}));
}

void debug_window_show_box_live(const DEBUG_WINDOW& window, const I2BOX& box, const DLIST<CLUMP>& clumps,
                                const LETTER_READER& reader) {
  if (!begin_show(window, box)) return;
  std::unique_ptr<LETTER_REC> letter = letter_for_box(box);
  std::unique_ptr<SHOWN_LETTER> shown(new SHOWN_LETTER{window, clumps, reader, letter.get(), &letter->candidates});
  // The letter keeps its address when its owner changes, so the pointers set above stay valid.
  shown->owned = std::move(letter);
  show_live(std::move(shown));
}

}  // namespace zenk
