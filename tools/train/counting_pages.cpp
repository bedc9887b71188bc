/*
 * Makes sample pages whose letters and their places are known, has the engine read them, and
 * spreads such work over processes. counting_page composes text from a page number, draws it and
 * damages two pages of three; read_page takes a drawing through loading, zone location and
 * recognition, and lends the text blocks to its caller. The two are tied by the grey image: while
 * a drawing has one, it is read in place of the 1-bit image. in_processes runs a caller's function
 * in forked children and collects their words through pipes.
 */
#include "tools/train/counting_pages.h"

#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <memory>
#include <stdexcept>
#include <string>

#include "Core/ocrclass/records/region.h"
#include "Orvel/locate_zones.h"
#include "Orvel/recognize.h"
#include "Orvel/records/page_context.h"
#include "drawn/sample_text.h"
#include "drawn/scan_damage.h"
#include "drawn/word_counts.h"
#include "host/loading/page_load.h"
#include "host/text/characters.h"
#include "tools/train/step.h"

namespace zenk::train {

namespace {

// No classifier was trained on these, and none is judged by them.
constexpr const char* FAMILIES[] = {
    "STIXGeneral",      "Dustismo Roman", "FreeMono", "Junicode Two Beta", "STIXGeneral", "Dustismo", "Go Mono",
    "Linux Biolinum O", "Inter",          "Go"};
// Used in place of the list above when the caller asks for PageFonts::judge; no family stands in
// both.
constexpr const char* JUDGE_FAMILIES[] = {"P052",      "PT Serif",      "Carlito", "Courier Prime",
                                          "Open Sans", "Gentium Basic", "Vollkorn"};

// Turns each UTF-16 unit into one to three bytes by itself, and writes & and < as entities, as
// markup needs them. The pound sign, U+00A3, becomes C2 A3, and the long dash, U+2014, becomes E2
// 80 94.
std::string utf8(const std::u16string& text) {
  std::string bytes;
  for (const char16_t c : text) {
    if (c < 0x80) {
      bytes += c == '&' ? std::string("&amp;") : c == '<' ? std::string("&lt;") : std::string(1, static_cast<char>(c));
    } else if (c < 0x800) {
      bytes += {static_cast<char>(0xc0 | c >> 6), static_cast<char>(0x80 | (c & 63))};
    } else {
      bytes += {static_cast<char>(0xe0 | c >> 12), static_cast<char>(0x80 | (c >> 6 & 63)),
                static_cast<char>(0x80 | (c & 63))};
    }
  }
  return bytes;
}

// An English word, as often as it is written.
const std::u16string& any_word(drawn::Dice& dice) {
  struct WORDS {
    std::vector<drawn::CountedWord> list = drawn::counted_words(LANG_ENGLISH);
    std::vector<u64> sums;

    WORDS() {
      // Empty words have to go because callers change word[0] without looking. Words with
      // characters beyond ASCII go too.
      std::erase_if(list, [](const drawn::CountedWord& word) {
        return word.text.empty() || std::ranges::any_of(word.text, [](char16_t c) { return c > 0x7e; });
      });
      // Running totals turn a random number into a word by its frequency. Counts of 5, 3 and 2
      // give the sums 5, 8 and 10: 0 to 4 picks the first word, 5 to 7 the second, 8 and 9 the
      // third.
      u64 sum = 0;
      for (const drawn::CountedWord& word : list) sums.push_back(sum += word.count);
    }
  };
  // The list is read and summed once, at the first call, and the references returned stay valid.
  static const WORDS words;
  // Needs a unit() below 1: a number equal to the last sum would point past the end of the list.
  const u64 at = static_cast<u64>(dice.unit() * static_cast<f64>(words.sums.back()));
  return words.list[std::ranges::upper_bound(words.sums, at) - words.sums.begin()].text;
}

// Words by their frequency, with what stands between them in print.
class Text {
 public:
  explicit Text(drawn::Dice& dice) : dice_(dice) {}

