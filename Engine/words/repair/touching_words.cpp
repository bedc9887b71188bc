#include "Engine/words/repair/touching_words.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <numeric>
#include <optional>
#include <queue>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "Core/ocrclass/letters/clump_slant.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/clump.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/analysis/confidence.h"
#include "Engine/chop/cut_network.h"
#include "Engine/chop/word_borders.h"
#include "Engine/classifiers/pack/candidate_confidence.h"
#include "Engine/words/readings/chosen_text.h"
#include "Engine/words/repair/touching_odds.h"
#include "Engine/words/search/trigram_table.h"
#include "host/base/steady_math.h"
#include "host/text/characters.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"
#include "host/text/pcc.h"

namespace zenk {

namespace {

// All costs are logarithms of how likely something is, without their sign.
constexpr f32 UNIT = 2.302585f / 81920;  // of a confidence
constexpr f32 MOST = 40;                 // of a word that looks like nothing
constexpr f32 CLEAR = 4;                 // what costs so much more than the best word is none
constexpr std::size_t WORD_WAYS = 2000;  // what takes more is no word, or becomes a wrong one

using CODE_TEXTS = std::vector<std::u16string>;

// What the codes of the letter classifier stand for; empty: no letter.
CODE_TEXTS texts_of_codes() {
  constexpr i32 MOST_PARTS = 4;
  CODE_TEXTS texts;
  for (i32 code = 1; _pcc_length(code) > 0; ++code) {
    std::array<i16, MOST_PARTS> parts;
    std::u16string& text = texts.emplace_back();
    const i32 count = _pcc_decompose(code, parts.data(), MOST_PARTS);
    for (i32 i = 0; i < count; ++i) text += static_cast<char16_t>(_pcc_int_2_U(parts[static_cast<std::size_t>(i)]));
  }
  return texts;
}

bool may_stand_in_words(std::u16string_view text) {
  constexpr std::u16string_view SIGNS = u"-'’";
  return !text.empty() &&
         std::ranges::all_of(text, [&](char16_t c) { return ChrUIsAlpha(c) || SIGNS.find(c) != SIGNS.npos; });
}

// A word's ink with all borders that its letters may have. The pieces between them are read when somebody asks.
class PIECES {
 public:
  struct READING {
    u16 code;  // its place among the texts
    f32 cost;
  };
  struct PIECE {
    std::size_t to;  // border
    f32 cost;        // of its borders
    f32 least;       // that the way to the end costs through it
  };

  PIECES(const WORD_BORDERS& borders, const WORD_LEVELS& levels, i32 cap_height)
      : borders_(borders), levels_(levels), cap_height_(cap_height) {
    constexpr f64 WEIGHT = 0.5;  // the letter classifier sees much of what the borders say
    for (const WORD_BORDERS::BORDER& border : borders.borders()) {
      const f64 odds = steady_exp(std::clamp(border.odds, -30.f, 30.f));
      used_.push_back(static_cast<f32>(WEIGHT * steady_log(1 + 1 / odds)));
      passed_.push_back(static_cast<f32>(WEIGHT * steady_log(1 + odds)));
    }
    used_.back() = 0;
    rest_.assign(end() + 1, MOST);
    rest_.back() = 0;
    from_.resize(end() + 1);
    for (std::size_t from = end(); from-- > 0;) {
      constexpr f32 WIDEST = 2.4f;  // x-heights
      for (std::size_t to = from + 1;
           to <= end() && static_cast<f32>(column(to) - column(from)) <= WIDEST * static_cast<f32>(levels_.unit);
           ++to) {
        const f32 cost = cost_of_borders(from, to);
        from_[from].push_back({to, cost, cost + rest_[to]});
        rest_[from] = std::min(rest_[from], cost + rest_[to]);
      }
      std::ranges::stable_sort(from_[from], {}, &PIECE::least);
    }
  }

  std::size_t end() const { return borders_.borders().size() - 1; }
  // The least that the way from a border to the end costs.
  f32 rest(std::size_t from) const { return rest_[from]; }

