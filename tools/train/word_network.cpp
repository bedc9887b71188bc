// Step `words-whole`: the network that reads pieces of lines without cutting letters, wholes.bin.
//
// It learns from drawn lines that never come twice. What a picture shows is known, but not where in it each character
// begins: all ways to lay the text over the steps count, each as far as the network believes in it.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <memory>
#include <numeric>

#include "drawn/crew.h"
#include "drawn/letter_strips.h"
#include "drawn/word_counts.h"
#include "host/base/steady_math.h"
#include "host/base/wide_code.h"
#include "host/text/word_network.h"
#include "tools/train/products.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

// Trains the network by drawing worn lines of text, cutting them into pieces of one to three words
// and comparing its answers with the known text. In each step the slices work side by side: each
// takes pieces from its own stock, runs them forward through the layers, gets the gradients of the
// answers and carries these back down. During this the weights are only read. Afterwards the
// gradients of the slices are summed, the weights changed and their turned copies renewed, which
// must happen before the next step. At intervals the network is judged on other fonts and written
// out.
constexpr i32 SLICES = 16, PIECES = 4;  // pieces of lines in a slice; a step learns from all slices
constexpr size_t STEPS = 75'000;
constexpr f32 TOP_RATE = 0.0015f, WARM_UP_STEPS = 500, LAST_RATE_SHARE = 0.01f;

// --- Pieces of drawn lines ---

struct Piece {
  WordPicture picture;
  std::u16string text;
};

// Picks a form and fills it in: `#` becomes a digit and `@` a capital, while other characters
// stay. So `@@-####` may become KT-4071. Leading zeros are possible.
std::u16string any_number(drawn::Dice& dice) {
  constexpr std::u16string_view FORMS[] = {
      u"#.##",      u"##.##",      u"###.##", u"#,###.##", u"##,###",   u"#,##",    u"##,##",   u"###,##", u"£#.##",
      u"$##.##",    u"#",          u"##",     u"###",      u"####",     u"19##",    u"18##",    u"20##",   u"##/##/##",
      u"##.##.##",  u"##.##.19##", u"##:##",  u"##%",      u"#.#",      u"##.#",    u"0.###",   u"-#.##",  u"##-##",
      u"####-####", u"(#)",        u"(##)",   u"#/#",      u"#x",       u"@##",     u"@@-####", u"##@",    u"#.",
      u"##.",       u"##,",        u"##)",    u"No.#",     u"######",   u"#######", u"##-@-##", u"§#",     u"+## ###",
      u"##:##:##",  u"###-##",     u"*",      u"€##",      u"##.###,##"};
  constexpr std::u16string_view CAPITALS = u"ABCDEFGHIJKLMNOPQRSTUVWXYZ";
  std::u16string text(FORMS[dice.below(std::size(FORMS))]);
  for (char16_t& c : text) {
    if (c == u'#') c = static_cast<char16_t>(u'0' + dice.below(10));
    if (c == u'@') c = CAPITALS[dice.below(26)];
  }
  return text;
}

// In Latin-1 the small letters from à to þ lie 0x20 above their capitals, as in ASCII: é (0xE9)
// becomes É (0xC9). The division sign lies among them and would turn into a multiplication sign.
// Letters outside both ranges, such as ß and ÿ, stay small.
std::u16string in_capitals(std::u16string text) {
  for (char16_t& c : text)
    if ((c >= u'a' && c <= u'z') || (c >= u'à' && c <= u'þ' && c != u'÷')) c = static_cast<char16_t>(c - 0x20);
  return text;
}

