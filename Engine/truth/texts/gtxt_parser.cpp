/*
 * Reads the true text of a page, plain or with markups, into entries that carry a character with
 * its style, size, font, zone and alignment. The header is read first, as the file type decides
 * which constructs count as more than text. Then tokens are read until the end: a reader that
 * knows the construct at the position moves past it and returns true, otherwise it leaves the
 * position to the next one. Markups mostly change the state that is copied into the entries after
 * them. Remarks go into the report and reading goes on, except where optional italics or bold type
 * are wrongly nested, which drops the entries.
 */
#include "Engine/truth/texts/gtxt_parser.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <optional>

#include "host/base/strings.h"
#include "host/page/letters.h"
#include "host/text/characters.h"

namespace zenk {

namespace {

// The values are indices into HEADERS, and is_rich() relies on the two rich types coming last.
enum FILE_TYPE { PLAIN, GT, RICH_GT, RICH_RESULT };
struct HEADER {
  std::u16string_view name;
  const char* label;
};
constexpr HEADER HEADERS[] = {{u"", "\tPlain text"},
                              {u"#QEVGroundTruth", "\tGT"},
                              {u"#QEVRichGroundTruth", "\tRichGT"},
                              {u"#QEVRichResult", "\tRR"}};

enum class MARKUP { STYLE, PAIR, FONT, ZONE, ZONE_END, ALIGN, LINE_END, CHARACTER, SIZE };
// What `value` means depends on the kind: a style bit, the number of a font, an alignment, a kind
// of line end, a character or a factor. The PAIR rows have 0, so they must be opened and closed
// properly but change no style.
struct MARKUP_ROW {
  std::u16string_view text;
  MARKUP kind;
  u16 value = 0;
};
// The size changes are in thousandths.
constexpr MARKUP_ROW MARKUPS[] = {
    {u"i", MARKUP::STYLE, LETTER_ITALIC},
    {u"b", MARKUP::STYLE, LETTER_BOLD},
    {u"s", MARKUP::STYLE, LETTER_SMALL_CAPITAL},
    {u"u", MARKUP::STYLE, LETTER_UNDERLINED},
    {u"d", MARKUP::STYLE, 0x2000},
    {u"^", MARKUP::STYLE, 0x1000},
    {u"v", MARKUP::STYLE, 0x800},
    {u"c", MARKUP::PAIR},
    {u"g", MARKUP::PAIR},
    {u"h", MARKUP::PAIR},
    {u"f", MARKUP::PAIR},
    {u"w", MARKUP::PAIR},
    {u"T", MARKUP::FONT, 1},
    {u"C", MARKUP::FONT, 2},
    {u"H", MARKUP::FONT, 3},
    {u"L", MARKUP::FONT, 4},
    {u"M", MARKUP::FONT, 5},
    {u"G", MARKUP::FONT, 6},
    {u"F", MARKUP::FONT, 7},
    {u"K", MARKUP::FONT, 8},
    {u"Y", MARKUP::FONT, 9},
    {u"X", MARKUP::FONT, 10},
    {u"N", MARKUP::FONT, 11},
    {u"z", MARKUP::ZONE},
    {u"/z", MARKUP::ZONE_END},
    {u"l", MARKUP::ALIGN, GTXT_ENTRY::LEFT},
    {u"r", MARKUP::ALIGN, GTXT_ENTRY::RIGHT},
    {u"ctr", MARKUP::ALIGN, GTXT_ENTRY::CENTRED},
    {u"j", MARKUP::ALIGN, GTXT_ENTRY::JUSTIFIED},
    {u"n", MARKUP::ALIGN, GTXT_ENTRY::NO_ALIGNMENT},
    {u"p", MARKUP::LINE_END, GTXT_ENTRY::PARAGRAPH_END},
    {u"fnl", MARKUP::LINE_END, GTXT_ENTRY::FORCED_END},
    {u"@", MARKUP::CHARACTER, 0x2022},
    {u",", MARKUP::CHARACTER, 0x201a},
    {u",,", MARKUP::CHARACTER, 0x201e},
    {u"'", MARKUP::CHARACTER, 0x2019},
    {u"''", MARKUP::CHARACTER, 0x201d},
    {u"`", MARKUP::CHARACTER, 0x2018},
    {u"``", MARKUP::CHARACTER, 0x201c},
    {u"-", MARKUP::CHARACTER, 0x2013},
    {u"--", MARKUP::CHARACTER, 0x2014},
    {u"S +", MARKUP::SIZE, 1250},
    {u"S -", MARKUP::SIZE, 800},
    {u"S ++", MARKUP::SIZE, 1800},
    {u"S --", MARKUP::SIZE, 556},
};

// The name must fit exactly, with upper and lower case apart. The result points into the table, so
// equal pointers mean the same markup.
const MARKUP_ROW* find_markup(std::u16string_view name) {
  const auto at = std::ranges::find(MARKUPS, name, &MARKUP_ROW::text);
  return at == std::end(MARKUPS) ? nullptr : at;
}

bool is_blank(char16_t code) { return code == ' ' || code == '\t' || code == '\n' || code == '\r'; }
bool is_digit(char16_t code) { return code >= '0' && code <= '9'; }

// Optional italics or bold type that end before they begin.
struct TERMINATED {};

// Good for one text: run() moves the result out, and the state is not set back.
class PARSER {
 public:
  // Excerpts reach ten characters to both sides, and positions count from there.
  explicit PARSER(std::u16string_view text) : text_(AROUND, u' ') {
    // The blanks on both sides also let the checks look at the character before and the two behind
    // the position without testing for the ends. `end_` is the end of the real text.
    text_ += text;
    text_.append(AROUND, u' ');
    end_ = text_.size() - AROUND;
  }