  // The pieces that begin at a border, the most promising first.
  std::span<const PIECE> pieces_from(std::size_t from) const { return from_[from]; }

  const std::vector<READING>& read(std::size_t from, std::size_t to) {
    constexpr f32 LEAST = 1e-3f, CERTAIN = 0.9f;
    const auto [known, is_new] = read_.try_emplace({from, to});
    std::vector<READING>& readings = known->second;
    if (!is_new || is_within_part(from, to)) return readings;
    const WORD_PIECE piece = borders_.piece(from, to);
    if (!_pcc_set_bitmap(piece.y, piece.x, piece.rows.data(), piece.width, piece.height, piece.stride)) return readings;
    _pcc_set_sublines(cap_height_, levels_.unit, levels_.baseline);
    const std::span<const f32> shares = _pcc_code_shares();
    if (shares.empty()) return readings;
    if (shares[PART_OF_A_LETTER] > CERTAIN) parts_.emplace_back(from, to);
    for (std::size_t i = 0; i < shares.size(); ++i)
      if (shares[i] >= LEAST) readings.push_back({static_cast<u16>(i), static_cast<f32>(-steady_log(shares[i]))});
    return readings;
  }

  // What it costs that the pieces between these borders say these texts.
  f32 cost_of(std::span<const std::size_t> borders, std::span<const std::u16string> says, const CODE_TEXTS& texts) {
    constexpr f32 NOT_READ = 8;
    f32 sum = 0;
    for (std::size_t i = 0; i < says.size(); ++i) {
      f32 cost = NOT_READ;
      if (borders[i] < borders[i + 1]) {
        sum += cost_of_borders(borders[i], borders[i + 1]);
        for (const READING& reading : read(borders[i], borders[i + 1]))
          if (texts[reading.code] == says[i]) cost = std::min(cost, reading.cost);
      }
      sum += cost;
    }
    return sum;
  }

 private:
  static constexpr std::size_t PART_OF_A_LETTER = 1;  // its place among the codes

  bool is_within_part(std::size_t from, std::size_t to) const {
    return std::ranges::any_of(parts_, [=](const auto& part) { return part.first <= from && to <= part.second; });
  }
  i32 column(std::size_t border) const { return borders_.borders()[border].column; }
  // Of the border behind a piece, and of those that it goes past. What lies close to its ends is the same border.
  f32 cost_of_borders(std::size_t from, std::size_t to) const {
    const i32 near = levels_.unit / 4;
    f32 cost = used_[to];
    for (std::size_t i = from + 1; i < to; ++i)
      if (column(i) > column(from) + near && column(i) < column(to) - near) cost += passed_[i];
    return cost;
  }

