#include "drawn/letter_samples.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>

#include "drawn/crew.h"
#include "host/base/geometry.h"

namespace zenk::drawn {
namespace {

constexpr size_t BATCH = 5000;  // samples that hang on one seed
constexpr size_t LONGEST_TEXT = 4;

struct Head {  // in front of a sample's rows
  SampleKind kind;
  u8 text_length;
  u16 font;
  std::array<char16_t, LONGEST_TEXT> text;
  u16 width, height;
  u16 strip;  // of its batch
  f32 baseline, x_height, cap_height;
};

struct FoundLines {
  f64 baseline = 0, x_height = 0, cap_height = 0;  // the baseline as a row of the strip
};

// With the errors that finding lines makes. Without lines all three are 0.
FoundLines found_lines(const LetterStrip& strip, Dice& dice) {
  const f64 kind = dice.unit(), em = strip.em;
  if (kind < 0.06) return {};
  FoundLines lines{strip.baseline + dice.normal(0, 0.012 * em + 0.35),
                   strip.x_height + dice.normal(0, 0.012 * em + 0.35),
                   strip.cap_height + dice.normal(0, 0.02 * em + 0.4)};
  if (kind < 0.12)
    lines.cap_height = lines.x_height * dice.between(1.3, 1.6);  // guessed from the other
  else if (kind < 0.15)
    lines.x_height = lines.cap_height * dice.between(0.62, 0.75);
  const f64 amount = dice.unit(), error = amount < 0.4 ? 0 : amount < 0.8 ? 0.03 : 0.07;
  lines.baseline += lines.x_height * dice.normal(0, error);
  lines.x_height = std::max(3., lines.x_height * dice.normal(1, error));
  lines.cap_height = std::max(4., lines.cap_height * dice.normal(1, error));
  return lines;
}

// --- Connected ink ---

// Calls `visit` with the place of each black pixel. Most of a strip is paper.
template <class Visit>
void visit_ink(const std::vector<u8>& ink, size_t from, size_t to, const Visit& visit) {
  for (size_t at = from; at < to; ++at) {
    for (u64 eight = 0; at + sizeof eight <= to; at += sizeof eight) {
      std::memcpy(&eight, &ink[at], sizeof eight);
      if (eight) break;
    }
    if (at < to && ink[at]) visit(at);
  }
}

struct InkParts {
  struct Rows {
    i32 from, to;
  };
  std::vector<u16> part_of;  // for each pixel; 0: paper
  std::vector<Rows> rows;    // that each part reaches over
  size_t count = 1;          // parts are numbered from 1

