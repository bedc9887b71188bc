/*
 * Records what is drawn in each window as a list of commands and shows that list in two ways: as
 * JSON for a viewer, or painted on a canvas and saved as a picture. Text windows keep no commands;
 * their text goes straight to a file and, for a viewer, into one long string. Events come the
 * other way, through a queue in each window that the waiting methods empty. The viewer, the list
 * of open windows and the page name are shared by all windows. A window takes its path from the
 * page name when it is made, so begin_page has to come first.
 */
#include "host/image/debug_window.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <set>
#include <utility>

#include "host/base/json.h"
#include "host/base/strings.h"
#include "host/base/threshold.h"
#include "host/image/image.h"
#include "host/image/leptonica_bridge.h"

namespace zenk {

INT_THRESHOLD show_debug_windows{"show_debug_windows", 0, nullptr, "write what the debug windows show as files"};

// Everything that a picture shows, in the order in which it was drawn.
struct MANWIN::COMMAND {
  // contents() finds the name of a kind by its number here, so its table must keep this order.
  enum KIND { LINE, POLYGON, RECTANGLE, IMAGE, TEXT } kind = LINE;
  // Only rectangle() sets the brush. save_picture() fills between the first and third points of
  // whatever is not HOLLOW, so a shape with fewer points has to stay hollow.
  i32 colour = 1, brush = HOLLOW;
  std::vector<F4COORD> points;  // the first one places an image or a text
  f32 size = 1;                 // scale of an image, height of a text
  f32 opacity = 1;
  CImage image;
  std::string image_name;  // for a viewer
  std::string text, font;
  int style = PLAIN;
};

namespace {

// Null while nobody watches. Nothing here deletes it.
constinit WINDOW_VIEWER* viewer = nullptr;

// Plain pointers in the order of opening; the constructor adds them and the destructor takes them
// out. As a local static, the list exists as soon as it is first asked for.
std::vector<MANWIN*>& open_windows() {
  static std::vector<MANWIN*> windows;
  return windows;
}

// Counts before it answers, so the first window gets 1.
u32 next_number() {
  static std::atomic<u32> number{0};
  return ++number;
}

constexpr RGB8 PALETTE[] = {
    {255, 255, 255}, {0, 0, 0},      {90, 90, 90},    {225, 25, 30}, {245, 130, 0},  {225, 190, 0},   {0, 150, 45},
    {25, 75, 225},   {220, 40, 200}, {130, 130, 130}, {140, 85, 40}, {90, 150, 255}, {250, 130, 150}, {130, 0, 0},
    {0, 90, 0},      {0, 0, 130},    {130, 130, 0},   {0, 175, 200}, {0, 120, 120},  {130, 50, 190},  {200, 200, 200}};

constexpr i32 DASHED = MANWIN::dashed(0);
bool is_dashed(i32 colour) { return colour >= DASHED && colour < 2 * DASHED; }

// Mixed colours are tested first, as they carry red, green and blue in their own bits. What
// remains loses its dash offset and wraps round the 21 entries: 23 gives entry 2, the dark grey.
// The unsigned cast keeps a negative number from indexing before the table.
RGB8 palette_colour(i32 colour) {
  const auto part = [colour](int shift) { return static_cast<u8>(colour >> shift); };
  if (colour >= MANWIN::mixed(0, 0, 0)) return {part(16), part(8), part(0)};
  if (is_dashed(colour)) colour -= DASHED;
  return PALETTE[static_cast<u32>(colour) % std::size(PALETTE)];
}

// Only the texts in braces of what is marked up.
std::string without_markup(const std::string& marked) {
  constexpr char MARKUP = '\f';
  if (marked.find(MARKUP) == marked.npos) return marked;
  std::string text;
  int open = 0;
  for (std::size_t i = 0; i < marked.size(); ++i) {
    // Skips the mark alone; the brace is met in the next round and closes its group there. For a
    // mark at the very end, i + 1 reads the terminating null, which std::string grants.
    if (marked[i] == MARKUP && marked[i + 1] == '}') continue;  // which closes by itself
    if (marked[i] == MARKUP) {
      // What stands between the mark and its brace is dropped: a mark followed by "b{bold} x"
      // leaves "bold x". A closing brace with no group open counts as text and stays.
      const std::size_t brace = marked.find('{', i);
      if (brace == marked.npos) break;  // cut off
      i = brace;
      ++open;
    } else if (marked[i] == '}' && open > 0) {
      --open;
    } else {
      text += marked[i];
    }
  }
  return text;
}

// --- What a viewer gets ---

std::string quoted_colour(i32 colour) {
  const RGB8 c = palette_colour(colour);
  char text[12];
  std::snprintf(text, sizeof text, "\"#%02x%02x%02x\"", c.r, c.g, c.b);
  return text;
}

// Gives the tail of a text shape, with its leading comma, or nothing for plain text without a
// font. Bold and italic in Courier New become ,"bold italic","Courier New".
std::string font_text(const std::string& family, int style) {
  if (family.empty() && style == MANWIN::PLAIN) return "";
  std::string text;
  for (const auto& [flag, name] :
       {std::pair{MANWIN::BOLD, "bold "}, {MANWIN::ITALIC, "italic "}, {MANWIN::UNDERLINED, "underlined "}})
    if (style & flag) text += name;
  if (!text.empty()) text.pop_back();
  return ",\"" + text + "\",\"" + family + "\"";
}

// JSON has no form for infinities or NaN, so these are written as 0.
std::string number_text(f32 value) {
  char text[24];
  std::snprintf(text, sizeof text, "%.6g", std::isfinite(value) ? f64{value} : 0.0);
  return text;
}

// The name of an image's pixels: other ones have another.
std::string name_of_pixels(const CImage& image) {
  constexpr u64 START = 14695981039346656037u, PRIME = 1099511628211u;
  u64 hash = START;
  // Multiplying carries changes only towards the high bits; the shift brings them back down, so
  // that later parts mix with them.
  const auto add = [&hash](u64 part) { hash = (hash ^ part) * PRIME, hash ^= hash >> 29; };
  // The measures go in first: the same bytes in another shape get another name.
  for (const i32 part : {image.width, image.height, image.bpp}) add(static_cast<u64>(part));
  for (i32 y = 0; y < image.height; ++y) {
    const u8* const row = image.row(y);
    // Only bytes that hold pixels count, not the padding up to the stride: 10 pixels of 1 bit take
    // (10 + 7) / 8 = 2 bytes.
    const i32 length = (image.width * image.bpp + 7) / 8;
    i32 i = 0;
    // Eight bytes at a time, copied because a row need not be aligned for a u64. The loop after it
    // takes the up to seven that are left.
    for (u64 part = 0; i + 8 <= length; i += 8) std::memcpy(&part, row + i, 8), add(part);
    for (; i < length; ++i) add(row[i]);
  }
  if (const u8* palette = image.GetPaletteAddress())
    for (int i = 0; i < 768; ++i) add(palette[i]);
  char text[20];
  std::snprintf(text, sizeof text, "%016llx", static_cast<unsigned long long>(hash));
  return text;
}

std::string& page_name() {
  static std::string name;
  return name;
}

// Slashes and blanks become dashes, so a title cannot lead into another folder: "a/b c" gives
// "a-b-c". Bytes from 0x80 stay, which keeps UTF-8 letters whole.
std::string file_name_of(const std::string& title) {
  std::string name = title;
  for (char& c : name) {
    const bool plain = std::isalnum(static_cast<unsigned char>(c)) || static_cast<unsigned char>(c) >= 0x80;
    if (!plain && c != '.' && c != '_') c = '-';
  }
  return name;
}

// A picture in the making. Small areas, such as one letter, are enlarged, very large ones reduced.
class CANVAS {
 public:
  explicit CANVAS(const I2BOX& area) : x0_(area.x0), y0_(area.y0) {
    constexpr i32 LEAST_SIDE = 500, LARGEST_SIDE = 5000;  // pixels
    const i32 side = std::max({area.width(), area.height(), 1});
    // Enlarging uses whole factors, since the division is one of integers: a side of 30 is drawn
    // 500 / 30 = 16 times as large, one of 300 stays as it is. A side of 10000 is halved.
    scale_ = side < LEAST_SIDE ? static_cast<f32>(LEAST_SIDE / side) : std::min(1.0f, f32{LARGEST_SIDE} / side);
    if (picture_.Create(length(area.width()), length(area.height()), 24)) picture_.SetRect(nullptr);
  }