  std::string paragraph(i32 words) {
    std::string text;
    bool begins = true;
    for (i32 i = 0; i < words; ++i) {
      std::u16string word = token();
      // Each kind of token has at least one character, so word[0] exists. Digits and capitals pass
      // through capital unchanged.
      if (begins) word[0] = capital(word[0]);
      // One throw decides all that stands round the word: 0 to 6 ends the sentence, 7 to 13 gives
      // a comma, 14 a semicolon, and 20 to 22 brackets or quotation marks. The last word ends a
      // sentence whatever the throw, and the word after an end gets a capital.
      const u32 mark = dice_.below(100);
      begins = mark < 7 || i + 1 == words;
      std::string after = begins ? (mark == 0 ? "?" : mark == 1 ? "!" : ".") : mark < 14 ? "," : mark == 14 ? ";" : "";
      std::string printed = utf8(word);
      if (mark == 20) printed = "(" + printed + ")";
      if (mark == 21) printed = "\u201c" + printed + "\u201d";
      if (mark == 22) printed = "\"" + printed + "\"";
      text += (text.empty() ? "" : " ") + printed + after;
    }
    return text;
  }

  // What no text has often enough: any character beside any other.
  std::string characters(i32 count) {
    // The digits stand here twice, so each comes up twice as often as a letter.
    constexpr std::u16string_view ALL =
        u"ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz01234567890123456789.,;:!?'\"()[]/%&$@#*+-=\u00a3\u20ac"
        u"\u00a7\u00e9";
    std::u16string text;
    for (i32 i = 0; i < count; ++i) {
      text += ALL[dice_.below(static_cast<u32>(ALL.size()))];
      if (dice_.below(6) == 0) text += u' ';
    }
    return utf8(text);
  }

 private:
  u32 percent() { return dice_.below(100); }

  // Compounds, codes and names are as frequent as in books and letters: what never stood in a counted text would be
  // taken for a mistake wherever it is read.
  std::u16string token() {
    // In a hundred tokens about 5 are numbers, 2 have a hyphen, 1 a long dash, 1 is a code and 6
    // are invented words. Of the others 3 are all in capitals and 6 begin with one. The limits are
    // cumulative, so a new kind shifts all that follow.
    const u32 kind = percent();
    if (kind < 5) return number();
    if (kind < 7) return any_word(dice_) + u"-" + any_word(dice_);
    if (kind < 8) return any_word(dice_) + u"\u2014" + any_word(dice_);
    if (kind < 9) return code();
    if (kind < 15) return unknown();
    std::u16string word = any_word(dice_);
    if (kind < 18) {
      for (char16_t& c : word) c = capital(c);
    } else if (kind < 24) {
      word[0] = capital(word[0]);
    }
    if (percent() < 2) word += percent() < 50 ? u"'s" : u"\u2019s";
    return word;
  }

  static char16_t capital(char16_t c) { return c >= 'a' && c <= 'z' ? static_cast<char16_t>(c - 32) : c; }

  std::u16string digits(u32 count) {
    std::u16string text;
    for (; count > 0; --count) text += static_cast<char16_t>('0' + dice_.below(10));
    return text;
  }
  std::u16string number() {
    std::u16string text = digits(1 + dice_.below(5));
    // Four or five digits may get a point before the last two, as in a price: 12345 becomes
    // 123.45.
    if (text.size() > 3 && percent() < 40) text.insert(text.size() - 2, 1, u'.');
    return text;
  }
  // "A/44/605", "12-31", "4:30", "$5.00"
  std::u16string code() {
    switch (dice_.below(4)) {
      case 0:
        return std::u16string(1, static_cast<char16_t>('A' + dice_.below(26))) + u"/" + digits(2) + u"/" + digits(3);
      case 1:
        return digits(2) + u"-" + digits(2);
      case 2:
        return digits(1) + u":" + digits(2);
      default:
        return u"$" + digits(1 + dice_.below(3)) + u"." + digits(2);
    }
  }
  // Names, foreign words and old spellings: many words of real pages are in no dictionary. Halves of words would be
  // near to these far more often.
  std::u16string unknown() {
    constexpr std::u16string_view CONSONANTS = u"bcdfghjklmnprstvwz", VOWELS = u"aeiou";
    std::u16string text;
    // Two or three syllables of consonant and vowel, some closed by another consonant, make words
    // of 4 to 9 letters.
    for (u32 syllables = 2 + dice_.below(2); syllables > 0; --syllables) {
      text += CONSONANTS[dice_.below(static_cast<u32>(CONSONANTS.size()))];
      text += VOWELS[dice_.below(static_cast<u32>(VOWELS.size()))];
      if (percent() < 40) text += CONSONANTS[dice_.below(static_cast<u32>(CONSONANTS.size()))];
    }
    if (percent() < 70) text[0] = capital(text[0]);
    return text;
  }