  const WORD_BORDERS& borders_;
  const WORD_LEVELS& levels_;
  const i32 cap_height_;
  std::vector<f32> used_, passed_, rest_;  // by border
  std::vector<std::vector<PIECE>> from_;
  std::vector<std::pair<std::size_t, std::size_t>> parts_;  // of letters; what lies within one is none, and not read
  std::map<std::pair<std::size_t, std::size_t>, std::vector<READING>> read_;
};

// The same letters with other marks or hyphens.
bool is_other_spelling(std::u16string_view a, std::u16string_view b) {
  const auto bare = [](std::u16string_view word) {
    std::u16string letters;
    for (const char16_t c : word)
      if (ChrUIsAlNum(c)) letters += static_cast<char16_t>(letter_without_marks(ChrUConv2Lower(c)));
    return letters;
  };
  return bare(a) == bare(b);
}

struct FOUND_WORD {
  struct LETTER {
    std::size_t from, to;  // borders
    u16 code;
  };
  std::u16string text;
  f32 cost = 0;
  f32 lead = CLEAR;  // how much more the next word costs
  std::vector<LETTER> letters;
};

// The word of the dictionary that the pieces look like most; none that costs more than `most`. `gap_for(word)` tells up
// to which lead others matter. The search takes its ways from `ways_left`.
template <class GAP_FOR>
std::optional<FOUND_WORD> find_word(PIECES& pieces, const CODE_TEXTS& texts, PFSM_FACTORY& dictionary, f32 most,
                                    f32 cost_of_accent, std::size_t& ways_left, GAP_FOR&& gap_for) {
  const std::size_t limit = std::min(WORD_WAYS, ways_left);
  dictionary.trim();
  struct WAY {
    const PFSM* machine;
    std::size_t place;  // border
    f32 cost;
    int before;
    u16 code;
  };
  std::vector<WAY> ways{{dictionary.get_dict_machine(), 0, 0, -1, 0}};
  // To read a piece takes longer than all else: each waits in the queue until no other way is more promising.
  struct ENTRY {
    f32 least;  // that the whole word costs
    int way;
    int piece;  // the next one to read of those that begin where the way ends; ARRIVED: none so far
    auto operator<=>(const ENTRY&) const = default;
  };
  constexpr int ARRIVED = -1;
  std::priority_queue<ENTRY, std::vector<ENTRY>, std::greater<>> queue;
  queue.push({pieces.rest(0), 0, ARRIVED});
  std::vector<std::set<const PFSM*>> done(pieces.end() + 1);
  std::optional<FOUND_WORD> found;
  while (!queue.empty() && ways.size() < limit) {
    const auto [least, number, turn] = queue.top();
    if (least > most) break;
    queue.pop();
    const WAY way = ways[static_cast<std::size_t>(number)];
    if (way.place == pieces.end()) {
      if (!way.machine->at_end()) continue;
      FOUND_WORD word{.cost = way.cost};
      for (int i = number; ways[static_cast<std::size_t>(i)].before >= 0;) {
        const WAY& at = ways[static_cast<std::size_t>(i)];
        word.letters.push_back({ways[static_cast<std::size_t>(at.before)].place, at.place, at.code});
        i = at.before;
      }
      std::ranges::reverse(word.letters);
      for (const FOUND_WORD::LETTER& letter : word.letters) word.text += texts[letter.code];
      if (found && is_other_spelling(found->text, word.text)) continue;
      if (found) {
        found->lead = way.cost - found->cost;
        break;
      }
      const f32 gap = gap_for(word);
      if (gap > CLEAR) break;
      most = std::min(most, way.cost + gap);
      found = std::move(word);
      if (gap == 0) break;
      continue;
    }
    if (turn == ARRIVED && !done[way.place].insert(way.machine).second) continue;
    const std::span<const PIECES::PIECE> next = pieces.pieces_from(way.place);
    const std::size_t waiting = static_cast<std::size_t>(turn + 1);
    if (waiting < next.size() && way.cost + next[waiting].least <= most)
      queue.push({way.cost + next[waiting].least, number, turn + 1});
    if (turn == ARRIVED) continue;
    const auto& [to, border_cost, least_rest] = next[static_cast<std::size_t>(turn)];
    const f32 cost = way.cost + border_cost, rest = pieces.rest(to);
    for (const PIECES::READING& reading : pieces.read(way.place, to)) {
      const bool has_accent =
          std::ranges::any_of(texts[reading.code], [](u16 c) { return letter_without_marks(c) != c; });
      const f32 sum = cost + reading.cost + (has_accent ? cost_of_accent : 0);
      if (sum + rest > most || !may_stand_in_words(texts[reading.code])) continue;
      PFSM_HANDLE machine(way.machine);
      for (const char16_t c : texts[reading.code]) machine = PFSM_HANDLE(machine.advance(c));
      if (!machine.is_set()) continue;
      queue.push({sum + rest, static_cast<int>(ways.size()), ARRIVED});
      ways.push_back({machine.get_machine(), to, sum, number, reading.code});
    }
  }
  ways_left -= std::min(ways_left, ways.size());
  return found;
}

I2COORD slant_of(std::span<CLUMP* const> clumps) {
  constexpr f32 UPRIGHT = 0.1f;
  std::vector<f32> leans;
  for (CLUMP* clump : clumps)
    if (const I2COORD slant = clump_slant(*clump); slant.y != 0)
      leans.push_back(static_cast<f32>(slant.x) / static_cast<f32>(-slant.y));
  if (leans.empty()) return {0, -1};
  const auto middle = leans.begin() + static_cast<std::ptrdiff_t>(leans.size() / 2);
  std::ranges::nth_element(leans, middle);
  return *middle < UPRIGHT ? I2COORD{0, -1} : I2COORD{1, static_cast<i16>(-std::lround(1 / *middle))};
}

class WORD_READER {
 public:
  WORD_READER(WORD_CHOICE& reading, const POLY_REGN& region, const CODE_TEXTS& texts, PFSM_FACTORY& dictionary,
              std::size_t& ways_left)
      : reading_(reading), region_(region), texts_(texts), dictionary_(dictionary), ways_left_(ways_left) {}

