/*
 * Lays the words of a page over its picture as characters that draw nothing but can be turned back
 * into Unicode. add_hidden_text() cuts the letters into words, stretches each over its printed
 * place by a text matrix, and writes it in codes that InvisibleFonts hands out on first use. The
 * fonts go into the file last, when all characters are known, and their names there must match
 * those in the drawing.
 */
#include "tools/readpage/hidden_text.h"

#include <algorithm>
#include <map>
#include <span>

namespace readpage {
namespace {

using namespace zenk;

// Fonts without ink. Each has 256 characters, and a table that tells what they are.
class InvisibleFonts {
 public:
  // Must agree with the 500 thousandths that add_to() writes as the width of each character.
  static constexpr double WIDTH = 0.5;  // of each character, in parts of the size

  struct Place {
    std::size_t font, code;
  };
  // Characters are numbered in order of first use, and 256 share a font: number 299 becomes font
  // 1, code 43.
  Place place_of(char32_t character) {
    const std::size_t next = characters_.size();
    const auto [found, is_new] = places_.try_emplace(character, next);
    if (is_new) characters_ += character;
    return {found->second / SIZE, found->second % SIZE};
  }

  // The entries of the page's resources.
  std::string add_to(PdfWriter& file) const {
    if (characters_.empty()) return {};
    // d0 sets the width and nothing is painted after it. One such procedure serves all codes, so
    // only the ToUnicode table tells them apart.
    const int nothing = file.add_stream("", "500 0 d0");
    std::string names;
    for (std::size_t first = 0; first < characters_.size(); first += SIZE) {
      const std::u32string_view part = std::u32string_view(characters_).substr(first, SIZE);
      const int table = file.add_packed_stream("", table_of(part));
      std::string drawings, widths;
      for (std::size_t i = 0; i < part.size(); ++i) drawings += "/a", widths += "500 ";
      const int font = file.add(
          "/Type/Font/Subtype/Type3/FontBBox[0 -250 500 750]/FontMatrix[.001 0 0 .001 0 0]/Resources<<>>" +
          format("/CharProcs<</a %d 0 R>>/ToUnicode %d 0 R/FirstChar 0/LastChar %zu", nothing, table, part.size() - 1) +
          "/Encoding<</Type/Encoding/Differences[0" + drawings + "]>>/Widths[" + widths + "]");
      names += format("/T%zu %d 0 R", first / SIZE, font);
    }
    return names;
  }

 private:
  static constexpr std::size_t SIZE = 256;

  static std::string table_of(std::u32string_view characters) {
    constexpr std::size_t MOST_LINES = 100;  // of one block
    std::string table =
        "/CIDInit/ProcSet findresource begin\n12 dict begin\nbegincmap\n"
        "/CIDSystemInfo<</Registry(Adobe)/Ordering(UCS)/Supplement 0>>def\n/CMapName/Adobe-Identity-UCS def\n"
        "/CMapType 2 def\n1 begincodespacerange\n<00><FF>\nendcodespacerange\n";
    // A bfchar block may hold no more than 100 entries, so a full font needs three: 100, 100 and
    // 56.
    for (std::size_t first = 0; first < characters.size(); first += MOST_LINES) {
      const std::size_t end = std::min(first + MOST_LINES, characters.size());
      table += format("%zu beginbfchar\n", end - first);
      for (std::size_t i = first; i < end; ++i) {
        const unsigned code = characters[i];
        // Beyond 0xFFFF the table wants UTF-16. 0xD7C0 is 0xD800 less 0x40, which takes off the
        // 0x10000 in the same sum: 0x1F600 gives D83D DE00.
        table += code > 0xFFFF ? format("<%02zX><%04X%04X>\n", i, 0xD7C0 + (code >> 10), 0xDC00 | (code & 0x3FF))
                               : format("<%02zX><%04X>\n", i, code);
      }
      table += "endbfchar\n";
    }
    return table + "endcmap\nCMapName currentdict/CMap defineresource pop\nend\nend\n";
  }

