// Windows of the debug views, as files: a window's picture goes into the debug folder under the window's name.
//
// There are none unless `show_debug_windows` is set: creation answers null then, and callers draw nothing. Nobody sits
// in front of them either. A wait for the developer answers "no event" at once, and keeps the picture that he would
// have looked at under a number of its own.
//
// Somebody sits there while a viewer is set. He sees all windows, whether or not they become files, and waits are
// waits.
#pragma once

#include <cstdarg>
#include <cstdio>
#include <deque>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class CImage;
class INT_THRESHOLD;
class MANWIN;
class PIXELS;

extern INT_THRESHOLD show_debug_windows;

struct MW_EVENT {
  enum TYPE : u32 { NONE = 0, CLICK = 1, SELECTION = 2, KEY = 4, MOTION = 8, LINK = 16, DESTROYED = 32 };
  MANWIN* window = nullptr;
  u32 type = NONE;
  f32 x0 = 0, y0 = 0, x1 = 0, y1 = 0;  // corners of a selection; a click's point, twice
  u16 key = 0;                         // UTF-16; 27 Escape
  u8 modifiers = 0;                    // keys held down
  std::string link;                    // the name of a LINK in the text
};

// Who shows the windows to a developer. Called on the thread that draws.
class WINDOW_VIEWER {
 public:
  virtual ~WINDOW_VIEWER() = default;
  virtual void shown(const MANWIN& window) = 0;   // it has something new
  virtual void closed(const MANWIN& window) = 0;  // what it showed may stay, but it takes no events any more
  // Waits until something was posted to a window. False: the developer wants to go on, or has left.
  virtual bool wait(const MANWIN* window) = 0;  // the one that asks; null: any will do
};

class MANWIN {
 public:
  using HANDLER = void (*)(const MW_EVENT&);
  static constexpr i32 HOLLOW = 21;  // the brush that fills nothing

  // A window for pictures, in the coordinates of `area`, and one for text.
  static std::unique_ptr<MANWIN> create_window(const char* name, const I2BOX& area);
  static std::unique_ptr<MANWIN> create_text_window(const char* name);
  // The names of the files of windows made from now on begin with this one, so that pages do not overwrite each other.
  static void begin_page(const char* file_stem);
  static bool are_watched();                      // a viewer is set
  static bool are_wanted();                       // else creation answers null
  static void set_viewer(WINDOW_VIEWER* viewer);  // null: nobody looks any more
  ~MANWIN();                                      // what nobody has seen yet is written, as by update()
  MANWIN(const MANWIN&) = delete;
  MANWIN& operator=(const MANWIN&) = delete;

  // Colours are numbers of a palette: 1 black, 3 red, 5 yellow, 6 green, 7 blue, 8 magenta, 17 cyan. Or any others.
  static constexpr i32 mixed(u8 red, u8 green, u8 blue) { return 1 << 24 | red << 16 | green << 8 | blue; }
  void pen_color(i32 colour) { pen_ = colour; }
  void brush_color(i32 colour) { brush_ = colour; }  // of rectangles
  void text_color(i32 colour) { text_pen_ = colour; }
  void text_size(f32 size) { text_size_ = size; }  // the height of a line
  enum STYLE : u8 { PLAIN, BOLD = 1, ITALIC = 2, UNDERLINED = 4 };
  void text_font(std::string_view family, int style = PLAIN) {  // "Courier New"; files have one family for all
    font_ = family, text_style_ = style;
  }
  static constexpr i32 dashed(i32 colour) { return colour | 128; }  // of a number of the palette: a dashed pen

  void image(f32 x, f32 y, const CImage& image, f32 scale = 1);  // copies it
  void image(f32 x, f32 y, const PIXELS& image, f32 scale = 1);
  void move(f32 x, f32 y) { at_ = {x, y}; }
  void draw(f32 x, f32 y);  // a line from the last point to this one
  void rectangle(const I2BOX& box);
  void polygon(std::span<const F4COORD> points);  // closed, and never filled
  void mark(f32 x, f32 y);                        // a small cross
  enum class MARK : u8 { CROSS, TILTED_CROSS, SQUARE, DIAMOND };
  void mark(f32 x, f32 y, i32 colour, MARK mark);
  void zoom_rectangle(const I2BOX& box);  // shows this part only

  // How much of what has been drawn so far is seen: 1 all, 0.1 hardly anything.
  void fade(f32 opacity);
  // A drawing in layers: what was drawn after that layer began goes away again.
  std::size_t layer() const;
  void clear_from(std::size_t layer);

  // UTF-8. A picture takes it above the last point, a text window at its end. The number of bytes. Text may be marked
  // up: a form feed, letters with their values, a name in brackets and a text in braces, "\fC3L[next]{next page}".
  // Files show the text alone.
  i32 text(const std::string& text);
  [[gnu::format(printf, 2, 3)]] i32 textf(const char* format, ...);
  i32 vtextf(const char* format, std::va_list values);
  i32 vwtextf(const wchar_t* format, std::va_list values);
  i32 wtext(std::u16string_view text);

  void clear();
  void update();

  // Types of events, ORed. An event that somebody has posted goes to the handler of its type, else to the next wait.
  MW_EVENT await_event(u32 types);
  static MW_EVENT await_event_any(u32 types);  // of any window
  void set_handler(u32 types, HANDLER handler) { handled_ = types, handler_ = handler; }
  void post_event(MW_EVENT event);

  // --- For a viewer ---
  u32 number() const { return number_; }  // no other window of the process has it
  static MANWIN* of_number(u32 number);   // null: it is closed
  const std::string& title() const { return title_; }
  const I2BOX& area() const { return area_; }
  // As JSON: title, and text with its markup, or an area with the shapes in it. debug_window.cpp tells how they look.
  std::string contents() const;
  // The images among the shapes, by the names that `contents` gives them; equal images have one name.
  std::vector<std::pair<std::string, const CImage*>> images() const;

 private:
  struct COMMAND;
  MANWIN(const char* name, const I2BOX& area, bool is_text);
  COMMAND& add(i32 colour);
  void save_picture(const std::string& path) const;
  bool take_event(u32 types, MW_EVENT& event);

  const u32 number_;
  const std::string title_;
  const bool in_files_;
  std::string path_;  // without an extension
  I2BOX area_;
  std::unique_ptr<std::FILE, int (*)(std::FILE*)> text_file_;  // of a text window
  const bool is_text_;
  std::string all_text_;  // of a text window that a viewer shows
  std::vector<COMMAND> commands_;
  bool unseen_ = false;  // something was drawn since the last update
  F4COORD at_;
  i32 pen_ = 1, brush_ = HOLLOW, text_pen_ = 1;
  f32 text_size_ = 12;
  std::string font_;
  int text_style_ = PLAIN;
  std::deque<MW_EVENT> events_;
  u32 handled_ = 0;
  HANDLER handler_ = nullptr;
};

}  // namespace zenk
