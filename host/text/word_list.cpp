#include "host/text/word_list.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "host/text/unicode_text.h"

namespace zenk {

namespace {
constexpr u8 NOT_TOLD = 255;

// Widens the ASCII characters that the line begins with; how many there are. Most lines have no others, and a list is
// long: they go by eights. `to` has room for the whole line.
std::size_t widen_ascii(std::string_view line, char16_t* to) {
  constexpr std::size_t STEP = 8;
  constexpr u64 BEYOND_ASCII = 0x8080808080808080;
  std::size_t count = 0;
  for (u64 bytes; line.size() - count >= STEP; count += STEP) {
    std::memcpy(&bytes, line.data() + count, STEP);
    if (bytes & BEYOND_ASCII) break;
    for (std::size_t i = 0; i < STEP; ++i) to[count + i] = static_cast<u8>(line[count + i]);
  }
  for (; count < line.size() && static_cast<u8>(line[count]) < 0x80; ++count) to[count] = static_cast<u8>(line[count]);
  return count;
}

}  // namespace

WORD_LIST::WORD_LIST(std::string_view lines, const char16_t* letters) {
  const bool sorted = read(lines, letters);
  const bool none_told = std::ranges::count(rarities_, NOT_TOLD) == std::ssize(rarities_);
  std::ranges::replace(rarities_, NOT_TOLD, none_told ? u8{0} : RAREST);
  if (!sorted) sort();
}

// True when the words stand in order.
bool WORD_LIST::read(std::string_view lines, const char16_t* letters) {
  constexpr std::size_t SHORT = 8;  // most lists have longer lines
  text_.resize(lines.size());       // a character takes a byte or more
  starts_.reserve(lines.size() / SHORT);
  rarities_.reserve(lines.size() / SHORT);
  starts_.push_back(0);
  std::size_t start = 0;
  bool sorted = true;
  std::string_view last;  // while it is ASCII: bytes are quicker to compare
  std::u16string others;  // the characters of a line from the first one on that is not ASCII
  while (!lines.empty()) {
    const std::size_t end = std::min(lines.find('\n'), lines.size());
    std::string_view line = lines.substr(0, end);
    lines.remove_prefix(std::min(end + 1, lines.size()));
    while (!line.empty() && (line.back() == '\r' || line.back() == ' ')) line.remove_suffix(1);
    u8 rarity = NOT_TOLD;
    if (line.size() > 2 && line[line.size() - 2] == '\t') {
      rarity = static_cast<u8>(std::clamp(line.back() - '0', 0, int{RAREST}));
      line.remove_suffix(2);
    }
    if (line.empty() || line.size() > MAX_LENGTH) continue;
    std::size_t length = widen_ascii(line, &text_[start]);
    const bool ascii = length == line.size();
    if (!ascii) {
      others.clear();
      if (!append_utf8(line.substr(length), others)) {
        others.clear();
        for (const char c : line.substr(length)) others.push_back(static_cast<u8>(c));
      }
      std::ranges::copy(others, &text_[start + length]);
      length += others.size();
    }
    const bool no_word =
        letters && length == 1 && std::u16string_view(letters).find(text_[start]) == std::u16string_view::npos;
    if (no_word) continue;
    start += length;
    starts_.push_back(static_cast<u32>(start));
    rarities_.push_back(rarity);
    if (sorted && size() > 1) sorted = ascii && !last.empty() ? last < line : view(size() - 2) < view(size() - 1);
    last = ascii ? line : "";
  }
  text_.resize(start);
  return sorted;
}

void WORD_LIST::sort() {
  // Our own lists are in order; those of a system are in that of its language, and may name a word twice. Most words
  // differ in their first eight letters, which fit into one number: a list has few characters, and these have ranks.
  std::vector<u8> ranks(0x10000);
  for (const char16_t c : text_) ranks[c] = 1;
  u8 rank = 0;
  for (u8& r : ranks)
    if (r) r = rank = static_cast<u8>(std::min(rank + 1, 255));
  std::vector<u64> heads;
  heads.reserve(size());
  for (u32 i = 0; i < size(); ++i) {
    const std::u16string_view w = view(i);
    u64 head = 0;
    for (std::size_t k = 0; k < 8; ++k) head = head << 8 | (k < w.size() ? ranks[w[k]] : 0u);
    heads.push_back(rank < 255 ? head : 0);  // with more characters than ranks the whole words must tell
  }
  const auto comes_before = [&](u32 a, u32 b) {
    return heads[a] != heads[b] ? heads[a] < heads[b] : view(a) < view(b);
  };
  // But for words with accents and capitals, such a list is in order. What should come behind a later word is taken out
  // and sorted apart, by merging: much of it is in order, too.
  std::vector<u32> placed, misplaced;
  placed.reserve(size());
  for (u32 i = size(); i-- > 0;) (placed.empty() || !comes_before(placed.back(), i) ? placed : misplaced).push_back(i);
  std::ranges::reverse(misplaced);
  std::ranges::stable_sort(misplaced, comes_before);

  std::u16string text(text_.size(), u'\0');
  std::vector<u32> starts{0};
  std::vector<u8> rarities;
  starts.reserve(heads.size() + 1);
  rarities.reserve(heads.size());
  std::u16string_view last;
  char16_t* end = text.data();
  for (auto other = misplaced.begin(); !placed.empty() || other != misplaced.end();) {
    const bool is_other = placed.empty() || (other != misplaced.end() && comes_before(*other, placed.back()));
    const u32 next = is_other ? *other++ : placed.back();
    if (!is_other) placed.pop_back();
    const std::u16string_view w = view(next);
    if (w == last && !rarities.empty()) {
      rarities.back() = std::min(rarities.back(), rarities_[next]);
      continue;
    }
    last = w;
    rarities.push_back(rarities_[next]);
    end = std::copy(w.begin(), w.end(), end);
    starts.push_back(static_cast<u32>(end - text.data()));
  }
  text.resize(starts.back());
  text_ = std::move(text);
  starts_ = std::move(starts);
  rarities_ = std::move(rarities);
}

std::shared_ptr<const WORD_LIST> WORD_LIST::load(const std::string& path, const char16_t* letters) {
  const std::optional<std::string> lines = read_text_file(path);
  return lines ? std::make_shared<const WORD_LIST>(*lines, letters) : nullptr;
}

std::shared_ptr<const WORD_LIST> WORD_LIST::load_packed(const std::string& path) {
  const std::optional<std::string> bytes = read_text_file(path);
  if (!bytes) return nullptr;
  auto packed = PACKED_WORDS::read({reinterpret_cast<const u8*>(bytes->data()), bytes->size()});
  return packed ? std::make_shared<const WORD_LIST>(std::move(packed)) : nullptr;
}

std::vector<u8> WORD_LIST::pack() const {
  std::vector<std::u16string_view> words;
  words.reserve(size());
  for (u32 i = 0; i < size(); ++i) words.push_back(view(i));
  return PACKED_WORDS::pack(words, rarities_);
}

WORD_LIST::RANGE WORD_LIST::next(RANGE range, u32 depth, u16 code) const {
  if (packed_) {
    const PACKED_WORDS::STEP step = packed_->next(range.node, range.last - range.first, code);
    return step.first == step.last ? RANGE{} : behind(range, step);
  }
  u32 first = range.first, last = range.last;
  while (first < last) {
    const u32 middle = first + (last - first) / 2;
    const std::u16string_view w = view(middle);
    if (w.size() <= depth || w[depth] < code)
      first = middle + 1;
    else
      last = middle;
  }
  if (first == range.last || view(first)[depth] != code) return {};
  return {first, end_of({first, range.last}, depth, code)};
}

// Doubles its steps first: below the first few letters the words with one code are few.
u32 WORD_LIST::end_of(RANGE range, u32 depth, u16 code) const {
  const auto beyond = [&](u32 i) {
    const std::u16string_view w = view(i);
    return w.size() > depth && w[depth] > code;
  };
  u32 first = range.first, step = 1;
  while (range.last - first > step && !beyond(first + step)) {
    first += step;
    step *= 2;
  }
  u32 last = first + std::min(step, range.last - first);
  while (first < last) {
    const u32 middle = first + (last - first) / 2;
    if (beyond(middle))
      last = middle;
    else
      first = middle + 1;
  }
  return first;
}

u32 WORD_LIST::find(std::u16string_view wanted) const {
  if (packed_) {
    RANGE range = all();
    for (u32 depth = 0; depth < wanted.size() && !range.empty(); ++depth) range = next(range, depth, wanted[depth]);
    return complete(range, static_cast<u32>(wanted.size())) ? range.first : size();
  }
  u32 first = 0, last = size();
  while (first < last) {
    const u32 middle = first + (last - first) / 2;
    if (view(middle) < wanted)
      first = middle + 1;
    else
      last = middle;
  }
  return first < size() && view(first) == wanted ? first : size();
}

}  // namespace zenk