  GTXT run() {
    read_header();
    try {
      while (at_ < end_) read_token();
      // The entries always end with a newline, so an empty text gives a single one.
      if (result_.entries.empty() || result_.entries.back().code != '\n') add('\n');
    } catch (const TERMINATED&) {
      // The report and the first error stay, so the caller can still see why there are no entries.
      result_.entries.clear();
    }
    return std::move(result_);
  }

 private:
  static constexpr std::size_t AROUND = 10;
  enum SEVERITY { NOTE, DOUBT, ERROR };

  bool is_rich() const { return type_ >= RICH_GT; }
  // Ends where the real text does, without the blanks behind it. The views remain valid because
  // the text does not change after construction.
  std::u16string_view rest() const { return std::u16string_view(text_).substr(at_, end_ - at_); }

  void remark(SEVERITY severity, const char* message) {
    char place[60];
    std::snprintf(place, sizeof place, " in  at %zu(0x%zx): \"", at_, at_);
    std::u16string excerpt = text_.substr(at_ - AROUND, 2 * AROUND + 1);
    // Keeps a remark on one line of the report.
    for (char16_t& code : excerpt)
      if (code == '\n' || code == '\r') code = 3;
    const char* prefix = severity == ERROR ? "*** " : severity == DOUBT ? "??? " : "";
    result_.report += prefix + std::string("+++ ") + message + place + utf8(excerpt) + "\"\n";
    // Only the first error is kept for the caller. Its line counts from 1 by the newlines before
    // the position, so a lone carriage return does not start a new line there.
    if (severity != ERROR || !result_.first_error.empty()) return;
    result_.first_error = message;
    result_.error_line = 1 + static_cast<std::size_t>(
                                 std::count(text_.begin(), text_.begin() + static_cast<std::ptrdiff_t>(at_), u'\n'));
  }

  // Takes over the state as it is now. The size is rounded up, 37.5 to 38, but the small allowance
  // keeps a 30 that division left a trace too large from becoming 31.
  void add(char16_t code, bool optional = false) {
    GTXT_ENTRY entry = state_;
    entry.code = code;
    entry.optional = optional;
    constexpr f64 ROUNDING = 1e-6;
    entry.size = static_cast<u16>(std::clamp(std::ceil(size_ - ROUNDING), 1.0, 65535.0));
    result_.entries.push_back(entry);
    // The kind of line end belongs to one entry only, the newline that should follow <p> or <fnl>.
    state_.line_end = GTXT_ENTRY::PLAIN_END;
  }
  void take(std::size_t count) {
    for (; count > 0; --count) add(text_[at_++]);
  }