std::vector<std::u16string> any_words(const drawn::WordBag& bag, drawn::Dice& dice) {
  constexpr size_t LONGEST = 34, LONGEST_WORD = 24;
  constexpr std::u16string_view MARKS = u",,,,,,,.......;:-!?)”’'\"";
  constexpr std::u16string_view ABBREVIATED[] = {u"M\x02lle", u"M\x02me", u"N\x02o",  u"n\x02o",  u"N\x02os",
                                                 u"1\x02er",  u"1\x02st", u"2\x02nd", u"3\x02rd", u"4\x02th",
                                                 u"D\x02r",   u"M\x02r",  u"2\x02e",  u"S\x02t"};
  constexpr std::u16string_view OPENING = u"(“‘\"'";
  const std::u16string_view alphabet = drawn::letter_alphabet();
  // These hold for the whole line. Small capitals are only tried in lines of capitals, so they
  // come in 0.15 * 0.2 = 3% of lines.
  const bool capitals = dice.chance(0.15), figures = dice.chance(0.2), small_capitals = capitals && dice.chance(0.2);
  std::vector<std::u16string> words;
  for (size_t length = 0; length < LONGEST;) {
    std::u16string word;
    // The chances apply one after another, each to what the earlier ones left. In a line without
    // many figures 8% of words are numbers, 0.9% abbreviations, 3.6% random characters, and some
    // 87% come from the bag.
    if (dice.chance(figures ? 0.7 : 0.08)) {
      word = any_number(dice);
    } else if (dice.chance(0.01)) {
      word = ABBREVIATED[dice.below(std::size(ABBREVIATED))];
    } else if (dice.chance(0.04)) {
      // Random runs show characters in company that real words seldom or never give them.
      for (u32 n = 1 + dice.below(6); n > 0; --n) word += alphabet[dice.below(static_cast<u32>(alphabet.size()))];
    } else {
      word = bag.any(dice).substr(0, LONGEST_WORD);
      if (capitals || dice.chance(0.03)) {
        word = in_capitals(word);
      } else if (dice.chance(0.15)) {
        word = in_capitals(word.substr(0, 1)) + word.substr(1);
      }
      if (dice.chance(0.02)) word += u"-" + bag.any(dice).substr(0, LONGEST_WORD);
      if (dice.chance(0.03)) word = OPENING[dice.below(static_cast<u32>(OPENING.size()))] + word;
      if (dice.chance(0.2)) word += MARKS[dice.below(static_cast<u32>(MARKS.size()))];
      if (dice.chance(0.02)) word += MARKS[dice.below(static_cast<u32>(MARKS.size()))];
      // The cut keeps at least one character and may keep the whole word: 1 + 2 characters of
      // "window" give "win-".
      if (dice.chance(0.03)) {  // the first part of a word that a line ends in
        word = word.substr(0, 1 + dice.below(static_cast<u32>(word.size()))) + u"-";
      } else if (dice.chance(0.03)) {  // the mark of a note
        word += drawn::StripPen::RAISED;
        for (u32 n = 1 + dice.below(3); n > 0; --n) word += static_cast<char16_t>(u'0' + dice.below(10));
      }
    }
    if (small_capitals) word = word.substr(0, 1) + drawn::StripPen::SMALL_CAPITALS + word.substr(1);
    if (word.empty()) continue;
    // Counts a blank with each word. The limit is tested only before a word is begun, so the last
    // one may run past it.
    length += word.size() + 1;
    words.push_back(std::move(word));
  }
  return words;
}

// A picture of the strip between two columns; lines are known with some errors.
WordPicture picture_of(const drawn::GreyStrip& greys, f64 left, f64 right, f64 baseline, f64 capital) {
  // Strip pixels for one cell of the picture, so that capitals come out `WordPicture::CAPITAL`
  // cells high whatever the size of the font. At a scale of 2, 200 columns of the strip become 100
  // of the picture.
  const f64 scale = capital / WordPicture::CAPITAL;
  WordPicture picture{.width = std::max(2, static_cast<i32>((right - left) / scale)), .cells = {}};
  // Blends the four nearest pixels. Pixel centres lie at halves, so x = 3 is the mean of columns 2
  // and 3. Beyond the sides the edge column is repeated, above and below there is blank paper. The
  // 1.001 keeps `column + 1` inside the row.
  const auto at = [&](f64 x, f64 y) {
    x = std::clamp(x - 0.5, 0., greys.width - 1.001), y -= 0.5;
    if (y < 0 || y >= greys.height - 1) return 0.f;
    const i32 column = static_cast<i32>(x), row = static_cast<i32>(y);
    const f32 across = static_cast<f32>(x - column), down = static_cast<f32>(y - row);
    const f32 *a = greys.row(row) + column, *b = greys.row(row + 1) + column;
    return (1 - down) * ((1 - across) * a[0] + across * a[1]) + down * ((1 - across) * b[0] + across * b[1]);
  };
  // When a picture shrinks, one sample a cell would miss thin strokes, so more are averaged: a
  // scale of 2.4 takes 2 by 2 samples. Four each way is the limit.
  const i32 parts = std::clamp(static_cast<i32>(std::lround(scale)), 1, 4);
  for (i32 u = 0; u < picture.width; ++u)
    for (i32 v = 0; v < WordPicture::HEIGHT; ++v) {
      f32 sum = 0;
      for (i32 i = 0; i < parts; ++i)
        for (i32 j = 0; j < parts; ++j)
          sum += at(left + scale * (u + (i + 0.5) / parts),
                    baseline + scale * (v - WordPicture::BASELINE + (j + 0.5) / parts));
      // Cells are stored column by column, each from top to bottom. The layers count on this order
      // when they take windows out of the picture.
      picture.cells.push_back(sum / static_cast<f32>(parts * parts));
    }
  return picture;
}