  // Whether the word is another one now; nothing when it was not worth a look.
  std::optional<bool> run() {
    if (!look()) return {};
    const std::optional<FOUND_WORD> word = find([this](const FOUND_WORD& found) { return needed_lead(found); });
    if (!word || word->lead < needed_lead(*word)) return false;
    write(*word);
    return true;
  }

  // The word that the ink looks like most besides the one that was read.
  std::optional<TOUCHING_FIND> find_other() {
    if (!look()) return {};
    const std::optional<FOUND_WORD> word =
        find([this](const FOUND_WORD& found) { return is_for_borders_to_tell(found) ? CLEAR : NEVER; });
    if (!word) return {};
    TOUCHING_EVIDENCE evidence = evidence_for(*word);
    evidence[LEAD] = word->lead;
    return TOUCHING_FIND{reading_.entries[first_].letter, word_, word->text, evidence};
  }

 private:
  const LETTER_REC& letter(std::size_t entry) const { return *reading_.entries[entry].letter; }

  static constexpr f32 NEVER = 2 * CLEAR;

  // Reads the ink of a word that is worth it.
  bool look() {
    if (!find_letters()) return false;
    is_known_ = dictionary_.has_word(word_);
    doubt_ = doubt();
    spelling_cost_ = cost_of_spelling(word_, region_.language);
    if (!is_worth_it() || !find_ink()) return false;

    std::vector<i32> parts;  // columns where the letters part so far
    for (std::size_t i = first_ + 1; i < end_; ++i) parts.push_back((letter(i - 1).box.x1 + letter(i).box.x0) / 2);
    borders_.emplace(rims_, box_, levels_, parts);
    pieces_.emplace(*borders_, levels_, cap_height_);
    std::vector<std::size_t> known{0};
    for (const i32 x : parts) known.push_back(borders_->nearest(x));
    known.push_back(pieces_->end());
    std::vector<std::u16string> says;
    for (std::size_t i = first_; i < end_; ++i) says.push_back(choice_codes_string(*reading_.entries[i].choice));
    cost_ = pieces_->cost_of(known, says, texts_);
    return true;
  }

  template <class GAP_FOR>
  std::optional<FOUND_WORD> find(GAP_FOR&& gap_for) {
    // The arm of an "f" looks like an accent above the letter that touches it.
    const f32 of_accent = language_row(region_.language).has(LANGUAGE::PLAIN_LISTS) ? CLEAR : 0;
    return find_word(*pieces_, texts_, dictionary_, most_cost(), of_accent, ways_left_, gap_for);
  }

  // The letters between the marks on both sides.
  bool find_letters() {
    constexpr std::ptrdiff_t SHORTEST = 3, LONGEST = 25;
    const std::vector<WORD_ENTRY>& entries = reading_.entries;
    const auto is_mark = [](const WORD_ENTRY& entry) {
      return !entry.choice || !ChrUIsAlNum(choice_code(*entry.choice, 0));
    };
    end_ = entries.size();
    while (first_ < end_ && is_mark(entries[first_])) ++first_;
    while (end_ > first_ && is_mark(entries[end_ - 1])) --end_;
    for (std::size_t i = first_; i < end_; ++i) {
      const auto& [letter, choice] = entries[i];
      if (!letter || !choice || !letter->first_clump || clump_space_kind(*letter->first_clump)) return false;
      word_ += choice_codes_string(*choice);
    }
    const std::ptrdiff_t length = std::ssize(word_);
    return length >= SHORTEST && length <= LONGEST && 2 * std::ranges::count_if(word_, ChrUIsAlpha) > length;
  }