  void read_header() {
    // Blanks and empty lines in front of the text are dropped, also in a file without header.
    at_ = AROUND;
    while (at_ < end_ && is_blank(text_[at_])) ++at_;
    const char* label = HEADERS[PLAIN].label;
    if (at_ < end_ && text_[at_] == '#') {
      // If no name fits, the type stays PLAIN and the line with the '#' is read as text.
      label = "\t*** unknown ***";
      for (int type = GT; type <= RICH_RESULT; ++type) {
        const std::u16string_view name = HEADERS[type].name;
        if (!rest().starts_with(name)) continue;
        // The name must be a whole word: a letter right behind it makes the header garbled, and
        // the type is not taken from it.
        if (rest().size() > name.size() && !is_blank(rest()[name.size()])) {
          remark(ERROR, "Garbled header");
          continue;
        }
        type_ = static_cast<FILE_TYPE>(type);
        label = HEADERS[type].label;
      }
      if (type_ != PLAIN) {
        at_ += HEADERS[type_].name.size();
        while (at_ < end_ && is_blank(text_[at_])) ++at_;
      }
    }
    result_.report += std::string("\t\t\t\tfiletype is") + label + "\n";
    // Only rich files tell the style, so only they begin with a known one.
    if (is_rich()) state_.style = LETTER_UPRIGHT | LETTER_REGULAR;
  }

  // The order matters. Markups come before line ends, so that others may stand between <p> and its
  // newline. Comments come after them, as read_markup() turns down a name that it does not know.
  // Whatever is left over becomes one character of text, even if it was remarked on.
  void read_token() {
    const char16_t code = text_[at_];
    if (code < ' ' && code != 0 && !is_blank(code)) remark(DOUBT, "Low indexed char");
    if (code >= 0x80 && !ChrUIsAlNum(code)) remark(NOTE, "Critical char");
    if (type_ != PLAIN && code == '{' && read_brace()) return;
    if (is_rich() && code == '<' && read_markup()) return;
    if (read_line_end() || read_leader() || read_comment()) return;
    check_punctuation();
    // The backslash is dropped and the next character taken as it is, so an escaped '<' opens no
    // markup. A backslash at the very end is ordinary text.
    if (type_ != PLAIN && code == '\\' && at_ + 1 < end_) {
      ++at_;
      const bool needs_it = std::u16string_view(u"<>\\{}").find(text_[at_]) != std::u16string_view::npos;
      remark(needs_it ? NOTE : DOUBT, needs_it ? "Escaped character OK" : "Escaped character wrong?");
      return take(1);
    }
    constexpr char16_t ELLIPSIS = 0x2026;
    if (code == ELLIPSIS) {
      remark(NOTE, "Ellipsis changed to ...");
      for (int i = 0; i < 3; ++i) add('.');
      ++at_;
      return;
    }
    check_brackets(code);
    take(1);
  }

  // Gets only characters that no reader has taken. They still become text; the remark is an error
  // in rich files, where such a sign should have been part of a markup.
  void check_brackets(char16_t code) {
    const SEVERITY severity = is_rich() ? ERROR : DOUBT;
    if (code == '<') remark(severity, is_rich() ? "Unhandled \"less than\"" : "'<'");
    if (code == '>') remark(severity, is_rich() ? "Dangling '>'" : "'>'");
    if (code == '{') remark(severity, is_rich() ? "Unhandled opening brace" : "Opening brace");
    if (code == '}') remark(severity, is_rich() ? "Dangling closing brace" : "Closing brace");
    if (code == 0) remark(ERROR, "Null character");
  }

  // Only remarks; neither the position nor the entries change.
  void check_punctuation() {
    const std::u16string_view text = rest();
    for (const auto& [sign, message] : {std::pair(u"(c)", "(c) found"), std::pair(u"(C)", "(C) found"),
                                        std::pair(u"(r)", "(r) found"), std::pair(u"(R)", "(R) found")})
      if (text.starts_with(sign)) remark(DOUBT, message);
    const bool follows_blank = is_blank(text_[at_ - 1]);
    if (text.starts_with(u"''")) remark(DOUBT, "Double apostrophe");
    if (text.starts_with(u",,") && follows_blank && is_blank(text_[at_ + 2])) remark(DOUBT, "Isolated double comma");
    if (text[0] == ',' && follows_blank && ChrUIsAlpha(text_[at_ + 1])) remark(DOUBT, "Comma preceding a word");
    if (text[0] == '`') remark(DOUBT, "Backquote");
  }