  drawn::Dice& dice_;
};

// No two letters of type print alike: keys strike lightly or hard, and more on one side than on the other.
void strike(drawn::GreyStrip& sheet, const drawn::Drawing& drawing, f64 unevenness, drawn::Dice& dice) {
  for (const drawn::Letter& letter : drawing.letters) {
    // One factor for the whole letter and two slopes over its box. With 0.2 across, the left edge
    // gets 0.1 less ink than the middle and the right edge nearly 0.1 more.
    const f64 ink = dice.normal(1, unevenness), across = dice.normal(0, unevenness), down = dice.normal(0, unevenness);
    const tagRECT& box = letter.box;
    // A letter's box may reach beyond the sheet, so it is cut to the sheet's edges.
    for (i32 y = std::max(box.top, 0); y < std::min(box.bottom, sheet.height); ++y)
      for (i32 x = std::max(box.left, 0); x < std::min(box.right, sheet.width); ++x) {
        const f64 share =
            ink + across * ((x - box.left) / f64(box.width()) - 0.5) + down * ((y - box.top) / f64(box.height()) - 0.5);
        // The limits keep a weak letter from vanishing or going below zero, and a heavy one from
        // growing without bound.
        sheet.row(y)[x] *= static_cast<f32>(std::clamp(share, 0.2, 1.6));
      }
  }
}

// Prints the page, copies it and scans it, as the letters that classifiers learn from. The answers stay true but for a
// pixel at the edges.
void damage(drawn::Drawing& drawing, f64 em, drawn::Dice& dice) {
  const i32 width = drawing.grey.width, height = drawing.grey.height;
  drawn::GreyStrip sheet{width, height,
                         std::vector<f32>(static_cast<std::size_t>(width) * static_cast<std::size_t>(height))};
  // Grey values become shares of ink: 255, white, gives 0 and black gives 1.
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x) sheet.row(y)[x] = static_cast<f32>(255 - drawing.grey.row(y)[x]) / 255;
  // Has to come before the scan, while the ink of single letters can still be changed on the
  // sheet.
  if (dice.chance(0.4)) strike(sheet, drawing, dice.between(0.05, 0.25), dice);
  constexpr f64 GREY = 0.2, WORN = 0.15;  // shares of the pages
  const std::vector<u8> ink =
      drawn::scanned(std::move(sheet), dice.chance(GREY) ? drawn::any_grey_damage(em, false, dice, true)
                                                         : drawn::any_damage(em, false, dice, WORN));
  for (i32 y = 0; y < height; ++y) {
    u8* row = drawing.bw.row(y);
    // The row still holds the page as drawn, and the loop below only sets bits. The leftmost pixel
    // is the highest bit of its byte: x 10 is 0x20 in byte 1.
    std::fill(row, row + (width + 7) / 8, u8{0});
    for (i32 x = 0; x < width; ++x)
      if (ink[y * width + x]) row[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  }
  // With the grey image left in place, read_page would read the page without its damage.
  drawing.grey = {};
}

// Reads until the other end is closed, in steps of 64 KB. A single read may stop in the middle of
// a word, so progress is counted in bytes; an incomplete word at the very end is dropped. An error
// ends the reading as the end of the pipe does.
std::vector<u32> read_all(int pipe) {
  std::vector<u32> words;
  for (;;) {
    constexpr std::size_t STEP = 1 << 14;
    const std::size_t before = words.size() * sizeof(u32);
    words.resize(words.size() + STEP);
    std::size_t filled = 0;
    while (filled < STEP * sizeof(u32)) {
      const ssize_t got =
          ::read(pipe, reinterpret_cast<char*>(words.data()) + before + filled, STEP * sizeof(u32) - filled);
      if (got <= 0) {
        words.resize((before + filled) / sizeof(u32));
        return words;
      }
      filled += static_cast<std::size_t>(got);
    }
  }
}

// A write may take only part of the bytes, so it is repeated from where it stopped.
void write_all(int pipe, std::span<const u32> words) {
  const char* bytes = reinterpret_cast<const char*>(words.data());
  for (std::size_t left = words.size_bytes(); left > 0;) {
    const ssize_t written = ::write(pipe, bytes, left);
    if (written <= 0) return;
    bytes += written;
    left -= static_cast<std::size_t>(written);
  }
}

}  // namespace

// Everything random comes from the number, so the same number and fonts give the same page again.
// The order of the throws is part of that: one more call on dice changes whatever is drawn after
// it.
drawn::Drawing counting_page(i32 number, PageFonts fonts) {
  using namespace drawn;
  Dice dice(static_cast<u64>(number) * 7919 + 11);
  Writer writer(static_cast<u64>(number) + 5);
  train::Text words(dice);
  std::span<const char* const> families = FAMILIES;
  if (fonts == PageFonts::judge) families = JUDGE_FAMILIES;
  const std::string family = families[static_cast<std::size_t>(number) % families.size()];
  // From 7.5 to 13.4 points. Only sizes below 11 may get two columns, and only for these is the
  // second throw made.
  const f64 size = 7.5 + dice.below(60) / 10.0;
  const bool two_columns = size < 11 && dice.below(2) == 0;

  std::vector<Paragraph> paragraphs;
  paragraphs.push_back(
      {.text = writer.headline(), .font = {.family = family, .size = size * 1.5, .bold = true}, .heading = true});
  for (i32 i = 0; i < 40; ++i) {
    const u32 kind = dice.below(10);
    Paragraph paragraph{.font = {.family = family, .size = size}, .first_indent = kind % 2 ? size : 0};
    paragraph.font.bold = kind == 8;
    paragraph.font.italic = kind == 9;
    // Each tenth paragraph is a jumble of characters. Of the rest about three in ten are the
    // writer's sentences, and the others have 30 to 69 words picked by frequency.
    paragraph.text = i % 10 == 9 ? words.characters(60)
                     : kind < 3  ? writer.paragraph(4)
                                 : words.paragraph(30 + static_cast<i32>(dice.below(40)));
    paragraphs.push_back(std::move(paragraph));
  }
  Page page;
  constexpr f64 LEFT = 60, TOP = 60, WIDTH = 475, HEIGHT = 700, GAP = 20;
  std::vector<Area> columns = {{LEFT, TOP, WIDTH, HEIGHT}};
  // Each column is (475 - 20) / 2 = 227.5 wide. The second begins at 60 + 247.5 = 307.5, which is
  // 20 to the right of the first one's end.
  if (two_columns)
    columns = {{LEFT, TOP, (WIDTH - GAP) / 2, HEIGHT}, {LEFT + (WIDTH + GAP) / 2, TOP, (WIDTH - GAP) / 2, HEIGHT}};
  page.add(drawn::Text{.paragraphs = std::move(paragraphs), .columns = std::move(columns)});

  // The grey image is asked for in any case, since damage starts from it. One page in five has 200
  // dpi.
  Drawing drawing = draw(page, {.dpi = dice.below(5) == 0 ? 200 : 300,
                                .specks = dice.below(3) == 0 ? 0.0002 : 0,
                                .darkness = 0.3 + dice.below(40) / 100.0,
                                .seed = static_cast<u32>(number) + 1,
                                .grey = true});
  // Every third number stays as drawn and keeps its grey image. The size goes along in pixels: 9
  // points at 300 dpi are 37.5.
  if (number % 3 != 0) damage(drawing, size * drawing.bw.x_res / 72, dice);
  return drawing;
}

// Returns false when loading, zone location or recognition fails. In the first two cases
// before_reading is not called, so what it prepares concerns recognition alone.
bool read_page(const drawn::Drawing& drawing, const std::function<void()>& before_reading,
               const std::function<void(std::span<POLY_REGN* const>)>& read) {
  const CImage& image = drawing.grey.empty() ? drawing.bw : drawing.grey;
  std::unique_ptr<CPage> page;
  LoadOptions options;
  options.deskew = false;  // the answers lie where the letters were drawn
  if (LoadPage(image, options, page) || locate_zones(*page, page->GetPageDescriptor(), 0, nullptr, nullptr))
    return false;
  before_reading();
  const bool is_read = __OrvelRecognize(*page, nullptr, nullptr, nullptr, page->GetLetters(), 0) == ERR_OK;
  // The blocks are lent for the length of this call: the page's data is freed right after it, so
  // the caller has to copy what it keeps.
  if (is_read && page->engine_ctx) read(page->engine_ctx->text_blocks);
  free_orvel_data(*page, false);
  return is_read;
}

// Runs work once for each item, each time in a child process, with at most `processes` of them at
// once. `processes` has to be 1 or more, or poll would wait for ever on nothing. A lost item adds
// no words to the result, so callers can tell by its size if they know what to expect.
std::vector<u32> in_processes(i32 processes, i32 items, const std::function<std::vector<u32>(i32 item)>& work) {
  std::map<i32, std::vector<u32>> answers;
  struct Child {
    pid_t id;
    int pipe;
    i32 item;
  };
  std::vector<Child> children;
  i32 next = 0, lost = 0;
  // Text left in the buffer would be copied into each child and could be printed more than once.
  std::fflush(stdout);
  while (next < items || !children.empty()) {
    if (next < items && std::ssize(children) < processes) {
      int ends[2];
      if (::pipe(ends) != 0) throw std::runtime_error("no pipe to another process");
      const pid_t id = ::fork();
      if (id < 0) throw std::runtime_error("no other process");
      if (id == 0) {
        ::close(ends[0]);
        // The child works on its own copy of memory. Whatever work changes there is gone when it
        // exits; only the returned words reach the parent.
        const std::vector<u32> answer = work(next);
        write_all(ends[1], answer);
        ::_exit(0);
      }
      ::close(ends[1]);
      // The parent's copy of the writing end is closed by now. While it was open, read_all would
      // never meet the end of the pipe.
      children.push_back({id, ends[0], next++});
      continue;
    }
    std::vector<pollfd> waiting;
    for (const Child& child : children) waiting.push_back({child.pipe, POLLIN, 0});
    ::poll(waiting.data(), waiting.size(), -1);
    // Any event counts, not just POLLIN: a child that ends without writing shows up only as a
    // hang-up.
    const auto ready = std::ranges::find_if(waiting, [](const pollfd& pipe) { return pipe.revents != 0; });
    // A poll broken off by a signal marks no pipe, and the wait begins again.
    if (ready == waiting.end()) continue;
    const auto child = children.begin() + (ready - waiting.begin());
    // Reading has to come before waitpid: a child with more words than the pipe holds can't exit
    // until they are taken out.
    answers[child->item] = read_all(child->pipe);
    ::close(child->pipe);
    int status = 0;
    ::waitpid(child->id, &status, 0);
    // A crash or an exit code other than 0 discards the words that did arrive, so half an answer
    // is never passed on.
    if (status != 0) {
      answers.erase(child->item);
      ++lost;
      std::fprintf(stderr, "item %d was lost\n", child->item);
    }
    children.erase(child);
    show_progress("%d of %d", static_cast<i32>(answers.size()) + lost, items);
  }
  std::vector<u32> all;
  // The map is sorted by item, so the order of the result does not depend on which child finished
  // first.
  for (const auto& [item, answer] : answers) all.insert(all.end(), answer.begin(), answer.end());
  return all;
}

}  // namespace zenk::train