  InkParts(const std::vector<u8>& ink, i32 width, i32 height) : part_of(ink.size()) {
    std::vector<u16> joined{0};  // each part's link towards the one that it belongs to
    const auto root = [&](u16 part) {
      while (joined[part] != part) part = joined[part] = joined[joined[part]];
      return part;
    };
    for (i32 y = 0; y < height; ++y) {
      const size_t start = static_cast<size_t>(y) * static_cast<size_t>(width);
      visit_ink(ink, start, start + static_cast<size_t>(width), [&](size_t at) {
        const i32 x = static_cast<i32>(at - start);
        u16 part = 0;
        const auto meet = [&](bool inside, size_t other) {
          if (!inside || !part_of[other]) return;
          const u16 found = root(part_of[other]);
          if (part && part != found) joined[std::max(part, found)] = std::min(part, found);
          part = part ? std::min(part, found) : found;
        };
        const size_t above = at - static_cast<size_t>(width);
        meet(x > 0, at - 1);
        meet(y > 0 && x > 0, above - 1);
        meet(y > 0, above);
        meet(y > 0 && x + 1 < width, above + 1);
        if (!part && joined.size() < 0xffff) joined.push_back(part = static_cast<u16>(joined.size()));
        part_of[at] = part;
      });
    }
    std::vector<u16> numbers(joined.size());
    for (size_t part = 1; part < joined.size(); ++part)
      numbers[part] = joined[part] == part ? static_cast<u16>(count++) : numbers[root(static_cast<u16>(part))];
    rows.resize(count, {height, 0});
    for (i32 y = 0; y < height; ++y) {
      const size_t start = static_cast<size_t>(y) * static_cast<size_t>(width);
      visit_ink(ink, start, start + static_cast<size_t>(width), [&](size_t at) {
        const u16 part = part_of[at] = numbers[part_of[at]];
        rows[part].from = std::min(rows[part].from, y), rows[part].to = y + 1;
      });
    }
  }
};

ScanDamage any_damage_of(const LetterOrder& order, Variety variety, const LetterStrip& strip, Dice& dice) {
  if (variety != Variety::worn) return any_damage(strip.em, strip.coarse, dice, order.worn);
  constexpr f64 GREY_SCANS = 0.4, OF_DOTS = 0.05;
  ScanDamage damage = dice.chance(GREY_SCANS) ? any_grey_damage(strip.em, strip.coarse, dice, true)
                                              : any_damage(strip.em, strip.coarse, dice, order.worn);
  if (dice.chance(OF_DOTS)) choose_dots(strip.em, dice, damage);
  return damage;
}

// --- Cutting ---

class Cutter {
 public:
  Cutter(const LetterStrip& strip, const std::vector<u8>& ink, const LetterOrder& order, f64 dirt_share, Dice& dice,
         const std::function<void(Head&, const u8* rows)>& keep)
      : strip_(strip),
        exact_(!order.damaged),
        pieces_(order.pieces),
        dirt_share_(dirt_share),
        dice_(dice),
        keep_(keep),
        parts_(ink, strip.grey.width, strip.grey.height),
        letters_(strip.letters.size() + 1),
        shares_(parts_.count * letters_),
        drawn_(parts_.count),
        ink_of_(letters_),
        wanted_(parts_.count),
        legible_(letters_, 1) {
    visit_ink(ink, 0, ink.size(), [&](size_t at) {
      if (strip.owner[at]) ++shares_[parts_.part_of[at] * letters_ + strip.owner[at]];
    });
    for (size_t part = 1; part < parts_.count; ++part)
      for (size_t letter = 1; letter < letters_; ++letter) {
        drawn_[part] += share(part, letter);
        ink_of_[letter] += share(part, letter);
      }
    if (order.least_ink > 0) find_legible(order.least_ink);
  }

  void cut_all() {
    for (size_t i = 0; i < strip_.letters.size(); ++i)
      if (drawn(i) && legible_[i + 1] && ink_of_[i + 1] >= 3) cut_letter(i);
    for (size_t i = 0; i + 1 < strip_.letters.size(); ++i)
      if (drawn(i) && drawn(i + 1) && legible_[i + 1] && legible_[i + 2]) cut_pair(i);
    if (dice_.chance(0.5)) cut_specks();
  }

 private:
  struct Span {
    i32 left, right;
  };

  // What hardly shows any more teaches to see letters in dirt.
  void find_legible(f64 least_ink) {
    std::vector<f64> printed(letters_);
    for (size_t at = 0; at < strip_.owner.size(); ++at) printed[strip_.owner[at]] += strip_.grey.ink[at];
    for (size_t letter = 1; letter < letters_; ++letter)
      legible_[letter] = ink_of_[letter] >= least_ink * printed[letter];
  }

  bool drawn(size_t letter) const { return strip_.letters[letter].right > strip_.letters[letter].left; }
  i32 share(size_t part, size_t letter) const { return shares_[part * letters_ + letter]; }  // letters from 1 on

  // The letter when it stands alone, or cut off its neighbours; from some letters a piece as well.
  void cut_letter(size_t i) {
    const StripLetter& letter = strip_.letters[i];
    const i32 ink = ink_of_[i + 1];
    bool joined = false;
    i32 parts = 0;
    size_t largest = 0;
    std::fill(wanted_.begin(), wanted_.end(), 0);
    for (size_t part = 1; part < parts_.count; ++part) {
      const i32 mine = share(part, i + 1);
      if (mine < 2 || mine * 50 < ink) continue;
      const i32 foreign = drawn_[part] - mine;
      joined |= foreign > 2 && foreign * 100 > ink * 6;
      wanted_[part] = 1;
      ++parts;
      if (drawn_[part] > drawn_[largest]) largest = part;
    }
    if (joined) {
      if (!dice_.chance(0.55)) return;
      const Span span = cut_places(i);
      if (span.right - span.left >= 3) keep(SampleKind::cut, letter.text, span);
      return;
    }
    if (parts == 0) return;
    const Span span{letter.left - 3, letter.right + 3};
    if (!strip_.from_words || dice_.chance(0.25)) keep(SampleKind::letter, letter.text, span);
    constexpr std::u16string_view OF_TWO_PIECES = u"\"=:;%“”„«»", DOTTED = u"ij!?";
    const char16_t first = letter.text[0];
    if (letter.right - letter.left >= 8 && OF_TWO_PIECES.find(first) == OF_TWO_PIECES.npos &&
        dice_.chance(pieces_ * 0.06)) {
      const i32 place = letter.left + static_cast<i32>((letter.right - letter.left) * dice_.between(0.3, 0.7));
      const Span half = dice_.chance(0.5) ? Span{span.left, place} : Span{place, span.right};
      keep(SampleKind::half, letter.text, half);
    } else if (DOTTED.find(first) != DOTTED.npos && parts == 2 && dice_.chance(0.12)) {
      std::fill(wanted_.begin(), wanted_.end(), 0);
      wanted_[largest] = 1;
      keep(SampleKind::dotless, letter.text, span);
    }
  }

