#include "Engine/words/repair/commas.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <string_view>
#include <vector>

#include "Core/ocrclass/letters/letter_operations.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/confidence.h"
#include "Engine/words/readings/chosen_text.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {

namespace {

bool is_letter(const WORD_ENTRY& entry) { return entry.choice && ChrUIsAlNum(choice_code(*entry.choice, 0)); }

// How the text goes on behind a mark.
enum class NEXT { NOTHING, SMALL, CAPITAL, FIGURE, OTHER };

// Whether the sentence goes on behind a mark, however it was read.
enum class SENTENCE { ENDS, MAY_GO_ON, GOES_ON };

struct MARK {
  WORD_CHOICE* reading;
  std::size_t entry;
  NEXT next;
  SENTENCE sentence;
  i32 x_height;
  f32 height;  // of the x-height. What hangs below the line counts twice: full stops stand on it
  f32 shape;   // its height by its width
  bool hangs;  // clearly
  bool before_comma;
};

// The number of a volume, a book or a page, as in "Hist. iv. 12". It follows short words as figures do.
bool is_small_numeral(std::u16string_view text) {
  constexpr std::u16string_view TENS[] = {u"xc", u"xl", u"l"}, ONES[] = {u"ix", u"iv", u"v"};
  while (!text.empty() && ChrUIsPunct(text.back())) text.remove_suffix(1);
  const auto skip = [&text](std::span<const std::u16string_view> special, char16_t one) {
    for (const std::u16string_view digit : special)
      if (text.starts_with(digit)) {
        text.remove_prefix(digit.size());
        if (digit.size() > 1) return;
        break;
      }
    for (int i = 0; i < 3 && text.starts_with(one); ++i) text.remove_prefix(1);
  };
  const bool has_any = text.find_first_of(u"ivx") != text.npos;
  skip({}, u'c'), skip(TENS, u'x'), skip(ONES, u'i');
  return has_any && text.empty();
}

NEXT next_of(const POLY_REGN& region, std::size_t word) {
  if (word + 1 >= region.chosen_words.size()) return NEXT::NOTHING;
  const WORD_CHOICE* reading = region.chosen_words[word + 1].reading;
  const auto letter = reading ? std::ranges::find_if(reading->text, ChrUIsAlNum) : std::u16string::const_iterator{};
  if (!reading || letter == reading->text.end()) return NEXT::OTHER;
  if (is_small_numeral(std::u16string_view(letter, reading->text.end()))) return NEXT::OTHER;
  const bool is_I = *letter == u'I' && (letter + 1 == reading->text.end() || !ChrUIsAlNum(letter[1]));
  if (is_I) return NEXT::OTHER;
  return ChrUIsLower(*letter)   ? NEXT::SMALL
         : ChrUIsUpper(*letter) ? NEXT::CAPITAL
         : ChrUIsDigit(*letter) ? NEXT::FIGURE
                                : NEXT::OTHER;
}

bool is_known(const WORD_CHOICE* reading) {
  // Words that can follow an "I", as "and" or "we", are a class of their own.
  return reading && reading->origin == WORD_CHOICE::SYS_DICT &&
         (reading->dictionary_class == WORD_CHOICE::CLASS_SYS_DICT ||
          reading->dictionary_class == WORD_CHOICE::CLASS_POST_I);
}

// Short for other words, whose sentence may go on with a small one: "cf. the", "et al. in", "12 in. wide".
constexpr std::u16string_view WRITTEN_SHORT[] = {
    u"al",   u"approx", u"bibl", u"bzw",  u"ca",   u"cf",   u"chap",  u"chaps", u"chron", u"cit",   u"comp",  u"cor",
    u"deut", u"dir",    u"doc",  u"ecc",  u"ed",   u"eds",  u"esp",   u"esq",   u"est",   u"etc",   u"evtl",  u"exod",
    u"ezek", u"fol",    u"foll", u"fols", u"ft",   u"gen",  u"geo",   u"ggf",   u"heb",   u"hist",  u"hon",   u"hrs",
    u"ibid", u"id",     u"in",   u"inc",  u"incl", u"inkl", u"isa",   u"jas",   u"jer",   u"journ", u"lbs",   u"lev",
    u"lib",  u"lit",    u"loc",  u"lond", u"matt", u"max",  u"min",   u"mss",   u"neh",   u"num",   u"op",    u"orig",
    u"oz",   u"phil",   u"plur", u"pp",   u"proc", u"prov", u"ref",   u"resp",  u"rev",   u"rom",   u"sam",   u"sc",
    u"sect", u"seq",    u"sing", u"soc",  u"sog",  u"sqq",  u"thess", u"thos",  u"tim",   u"tom",   u"trans", u"usu",
    u"usw",  u"vgl",    u"viz",  u"vol",  u"vols", u"vs",   u"yds",   u"yrs"};

// Whether a full stop behind `text` can only end its sentence. Else the word may be short for another, or the number
// count something.
bool is_written_out(std::u16string_view text, bool known) {
  constexpr std::size_t YEAR = 4, LONG_NAME = 6;  // in characters
  const auto ending = [text](auto is_part) {
    return text.substr(text.size() -
                       static_cast<std::size_t>(std::find_if_not(text.rbegin(), text.rend(), is_part) - text.rbegin()));
  };
  const std::size_t end = text.size();
  const bool has_own_stop = end >= 4 && text[end - 1] == '.' && ChrUIsAlpha(text[end - 2]) && text[end - 3] == '.';
  if (has_own_stop || is_one_of(text.back(), u")]") || ending(ChrUIsDigit).size() >= YEAR) return true;
  std::u16string word(ending(ChrUIsAlpha));
  if (!known || word.size() < 2) return word.size() >= LONG_NAME;
  word.front() = static_cast<char16_t>(ChrUConv2Lower(word.front()));
  return std::ranges::find(WRITTEN_SHORT, word) == std::end(WRITTEN_SHORT);
}

// Whether a line ends because the next word did not fit on it: the text goes on there.
bool is_full_line(const POLY_REGN& region, const WORD_CHOICE& last, const WORD_CHOICE& next) {
  const LETTER_REC &end = *last.entries.back().letter, &first = *next.entries.front().letter;
  const i32 blank = (end.first_clump->baseline - end.first_clump->x_line) / 2;
  return end.box.x1 + blank + next.entries.back().letter->box.x1 - first.box.x0 >= region.box.x1;
}

// Whether a word is the year that closes a parenthesis, as in "(Paris, 1985)".
bool closes_with_year(std::u16string_view text) {
  constexpr std::size_t YEAR = 4;
  return text.size() > YEAR && text[YEAR] == u')' && std::ranges::all_of(text.substr(0, YEAR), ChrUIsDigit);
}

// How the sentence goes on behind a word that ends with one mark. It does for sure between two words of a line that are
// known and no short ones: abbreviations are short, or in no dictionary. So it does behind a parenthesis that a small
// letter follows, and before the year of a place.
SENTENCE sentence_behind(const POLY_REGN& region, std::size_t word) {
  constexpr std::size_t LEAST_LETTERS = 4, LONG_WORD = 5;
  const REGION_WORD& before = region.chosen_words[word];
  const WORD_CHOICE* const next =
      word + 1 < region.chosen_words.size() ? region.chosen_words[word + 1].reading : nullptr;
  const std::u16string_view text(before.reading->text.data(), before.reading->text.size() - 1);
  const CLUMP* const gap = before.alternative->last_word ? before.alternative->last_word->end_clump : nullptr;
  if (!gap || clump_test_flags(*gap, CLUMP::TAB) || text.empty() || !next || next->text.empty()) return SENTENCE::ENDS;
  const bool ends_line = clump_test_flags(*gap, CLUMP::LINE_END), is_known_word = is_known(before.reading);
  if (!ends_line && text.size() >= LONG_WORD && ChrUIsLower(text.back()) && closes_with_year(next->text))
    return SENTENCE::GOES_ON;
  if (!ChrUIsLower(next->text.front()) || is_small_numeral(next->text)) return SENTENCE::ENDS;
  const bool closes = text.back() == u')' && text.size() >= LONG_WORD;
  if (!ends_line && (closes || (is_known_word && is_known(next) && text.size() >= LEAST_LETTERS &&
                                ChrUIsAlpha(text.back()) && is_written_out(text, is_known_word))))
    return SENTENCE::GOES_ON;
  const bool is_small_word = is_known(next) || (next->text.size() > 1 && ChrUIsLower(next->text[1]));
  return is_small_word && is_written_out(text, is_known_word) &&
                 (!ends_line || is_full_line(region, *before.reading, *next))
             ? SENTENCE::MAY_GO_ON
             : SENTENCE::ENDS;
}

// The marks of the page that end words, by the size of the letters around them.
std::vector<MARK> marks_by_size(std::span<POLY_REGN* const> regions) {
  std::vector<MARK> marks;
  for_chosen_words(regions, [&marks](const CHOSEN_WORD& word) {
    const std::vector<WORD_ENTRY>& entries = word.reading.entries;
    for (std::size_t i = 0; i < entries.size(); ++i) {
      const LETTER_REC* const letter = entries[i].letter;
      const u16 code = code_of(entries[i]);
      if ((code != ',' && code != '.') || letter->clump_count != 1 || !letter->first_clump) continue;
      const CLUMP& clump = *letter->first_clump;
      const i32 x_height = clump.baseline - clump.x_line, width = letter->box.width(), height = letter->box.height();
      if (x_height <= 0 || width <= 0 || height <= 0) continue;
      const i32 below = std::max(letter->box.y1 - clump.baseline, 0);
      const bool ends_word = std::none_of(entries.begin() + static_cast<std::ptrdiff_t>(i), entries.end(), is_letter);
      const bool is_last = i + 1 == entries.size();
      marks.push_back({&word.reading, i, ends_word ? next_of(word.region, word.at) : NEXT::OTHER,
                       is_last ? sentence_behind(word.region, word.at) : SENTENCE::ENDS, x_height,
                       static_cast<f32>(height + below) / static_cast<f32>(x_height),
                       static_cast<f32>(height) / static_cast<f32>(width), below >= 2 && 14 * below >= x_height,
                       !is_last && code_of(entries[i + 1]) == ','});
    }
  });
  std::ranges::sort(marks, {}, &MARK::x_height);
  return marks;
}

// The usual heights of the low marks and of the tall ones.
struct HEIGHTS {
  f32 stop = 0, comma = 0;

