#include "host/loading/better_words.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <ranges>

#include "host/loading/stray_text.h"
#include "host/loading/text_sense.h"

namespace zenk {
namespace {

using WORD = SCAN_WORDS::WORD;

// Whether these two are one word of the scan.
bool is_same_place(const WORD& a, const WORD& b) {
  constexpr f64 NEAR = 0.5;  // of the height of the word
  const f64 near = NEAR * std::max(a.height, b.height);
  return a.runs_down == b.runs_down && std::abs(a.from - b.from) < near && std::abs(a.to - b.to) < near &&
         std::abs(a.row - b.row) < near;
}

// Nothing where a line ends between them.
WORD joined(const WORD& a, const WORD& b, std::span<const LETTER> letters) {
  const bool is_gap_between =
      b.first == a.end + 1 && !((letters[a.end - 1].marks | letters[a.end].marks) & MARK_OUTER_ENDS);
  if (!is_gap_between || a.runs_down != b.runs_down) return {};
  const f32 a_length = static_cast<f32>(a.end - a.first), b_length = static_cast<f32>(b.end - b.first);
  return {.first = a.first,
          .end = b.end,
          .box = united(a.box, b.box),
          .runs_down = a.runs_down,
          .from = std::min(a.from, b.from),
          .to = std::max(a.to, b.to),
          .row = (a.row + b.row) / 2,
          .height = std::max(a.height, b.height),
          .chance = (a_length * a.chance + b_length * b.chance) / (a_length + b_length)};
}

// Whether a word in the place of these two is rather one of them: short ones, as numbers of notes, are narrower than
// the room that words may differ by.
bool is_only_one_of(const WORD& a, const WORD& b, const WORD& word) {
  const WORD both{.from = std::min(a.from, b.from), .to = std::max(a.to, b.to)};
  const auto distance = [&](const WORD& place) {
    return std::abs(place.from - word.from) + std::abs(place.to - word.to);
  };
  return std::min(distance(a), distance(b)) < distance(both);
}

std::vector<u32> in_order_of_rows(const std::vector<WORD>& words) {
  std::vector<u32> order(words.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::stable_sort(order, {}, [&](u32 i) { return words[i].row; });
  return order;
}

// The letter as it stands in the word `to` instead of `from`.
LETTER moved(LETTER letter, const tagRECT& from, const tagRECT& to, const LETTER& model) {
  const auto scaled = [](i32 at, i32 start, i32 length, i32 new_start, i32 new_length) {
    return static_cast<u16>(new_start + (i64{at} - start) * new_length / std::max(length, 1));
  };
  const u16 right = scaled(letter.left + letter.width, from.left, from.width(), to.left, to.width());
  const u16 bottom = scaled(letter.top + letter.height, from.top, from.height(), to.top, to.height());
  LETTER result = model;
  result.left = scaled(letter.left, from.left, from.width(), to.left, to.width());
  result.top = scaled(letter.top, from.top, from.height(), to.top, to.height());
  result.width = static_cast<u16>(right - result.left), result.height = static_cast<u16>(bottom - result.top);
  result.code = letter.code, result.confidence = letter.confidence, result.dictionary = letter.dictionary;
  result.alternatives = 0, result.alternatives_offset = 0;
  result.marks = static_cast<u16>((model.marks & ~MARK_ENDS) | (letter.marks & MARK_WORD_END)), result.line_start = 0;
  result.spaces = letter.spaces;
  return result;
}

// What a chance is too coarse to tell: a word of a dictionary before others, then the one whose letters are surer.
f32 doubt_of(std::span<const LETTER> word) {
  f32 sum = 0;
  for (const LETTER& letter : word) sum += letter.confidence;  // its highest bit: in no dictionary
  return sum / static_cast<f32>(word.size());
}

// Whether it is the word but for a gap that parts no two known ones. The first reading has whole lines to tell how wide
// spaces are, others only the words around: "B17-324" came apart in them.
bool is_torn(std::span<const LETTER> pair, std::span<const LETTER> word) {
  const auto gap = std::ranges::find(pair, u16{' '}, &LETTER::code);
  if (gap == pair.end() || pair.size() != word.size() + 1) return false;
  const auto same = [](const LETTER& a, const LETTER& b) { return a.code == b.code; };
  return std::equal(pair.begin(), gap, word.begin(), same) &&
         std::equal(gap + 1, pair.end(), word.begin() + (gap - pair.begin()), same) &&
         std::ranges::any_of(
             pair, [](const LETTER& letter) { return letter.code != ' ' && (letter.confidence & NOT_IN_DICTIONARY); });
}

// Whether it is the word but for the hyphen with which that goes on in the next line. Readings that have only some of
// the words do not know how it goes on, and take worn ones for full stops, or for dirt.
bool lacks_hyphen(std::span<const LETTER> other, const SCAN_WORDS& own, std::size_t at) {
  const std::span<const LETTER> word = own.letters_of(own.words()[at]);
  const std::size_t length = word.size() - 1;
  const bool ends_line = (word.back().marks & MARK_OUTER_ENDS) != 0;
  if (!ends_line || word.back().code != '-' || length < 2 || at + 1 >= own.words().size()) return false;
  const u16 next = own.letters_of(own.words()[at + 1]).front().code;
  if (!u_islower(next) || !u_islower(word[length - 1].code)) return false;
  return (other.size() == length || (other.size() == length + 1 && !u_isalnum(other.back().code))) &&
         std::ranges::equal(other.first(length), word.first(length), {}, &LETTER::code, &LETTER::code);
}

// The first one of two that are as likely.
const WORD* likelier(const WORD* a, const WORD* b) { return !b || (a && a->chance >= b->chance) ? a : b; }

// What the readings have in one place of the scan. Those that agree add up their chances.
class VOTE {
 public:
  struct TEXT {
    std::span<const LETTER> letters;
    const WORD* word;  // of the reading that is surest of it
    f32 votes;
    i32 reading;
  };
  struct VOICE {
    i32 reading;
    std::span<const LETTER> letters;
    f32 chance;
  };

  void add(i32 number, const SCAN_WORDS& reading, const WORD& word) {
    const std::span<const LETTER> letters = reading.letters_of(word);
    hear({number, letters, word.chance});
    const auto code_of = [&](const LETTER& letter) {
      return reading.tells_case() || letters.size() > 1 ? i32{letter.code} : i32{u_tolower(letter.code)};
    };
    const auto same = std::ranges::find_if(
        texts_, [&](const TEXT& text) { return std::ranges::equal(text.letters, letters, {}, code_of, code_of); });
    if (same == texts_.end()) return texts_.push_back({letters, &word, word.chance, number});
    same->votes += word.chance;
    if (word.chance > same->word->chance &&
        std::ranges::equal(same->letters, letters, {}, &LETTER::code, &LETTER::code))
      same->letters = letters, same->word = &word, same->reading = number;
  }
  // Counts another reading for the first one.
  void agree(const VOICE& voice) { hear(voice), texts_.front().votes += voice.chance; }
  void hear(const VOICE& voice) { voices_.push_back(voice); }  // of those who say something else altogether
  // Null when there is none.
  const TEXT* likeliest() const {
    const auto best = std::ranges::max_element(texts_, [](const TEXT& a, const TEXT& b) {
      return a.votes != b.votes ? a.votes < b.votes : doubt_of(a.letters) > doubt_of(b.letters);
    });
    return best == texts_.end() ? nullptr : &*best;
  }
  bool is_disputed() const {
    return std::ranges::any_of(voices_, [&](const VOICE& voice) {
      return !std::ranges::equal(voice.letters, voices_.front().letters, {}, &LETTER::code, &LETTER::code);
    });
  }
  // The word begins with that letter of the page.
  WORD_VOTE report(std::size_t letter) const {
    WORD_VOTE vote{.letter = letter};
    for (const VOICE& voice : voices_) {
      std::u16string text;
      for (const LETTER& of_word : voice.letters) text += static_cast<char16_t>(of_word.code);
      vote.voices.push_back({voice.reading, text, voice.chance});
    }
    return vote;
  }

 private:
  std::vector<TEXT> texts_;
  std::vector<VOICE> voices_;
};

struct BOX {
  f64 left, top, right, bottom;
};
BOX box_in_scan(const WORD& word) {
  const f64 half = word.height / 2;
  return word.runs_down ? BOX{word.row - half, word.from, word.row + half, word.to}
                        : BOX{word.from, word.row - half, word.to, word.row + half};
}

// Dirt is often read as one or two letters, but hardly ever again with another amount of ink.
bool is_dirt(const WORD& word, std::span<const SCAN_WORDS> others) {
  constexpr std::size_t MOST_LETTERS = 3;
  constexpr f32 MOST_CHANCE = 0.6f;
  const auto have_nothing = [&](const SCAN_WORDS& other) { return other.have_nothing_at(word); };
  return word.end - word.first <= MOST_LETTERS && word.chance < MOST_CHANCE && !others.empty() &&
         std::ranges::all_of(others, have_nothing);
}

}  // namespace

SCAN_WORDS::SCAN_WORDS(CPage& page, i32 first_row, bool tells_case)
    : tells_case_(tells_case), letters_(page.GetLetters().letters()) {
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> letters_of_word) {
    const std::size_t first = static_cast<std::size_t>(letters_of_word.data() - page.GetLetters().letters().data());
    WORD word{.first = first, .end = first + letters_of_word.size(), .box = rect_of(letters_of_word.front())};
    for (const LETTER& letter : letters_of_word) word.box = united(word.box, rect_of(letter));
    word.chance = chance_of(letters_of_word);
    words_.push_back(word);
  });
  const auto middle = [&](const LETTER& letter) {
    f64 x = letter.left + letter.width / 2.0, y = letter.top + letter.height / 2.0;
    page.TransPre2Or(x, y);
    return std::pair(x, y);
  };
  for (WORD& word : words_) {
    f64 x0 = word.box.left, x1 = word.box.right, y0 = word.box.top, y1 = word.box.bottom;
    page.TransPre2Or(x0, y0), page.TransPre2Or(x1, y1);
    y0 += first_row, y1 += first_row;
    const auto [first_x, first_y] = middle(letters_[word.first]);
    const auto [last_x, last_y] = middle(letters_[word.end - 1]);
    word.runs_down = std::abs(last_y - first_y) > std::abs(last_x - first_x);
    if (word.runs_down) std::swap(x0, y0), std::swap(x1, y1);
    word.from = std::min(x0, x1), word.to = std::max(x0, x1);
    word.row = (y0 + y1) / 2, word.height = std::abs(y1 - y0);
  }
  const tagSIZE size = page.GetImgSize(IMAGE_OCR);
  const f64 scale = page.GetEnhRatePre2Ocr();
  f64 x0 = 0, y0 = 0, x1 = size.cx / scale, y1 = size.cy / scale;
  page.TransPre2Or(x0, y0), page.TransPre2Or(x1, y1);
  rows_ = {first_row + std::min(y0, y1), first_row + std::max(y0, y1)};
  pairs_.resize(words_.size());
  for (std::size_t i = 0; i + 1 < words_.size(); ++i) pairs_[i] = joined(words_[i], words_[i + 1], letters_);
  words_by_row_ = in_order_of_rows(words_), pairs_by_row_ = in_order_of_rows(pairs_);
}