  bool read_line_end() {
    const std::u16string_view text = rest();
    // The longest form is tried first, so that "\r\r\n" gives one line end instead of two.
    const std::size_t length = text.starts_with(u"\r\r\n")          ? 3
                               : text.starts_with(u"\r\n")          ? 2
                               : text[0] == '\n' || text[0] == '\r' ? 1
                                                                    : 0;
    if (length == 0) {
      if (state_.line_end != GTXT_ENTRY::PLAIN_END) {
        remark(ERROR, "<p> or <fnl> not followed by a newline char");
        // Set back so that one missing newline is reported once and not again at each character.
        state_.line_end = GTXT_ENTRY::PLAIN_END;
      }
      return false;
    }
    add('\n');
    at_ += length;
    return true;
  }

  // A run of dots or dashes that leads the eye to a number.
  bool read_leader() {
    const char16_t code = text_[at_];
    if (code != '-' && code != '_' && code != '.' && !(code == '{' && type_ == PLAIN)) return false;
    std::size_t count = 0, end = at_;
    // Blanks may stand between the signs, but the end follows the last sign. In ". . . . 12" four
    // dots are counted and seven characters taken; the blank before the number is read afterwards.
    for (std::size_t i = at_; i < end_ && (text_[i] == code || text_[i] == ' '); ++i)
      if (text_[i] == code) ++count, end = i + 1;
    // Three dots are still an ellipsis in the text, so dots need a fourth one; for the other signs
    // three are enough.
    if (count < (code == '.' ? 4u : 3u)) return false;
    char message[80];
    std::snprintf(message, sizeof message, "Leader: Several(%zu) consecutive '%c' character", count,
                  static_cast<char>(code));
    remark(NOTE, message);
    take(end - at_);
    return true;
  }

  bool read_comment() {
    constexpr std::u16string_view BEGIN = u"<comment>", END = u"</comment>";
    if (!rest().starts_with(BEGIN)) return false;
    // A plain file has no comments, so there the words remain text.
    if (type_ == PLAIN) {
      remark(DOUBT, "Possible comment");
      return false;
    }
    remark(NOTE, "Comment");
    for (std::size_t i = at_ + BEGIN.size(); i < end_; ++i) {
      // A backslash hides the next character, so an escaped end mark does not close the comment.
      if (text_[i] == '\\') {
        ++i;
      } else if (std::u16string_view(text_).substr(i).starts_with(END)) {
        at_ = i + END.size();
        return true;
      }
    }
    remark(ERROR, "Unexpected EOF in a comment");
    // Without an end the comment swallows the rest of the text.
    at_ = end_;
    return true;
  }

  // --- Markups ---

  bool read_markup() {
    // The distance to '>' is one more than the length of the name: for "<ctr>" it is 4, and 5
    // characters are passed in the end.
    const std::size_t length = rest().find(u'>');
    constexpr std::size_t LONGEST = 20;
    const bool is_size = rest().starts_with(u"<S ");
    // A '>' further away is not taken for the end of this markup. Only "<S " is clearly meant as
    // one; it is passed over so that it does not become text.
    if (length == std::u16string_view::npos || length > LONGEST) {
      if (!is_size) return false;
      remark(ERROR, "Unterminated <S x> markup.");
      at_ += 3;
      return true;
    }
    const std::u16string_view name = rest().substr(1, length - 1);
    if (name == u"/") return read_fraction();
    const bool closes = name.size() > 1 && name[0] == '/';
    const MARKUP_ROW* markup = find_markup(name);
    // The whole name goes first, as "/z" has a row of its own; "/i" is then found as the closing
    // form of "i".
    if (!markup && closes) markup = find_markup(name.substr(1));
    if (markup)
      apply(*markup, closes);
    else if (is_size)
      set_size(name.substr(2));
    else if (name != u"b_b")
      return false;
    at_ += length + 1;
    if (markup && markup->value == 0x800 && !closes && at_ < end_ && (text_[at_] == '\'' || text_[at_] == '"'))
      remark(DOUBT, "Possible quote(s) in subscript");
    return true;
  }