// Keeps a stock of pieces, as one drawn line gives several. The bag is held by reference and must
// outlive this object.
class Pieces {
 public:
  Pieces(const std::vector<drawn::LetterFont>& fonts, const drawn::WordBag& bag) : bag_(bag), pen_(fonts, bag) {}

  // A line may yield nothing, so drawing goes on until there is a piece. Pieces are taken from the
  // back, the last of a line first. What is left waits for later calls.
  Piece next(drawn::Dice& dice) {
    while (waiting_.empty()) draw(dice);
    Piece piece = std::move(waiting_.back());
    waiting_.pop_back();
    return piece;
  }

 private:
  void draw(drawn::Dice& dice) {
    drawn::LetterStrip strip = pen_.draw(dice, drawn::Variety::worn, any_words(bag_, dice));
    // Lines with very low capitals are given up before any damage is worked out.
    if (strip.cap_height < 6) return;
    std::vector<drawn::StripLetter>& letters = strip.letters;
    // A letter without width was not drawn. At the end of the line it can be dropped from the text
    // too; in the middle it would make text and picture disagree, so the whole line is given up.
    const auto is_missing = [](const drawn::StripLetter& letter) { return letter.right <= letter.left; };
    while (!letters.empty() && is_missing(letters.back())) letters.pop_back();
    if (letters.empty() || std::ranges::any_of(letters, is_missing)) return;

    constexpr f64 GREY_SCANS = 0.6, OF_DOTS = 0.06, RULED = 0.06, DIRTY = 0.2;
    const bool is_grey = dice.chance(GREY_SCANS);
    // 60% of lines stay grey. Of the other 40%, three in ten take grey damage as well, 12% of all,
    // but are still turned into ink below.
    drawn::ScanDamage damage = is_grey || dice.chance(0.3) ? drawn::any_grey_damage(strip.em, strip.coarse, dice, true)
                                                           : drawn::any_damage(strip.em, strip.coarse, dice);
    if (dice.chance(OF_DOTS)) drawn::choose_dots(strip.em, dice, damage);
    // Rules and specks must be drawn before the strip is moved into the scan, so that they suffer
    // the same damage as the letters.
    if (dice.chance(RULED)) {
      // With an em of 40 the rule begins 3 to 12 pixels below the baseline and is 1 to 3 pixels
      // thick. What falls below the strip is left out.
      const i32 top = strip.baseline + static_cast<i32>(strip.em * dice.between(0.08, 0.3));
      const i32 thickness = 1 + static_cast<i32>(strip.em * dice.between(0, 0.06));
      for (i32 y = top; y < std::min(strip.grey.height, top + thickness); ++y)
        std::fill_n(strip.grey.row(y), strip.grey.width, 1.f);
    }
    if (dice.chance(DIRTY)) add_specks(strip, dice);
    drawn::GreyStrip greys;
    f64 scale = 1;
    if (is_grey) {
      greys = drawn::greys_of(std::move(strip.grey), damage);
      // Letter positions stay those of the strip, so `cut` multiplies them by this before it looks
      // into the greys.
      if (strip.coarse) scale = 0.5;
    } else {
      greys = {strip.grey.width, strip.grey.height, {}};
      const std::vector<u8> ink = drawn::scanned(std::move(strip.grey), damage);
      greys.ink.assign(ink.begin(), ink.end());
    }

    for (size_t first = 0; first < letters.size();) {
      size_t end = first;
      // Goes past the letter that ends a word, one to three times. The last word may have lost its
      // ending letter above, so the end of the list closes it too.
      for (u32 words = 1 + dice.below(3); words > 0 && end < letters.size(); --words) {
        while (end < letters.size() && !letters[end].ends_word) ++end;
        end = std::min(end + 1, letters.size());
      }
      cut(greys, scale, strip, first, end, dice);
      first = end;
    }
  }

  static void add_specks(drawn::LetterStrip& strip, drawn::Dice& dice) {
    for (u32 n = 1 + dice.below(12); n > 0; --n) {
      const i32 side = 1 + static_cast<i32>(strip.em * dice.between(0, 0.07));
      const i32 x = static_cast<i32>(dice.unit() * (strip.grey.width - side));
      const i32 y = static_cast<i32>(dice.unit() * (strip.grey.height - side));
      const f32 ink = static_cast<f32>(dice.between(0.3, 1));
      // The place is chosen so that the square fits into the strip. Taking the larger value keeps
      // a pale speck from lightening a letter.
      for (i32 row = y; row < y + side; ++row)
        for (i32 k = x; k < x + side; ++k) strip.grey.row(row)[k] = std::max(strip.grey.row(row)[k], ink);
    }
  }