template <class FITS>
const WORD* SCAN_WORDS::at(const std::vector<WORD>& words, const std::vector<u32>& by_row, const WORD& place,
                           FITS fits) {
  const WORD* found = nullptr;
  const auto row = [&](u32 i) { return words[i].row; };
  for (auto i = std::ranges::lower_bound(by_row, place.row - place.height, {}, row);
       i != by_row.end() && row(*i) < place.row + place.height; ++i)
    if (is_same_place(place, words[*i]) && (!found || words[*i].chance > found->chance) && fits(*i)) found = &words[*i];
  return found;
}

const WORD* SCAN_WORDS::word_at(const WORD& place) const {
  return at(words_, words_by_row_, place, [](u32) { return true; });
}

const WORD* SCAN_WORDS::pair_at(const WORD& place) const {
  return at(pairs_, pairs_by_row_, place, [&](u32 i) { return !is_only_one_of(words_[i], words_[i + 1], place); });
}

bool SCAN_WORDS::have_nothing_at(const WORD& place) const {
  const BOX box = box_in_scan(place);
  return rows_.have(box.top) && rows_.have(box.bottom) && std::ranges::none_of(words_, [&](const WORD& word) {
           const BOX other = box_in_scan(word);
           return box.left < other.right && other.left < box.right && box.top < other.bottom && other.top < box.bottom;
         });
}