  void apply(const MARKUP_ROW& markup, bool closes) {
    switch (markup.kind) {
      case MARKUP::STYLE:
      case MARKUP::PAIR:
        if (!closes) {
          // Closing looks for the latest opening of the same markup, wherever it stands in the
          // list. Styles may therefore overlap: "<i><b></i></b>" is accepted.
          open_.push_back(&markup);
        } else if (const auto at = std::find(open_.rbegin(), open_.rend(), &markup); at != open_.rend()) {
          // A reverse iterator's base() is one element further on, so next() is needed to hit the
          // one that was found.
          open_.erase(std::next(at).base());
        } else {
          remark(ERROR, "Unmatched end markup");
          // The style stays as it was, but the caller still moves past the markup.
          return;
        }
        set_style(markup.value, !closes);
        break;
      case MARKUP::FONT:
        state_.font = static_cast<u8>(markup.value);
        break;
      case MARKUP::ZONE:
        // Zones count from 1, and 0 means outside of any. A zone that begins after another has
        // ended gets a new number.
        state_.zone = ++zones_;
        break;
      case MARKUP::ZONE_END:
        state_.zone = 0;
        break;
      case MARKUP::ALIGN:
        state_.alignment = static_cast<u8>(markup.value);
        break;
      case MARKUP::LINE_END:
        state_.line_end = static_cast<u8>(markup.value);
        break;
      case MARKUP::CHARACTER:
        add(markup.value);
        break;
      // The steps down divide instead of using the table's rounded factor. From 30, "S ++" gives
      // 54, and 54 / 1.8 is 30 again; 54 * 0.556 would be 30.024, which add() would round up to
      // 31.
      case MARKUP::SIZE:
        // Up and down again gives the size back.
        size_ = markup.value == 800 ? size_ / 1.25 : markup.value == 556 ? size_ / 1.8 : size_ * markup.value / 1000;
        size_ = std::clamp(size_, 1.0, 65535.0);
        break;
    }
  }

  // Italic and bold letters are not upright and regular as well.
  void set_style(u16 bit, bool on) {
    // Only italic and bold have an opposite, which comes back when they are closed. For the other
    // bits it is 0 and changes nothing.
    const u16 opposite = bit == LETTER_ITALIC ? LETTER_UPRIGHT : bit == LETTER_BOLD ? LETTER_REGULAR : 0;
    state_.style = static_cast<u16>(on ? (state_.style | bit) & ~opposite : (state_.style & ~bit) | opposite);
  }

  void set_size(std::u16string_view number) {
    std::string digits;
    // Anything outside ASCII becomes a '?', which no number contains, so it is reported below.
    for (const char16_t code : number) digits += code < 0x80 ? static_cast<char>(code) : '?';
    f64 size = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), size);
    // The whole text must be a number. Negative ones and NaN are refused and leave the size as it
    // was, while 0 is accepted and raised to 1.
    if (error != std::errc() || end != digits.data() + digits.size() || !(size >= 0))
      remark(ERROR, "Illegal number in <S x> markup.");
    else
      size_ = std::clamp(size, 1.0, 65535.0);
  }

  // "</>1/2</>"; the second one may also end a fraction that stands there without the first.
  bool read_fraction() {
    constexpr std::u16string_view MARK = u"</>";
    const auto digits = [&](std::size_t i) {
      while (i < end_ && is_digit(text_[i])) ++i;
      return i;
    };
    // In "</>1/2</>" the digits begin at 3, the slash is at 4 and the second part ends at 6, where
    // the closing mark must follow. "1/2" is then taken and the mark skipped.
    const std::size_t first = at_ + MARK.size(), slash = digits(first);
    const std::size_t end = slash < end_ && text_[slash] == '/' ? digits(slash + 1) : slash;
    const bool is_whole = slash > first && end > slash + 1 && std::u16string_view(text_).substr(end).starts_with(MARK);
    // A mark behind a digit may close a fraction written without an opening one, so it is no
    // error.
    const bool ends_one = !result_.entries.empty() && is_digit(result_.entries.back().code);
    if (!is_whole && !ends_one) remark(ERROR, "Wrong fraction after </>");
    at_ = first;
    // Only the mark itself is passed; whatever follows is read as usual.
    if (!is_whole) return true;
    take(end - first);
    at_ += MARK.size();
    return true;
  }

  // --- Braces: what may or may not be printed ---