  void cut(const drawn::GreyStrip& greys, f64 scale, const drawn::LetterStrip& strip, size_t first, size_t end,
           drawn::Dice& dice) {
    const auto& letters = strip.letters;
    Piece piece;
    for (size_t i = first; i < end; ++i) {
      piece.text += letters[i].text;
      if (letters[i].ends_word && i + 1 < end) piece.text += u' ';
    }
    const f64 em = strip.em, most = 0.25 * em;
    // The room beside a piece is 0.2 to 0.6 of the gap to its neighbour, at most a quarter of an
    // em, so the next letter stays outside. With an em of 40, a gap of 10 gives 2 to 6 pixels;
    // letters that overlap give none.
    const auto beside = [&](i32 near, i32 far) {
      return std::min(most, dice.between(0.2, 0.6) * std::max(0, far - near));
    };
    const f64 left = letters[first].left - (first > 0 ? beside(letters[first - 1].right, letters[first].left) : most);
    const f64 right =
        letters[end - 1].right + (end < letters.size() ? beside(letters[end - 1].right, letters[end].left) : most);
    // Size and baseline are put slightly wrong on purpose, by about 7.5% and 3% of an em, so that
    // the network learns to bear lines that were measured badly.
    const f64 capital = strip.cap_height * std::clamp(dice.normal(1, 0.075), 0.75, 1.3);
    const f64 baseline = strip.baseline + dice.normal(0, 0.03 * em);
    piece.picture = picture_of(greys, scale * left, scale * right, scale * baseline, scale * capital);
    constexpr i32 WIDEST = 700;
    // Too wide a piece is dropped without a word; `next` then takes or draws another.
    if (piece.picture.width > WIDEST) return;
    even_out(piece.picture);
    waiting_.push_back(std::move(piece));
  }

  const drawn::WordBag& bag_;
  drawn::StripPen pen_;
  std::vector<Piece> waiting_;
};

// --- Learning ---

constexpr i32 padded(i32 count) { return (count + PRODUCT_LANE - 1) / PRODUCT_LANE * PRODUCT_LANE; }

// Subtracting the largest value first makes the greatest result 1, so nothing overflows. Shares do
// not change by it: 100 and 98 become 1 and 0.135.
ZENK_WIDE void raise_all(f32* values, i32 count, f32 largest) {
  for (i32 i = 0; i < count; ++i) values[i] = steady_expf(values[i] - largest);
}

// One step of Adam with weight decay apart from the gradient. The two factors make up for means
// that start at zero: in the first step 0.1 g * 10 gives g back, so each value moves by about
// `rate`, whatever the size of its gradient. Biases decay like the rest.
ZENK_WIDE void adjust(f32 rate, f32 mean_factor, f32 square_factor, const f32* gradients, i32 count, f32* values,
                      f32* means, f32* squares) {
  constexpr f32 MEAN_SHARE = 0.1f, SQUARE_SHARE = 0.001f, DECAY = 1e-4f;
  for (i32 i = 0; i < count; ++i) {
    means[i] += MEAN_SHARE * (gradients[i] - means[i]);
    squares[i] += SQUARE_SHARE * (gradients[i] * gradients[i] - squares[i]);
    values[i] -= rate * (means[i] * mean_factor / (std::sqrt(squares[i] * square_factor) + 1e-8f) + DECAY * values[i]);
  }
}

ZENK_WIDE void add_all(const f32* more, i32 count, f32* sums) {
  for (i32 i = 0; i < count; ++i) sums[i] += more[i];
}

// Values of one picture on their way through the network.
struct Values {
  struct OfLayer {
    i32 columns = 0;           // that it answers
    std::vector<f32> patches;  // what the window saw at each place, and a 1
    std::vector<f32> answers;
  };
  std::array<OfLayer, WordNetwork::LAYERS> layers;
};

class WordFit {
 public:
  WordFit(const TrainingJob& job, std::u16string characters)
      : job_(job),
        classes_(std::move(characters)),
        layers_(WordNetwork::plan(classes_.count())),
        crew_(job.threads),
        dice_(1) {
    const drawn::FontUse use = drawn::FontUse::many;
    fonts_ = drawn::letter_fonts(use);
    judges_ = drawn::letter_fonts(drawn::FontUse::judge);
    for (size_t k = 0; k < WordNetwork::LAYERS; ++k) {
      const WordLayer& layer = layers_[k];
      std::vector<f32>& values = weights_[k];
      values.resize(static_cast<size_t>(layer.seen() + 1) * static_cast<size_t>(layer.outputs));
      // An even spread of this reach has a variance of 2 / `seen`, which keeps the size of answers
      // steady through layers that cut off negatives. Layers that add their input start at half of
      // it. With 24 inputs the reach is 0.5 or 0.25. The last row of weights, the biases, stays 0.
      const f64 reach = (layer.adds_up ? 0.5 : 1) * std::sqrt(6. / layer.seen());
      const size_t biases = values.size() - static_cast<size_t>(layer.outputs);
      for (size_t i = 0; i < biases; ++i) values[i] = static_cast<f32>(dice_.between(-reach, reach));
      means_[k].resize(values.size()), squares_[k].resize(values.size());
    }
    for (i32 s = 0; s < SLICES; ++s) {
      slices_.push_back(std::make_unique<Slice>(fonts_, bag_));
      for (size_t k = 0; k < WordNetwork::LAYERS; ++k) slices_.back()->gradients[k].resize(means_[k].size());
    }
    // `go_back` reads the turned weights, so they must exist before the first step.
    turn();
  }