  // Half-way between the neighbours' boxes, as exactly as a search for cuts would do it.
  Span cut_places(size_t i) {
    const auto& letters = strip_.letters;
    const f64 error = std::max(0.6, 0.02 * strip_.em);
    Span span{letters[i].left - 3, letters[i].right + 3};
    const auto border = [&](size_t left) {
      return static_cast<i32>(
          std::lround((letters[left].right + letters[left + 1].left) / 2.0 + dice_.normal(0, error)));
    };
    if (i > 0 && drawn(i - 1)) span.left = std::max(span.left, border(i - 1));
    if (i + 1 < letters.size() && drawn(i + 1)) span.right = std::min(span.right, border(i));
    return span;
  }

  // A letter and the next one, when they touch; some that do not touch.
  void cut_pair(size_t i) {
    const i32 first_ink = ink_of_[i + 1], second_ink = ink_of_[i + 2], least = std::min(first_ink, second_ink);
    if (least < 4) return;
    bool touching = false;
    std::fill(wanted_.begin(), wanted_.end(), 0);
    for (size_t part = 1; part < parts_.count; ++part) {
      const i32 first = share(part, i + 1), second = share(part, i + 2);
      if (first + second < 2 || (first + second) * 50 < least) continue;
      if (drawn_[part] - first - second > 2) return;  // a third letter hangs on them
      wanted_[part] = 1;
      touching |= first * 10 > first_ink * 3 && second * 10 > second_ink * 3;
    }
    const StripLetter &left = strip_.letters[i], &right = strip_.letters[i + 1];
    const std::u16string text = std::u16string(left.text) + std::u16string(right.text);
    if (dice_.chance(pieces_ * (touching ? 0.25 : 0.05))) cut_beside(left, right, text);
    if (!touching && !dice_.chance(0.07)) return;
    keep(touching ? SampleKind::touching : SampleKind::apart, text, {left.left - 3, right.right + 3});
  }

  // Cuts a pair within one of its letters, and keeps the other one whole.
  void cut_beside(const StripLetter& left, const StripLetter& right, std::u16string_view text) {
    constexpr i32 NARROWEST = 5;  // pixels; of less no piece can be told
    const bool right_is_cut = dice_.chance(0.5);
    const StripLetter& letter = right_is_cut ? right : left;
    const i32 width = letter.right - letter.left;
    if (width < NARROWEST) return;
    const i32 place = letter.left + static_cast<i32>(width * dice_.between(0.3, 0.7));
    keep(SampleKind::overcut, text, right_is_cut ? Span{left.left - 3, place} : Span{place, right.right + 3});
  }

  void cut_specks() {
    const f64 em = strip_.em;
    const i32 rows = strip_.grey.height, largest = std::max(2, static_cast<i32>(0.12 * em) - 1);
    for (i32 n = 0; n < 2; ++n) {
      const i32 height = 1 + static_cast<i32>(dice_.below(static_cast<u32>(largest)));
      const i32 width = 1 + static_cast<i32>(dice_.below(static_cast<u32>(largest)));
      const i32 top = 3 + static_cast<i32>(dice_.below(static_cast<u32>(rows - height - 6)));
      const i32 below = top + height - strip_.baseline;  // of the baseline
      const bool may_be_full_stop = below > -0.2 * em && below < 0.12 * em && std::max(width, height) > 0.06 * em;
      if (may_be_full_stop) continue;
      pack(SampleKind::speck, {}, {0, width}, top, top + height, [&](i32, i32) { return dice_.chance(0.85); });
    }
  }