  const CImage& picture() const { return picture_; }
  void set_opacity(f32 opacity) { opacity_ = opacity; }

  void line(F4COORD from, F4COORD to, i32 colour) {
    const i32 x = column(from.x), y = row(from.y), dx = column(to.x) - x, dy = row(to.y) - y;
    // One step for each pixel of the longer direction leaves no gaps; at least one, as the loop
    // divides by it.
    const i32 steps = std::max({std::abs(dx), std::abs(dy), 1});
    const RGB8 ink = palette_colour(colour);
    // Counted along the steps: six are drawn, then four left out.
    constexpr i32 DASH = 6, PERIOD = 10;  // pixels
    const bool dashes = is_dashed(colour);
    for (i32 i = 0; i <= steps; ++i)
      if (!dashes || i % PERIOD < DASH)
        dot(x + static_cast<i32>(i64{dx} * i / steps), y + static_cast<i32>(i64{dy} * i / steps), ink);
  }

  void fill(F4COORD from, F4COORD to, i32 colour) {
    const tagRECT part = visible(from, to);
    for (i32 y = part.top; y < part.bottom; ++y)
      for (i32 x = part.left; x < part.right; ++x) dot(x, y, palette_colour(colour));
  }

  // Goes over the pixels of the canvas and asks for each which pixel of the image lies there.
  // Going the other way would leave holes when enlarging.
  void image(const CImage& image, F4COORD at, f32 scale) {
    const u8* palette = image.GetPaletteAddress();
    const tagRECT part = visible(at, {at.x + image.width * scale, at.y + image.height * scale});
    for (i32 y = part.top; y < part.bottom; ++y) {
      // Undoes the scale of the canvas, then that of the image. With a canvas scale of 4, an area
      // from 10, an image at 5 and scale 1, canvas row 40 shows image row 40 / 4 + 10 - 5 = 15.
      const i32 from_y = static_cast<i32>((y / scale_ + y0_ - at.y) / scale);
      for (i32 x = part.left; x < part.right; ++x) {
        const u32 pixel = image.GetPixel(static_cast<i32>((x / scale_ + x0_ - at.x) / scale), from_y);
        if (image.bpp == 24) {
          dot(x, y, {static_cast<u8>(pixel), static_cast<u8>(pixel >> 8), static_cast<u8>(pixel >> 16)});
        } else if (image.bpp == 8 && palette) {
          dot(x, y, {palette[3 * pixel], palette[3 * pixel + 1], palette[3 * pixel + 2]});
        } else {
          constexpr u8 INK = 120;  // lines over black could not be seen
          const u8 grey = image.bpp == 8 ? static_cast<u8>(pixel) : pixel ? INK : 255;
          dot(x, y, {grey, grey, grey});
        }
      }
    }
  }