  void fit() {
    const size_t steps = STEPS / (job_.quick ? 10 : 1);
    const auto start = std::chrono::steady_clock::now();
    f64 loss = 0, letters = 0;
    f32 mean_rest = 1, square_rest = 1;
    for (size_t step = 1; step <= steps; ++step) {
      crew_.run(SLICES, [&](i32 slice) {
        // The step fills the upper 32 bits and the slice the lower, so no two draws share a seed.
        // Dice and stock belong to the slice and not to a thread, so it does not matter which
        // thread takes it.
        drawn::Dice dice(step * 0x100000000 + static_cast<u64>(slice));
        learn(*slices_[static_cast<size_t>(slice)], dice);
      });
      // These are 0.9 and 0.999 to the power of `step`. They must fit `MEAN_SHARE` and
      // `SQUARE_SHARE` in `adjust`, or the correction of the early steps is off.
      mean_rest *= 0.9f, square_rest *= 0.999f;
      // Falls slowly at first and at the end, fastest in the middle. The rate climbs evenly over
      // the first 500 steps, is 0.0015 * 0.505 halfway through and ends at 1% of the top.
      const f32 done = static_cast<f32>(step) / static_cast<f32>(steps), falling = 1 - done * done * (3 - 2 * done);
      const f32 rate = TOP_RATE * std::min(1.f, static_cast<f32>(step) / WARM_UP_STEPS) *
                       (falling * (1 - LAST_RATE_SHARE) + LAST_RATE_SHARE);
      adjust_all(rate, 1 / (1 - mean_rest), 1 / (1 - square_rest));
      for (const auto& slice : slices_) loss += slice->loss, letters += slice->letters;
      constexpr size_t A_LINE = 500, A_TEST = 2000;
      if (step % A_LINE == 0) {
        const std::chrono::duration<f64> seconds = std::chrono::steady_clock::now() - start;
        show_progress("%zu of %zu, loss %.4f a letter, %.0f s", step, steps, loss / letters, seconds.count());
        loss = letters = 0;
      }
      // A quick run of 7500 steps is judged after 2000, 4000, 6000 and 7500. The file is written
      // each time whatever the judgement, so a run that is broken off leaves the last tested
      // weights.
      if (step % A_TEST == 0 || step == steps) {
        judge();
        job_.write("wholes.bin", WordNetwork::to_bytes(classes_, weights_));
      }
    }
  }

 private:
  using Rows = std::array<std::vector<f32>, WordNetwork::LAYERS>;
  // All that a slice writes to while learning lies here, so slices can run at once without locks.
  // Buffers keep their memory from step to step.
  struct Slice {
    Pieces pieces;
    Values values;
    Rows gradients;
    std::vector<f32> errors, below, part;
    f64 loss = 0, letters = 0;

    Slice(const std::vector<drawn::LetterFont>& fonts, const drawn::WordBag& bag) : pieces(fonts, bag) {}
  };

  // Weights lie input by input; here they are laid output by output, as the way back needs them.
  // Rows are filled up with zeros to whole lanes, and biases are left out. The first layer is
  // skipped, since no gradient goes below it. Call this after each change of weights.
  void turn() {
    for (size_t k = 1; k < WordNetwork::LAYERS; ++k) {
      const WordLayer& layer = layers_[k];
      const i32 width = padded(layer.seen());
      turned_[k].resize(static_cast<size_t>(layer.outputs) * static_cast<size_t>(width));
      const f32* from = weights_[k].data();
      for (i32 i = 0; i < layer.seen(); ++i)
        for (i32 j = 0; j < layer.outputs; ++j, ++from) turned_[k][static_cast<size_t>(j * width + i)] = *from;
    }
  }