  std::u32string characters_;
  std::map<char32_t, std::size_t> places_;
};

std::u32string characters_of(std::span<const LETTER> word) {
  std::u32string text;
  for (const LETTER& letter : word) {
    // Letters hold UTF-16 units. A low half right after a high one completes it, so D83D DE00
    // becomes the single character 0x1F600 and counts once in the word's length; a half without
    // its partner stays as it is.
    const bool is_second_half = (letter.code & 0xFC00) == 0xDC00 && !text.empty() && (text.back() & 0xFC00) == 0xD800;
    if (is_second_half)
      text.back() = 0x10000 + ((text.back() & 0x3FF) << 10 | (letter.code & 0x3FF));
    else
      text += letter.code;
  }
  return text;
}

// Leads from the units of the font to the page: the word fills its place, and stands on its line.
std::string matrix_of(std::span<const LETTER> word, std::size_t length, const PageScale& scale) {
  constexpr double CAPITAL = 0.7;  // of the type's size
  tagRECT box = rect_of(word.front());
  i32 capital = 0;
  for (const LETTER& letter : word) box = united(box, rect_of(letter)), capital = std::max<i32>(capital, letter.size);
  // Right-to-left words are placed like others, from the left edge of their box.
  const int direction = word.front().marks & MARK_DIRECTION & ~MARK_RIGHT_TO_LEFT;
  const bool lies = direction == MARK_TURNED_LEFT || direction == MARK_TURNED_RIGHT;
  const i32 across = lies ? box.width() : box.height(), along = lies ? box.height() : box.width();
  // Chosen so that all characters together are as long as the box: 5 of them over 100 pixels give
  // 40, and each advances by half of that, 20.
  const double width = std::max(along, 1) / (InvisibleFonts::WIDTH * static_cast<double>(length));
  const double size = capital > 0 ? capital / CAPITAL : std::max(across, 1);
  const auto matrix = [&](double a, double b, double c, double d, i32 x, i32 y) {
    std::string numbers;
    for (const double factor : {a, b, c, d}) numbers += factor == 0 ? "0 " : format("%.2f ", factor);
    // Rows count from the top but PDF points from the bottom, hence the subtraction.
    return numbers + format("%.1f %.1f Tm", x * scale.x, scale.height - y * scale.y);
  };
  // Text turned left runs upwards from the lower right corner, with its feet on the right edge;
  // text turned right runs down from the upper left.
  if (direction == MARK_TURNED_LEFT) return matrix(0, width * scale.y, -size * scale.x, 0, box.right, box.bottom);
  if (direction == MARK_TURNED_RIGHT) return matrix(0, -width * scale.y, size * scale.x, 0, box.left, box.top);
  const i32 base = word.front().baseline;
  // A baseline is believed only below the top of the box and at most one capital height under it;
  // otherwise the bottom edge serves.
  const bool has_line = capital > 0 && base > box.top && base <= box.bottom + capital;
  return matrix(width * scale.x, 0, 0, size * scale.y, box.left, has_line ? base : box.bottom);
}

}  // namespace

HiddenText add_hidden_text(PdfWriter& file, const CLetterCont& container, const PageScale& scale) {
  constexpr std::size_t NO_FONT = ~std::size_t{};
  InvisibleFonts fonts;
  std::string drawing;
  std::size_t font = NO_FONT;
  const auto write = [&](std::span<const LETTER> word) {
    std::u32string text = characters_of(word);
    drawing += matrix_of(word, text.size(), scale);
    // Added after the matrix has been made from the length, so the space does not squeeze the
    // word.
    text += U' ';  // copied text needs it
    std::string codes;
    const auto end_codes = [&] {
      if (!codes.empty()) drawing += "(" + codes + ")Tj\n";
      codes.clear();
    };
    for (const char32_t character : text) {
      const InvisibleFonts::Place place = fonts.place_of(character);
      // A string is shown in one font, so the codes gathered so far must go out before the next
      // font is chosen. The font stays chosen from word to word, and its size is 1 because the
      // matrix carries the scale.
      if (place.font != font) {
        end_codes();
        drawing += format("/T%zu 1 Tf ", font = place.font);
      }
      const char code = static_cast<char>(place.code);
      if (code == '(' || code == ')' || code == '\\') codes += '\\';
      // A bare carriage return inside a PDF string would be read as a line feed, which is another
      // code.
      codes += code == '\r' ? "\\r" : std::string(1, code);
    }
    end_codes();
  };

  const std::vector<LETTER>& letters = container.letters();
  // A word ends before a space, after a letter marked as an end, or with the last letter. A second
  // space in a row finds `end` equal to `first` and writes nothing.
  for (std::size_t i = 0, first = 0; i < letters.size(); ++i) {
    const bool is_space = letters[i].code == SPACE_CODE;
    if (!is_space && i + 1 < letters.size() && !(letters[i].marks & MARK_ENDS)) continue;
    if (const std::size_t end = is_space ? i : i + 1; end > first)
      write(std::span(letters).subspan(first, end - first));
    first = i + 1;
  }
  if (drawing.empty()) return {};
  constexpr const char* UNSEEN = "BT 3 Tr\n";
  return {UNSEEN + drawing + "ET\n", fonts.add_to(file)};
}

}  // namespace readpage