  // How much the letter classifier doubts that the letters are what they were read as.
  f32 doubt() const {
    constexpr f32 NOT_NAMED = 3;
    f32 sum = 0;
    for (std::size_t i = first_; i < end_; ++i) {
      const CHOICE* named = nullptr;
      for (const CHOICE* choice : letter(i).candidates)
        if (!choice->is_combined() && choice->source == CHOICE::PCC &&
            choice_same_codes(*choice, *reading_.entries[i].choice))
          named = choice;
      sum += named ? static_cast<f32>(-lp_source_confidence(*named)) * UNIT : NOT_NAMED;
    }
    return sum;
  }

  // Of 100 words that are read wrongly for their borders, some 90 are among these; of all others hardly one.
  bool is_worth_it() const {
    constexpr f32 OF_KNOWN = 1, OF_OTHERS = 0.35f;
    return doubt_ >= (is_known_ ? OF_KNOWN : OF_OTHERS);
  }

  bool find_ink() {
    constexpr i32 LOWEST = 6, HIGHEST = 5, LONGEST = 30;  // pixels; x-heights
    CLUMP* const first = letter(first_).first_clump;
    if (first->baseline == NOT_SET || first->x_line == NOT_SET) return false;
    std::vector<CLUMP*> clumps;
    for (CLUMP* clump = first; clump && clump != letter(end_ - 1).end_clump; clump = region_.clumps.get_next(clump)) {
      if (clump_space_kind(*clump)) return false;
      clumps.push_back(clump);
      for (POLY_STEP* outline : clump->outlines) {
        rims_.push_back(outline), box_ |= outline->box;
        for (POLY_BASE* child : outline->children)
          if (POLY_STEP* hole = as_outline(child)) rims_.push_back(hole);
      }
    }
    levels_ = {first->baseline, first->baseline - first->x_line, slant_of(clumps)};
    cap_height_ = first->baseline - first->cap_line;
    return !rims_.empty() && levels_.unit >= LOWEST && box_.height() <= HIGHEST * levels_.unit &&
           box_.width() <= LONGEST * levels_.unit;
  }

  // Of a word that stands there in place of letters that cost so much.
  f32 most_cost() const {
    constexpr f32 MORE = 3, OF_LETTER = 2;
    return std::min(cost_ + MORE, OF_LETTER * static_cast<f32>(word_.size()));
  }

  TOUCHING_EVIDENCE evidence_for(const FOUND_WORD& word) const {
    const f32 spelling = spelling_cost_ - cost_of_spelling(word.text, region_.language);
    return {1,
            std::clamp(cost_ - word.cost, -10.f, 10.f),
            std::clamp(spelling, -12.f, 12.f),
            std::min(doubt_, 3.f),
            word.cost / static_cast<f32>(word.text.size()),
            is_known_ ? 1.f : 0.f,
            0};
  }