  // The last layer's answers are not yet shares.
  void look(const WordPicture& picture, Values& values) const {
    const f32* cells = picture.cells.data();
    i32 columns = picture.width;
    // Each layer reads the answers of the one before. Patches and answers are all kept, because
    // `go_back` needs them.
    for (size_t k = 0; k < WordNetwork::LAYERS; ++k) {
      const WordLayer& layer = layers_[k];
      Values::OfLayer& of_layer = values.layers[k];
      of_layer.columns = layer.columns_out(columns);
      take_patches(layer, cells, columns, 1, of_layer.patches);
      const i32 places = of_layer.columns * layer.rows_out(), row = layer.seen() + 1;
      // A patch ends in a 1, which the last row of weights multiplies; that makes this row the
      // biases. With 24 inputs the ones stand at 24, 49 and so on.
      for (i32 place = 1; place <= places; ++place) of_layer.patches[static_cast<size_t>(place * row - 1)] = 1;
      of_layer.answers.resize(static_cast<size_t>(places * layer.outputs));
      f32* const answers = of_layer.answers.data();
      multiply({of_layer.patches.data(), row, 1}, weights_[k].data(), layer.outputs, places, row, layer.outputs,
               answers, layer.outputs);
      // The input is added before negatives are cut off, so there must be as many answers as
      // cells.
      if (layer.adds_up)
        for (size_t i = 0; i < of_layer.answers.size(); ++i) answers[i] += cells[i];
      if (k + 1 < WordNetwork::LAYERS)
        for (f32& answer : of_layer.answers) answer = std::max(0.f, answer);
      cells = answers, columns = of_layer.columns;
    }
  }

  // A piece that `compare` refuses adds nothing and is not replaced; the gradients are still
  // divided by the full number of pieces.
  void learn(Slice& slice, drawn::Dice& dice) {
    for (auto& gradients : slice.gradients) std::ranges::fill(gradients, 0.f);
    slice.loss = slice.letters = 0;
    for (i32 n = 0; n < PIECES; ++n) {
      const Piece piece = slice.pieces.next(dice);
      look(piece.picture, slice.values);
      if (!compare(piece.text, slice)) continue;
      slice.letters += static_cast<f64>(piece.text.size());
      go_back(slice);
    }
  }

  // The gradients of the last layer's answers. False when there is no room for the text.
  bool compare(const std::u16string& text, Slice& slice) {
    const Values::OfLayer& last = slice.values.layers.back();
    const i32 width = layers_.back().outputs, classes = classes_.count(), steps = last.columns;
    // The text with NOTHING before, between and after its characters: "aab" gives seven states. It
    // needs at least four steps, one for each letter and one for the NOTHING that parts the two
    // a's; without it they would be read as one.
    std::vector<i32> states{WordClasses::NOTHING};
    i32 least = 0;
    for (size_t i = 0; i < text.size(); ++i) {
      states.push_back(classes_.of(text[i])), states.push_back(WordClasses::NOTHING);
      least += 1 + (i > 0 && text[i] == text[i - 1]);
    }
    // An empty text would have a single state, while the sums below need the last two.
    if (least > steps || text.empty()) return false;
    const size_t count = states.size(), all = static_cast<size_t>(steps) * count;
    // One buffer serves three times: it holds the answers, then their shares, and at last the
    // gradients that `go_back` starts from.
    slice.errors = last.answers;
    f32* const shares = slice.errors.data();
    for (i32 t = 0; t < steps; ++t) {
      f32* const row = shares + t * width;
      raise_all(row, classes, *std::max_element(row, row + classes));
      f32 sum = 0;
      for (i32 j = 0; j < classes; ++j) sum += row[j];
      for (i32 j = 0; j < classes; ++j) row[j] /= sum;
      // Outputs beyond the classes only fill up the row; zeros keep them from getting gradients.
      std::fill(row + classes, row + width, 0.f);
    }
    // A letter may follow the one before directly, without NOTHING between, unless both are the
    // same. In "aab" the b may, the second a may not.
    const auto may_skip = [&](size_t s) {
      return s > 1 && states[s] != WordClasses::NOTHING && states[s] != states[s - 2];
    };
    const auto share = [&](i32 t, size_t s) {
      return std::max(1e-12, static_cast<f64>(shares[t * width + states[s]]));
    };
    std::vector<f64> forth(all), back(all);
    f64 loss = 0;
    // Products over many steps would sink to zero, so each row is scaled to a sum of 1. The
    // logarithms of the sums taken out add up to that of the whole chance, which gives the loss.
    const auto even = [&](f64* row) {
      const f64 sum = std::accumulate(row, row + count, 0.);
      for (size_t s = 0; s < count; ++s) row[s] /= sum;
      return sum;
    };
    // A way through the text can begin only with NOTHING or with the first letter.
    forth[0] = share(0, 0), forth[1] = share(0, 1);
    loss -= steady_log(even(forth.data()));
    for (i32 t = 1; t < steps; ++t) {
      const f64* const before = &forth[static_cast<size_t>(t - 1) * count];
      f64* const row = &forth[static_cast<size_t>(t) * count];
      for (size_t s = 0; s < count; ++s)
        row[s] = share(t, s) * (before[s] + (s > 0 ? before[s - 1] : 0) + (may_skip(s) ? before[s - 2] : 0));
      loss -= steady_log(even(row));
    }
    const f64* const end = &forth[all - count];
    // Only ways that end in the last letter or the NOTHING after it have read the whole text. The
    // backward pass starts from the same two states.
    loss -= steady_log(std::max(1e-30, end[count - 1] + end[count - 2]));
    back[all - 1] = back[all - 2] = 0.5;
    for (i32 t = steps - 2; t >= 0; --t) {
      const f64* const after = &back[static_cast<size_t>(t + 1) * count];
      f64* const row = &back[static_cast<size_t>(t) * count];
      for (size_t s = 0; s < count; ++s) {
        // Takes the shares of later steps only. That of step t is already in `forth`, so their
        // product counts it once. The scale of a row does not matter here, as it cancels out
        // below.
        row[s] = after[s] * share(t + 1, s);
        if (s + 1 < count) row[s] += after[s + 1] * share(t + 1, s + 1);
        if (s + 2 < count && may_skip(s + 2)) row[s] += after[s + 2] * share(t + 1, s + 2);
      }
      even(row);
    }
    constexpr f32 BATCH = SLICES * PIECES;
    for (i32 t = 0; t < steps; ++t) {
      const f64 *const a = &forth[static_cast<size_t>(t) * count], *const b = &back[static_cast<size_t>(t) * count];
      f64 sum = 0;
      for (size_t s = 0; s < count; ++s) sum += a[s] * b[s];
      // Also catches a sum that is not a number. The loss has not been added yet, and the next
      // piece overwrites the errors.
      if (!(sum > 0)) return false;
      // The gradient is the share given minus the share wanted by all ways through the text.
      // States of one class, such as the NOTHINGs, are taken off together. A share of 0.3 where
      // 0.9 is wanted gives -0.6, divided by 64 pieces about -0.0094.
      for (size_t s = 0; s < count; ++s) shares[t * width + states[s]] -= static_cast<f32>(a[s] * b[s] / sum);
      for (i32 j = 0; j < classes; ++j) shares[t * width + j] /= BATCH;
    }
    slice.loss += loss;
    return true;
  }