  // Two sorts stand out where they differ by more than print and scanning make of one.
  explicit HEIGHTS(std::span<const MARK> marks) {
    constexpr f32 LEAST_RATIO = 1.55f;
    constexpr std::size_t FEWEST = 3;
    std::vector<f32> heights;
    for (const MARK& mark : marks) heights.push_back(mark.height);
    std::ranges::sort(heights);
    const f64 sum = std::accumulate(heights.begin(), heights.end(), 0.0);
    f64 most = 0, sum_below = 0;
    for (std::size_t i = 0; i + FEWEST <= heights.size(); sum_below += heights[i++]) {
      if (i < FEWEST) continue;
      const f64 below = static_cast<f64>(i), above = static_cast<f64>(heights.size() - i);
      const f64 low = sum_below / below, high = (sum - sum_below) / above;
      const f64 apart = below * above * (high - low) * (high - low);
      if (apart <= most) continue;
      most = apart;
      stop = static_cast<f32>(low), comma = static_cast<f32>(high);
    }
    if (comma < LEAST_RATIO * stop) stop = comma = 0;
  }
  explicit operator bool() const { return comma > 0; }
};

// Whether these are the marks of an index: words with the numbers of their pages. Its commas are often so small that
// some lose their tails, and it has no full stops.
bool is_index(std::span<const MARK> marks) {
  constexpr std::size_t FEWEST = 20;
  const auto before_figures = std::ranges::count(marks, NEXT::FIGURE, &MARK::next);
  const auto commas =
      std::ranges::count_if(marks, [](const MARK& mark) { return code_of(mark.reading->entries[mark.entry]) == ','; });
  const auto all = std::ssize(marks);
  return marks.size() >= FEWEST && 4 * before_figures >= 3 * all && 4 * commas >= all;
}

// Abbreviations are short: "p. 12", "vol. 3".
bool ends_entry(const MARK& mark) {
  constexpr std::size_t LEAST_LETTERS = 4;
  const std::vector<WORD_ENTRY>& entries = mark.reading->entries;
  return mark.next == NEXT::FIGURE && mark.entry > 0 &&
         (mark.entry >= LEAST_LETTERS || ChrUIsDigit(code_of(entries[mark.entry - 1])));
}

// What the mark is by its size, where the text that follows agrees; 0 when it does not, or between the two.
u16 code_by_size(const MARK& mark, const HEIGHTS& heights, bool commas_lose_tails) {
  // Of the way from one height to the other. A tail that the scan has lost makes a stop of a comma, nothing a comma of
  // a stop; and a small letter behind it is proof enough. Before names and years it must reach below the line: dirt
  // makes full stops tall.
  constexpr f32 LOW = 0.15f, TALL = 0.7f, TALL_INSIDE_SENTENCE = 0.5f;
  constexpr f32 ROUND = 1.2f;  // bold full stops are as high as commas, but no taller than wide
  const bool is_round = mark.shape < ROUND && !mark.hangs;
  if (mark.sentence == SENTENCE::GOES_ON || (commas_lose_tails && mark.sentence == SENTENCE::MAY_GO_ON)) return ',';
  if (!heights) return 0;
  const f32 place = (mark.height - heights.stop) / (heights.comma - heights.stop);
  if (place <= LOW && is_round && mark.next == NEXT::CAPITAL) return '.';
  if (is_round) return 0;
  if (mark.next == NEXT::SMALL && place >= TALL_INSIDE_SENTENCE) return ',';
  if (place >= TALL && mark.hangs && !mark.before_comma && (mark.next == NEXT::CAPITAL || ends_entry(mark))) return ',';
  return 0;
}

// Whether many commas of the page read as full stops, by those that are beyond doubt.
bool lose_tails(std::span<const MARK> marks) {
  constexpr std::ptrdiff_t FEWEST = 3, PART = 4;
  const auto count = [marks](u16 code) {
    return std::ranges::count_if(marks, [code](const MARK& mark) {
      return mark.sentence == SENTENCE::GOES_ON && code_of(mark.reading->entries[mark.entry]) == code;
    });
  };
  const std::ptrdiff_t lost = count('.');
  return lost >= FEWEST && PART * lost >= lost + count(',');
}

// The stop of an initial or an abbreviation may touch its letter, and was read as a part of it. The word before tells:
// "F. L. Alt", "op. cit., p. 12".
void read_touching_stop(const POLY_REGN& region, std::size_t word) {
  constexpr std::u16string_view WORDS = u"AIO", CITED = u"cit";
  const auto text = [&region](std::size_t i) -> std::u16string_view {
    const WORD_CHOICE* reading = region.chosen_words[i].reading;
    return reading ? std::u16string_view(reading->text) : std::u16string_view{};
  };
  if (word == 0 || word + 1 >= region.chosen_words.size()) return;
  const std::u16string_view before = text(word - 1), next = text(word + 1);
  std::u16string_view own = text(word);
  const bool has_comma = own.ends_with(u',');
  if (has_comma) own.remove_suffix(1);
  const bool is_initial = own.size() == 1 && ChrUIsUpper(own[0]) && !is_one_of(own[0], WORDS) && before.size() == 2 &&
                          ChrUIsUpper(before[0]) && before[1] == u'.' &&
                          (has_comma || (!next.empty() && ChrUIsUpper(next[0])));
  const bool is_cited = own == CITED && (before == u"op." || before == u"loc.");
  WORD_CHOICE& reading = *region.chosen_words[word].reading;
  if ((!is_initial && !is_cited) || reading.entries.size() != own.size() + has_comma) return;
  const char16_t codes[] = {own.back(), u'.'};
  read_letter_as(reading, own.size() - 1, std::u16string_view(codes, std::size(codes)));
}

// A bullet behind a word is a heavy full stop, and so is a short hyphen on the baseline.
void read_heavy_stop(WORD_CHOICE& reading) {
  constexpr u16 BULLET = 0x2022;
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  if (entries.size() < 2 || !entries.back().letter || !is_letter(entries[entries.size() - 2])) return;
  const u16 code = entries.back().choice ? choice_code(*entries.back().choice, 0) : u16{0};
  const I2BOX& box = entries.back().letter->box;
  const CLUMP& clump = *entries.back().letter->first_clump;
  const bool is_stop =
      2 * box.width() <= 3 * box.height() && 5 * (clump.baseline - box.y1) <= clump.baseline - clump.x_line;
  if (code == BULLET || (code == '-' && is_stop)) read_letter_as(reading, entries.size() - 1, '.');
}

// What stands on the line between two figures is a decimal point, however wide it is. The figures tell where that is: a
// number alone in its row may have a wrong baseline.
void read_wide_points(WORD_CHOICE& reading) {
  constexpr i32 PART = 8;  // of a figure's height
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  for (std::size_t i = 1; i + 1 < entries.size(); ++i) {
    if (code_of(entries[i]) != '-' || !ChrUIsDigit(code_of(entries[i - 1])) || !ChrUIsDigit(code_of(entries[i + 1])))
      continue;
    const I2BOX &before = entries[i - 1].letter->box, &behind = entries[i + 1].letter->box;
    const i32 foot = std::min(before.y1, behind.y1);  // others may hang below the line
    if (PART * (foot - entries[i].letter->box.y1) <= before.height()) read_letter_as(reading, i, '.');
  }
}

// Worn hyphens and stops come out as signs that hardly ever follow a letter. Where they stand tells what they are.
void read_worn_mark(WORD_CHOICE& reading, bool page_has_guillemets) {
  constexpr i32 TOP = 90, MIDDLE = 8;  // hundredths of the x-height above the baseline
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  if (entries.size() < 2 || !is_letter(entries[entries.size() - 2])) return;
  const u16 code = code_of(entries.back());
  if (!is_one_of(code, page_has_guillemets ? u"~*" : u"~*\u00ab\u00bb")) return;
  const I2BOX& box = entries.back().letter->box;
  const CLUMP& clump = *entries.back().letter->first_clump;
  const i32 x_height = clump.baseline - clump.x_line;
  if (100 * (clump.baseline - box.y0) > TOP * x_height) return;
  const bool is_raised = 100 * (clump.baseline - box.y1) > MIDDLE * x_height;
  read_letter_as(reading, entries.size() - 1, is_raised ? '-' : '.');
}

// Dictionaries have "I" and every number, but no marks, and few letters that stand alone: a word of one sign became
// such a one, however little it looked like it. Strokes and rings look alike, as letters in both sizes do.
void read_lone_sign(WORD_CHOICE& reading) {
  constexpr i32 LIKELY = right_in(0.45), CLEARLY = 60000, CLEARLY_LETTER = 40000;  // of the letter
  constexpr std::u16string_view ALIKE = u"lI1iO0o";
  if (reading.entries.size() != 1 || !ChrUIsAlNum(code_of(reading.entries.front()))) return;
  const WORD_ENTRY& entry = reading.entries.front();
  const CHOICE* best = entry.letter->candidates.front();
  if (!best || !best->is_combined() || best->count != 1) return;
  const u16 code = choice_code(*best, 0), read = code_of(entry);
  const bool is_letter = ChrUIsAlNum(code) && !is_one_of(code, ALIKE) && ChrUConv2Lower(code) != ChrUConv2Lower(read);
  if (!is_letter && !ChrUIsPunct(code)) return;
  const i32 confidence = 10 * best->confidence;
  if (confidence >= LIKELY && confidence > 10 * entry.choice->confidence + (is_letter ? CLEARLY_LETTER : CLEARLY))
    read_letter_as(reading, 0, code);
}

// Two apostrophes side by side are the halves of a double quote.
void join_apostrophes(WORD_CHOICE& reading) {
  const auto is_apostrophe = [&reading](std::size_t i) {
    return is_one_of(code_of(reading.entries[i]), u"'\u2018\u2019");
  };
  for (std::size_t i = 0; i + 1 < reading.entries.size(); ++i) {
    if (!is_apostrophe(i) || !is_apostrophe(i + 1)) continue;
    read_letter_as(reading, i, '"');
    read_letter_as(reading, i + 1, CODE_NULL);
  }
}

// A dash that was cut in two, to free it from the letters that it touches, is one all the same. Two hyphens that touch
// are typed ones.
void join_dashes(WORD_CHOICE& reading) {
  constexpr u16 DASH = 0x2014;
  const std::vector<WORD_ENTRY>& entries = reading.entries;
  for (std::size_t i = 0; i + 1 < entries.size(); ++i) {
    const u16 first = code_of(entries[i]), second = code_of(entries[i + 1]);
    const bool are_pieces = (first == DASH && is_one_of(second, u"-\u2014")) || (first == '-' && second == DASH);
    if (!are_pieces || entries[i + 1].letter->box.x0 > entries[i].letter->box.x1) continue;
    read_letter_as(reading, i + 1, DASH);
    read_letter_as(reading, i, CODE_NULL);
  }
}

// Tells colons and semicolons apart. The comma of a semicolon hangs below the line, and is taller than the dot above
// it: in small type both together make two pixels. It is by less where commas lose their tails, but then the text must
// go on as it does behind one.
void settle_colon(const CHOSEN_WORD& word, std::size_t at, bool commas_lose_tails) {
  constexpr i32 TAIL = 11, HANGS = 3;  // hundredths of the x-height
  const LETTER_REC& letter = *word.reading.entries[at].letter;
  const CLUMP& first = *letter.first_clump;
  std::vector<I2BOX> parts;
  for (const CLUMP* clump : LETTER_CLUMPS(letter, word.region.clumps)) {
    for (const POLY_STEP* outline : clump->outlines) parts.push_back(outline->box);
    if (clump->outlines.empty()) parts.push_back(clump->box);
  }
  if (parts.size() != 2) return;
  const auto [upper, lower] = std::ranges::minmax(parts, {}, &I2BOX::y0);
  const i32 x_height = first.baseline - first.x_line;
  const i32 hangs = std::max(lower.y1 - first.baseline, 0), taller = std::max(lower.height() - upper.height(), 0);
  const bool goes_on =
      commas_lose_tails && at + 1 == word.reading.entries.size() && next_of(word.region, word.at) == NEXT::SMALL;
  const bool is_colon = code_of(word.reading.entries[at]) == ':';
  if (is_colon && goes_on && 100 * hangs > HANGS * x_height && taller > 0)
    read_letter_as(word.reading, at, ';');
  else if (!is_colon && !goes_on && 100 * (hangs + taller) <= TAIL * x_height)
    read_letter_as(word.reading, at, ':');
}

bool has_guillemets(std::span<POLY_REGN* const> regions) {
  bool found = false;
  for_chosen_words(regions, [&found](const CHOSEN_WORD& word) {
    found |= word.reading.text.size() > 1 && is_one_of(word.reading.text.front(), u"\u00ab\u00bb");
  });
  return found;
}

// A low quote opens a word. Behind one it is a comma, and beside a full stop two more of them that touch.
void read_low_quotes(WORD_CHOICE& reading) {
  constexpr u16 LOW_QUOTE = 0x201e;
  const auto code = [&reading](std::size_t i) -> u16 {
    if (i >= reading.entries.size() || !reading.entries[i].choice) return 0;
    return choice_code(*reading.entries[i].choice, 0);
  };
  for (std::size_t i = 0; i < reading.entries.size(); ++i) {
    if (code(i) != LOW_QUOTE) continue;
    const u16 before = i > 0 ? code(i - 1) : u16{0}, next = code(i + 1);
    if (before == '.' || next == '.' || next == LOW_QUOTE)
      read_letter_as(reading, i, u"..");
    else if (ChrUIsAlNum(before) && i + 1 == reading.entries.size())
      read_letter_as(reading, i, u',');
  }
}

}  // namespace