  // In the font that comes nearest; letters that it lacks become question marks.
  void text(const std::string& text, F4COORD at, f32 size, i32 colour, int style) {
    constexpr f32 LINE_OF_POINT = 4.2f;  // pixels a line, for each point of the font's size
    // Leptonica's fonts come in even sizes from 4 to 20. A height of 30 at scale 1 gives 30 / 4.2,
    // cut to 7, then 6 points.
    const i32 points = std::clamp(static_cast<i32>(size * scale_ / LINE_OF_POINT) / 2 * 2, 4, 20);
    std::string plain;
    // Bytes that continue a UTF-8 letter are skipped, so a letter of several bytes becomes one
    // question mark, not several.
    for (const char c : text)
      if ((c & 0xC0) != 0x80) plain += c >= ' ' && c <= '~' ? c : '?';
    // bmfDestroy wants the address of a pointer, because it sets that to null; here this is the
    // deleter's own copy.
    const auto destroy = [](L_BMF* font) { bmfDestroy(&font); };
    const std::unique_ptr<L_BMF, decltype(destroy)> font(bmfCreate(nullptr, points), destroy);
    l_int32 width = 0, overflow = 0;
    if (!font || bmfGetStringWidth(font.get(), plain.c_str(), &width)) return;
    const i32 height = font->lineheight;
    // The extra width on the right takes up the slant and the thicker strokes.
    const PixPtr pix(pixCreate(width + height, height, 1));
    if (!pix) return;
    pixSetTextline(pix.get(), font.get(), plain.c_str(), 1, 0, font->baselinetab['A' - ' '], &width, &overflow);
    constexpr i32 SLANT = 4;  // rows for each pixel to the right
    const i32 baseline = font->baselinetab['A' - ' '];
    // Bold also paints the pixel to the right of each ink pixel. When it is 0, the second question
    // below just repeats the first.
    const i32 heavy = style & MANWIN::BOLD ? 1 : 0;
    for (i32 y = 0; y < height; ++y) {
      // Rows above the baseline move right and those below it left: with the baseline in row 12,
      // row 0 moves by 3 and row 16 by -1.
      const i32 lean = style & MANWIN::ITALIC ? (baseline - y) / SLANT : 0;
      // One row under the baseline, or the last row where the font has none below. It ends with
      // the text, not with the wider bitmap.
      const bool is_line = style & MANWIN::UNDERLINED && y == std::min(baseline + 1, height - 1);
      const auto is_ink = [&](i32 x) {
        return x >= 0 && GET_DATA_BIT(pixGetData(pix.get()) + y * pixGetWpl(pix.get()), x) != 0;
      };
      // The point given is the lower left corner: the rows end just above row(at.y).
      for (i32 x = 0; x < pixGetWidth(pix.get()); ++x)
        if (is_ink(x) || is_ink(x - heavy) || (is_line && x < width))
          dot(column(at.x) + x + (is_line ? 0 : lean), row(at.y) - height + y, palette_colour(colour));
    }
  }