  void go_back(Slice& slice) {
    for (size_t k = WordNetwork::LAYERS; k-- > 0;) {
      const WordLayer& layer = layers_[k];
      const Values::OfLayer& values = slice.values.layers[k];
      const i32 places = values.columns * layer.rows_out(), seen = layer.seen();
      // Where `look` cut an answer to 0, a small change of the weights changes nothing, so no
      // gradient passes. The last layer is not cut.
      if (k + 1 < WordNetwork::LAYERS)
        for (size_t i = 0; i < slice.errors.size(); ++i)
          if (values.answers[i] <= 0) slice.errors[i] = 0;
      std::vector<f32>& gradients = slice.gradients[k];
      slice.part.resize(gradients.size());
      // Reads the patches turned, so each weight gets the sum over all places of its input times
      // the error of its output. The 1 in each patch gives the biases theirs.
      multiply({values.patches.data(), 1, seen + 1}, slice.errors.data(), layer.outputs, seen + 1, places,
               layer.outputs, slice.part.data(), layer.outputs);
      add_all(slice.part.data(), static_cast<i32>(gradients.size()), gradients.data());
      if (k == 0) return;
      const i32 width = padded(seen);
      slice.part.resize(static_cast<size_t>(places) * static_cast<size_t>(width));
      multiply({slice.errors.data(), layer.outputs, 1}, turned_[k].data(), width, places, layer.outputs, width,
               slice.part.data(), width);
      const i32 columns = slice.values.layers[k - 1].columns;
      // Must start at zero, since windows overlap and add to the same cells.
      slice.below.assign(slice.values.layers[k - 1].answers.size(), 0.f);
      give_back(layer, slice.part.data(), width, columns, values.columns, slice.below.data());
      // Input that was added to the answers unchanged gets their errors unchanged, besides what
      // comes through the weights.
      if (layer.adds_up) add_all(slice.errors.data(), static_cast<i32>(slice.errors.size()), slice.below.data());
      slice.errors.swap(slice.below);
    }
  }

