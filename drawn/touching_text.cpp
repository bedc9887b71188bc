/*
 * Moves letters of a drawn page to the left within their words until some of them touch, and notes
 * where. The edges of the ink in each row tell how far a letter can go, the shift adds up along a
 * word, and the moved letters are put into a new image. Groups and joints name letters by their
 * numbers in the drawing, so both can be compared.
 */
#include "drawn/touching_text.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <string_view>

#include "drawn/dice.h"
#include "drawn/ink.h"

namespace zenk::drawn {

namespace {

constexpr i32 NO_INK = std::numeric_limits<i32>::min();

// The first and last ink of a letter's rows, as columns of the page; NO_INK where a row has none.
struct Edges {
  i32 top = 0;
  std::vector<i32> first, last;

  Edges(const Drawing& drawing, const Letter& letter, i32 shift) : top(letter.box.top) {
    const PIXELS image = drawing.letter_image(letter);
    for (i32 y = 0; y < image.y_size(); ++y) {
      i32 lo = NO_INK, hi = NO_INK;
      // The highest bit of a byte is its leftmost pixel: for x = 10 the shift by 2 brings 0x20 to
      // 0x80.
      for (i32 x = 0; x < image.x_size(); ++x)
        if (*image.image_data(x, y) << x % 8 & 0x80) {
          if (lo == NO_INK) lo = x;
          hi = x;
        }
      first.push_back(lo == NO_INK ? NO_INK : lo + letter.box.left + shift);
      last.push_back(hi == NO_INK ? NO_INK : hi + letter.box.left + shift);
    }
  }
  i32 bottom() const { return top + static_cast<i32>(first.size()); }
};

template <class VISIT>
void visit_common_rows(const Edges& a, const Edges& b, VISIT&& visit) {
  for (i32 y = std::max(a.top, b.top); y < std::min(a.bottom(), b.bottom()); ++y) {
    const i32 last = a.last[y - a.top], first = b.first[y - b.top];
    if (last != NO_INK && first != NO_INK) visit(y, last, first);
  }
}

// How far b can go to the left until it stands beside a's ink in some row; nothing without common rows.
i32 room_between(const Edges& a, const Edges& b) {
  // Stays the largest i32 without a common row, which push_together then takes as too far to join.
  // With a's last ink at 10 and b's first at 15 the room is 4.
  i32 room = std::numeric_limits<i32>::max();
  visit_common_rows(a, b, [&](i32, i32 last, i32 first) { room = std::min(room, first - last - 1); });
  return room;
}

// Rows that follow each other make one contact, and its x is the mean of their middles. With a's
// last ink at 10 and b's first at 9 they share columns 9 and 10: the middle is (11 + 9) / 2 = 10
// and the half width 1.
std::vector<Contact> contacts_of(const Edges& a, const Edges& b) {
  std::vector<Contact> contacts;
  f64 sum = 0;
  visit_common_rows(a, b, [&](i32 y, i32 last, i32 first) {
    // Ink side by side, first = last + 1, still counts, with a half width of 0.
    if (first > last + 1) return;
    if (contacts.empty() || contacts.back().bottom != y) contacts.push_back({.top = y, .bottom = y}), sum = 0;
    Contact& c = contacts.back();
    sum += (last + 1 + first) / 2.0;
    c.bottom = y + 1;
    c.x = sum / (c.bottom - c.top);
    c.half_width = std::max(c.half_width, (last + 1 - first) / 2.0);
  });
  return contacts;
}

// By the letters that reach from one row to the other.
std::vector<TouchingText::Rows> rows_of(const Drawing& drawing) {
  std::vector<TouchingText::Rows> rows(drawing.lines.size());
  for (std::size_t i = 0; i < rows.size(); ++i) {
    const Line& line = drawing.lines[i];
    const i32 baseline = static_cast<i32>(std::lround((line.from.y + line.to.y) / 2));
    rows[i] = {.cap_line = baseline - static_cast<i32>(0.66 * line.size),
               .x_line = baseline - static_cast<i32>(0.46 * line.size),
               .baseline = baseline,
               .descender_line = baseline + static_cast<i32>(0.2 * line.size)};
  }
  // The estimate from the font size gives way to the real top of such a letter; the last one in
  // the line decides.
  for (const Letter& letter : drawing.letters) {
    TouchingText::Rows& row = rows[letter.line];
    // Without the first test Ÿ, 0x178, would be cut to 0x78 and pass for x.
    if (letter.character < 128 &&
        std::string_view("xvzunr").find(static_cast<char>(letter.character)) != std::string_view::npos)
      row.x_line = letter.box.top;
  }
  return rows;
}

}  // namespace

TouchingText push_together(const Drawing& drawing, i32 deepest, u32 seed) {
  Dice dice(seed);
  TouchingText text{.letters = drawing.letters, .rows = rows_of(drawing)};
  text.image.Create(drawing.bw.width, drawing.bw.height, drawing.bw.x_res, drawing.bw.y_res, 1);
  const f64 scale = drawing.bw.x_res / 300.0;

  for (const Word& word : drawing.words) {
    // Moving one letter moves the rest of its word as well; the next word starts from its own
    // place.
    i32 shift = 0, left_in_group = 0;
    for (i32 i = word.first_letter; i < word.first_letter + word.letters; ++i) {
      const Letter& letter = drawing.letters[i];
      bool joined = false;
      if (left_in_group > 0) {
        const i32 before = text.groups.back().back();
        const Letter& former = drawing.letters[before];
        const i32 former_shift = text.letters[before].box.left - former.box.left;
        const Edges a(drawing, former, former_shift), b(drawing, letter, shift);
        const i32 room = room_between(a, b);
        // Not reached when `deepest` is below 0, since no group then waits for a second letter.
        const i32 depth = static_cast<i32>(std::lround(dice.below(static_cast<u32>(deepest) + 1) * scale));
        // Letters that only meet behind each other's back, as "L" and an apostrophe, stay apart.
        if (room < letter.box.width() / 2 && room > -letter.box.width() / 2) {
          // With room 4 and depth 2 the letter moves by 6, and the closest row shares 2 columns.
          shift -= room + depth;
          // The edges are taken again because b still has the columns from before the move.
          text.joints.push_back({before, i, contacts_of(a, Edges(drawing, letter, shift))});
          text.groups.back().push_back(i);
          joined = true;
          --left_in_group;
        }
      }
      if (!joined) {
        text.groups.push_back({i});
        // Up to three more letters may follow; one that cannot be joined begins a group of its
        // own.
        left_in_group = deepest < 0 ? 0 : static_cast<i32>(dice.below(4));
      }
      tagRECT& box = text.letters[i].box;
      box.left += shift;
      box.right += shift;
      const PIXELS image = drawing.letter_image(letter);
      add_bits(text.image, box.left, box.top, image.x_size(), image.y_size(), image.image_data());
    }
  }
  return text;
}

TouchingText touching_word(const char* word) {
  Page page;
  page.width = 60, page.height = 24;
  page.add(Text{.paragraphs = {{.text = word}}, .columns = {{5, 5, 50, 18}}});
  const Drawing drawing = draw(page);
  TouchingText text;
  // Other seeds make other groups. Only a joint ends the loop, so the word needs two neighbours
  // that can meet.
  for (u32 seed = 1; text.joints.empty(); ++seed) text = push_together(drawing, 0, seed);
  return text;
}

}  // namespace zenk::drawn