 private:
  // At least 1, so that a flat or empty area still gives a picture with pixels.
  i32 length(i32 n) const { return std::max(1, static_cast<i32>(static_cast<f32>(n) * scale_)); }
  // Far outside, places only need to stay outside.
  static i32 place(f32 p) { return static_cast<i32>(std::clamp(std::floor(p), -1e6f, 1e6f)); }
  // place() rounds down, not towards zero: -0.5 becomes -1 and stays outside, where a plain cast
  // would bring it into column 0.
  i32 column(f32 x) const { return place((x - x0_) * scale_); }
  i32 row(f32 y) const { return place((y - y0_) * scale_); }
  // Cuts to the picture before any loop runs, since a corner may lie a million pixels away.
  tagRECT visible(F4COORD from, F4COORD to) const {
    return intersection({column(from.x), row(from.y), column(to.x), row(to.y)}, picture_.bounds());
  }
  // Lines and letters are not clipped beforehand and rely on the test here.
  void dot(i32 x, i32 y, RGB8 colour) {
    if (x < 0 || y < 0 || x >= picture_.width || y >= picture_.height) return;
    u8* pixel = picture_.row(y) + 3 * x;
    // The difference is an int and may be negative: 55 over 255 at opacity 0.5 gives 255 - 100 =
    // 155. An opacity from 0 to 1 keeps the result within a byte.
    const auto blend = [this](u8 below, u8 above) {
      return static_cast<u8>(static_cast<f32>(below) + opacity_ * static_cast<f32>(above - below));
    };
    pixel[0] = blend(pixel[0], colour.r), pixel[1] = blend(pixel[1], colour.g), pixel[2] = blend(pixel[2], colour.b);
  }