void settle_commas(std::span<POLY_REGN* const> regions) {
  constexpr f64 SAME_SIZE = 1.15;
  for_chosen_words(regions, [page_has_guillemets = has_guillemets(regions)](const CHOSEN_WORD& word) {
    read_heavy_stop(word.reading);
    read_wide_points(word.reading);
    read_worn_mark(word.reading, page_has_guillemets);
    read_low_quotes(word.reading);
    read_lone_sign(word.reading);
    join_apostrophes(word.reading);
    join_dashes(word.reading);
  });
  const std::vector<MARK> marks = marks_by_size(regions);
  const bool commas_lose_tails = lose_tails(marks);
  for_chosen_words(regions, [commas_lose_tails](const CHOSEN_WORD& word) {
    for (std::size_t i = 0; i < word.reading.entries.size(); ++i)
      if (is_one_of(code_of(word.reading.entries[i]), u":;")) settle_colon(word, i, commas_lose_tails);
  });
  for (std::size_t begin = 0, end; begin < marks.size(); begin = end) {
    for (end = begin; end < marks.size() && marks[end].x_height <= SAME_SIZE * marks[begin].x_height;) ++end;
    const std::span<const MARK> alike(marks.data() + begin, end - begin);
    const HEIGHTS heights(alike);
    const bool in_index = is_index(alike);
    for (const MARK& mark : alike)
      if (const u16 code = in_index && ends_entry(mark) ? u16{','} : code_by_size(mark, heights, commas_lose_tails))
        read_letter_as(*mark.reading, mark.entry, code);
  }
  for (const POLY_REGN* region : regions)
    for (std::size_t word = 0; word < region->chosen_words.size(); ++word) read_touching_stop(*region, word);
}

}  // namespace zenk