  // How much more all other words must cost for this one to be rather what stands there.
  f32 needed_lead(const FOUND_WORD& word) const {
    constexpr f32 LEAST_ODDS = 0.5f;
    if (!is_for_borders_to_tell(word)) return NEVER;
    const TOUCHING_EVIDENCE evidence = evidence_for(word);
    const f32 odds = std::inner_product(evidence.begin(), evidence.end(), TOUCHING_ODDS.begin(), 0.f);
    return std::max(0.f, (LEAST_ODDS - odds) / TOUCHING_ODDS[LEAD]);
  }
  // Another word with as many letters is for the letters to tell, and so is "Fig" or "fig", but where these were read
  // as one that hardly looks like it.
  bool is_for_borders_to_tell(const FOUND_WORD& word) const {
    if (word.text == word_) return false;
    if (is_other_spelling(word.text, word_)) return cost_ - word.cost > CLEAR;
    return !is_known_ || word.text.size() != word_.size();
  }
  // Each new letter goes to the one so far that it covers most of.
  void write(const FOUND_WORD& word) {
    constexpr f64 RIGHT = 0.6;
    reading_.origin = WORD_CHOICE::TOPCHOICE;
    word_choice_set_flags(reading_, WORD_CHOICE::HEAD, false);
    std::vector<std::u16string> says(end_ - first_);
    std::size_t least = 0;
    for (const FOUND_WORD::LETTER& letter : word.letters) {
      const i32 x0 = borders_->x_of(letter.from), x1 = borders_->x_of(letter.to);
      const auto common = [&](std::size_t i) {
        const I2BOX& box = this->letter(first_ + i).box;
        return std::min<i32>(x1, box.x1) - std::max<i32>(x0, box.x0);
      };
      for (std::size_t i = least + 1; i < says.size(); ++i)
        if (common(i) > common(least)) least = i;
      says[least] += texts_[letter.code];
    }
    for (std::size_t i = 0; i < says.size(); ++i) {
      if (choice_codes_string(*reading_.entries[first_ + i].choice) == says[i]) continue;
      if (says[i].empty()) says[i] = CODE_NULL;
      read_letter_as(reading_, first_ + i, says[i]);
      reading_.entries[first_ + i].choice->confidence = static_cast<i16>(confidence_of_share(RIGHT) / 10);
    }
  }

  WORD_CHOICE& reading_;
  const POLY_REGN& region_;
  const CODE_TEXTS& texts_;
  PFSM_FACTORY& dictionary_;
  std::size_t& ways_left_;
  std::size_t first_ = 0, end_ = 0;  // of the reading's entries
  std::u16string word_;
  bool is_known_ = false;
  f32 doubt_ = 0, spelling_cost_ = 0;
  f32 cost_ = 0;  // of the letters as they were read
  std::vector<POLY_STEP*> rims_;
  I2BOX box_;
  WORD_LEVELS levels_;
  i32 cap_height_ = 0;
  std::optional<WORD_BORDERS> borders_;
  std::optional<PIECES> pieces_;
};

}  // namespace

std::vector<TOUCHING_FIND> find_touching_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  const CODE_TEXTS texts = texts_of_codes();
  std::vector<TOUCHING_FIND> finds;
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    std::size_t ways_left = WORD_WAYS;
    if (auto find = WORD_READER(word.reading, word.region, texts, dictionary, ways_left).find_other())
      finds.push_back(std::move(*find));
  });
  return finds;
}

void mend_touching_words(std::span<POLY_REGN* const> regions, PFSM_FACTORY& dictionary) {
  if (!word_cut_network().loaded) return;
  const CODE_TEXTS texts = texts_of_codes();
  if (texts.empty()) return;
  // A page in a language that nobody has told is full of words that no dictionary has.
  constexpr i32 ENOUGH = 40, ONE_OF = 16;
  i32 asked = 0, mended = 0;
  // One that is hardly legible would take seconds, and gain little.
  std::size_t ways_left = 20'000;
  const POLY_REGN* region = nullptr;
  bool goes_on = false;  // from the line before
  for_chosen_words(regions, [&](const CHOSEN_WORD& word) {
    if (std::exchange(region, &word.region) != &word.region) goes_on = false;
    const bool is_rest = std::exchange(goes_on, word.reading.text.ends_with(u'-'));
    if (is_rest || goes_on || ways_left == 0 || (asked >= ENOUGH && ONE_OF * mended < asked)) return;
    const std::optional<bool> is_mended = WORD_READER(word.reading, word.region, texts, dictionary, ways_left).run();
    asked += is_mended.has_value(), mended += is_mended.value_or(false);
  });
}

}  // namespace zenk