i32 take_likeliest_words(CPage& page, std::span<const SCAN_WORDS> others, std::vector<WORD_VOTE>* votes,
                         std::span<const std::size_t> settled) {
  const SCAN_WORDS own(page);
  const std::vector<WORD>& words = own.words();
  const std::vector<LETTER>& old = page.GetLetters().letters();  // they stay if memory ends on the way
  std::vector<LETTER> letters;
  std::size_t done = 0;
  i32 count = 0;
  std::vector<LETTER_SPAN> dirt;  // of the new text
  for (std::size_t i = 0; i < words.size(); ++i) {
    if (words[i].first < done) continue;
    if (is_dirt(words[i], others) && !std::ranges::binary_search(settled, words[i].first)) {
      const std::size_t first = letters.size() + words[i].first - done;
      dirt.push_back({first, first + words[i].end - words[i].first});
      continue;
    }
    // Where one reading has a gap, others may have none.
    const WORD& pair = own.pairs()[i];
    VOTE on_word, on_joined;
    on_word.add(0, own, words[i]);
    on_joined.hear({0, own.letters_of(pair), pair.chance});
    f32 for_gap = pair.chance;
    for (i32 number = 1; const SCAN_WORDS& other : others) {
      const i32 reading = number++;
      if (const WORD* const word = likelier(other.word_at(words[i]), other.pair_at(words[i]))) {
        if (is_torn(other.letters_of(*word), own.letters_of(words[i])) || lacks_hyphen(other.letters_of(*word), own, i))
          on_word.agree({reading, other.letters_of(*word), word->chance});
        else
          on_word.add(reading, other, *word);
      }
      if (pair.end == pair.first) continue;
      const WORD *joined = other.word_at(pair), *const apart = other.pair_at(pair);
      if (joined && is_only_one_of(words[i], words[i + 1], *joined)) joined = nullptr;
      if (joined && likelier(joined, apart) == joined)
        on_joined.add(reading, other, *joined);
      else if (apart)
        on_joined.hear({reading, other.letters_of(*apart), apart->chance}), for_gap += apart->chance;
    }
    const VOTE::TEXT* found = on_joined.likeliest();
    const bool is_joined = found && found->votes > for_gap;
    if (!is_joined) found = on_word.likeliest();
    if (const VOTE& vote = is_joined ? on_joined : on_word; votes && vote.is_disputed())
      votes->push_back(vote.report(letters.size() + words[i].first - done));
    if (std::ranges::equal(found->letters, own.letters_of(words[i]), {}, &LETTER::code, &LETTER::code)) continue;
    const WORD& word = is_joined ? pair : words[i];
    letters.insert(letters.end(), old.begin() + static_cast<std::ptrdiff_t>(done),
                   old.begin() + static_cast<std::ptrdiff_t>(word.first));
    const std::size_t first = letters.size();
    for (const LETTER& letter : found->letters)
      set_reading(letters.emplace_back(moved(letter, found->word->box, word.box, old[word.first])), found->reading);
    letters[first].line_start = old[word.first].line_start;
    letters.back().marks |= old[word.end - 1].marks & MARK_ENDS;
    done = word.end;
    ++count;
  }
  letters.insert(letters.end(), old.begin() + static_cast<std::ptrdiff_t>(done), old.end());
  for (const LETTER_SPAN& word : std::views::reverse(dirt)) take_out(word, letters, votes);
  page.GetLetters().Attach(std::move(letters));
  return count;
}

}  // namespace zenk