  bool read_brace() {
    // Starting at 2 leaves at least one character between the braces, which read_inside() needs to
    // look at the last one.
    const std::size_t length = rest().find(u'}', 2);
    if (length == std::u16string_view::npos) return false;
    const std::u16string_view inside = rest().substr(1, length - 1);
    const char* message = "Unhandled brace";
    if (!read_inside(inside, message)) {
      remark(is_rich() ? ERROR : DOUBT, message);
      // The position has not moved, so the opening brace goes on as text and its content is read
      // character by character.
      return false;
    }
    // Comes before the position moves, so that the excerpt shows the brace itself.
    remark(NOTE, message);
    at_ += length + 1;
    return true;
  }

  bool read_inside(std::u16string_view inside, const char*& message) {
    // These fixed forms are accepted but leave no entry.
    for (const std::u16string_view fixed : {u".?", u" ?", u"-*", u"_*", u"\\.*"})
      if (inside == fixed) {
        message = "Optional char(s)";
        return true;
      }
    // A '?' at the end makes the content optional, and square brackets around the rest make it a
    // choice. A choice without '?' is only known for markups.
    const bool optional = inside.back() == '?';
    std::u16string_view content = optional ? inside.substr(0, inside.size() - 1) : inside;
    const bool has_choice = content.size() > 2 && content.front() == '[' && content.back() == ']';
    if (has_choice) content = content.substr(1, content.size() - 2);
    if (!optional && !has_choice) return false;
    if (is_rich() && content.size() > 2 && content.front() == '<' && content.back() == '>')
      return read_optional_markup(content, optional, has_choice, message);
    if (!optional) return false;
    if (has_choice) {
      message = "Optional alternative chars";
    } else if (content.size() == 2 && content[0] == '\\') {
      message = "Optional escaped char(s)";
      content.remove_prefix(1);
    } else if (content.size() == 1 && std::u16string_view(u"{}<>\\[].?").find(content[0]) == content.npos) {
      message = "Optional char(s)";
    } else {
      return false;
    }
    // Of several alternatives only the first is kept: "{[ab]?}" gives an optional "a".
    add(content[0], true);
    return true;
  }

  bool read_optional_markup(std::u16string_view content, bool optional, bool has_choice, const char*& message) {
    // A choice between markups leaves both the entries and the state alone.
    if (has_choice) {
      message = optional ? "Optional alternative markup" : "Alternative markup";
      return true;
    }
    const std::u16string_view name = content.substr(1, content.size() - 2);
    if (const MARKUP_ROW* markup = find_markup(name); markup && markup->kind == MARKUP::CHARACTER) {
      message = name == u"@" ? "Optional bullet in" : name[0] == '-' ? "Optional dash markup" : "Optional quote markup";
      // "{<@>?}" gives one optional entry with the bullet. Other optional markups add no
      // character.
      add(markup->value, true);
      return true;
    }
    message = "Optional markup";
    check_optional(name, u'i', optional_italic_, "Optional italic error");
    check_optional(name, u'b', optional_bold_, "Optional bold error");
    return true;
  }

  // The type itself stays: either way is right.
  void check_optional(std::u16string_view name, char16_t letter, bool& is_open, const char* message) {
    const bool opens = name.size() == 1 && name[0] == letter;
    const bool closes = name.size() == 2 && name[0] == '/' && name[1] == letter;
    if (!opens && !closes) return;
    // The name either opens or closes here, so one comparison finds both mistakes: opening what is
    // open and closing what is not.
    if (opens == is_open) {
      remark(ERROR, message);
      // Caught in run(), which then gives up the whole text.
      throw TERMINATED();
    }
    is_open = opens;
  }

  std::u16string text_;
  std::size_t at_ = 0, end_ = 0;
  FILE_TYPE type_ = PLAIN;
  GTXT result_;
  // What the next entry will get. Its code and size are filled in by add().
  GTXT_ENTRY state_;
  // Kept as a fraction and apart from the state, so that rounding for one entry does not carry
  // over into later size changes.
  f64 size_ = 30;
  u16 zones_ = 0;
  // Markups opened and not yet closed, as pointers to rows of MARKUPS, the latest last.
  std::vector<const MARKUP_ROW*> open_;
  bool optional_italic_ = false, optional_bold_ = false;
};

}  // namespace

// The parser works on its own copy, so `text` need only last for the call.
GTXT gtxt_digest(std::u16string_view text) { return PARSER(text).run(); }

}  // namespace zenk