  void keep(SampleKind kind, std::u16string_view text, Span span) {
    span.left = std::max(span.left, 0), span.right = std::min(span.right, strip_.grey.width);
    const auto width = static_cast<size_t>(strip_.grey.width);
    i32 top = strip_.grey.height, bottom = 0;
    for (size_t part = 1; part < parts_.count; ++part)
      if (wanted_[part]) top = std::min(top, parts_.rows[part].from), bottom = std::max(bottom, parts_.rows[part].to);
    if (top >= bottom) return;
    tagRECT dirt{};
    if (kind == SampleKind::letter && !exact_ && dice_.chance(dirt_share_)) dirt = dirt_beside(span, top, bottom);
    pack(kind, text, span, top, bottom, [&](i32 x, i32 y) {
      return wanted_[parts_.part_of[static_cast<size_t>(y) * width + static_cast<size_t>(x)]] != 0 ||
             (x >= dirt.left && x < dirt.right && y >= dirt.top && y < dirt.bottom);
    });
  }

  // A speck on the letter, above or below it, that nobody took away. Widens the letter's rows.
  tagRECT dirt_beside(Span span, i32& top, i32& bottom) {
    const u32 largest = std::max(1u, static_cast<u32>(0.08 * strip_.em));
    const i32 width = 1 + static_cast<i32>(dice_.below(largest)), height = 1 + static_cast<i32>(dice_.below(largest));
    const i32 x =
        span.left + static_cast<i32>(dice_.below(static_cast<u32>(std::max(1, span.right - span.left - width))));
    const i32 y = top + static_cast<i32>(dice_.between(-0.2, 0.1) * strip_.em + dice_.unit() * (bottom - top));
    const tagRECT dirt{x, std::max(0, y), x + width, std::min(strip_.grey.height, y + height)};
    top = std::min(top, dirt.top), bottom = std::max(bottom, dirt.bottom);
    return dirt;
  }

  // Asks once for each pixel of the area, crops it to its ink, and hands it on.
  template <class Ink>
  void pack(SampleKind kind, std::u16string_view text, Span span, i32 top, i32 bottom, const Ink& ink) {
    constexpr i32 WIDEST = 400, HIGHEST = 250;
    const i32 columns = span.right - span.left;
    if (columns < 1) return;
    pixels_.assign(static_cast<size_t>(columns) * static_cast<size_t>(bottom - top), 0);
    i32 x0 = columns, x1 = 0, y0 = bottom, y1 = top;
    for (i32 y = top; y < bottom; ++y)
      for (i32 x = 0; x < columns; ++x)
        if (ink(span.left + x, y)) {
          pixels_[static_cast<size_t>(y - top) * static_cast<size_t>(columns) + static_cast<size_t>(x)] = 1;
          x0 = std::min(x0, x), x1 = std::max(x1, x + 1), y0 = std::min(y0, y), y1 = y + 1;
        }
    if (x0 >= x1 || x1 - x0 > WIDEST || y1 - y0 > HIGHEST) return;
    const i32 width = x1 - x0, height = y1 - y0, stride = (width + 7) / 8;
    rows_.assign(static_cast<size_t>(stride) * static_cast<size_t>(height), 0);
    for (i32 y = 0; y < height; ++y)
      for (i32 x = 0; x < width; ++x)
        if (pixels_[static_cast<size_t>(y0 - top + y) * static_cast<size_t>(columns) + static_cast<size_t>(x0 + x)])
          rows_[static_cast<size_t>(y * stride + x / 8)] |= static_cast<u8>(0x80 >> x % 8);

    const FoundLines lines = exact_ ? FoundLines{static_cast<f64>(strip_.baseline), strip_.x_height, strip_.cap_height}
                                    : found_lines(strip_, dice_);
    Head head{.kind = kind,
              .text_length = static_cast<u8>(std::min(text.size(), LONGEST_TEXT)),
              .font = static_cast<u16>(strip_.font),
              .width = static_cast<u16>(width),
              .height = static_cast<u16>(height)};
    std::copy_n(text.begin(), head.text_length, head.text.begin());
    if (lines.x_height > 0) {
      head.baseline = static_cast<f32>(lines.baseline - y0);
      head.x_height = static_cast<f32>(lines.x_height), head.cap_height = static_cast<f32>(lines.cap_height);
    }
    keep_(head, rows_.data());
  }