  // The gradients of patches go to the cells that these were taken from.
  static void give_back(const WordLayer& layer, const f32* patch, i32 width, i32 columns, i32 columns_out, f32* cells) {
    const i32 run = layer.high * layer.channels, column = layer.rows * layer.channels;
    // Centres the window: 5 columns with a spread of 2 reach 4 to the left, so they stand at -4,
    // -2, 0, 2 and 4.
    const i32 left = layer.spread * (layer.wide - 1) / 2;
    for (i32 x = 0; x < columns_out; ++x)
      for (i32 y = 0; y < layer.rows_out(); ++y, patch += width) {
        const i32 top = y * layer.step_down - layer.margin_down;
        // Rows of the window outside the picture get nothing. With a margin of 1 the topmost
        // window starts at -1, so its row 0 is left out.
        const i32 from = std::max(0, -top), to = std::min(layer.high, layer.rows - top);
        for (i32 k = 0; k < layer.wide; ++k) {
          const i32 at = x * layer.step_across + k * layer.spread - left;
          if (at < 0 || at >= columns) continue;
          add_all(patch + k * run + from * layer.channels, (to - from) * layer.channels,
                  cells + at * column + (top + from) * layer.channels);
        }
      }
  }

  void adjust_all(f32 rate, f32 mean_factor, f32 square_factor) {
    // Weights are changed in blocks that do not overlap, so threads need no locks. A layer of
    // 20,000 values gives blocks of 8192, 8192 and 3616.
    constexpr i32 BLOCK = 8192;
    struct Block {
      size_t layer;
      i32 from, count;
    };
    std::vector<Block> blocks;
    for (size_t k = 0; k < WordNetwork::LAYERS; ++k)
      for (i32 i = 0, all = static_cast<i32>(means_[k].size()); i < all; i += BLOCK)
        blocks.push_back({k, i, std::min(BLOCK, all - i)});
    crew_.run(static_cast<i32>(blocks.size()), [&](i32 number) {
      const Block& block = blocks[static_cast<size_t>(number)];
      const size_t k = block.layer;
      // Sums into the gradients of the first slice, which `learn` clears at the next step. Slices
      // are added in a fixed order, so rounding does not depend on the threads.
      f32* const sums = slices_[0]->gradients[k].data() + block.from;
      for (size_t s = 1; s < slices_.size(); ++s)
        add_all(slices_[s]->gradients[k].data() + block.from, block.count, sums);
      adjust(rate, mean_factor, square_factor, sums, block.count, weights_[k].data() + block.from,
             means_[k].data() + block.from, squares_[k].data() + block.from);
    });
    turn();
  }

  // On families that it never sees.
  void judge() {
    constexpr i32 COUNT = 640, SHOWN = 6;
    std::vector<i32> right(SLICES), words(SLICES);
    std::vector<std::string> shown(SHOWN);
    // Built from the same bytes that go into the file, so the test covers the written form too.
    const WordNetwork network(WordNetwork::to_bytes(classes_, weights_));
    crew_.run(SLICES, [&](i32 slice) {
      // A new stock and fixed seeds give the same 40 pieces a slice at each test, so results of
      // different steps can be compared. A piece counts only if its whole text is right.
      Pieces pieces(judges_, bag_);
      drawn::Dice dice(static_cast<u64>(slice) + 12345);
      for (i32 n = 0; n < COUNT / SLICES; ++n) {
        const Piece piece = pieces.next(dice);
        const std::u16string read = WordView(network, piece.picture).likeliest();
        ++words[static_cast<size_t>(slice)], right[static_cast<size_t>(slice)] += read == piece.text;
        if (n == 0 && slice < SHOWN) {
          std::string& line = shown[static_cast<size_t>(slice)];
          for (const char16_t c : piece.text + u" | " + read) line += c < 0x80 ? static_cast<char>(c) : '?';
        }
      }
    });
    show_progress("  %.3f of the pieces right", std::accumulate(right.begin(), right.end(), 0.) / COUNT);
    for (const std::string& line : shown) show_progress("    %s", line.c_str());
  }

  const TrainingJob& job_;
  WordClasses classes_;
  WordNetwork::Layers layers_;
  WordNetwork::Weights weights_;
  drawn::Crew crew_;
  drawn::Dice dice_;
  drawn::WordBag bag_;
  std::vector<drawn::LetterFont> fonts_, judges_;
  Rows means_, squares_, turned_;
  // Their `Pieces` hold a reference to `bag_`. As the last member they are destroyed first, before
  // the bag and the fonts.
  std::vector<std::unique_ptr<Slice>> slices_;
};

void make_network(const TrainingJob& job) {
  WordFit fit(job, std::u16string(drawn::letter_alphabet()));
  fit.fit();
}

const Step step{"words-whole", 20, "the network that reads pieces of lines as a whole", make_network, true};

}  // namespace
}  // namespace zenk::train