  CImage picture_;
  f32 x0_, y0_, scale_, opacity_ = 1;
};

}  // namespace

MANWIN::MANWIN(const char* name, const I2BOX& area, bool is_text)
    : number_(next_number()),
      title_(name),
      in_files_(show_debug_windows != 0),
      area_(area),
      text_file_(nullptr, std::fclose),
      is_text_(is_text) {
  if (in_files_) path_ = debug_folder() + file_name_of(page_name() + name);
  // Comes after the path is built: if that throws, no destructor runs, and the list would keep a
  // pointer to a dead window.
  open_windows().push_back(this);
}

// Leaves the list first, so that of_number() no longer finds a window that is closing. What was
// not yet shown is shown before the viewer hears of the end. An exception that left a destructor
// would end the process.
MANWIN::~MANWIN() {
  std::erase(open_windows(), this);
  try {
    if (unseen_) update();
    if (viewer) viewer->closed(*this);
  } catch (...) {
    // A picture for the developer is worth no failure of the page.
  }
}

// Null for a number whose window has closed or never existed.
MANWIN* MANWIN::of_number(u32 number) {
  const auto found = std::ranges::find(open_windows(), number, &MANWIN::number);
  return found == open_windows().end() ? nullptr : *found;
}

bool MANWIN::are_watched() { return viewer != nullptr; }
bool MANWIN::are_wanted() { return show_debug_windows || viewer; }
void MANWIN::set_viewer(WINDOW_VIEWER* new_viewer) { viewer = new_viewer; }

// Null when nobody wants windows, so callers have to test before they draw.
std::unique_ptr<MANWIN> MANWIN::create_window(const char* name, const I2BOX& area) {
  return std::unique_ptr<MANWIN>(are_wanted() ? new MANWIN(name, area, false) : nullptr);
}

std::unique_ptr<MANWIN> MANWIN::create_text_window(const char* name) {
  static std::set<std::string> known;  // a window that comes again writes on
  if (!are_wanted()) return nullptr;
  std::unique_ptr<MANWIN> window(new MANWIN(name, {}, true));
  if (!window->in_files_) return window;
  const std::string path = window->path_ + ".txt";
  // The first opening of a path in this run empties the file, later ones append to it.
  window->text_file_.reset(std::fopen(path.c_str(), known.insert(path).second ? "w" : "a"));
  // Without its file, a text window is still of use to a viewer; otherwise it is given up.
  return window->text_file_ || viewer ? std::move(window) : nullptr;
}

// The stem "p12" and a window "Lines" give p12-Lines.png. Null takes the prefix away.
void MANWIN::begin_page(const char* file_stem) { page_name() = file_stem ? file_stem + std::string("-") : ""; }

// The reference holds only until the next command is added, as the list may then move; callers
// fill it in at once.
MANWIN::COMMAND& MANWIN::add(i32 colour) {
  unseen_ = true;
  COMMAND& command = commands_.emplace_back();
  command.colour = colour;
  return command;
}

void MANWIN::image(f32 x, f32 y, const CImage& image, f32 scale) {
  COMMAND& command = add(pen_);
  command.kind = COMMAND::IMAGE;
  command.points = {{x, y}};
  command.image = image;
  command.size = scale;
  // Naming reads every pixel, so it is done only when someone will ask for the name.
  if (viewer) command.image_name = name_of_pixels(image);
}

void MANWIN::image(f32 x, f32 y, const PIXELS& pixels, f32 scale) {
  if (pixels.empty()) return;
  CImage view;
  view.Attach(const_cast<u8*>(pixels.image_data()), pixels.x_size(), pixels.y_size(), pixels.bytes_per_line(),
              pixels.bits_per_pixel(), pixels.x_resolution(), pixels.y_resolution());
  if (const CImage* source = pixels.get_cimage()) view.SetPalette(source->GetPaletteAddress());
  image(x, y, view, scale);
}

void MANWIN::draw(f32 x, f32 y) {
  // A line goes on if it was the last thing drawn, has the pen's colour and ends where the pen
  // stands. Drawing from (0, 0) to (5, 0) and on to (5, 5) makes one line of three points.
  const bool goes_on = !commands_.empty() && commands_.back().kind == COMMAND::LINE &&
                       commands_.back().colour == pen_ && commands_.back().points.back() == at_;
  if (!goes_on) add(pen_).points = {at_};
  commands_.back().points.push_back({x, y});
  // A line that goes on does not pass through add(), which would have set this.
  unseen_ = true;
  at_ = {x, y};
}

void MANWIN::rectangle(const I2BOX& box) {
  COMMAND& command = add(pen_);
  command.kind = COMMAND::RECTANGLE;
  command.brush = brush_;
  // Round the box, so that the first and third corners lie opposite each other; save_picture()
  // fills between these two.
  for (const I2COORD p : {box.top_left(), box.top_right(), box.bottom_right(), box.bottom_left()})
    command.points.push_back({static_cast<f32>(p.x), static_cast<f32>(p.y)});
}

void MANWIN::polygon(std::span<const F4COORD> points) {
  // save_picture() joins the last point to the first, so there must be one. The first need not be
  // repeated at the end.
  if (points.empty()) return;
  COMMAND& command = add(pen_);
  command.kind = COMMAND::POLYGON;
  command.points.assign(points.begin(), points.end());
}

void MANWIN::mark(f32 x, f32 y) {
  constexpr f32 ARM = 3;
  // Put back afterwards, so that a mark on the way does not move the caller's pen.
  const F4COORD before = at_;
  move(x - ARM, y), draw(x + ARM, y);
  move(x, y - ARM), draw(x, y + ARM);
  at_ = before;
}

void MANWIN::mark(f32 x, f32 y, i32 colour, MARK mark) {
  constexpr f32 ARM = 3;
  constexpr F4COORD CORNERS[] = {{-ARM, -ARM}, {ARM, -ARM}, {ARM, ARM}, {-ARM, ARM}};
  constexpr F4COORD SIDES[] = {{0, -ARM}, {ARM, 0}, {0, ARM}, {-ARM, 0}};
  // These two have their points straight above, right, below and left; the others have them at the
  // corners.
  const bool is_level = mark == MARK::CROSS || mark == MARK::DIAMOND;
  const auto point = [&](int i) {
    const F4COORD& arm = (is_level ? SIDES : CORNERS)[i];
    return F4COORD{x + arm.x, y + arm.y};
  };
  const i32 pen = std::exchange(pen_, colour);
  if (mark == MARK::SQUARE || mark == MARK::DIAMOND) {
    polygon(std::array{point(0), point(1), point(2), point(3)});
  } else {
    const F4COORD before = at_;
    // Points 0 and 2 lie opposite each other, as do 1 and 3, which gives the two strokes.
    for (const int i : {0, 1}) {
      at_ = point(i);
      draw(point(i + 2).x, point(i + 2).y);
    }
    at_ = before;
  }
  pen_ = pen;
}

void MANWIN::fade(f32 opacity) {
  unseen_ = true;
  // Only what is already drawn fades; later shapes start opaque. The limits are those that
  // blending on the canvas needs.
  for (COMMAND& command : commands_) command.opacity = std::clamp(opacity, 0.0f, 1.0f);
}

std::size_t MANWIN::layer() const { return commands_.size(); }

// Takes a value from layer(): if that was 5 and three shapes were added since, clear_from(5)
// leaves the first five.
void MANWIN::clear_from(std::size_t layer) {
  if (layer < commands_.size())
    commands_.erase(commands_.begin() + static_cast<std::ptrdiff_t>(layer), commands_.end());
}

void MANWIN::zoom_rectangle(const I2BOX& box) { area_ = box; }

i32 MANWIN::wtext(std::u16string_view text) { return this->text(utf8(text)); }

i32 MANWIN::text(const std::string& marked) {
  const std::string text = without_markup(marked);
  if (is_text_) {
    constexpr std::size_t LONGEST = 1 << 20;  // of what a viewer shows
    unseen_ = true;
    if (text_file_) std::fputs(text.c_str(), text_file_.get());
    // The viewer gets the markup, the file only the plain text.
    if (viewer) all_text_ += marked;
    // Cuts after the first line end past LONGEST. Waiting for twice that length keeps the moving
    // of a megabyte rare. With no line end there, npos + 1 is 0 and nothing is cut.
    if (all_text_.size() > 2 * LONGEST) all_text_.erase(0, all_text_.find('\n', LONGEST) + 1);
  } else {
    COMMAND& command = add(text_pen_);
    command.kind = COMMAND::TEXT;
    command.points = {at_};
    command.size = text_size_;
    command.text = text;
    command.font = font_;
    command.style = text_style_;
  }
  return static_cast<i32>(text.size());
}

i32 MANWIN::textf(const char* format, ...) {
  std::va_list values;
  va_start(values, format);
  const i32 length = vtextf(format, values);
  va_end(values);
  return length;
}

i32 MANWIN::vtextf(const char* format, std::va_list values) {
  char* line = nullptr;
  if (vasprintf(&line, format, values) < 0) return 0;
  const std::unique_ptr<char, decltype(&std::free)> owner(line, std::free);
  return text(line);
}

i32 MANWIN::vwtextf(const wchar_t* format, std::va_list values) {
  constexpr std::size_t LONGEST = 1 << 20;
  // vswprintf tells only that the text does not fit, not how much room it needs, so the buffer
  // grows fourfold from 256 to 1 << 20. A format that fails for another reason runs through all
  // sizes and ends with 0.
  for (std::wstring line(256, 0); line.size() <= LONGEST; line.resize(4 * line.size())) {
    std::va_list again;
    // Each try uses up its list of values, so it gets a copy.
    va_copy(again, values);
    const int length = std::vswprintf(line.data(), line.size(), format, again);
    va_end(again);
    if (length < 0) continue;  // does not fit
    // One unit for each character; those beyond 0xFFFF become the replacement character.
    std::u16string wide;
    for (const wchar_t c : line.substr(0, static_cast<std::size_t>(length)))
      wide += static_cast<char16_t>(c < 0x10000 ? c : 0xFFFD);
    return text(utf8(wide));
  }
  return 0;
}

void MANWIN::clear() {
  // Shows what is about to be lost, if nobody has seen it yet.
  if (unseen_) update();
  commands_.clear();
  all_text_.clear();
}

void MANWIN::update() {
  // Set before showing, so that after an exception the destructor does not try the same again.
  unseen_ = false;
  if (viewer) viewer->shown(*this);
  if (text_file_)
    std::fflush(text_file_.get());
  else if (in_files_)
    save_picture(path_ + ".png");
}

// Each shape is [kind, colour, [x, y, ...], opacity, more]: "line" and "polygon" tell whether they are dashed,
// "rectangle" its fill or null, "image" its scale, with its name for a colour, and "text" its height and the text, with
// its style and font where it has any: "bold italic underlined", "Courier New".
std::string MANWIN::contents() const {
  std::string json = "{\"title\":" + json_string(title_);
  if (is_text_) return json + ",\"font\":" + json_string(font_) + ",\"text\":" + json_string(all_text_) + "}";
  json += ",\"area\":[";
  for (const i32 side : {area_.x0, area_.y0, area_.x1, area_.y1}) json += std::to_string(side) + ",";
  // Overwrites the last comma. The same trick for the points below needs at least one point in
  // each command.
  json.back() = ']';
  json += ",\"shapes\":[";
  for (const COMMAND& command : commands_) {
    constexpr const char* KINDS[] = {"line", "polygon", "rectangle", "image", "text"};
    json += std::string("[\"") + KINDS[command.kind] + "\",";
    json += command.kind == COMMAND::IMAGE ? json_string(command.image_name) : quoted_colour(command.colour);
    json += ",[";
    for (const F4COORD& point : command.points) json += number_text(point.x) + "," + number_text(point.y) + ",";
    json.back() = ']';
    json.append(",").append(number_text(command.opacity)).append(",");
    if (command.kind == COMMAND::IMAGE)
      json += number_text(command.size);
    else if (command.kind == COMMAND::TEXT)
      json += number_text(command.size) + "," + json_string(command.text) + font_text(command.font, command.style);
    else if (command.kind == COMMAND::RECTANGLE)
      json += command.brush == HOLLOW ? "null" : quoted_colour(command.brush);
    else
      json += is_dashed(command.colour) ? "true" : "false";
    json += "],";
  }
  // Without shapes the last character is the opening bracket, which has to stay.
  if (json.back() == ',') json.pop_back();
  return json + "]}";
}

// The names are those in contents(). The pointers lead into the list of commands and hold only
// until something is drawn or cleared.
std::vector<std::pair<std::string, const CImage*>> MANWIN::images() const {
  std::vector<std::pair<std::string, const CImage*>> images;
  for (const COMMAND& command : commands_)
    if (command.kind == COMMAND::IMAGE) images.emplace_back(command.image_name, &command.image);
  return images;
}

void MANWIN::save_picture(const std::string& path) const {
  CANVAS canvas(area_);
  if (canvas.picture().empty()) return;
  for (const COMMAND& command : commands_) {
    const std::vector<F4COORD>& points = command.points;
    canvas.set_opacity(command.opacity);
    if (command.kind == COMMAND::IMAGE) {
      canvas.image(command.image, points[0], command.size);
      continue;
    }
    if (command.kind == COMMAND::TEXT) {
      canvas.text(command.text, points[0], command.size, command.colour, command.style);
      continue;
    }
    if (command.brush != HOLLOW) canvas.fill(points[0], points[2], command.brush);
    for (std::size_t i = 1; i < points.size(); ++i) canvas.line(points[i - 1], points[i], command.colour);
    if (command.kind != COMMAND::LINE) canvas.line(points.back(), points.front(), command.colour);
  }
  canvas.picture().Save(path.c_str());
}

// Whoever closes a window waits for nothing else in it.
bool MANWIN::take_event(u32 types, MW_EVENT& event) {
  const auto found = std::ranges::find_if(
      events_, [types](const MW_EVENT& e) { return (e.type & (types | MW_EVENT::DESTROYED)) != 0; });
  const bool is_there = found != events_.end();
  if (is_there) event = *found;
  // Older events go with the one found: asking for B in A, B, C returns B and leaves C. When none
  // fits, the whole queue is emptied and `event` stays as it was.
  events_.erase(events_.begin(), is_there ? found + 1 : found);
  return is_there;
}

MW_EVENT MANWIN::await_event(u32 types) {
  MW_EVENT event;
  if (take_event(types, event)) return event;
  if (viewer) {
    viewer->shown(*this);
    // The viewer is looked up again in each round, as it may be taken away during a wait. When
    // waiting ends without an event, the answer names only the window.
    while (viewer && viewer->wait(this))
      if (take_event(types, event)) return event;
    return {.window = this};
  }
  // Counted over all windows. Without a viewer nobody can answer, so a snapshot is kept and the
  // caller goes on at once.
  static std::atomic<int> number{0};
  if (!is_text_ && in_files_) save_picture(path_ + "-" + std::to_string(++number) + ".png");
  return {.window = this};
}

// Asks the windows in the order of their opening, and looks into the queues before the first wait.
// Without a viewer it returns an empty event after one round.
MW_EVENT MANWIN::await_event_any(u32 types) {
  MW_EVENT event;
  do {
    for (MANWIN* const window : open_windows())
      if (window->take_event(types, event)) return event;
  } while (viewer && viewer->wait(nullptr));
  return event;
}

void MANWIN::post_event(MW_EVENT event) {
  // Whoever waits for any window learns from this which one it was.
  event.window = this;
  // An event that the handler takes never reaches the queue, so no waiting method will see it.
  if (handler_ && event.type & handled_)
    handler_(event);
  else
    events_.push_back(event);
}

}  // namespace zenk