  const LetterStrip& strip_;
  const bool exact_;
  const f64 pieces_;
  const f64 dirt_share_;  // of the letters
  Dice& dice_;
  const std::function<void(Head&, const u8* rows)>& keep_;
  InkParts parts_;
  size_t letters_;
  std::vector<i32> shares_;  // pixels of each part that each letter has drawn; letter 0 is nobody
  std::vector<i32> drawn_;   // pixels of each part that any letter has drawn
  std::vector<i32> ink_of_;  // pixels of each letter
  std::vector<u8> wanted_;   // the parts that go into the next sample
  std::vector<u8> legible_;  // for each letter
  std::vector<u8> pixels_, rows_;
};

}  // namespace

LetterSample LetterSamples::operator[](size_t index) const {
  const Batch& batch = batches_[index / BATCH];
  const u8* record = batch.bytes.data() + batch.places[index % BATCH];
  const auto& head = *reinterpret_cast<const Head*>(record);  // records are aligned
  return {head.kind,
          head.font,
          {head.text.data(), head.text_length},
          head.width,
          head.height,
          record + sizeof(Head),
          head.baseline,
          head.x_height,
          head.cap_height,
          &batch.damages[head.strip]};
}

LetterSamples draw_letters(const LetterOrder& order) {
  LetterSamples samples;
  const bool many = order.use == FontUse::train && order.variety >= Variety::wide;
  samples.fonts_ = letter_fonts(many ? FontUse::many : order.use, order.family, order.script);
  samples.size_ = order.count;
  samples.batches_.resize((order.count + BATCH - 1) / BATCH);
  const WordBag words(order.script);
  const f64 dirt_share = order.variety == Variety::plain ? 0 : order.variety == Variety::usual ? 0.03 : 0.08;

  const i32 threads = order.threads > 0 ? order.threads : static_cast<i32>(std::thread::hardware_concurrency());
  std::mutex waiting;
  std::vector<std::unique_ptr<StripPen>> pens;  // that no thread holds
  Crew(threads).run(static_cast<i32>(samples.batches_.size()), [&](i32 number) {
    std::unique_ptr<StripPen> pen;
    {
      const std::lock_guard lock(waiting);
      if (!pens.empty()) pen = std::move(pens.back()), pens.pop_back();
    }
    if (!pen) pen = std::make_unique<StripPen>(samples.fonts_, words);
    auto& batch = samples.batches_[static_cast<size_t>(number)];
    const size_t wanted = std::min(BATCH, order.count - static_cast<size_t>(number) * BATCH);
    Dice dice(order.seed * 0x100000000 + static_cast<u64>(number) * 2 + (order.use == FontUse::judge));
    const std::function<void(Head&, const u8*)> keep = [&](Head& head, const u8* rows) {
      if (batch.places.size() == wanted) return;
      head.strip = static_cast<u16>(batch.damages.size() - 1);
      batch.places.push_back(static_cast<u32>(batch.bytes.size()));
      const auto* bytes = reinterpret_cast<const u8*>(&head);
      batch.bytes.insert(batch.bytes.end(), bytes, bytes + sizeof head);
      batch.bytes.insert(batch.bytes.end(), rows, rows + (head.width + 7) / 8 * head.height);
      batch.bytes.resize((batch.bytes.size() + 3) / 4 * 4);
    };
    while (batch.places.size() < wanted) {
      // Who learns from worn print alone takes pieces of letters for letters.
      const bool spared = order.variety == Variety::worn && dice.chance(0.5);
      const Variety variety = spared ? Variety::wide : order.variety;
      LetterStrip strip = pen->draw(dice, variety);
      batch.damages.push_back(order.damaged ? any_damage_of(order, variety, strip, dice) : ScanDamage{});
      const std::vector<u8> ink = order.damaged ? scanned(strip.grey, batch.damages.back()) : printed(strip.grey);
      Cutter(strip, ink, order, dirt_share, dice, keep).cut_all();
    }
    batch.bytes.shrink_to_fit();
    const std::lock_guard lock(waiting);
    pens.push_back(std::move(pen));
  });
  return samples;
}

}  // namespace zenk::drawn
