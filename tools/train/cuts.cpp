// The networks that tell where touching letters meet, and where the letters of a word end: cuts.bin and wordcuts.bin.
// They learn from drawn text that is pushed together.
#include <algorithm>
#include <cmath>
#include <stdexcept>
#include <string>
#include <utility>

#include "Core/ocrclass/outlines/image_outlines.h"
#include "Core/ocrclass/records/region.h"
#include "Engine/chop/cut_network.h"
#include "drawn/crew.h"
#include "drawn/drawn_page.h"
#include "drawn/scan_damage.h"
#include "drawn/touching_text.h"
#include "drawn/word_counts.h"
#include "host/text/characters.h"
#include "tools/train/network_fit.h"
#include "tools/train/step.h"

namespace zenk::train {
namespace {

// All with four styles. Liberation and DejaVu tell how well other print is cut.
constexpr const char* FAMILIES[] = {"C059",       "URW Bookman", "Caladea",       "FreeSerif", "Linux Libertine O",
                                    "Charis SIL", "Nimbus Sans", "Lato",          "Roboto",    "Baskervald ADF Std",
                                    "Clear Sans", "FreeMono",    "Nimbus Mono PS"};
// The page number also picks the font, so each of the 13 families gets 61 or 62 pages, or 6 or 7
// when the job is quick.
constexpr i32 PAGES = 800;

struct CutSample {
  std::array<u8, CUT_VIEW::INPUTS> inputs;  // shares of 255
  bool is_cut;
};

// Words, and characters in any order, so that no pair is missing.
std::string text_of(drawn::Dice& dice, const std::vector<drawn::CountedWord>& words) {
  // Small letters stand here twice, so 52 of 88 draws give one.
  constexpr std::string_view ANY =
      "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789abcdefghijklmnopqrstuvwxyz";
  std::string text;
  for (i32 i = 0; i < 260; ++i) {
    if (dice.chance(0.4)) {
      for (i32 length = 2 + static_cast<i32>(dice.below(7)); length > 0; --length) text += ANY[dice.below(ANY.size())];
    } else {
      // fit_cuts sorts the words by falling count, so this draws from the 6000 most common. Only
      // ASCII letters and digits stay, which turns "don't" into "dont".
      for (const char16_t c : words[dice.below(std::min<u32>(6000, static_cast<u32>(words.size())))].text)
        if (c < 0x7f && ChrUIsAlNum(static_cast<u16>(c))) text += static_cast<char>(c);
    }
    text += dice.chance(0.1) ? ", " : " ";
  }
  return text;
}

// Worn type, copies and grey scans.
void damage(CImage& image, f64 em, drawn::Dice& dice) {
  constexpr f64 GREY = 0.25, WORN = 0.2;  // shares of the pages
  const i32 width = image.width, height = image.height;
  drawn::GreyStrip sheet{width, height, {}};
  sheet.ink.reserve(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
  // The image has eight pixels to a byte, the leftmost in the top bit, and the strip has one to a
  // byte. Column 10 is in byte 1 and moves up by 2 to reach 0x80.
  for (i32 y = 0; y < height; ++y)
    for (i32 x = 0; x < width; ++x) sheet.ink.push_back(image.row(y)[x / 8] << x % 8 & 0x80 ? 1 : 0);
  const std::vector<u8> ink =
      drawn::scanned(std::move(sheet), dice.chance(GREY) ? drawn::any_grey_damage(em, false, dice)
                                                         : drawn::any_damage(em, false, dice, WORN));
  // Runs on through all rows, so scanned must give back as many pixels as it got, row by row. Each
  // row is emptied first, because the loop only sets bits.
  auto pixel = ink.begin();
  for (i32 y = 0; y < height; ++y) {
    u8* row = image.row(y);
    std::fill(row, row + (width + 7) / 8, u8{0});
    for (i32 x = 0; x < width; ++x)
      if (*pixel++) row[x / 8] |= static_cast<u8>(0x80 >> x % 8);
  }
}

// Edges of real print are never so smooth.
void roughen(CImage& image, drawn::Dice& dice) {
  const f64 share = dice.below(3) == 0 ? 0 : dice.between(0, 0.12);
  if (share == 0) return;
  PIXELS pixels(image);
  // Neighbours are read from a copy, or a flipped pixel would change what the next ones see and
  // roughness would spread.
  const CImage before(image);
  const PIXELS old(const_cast<CImage&>(before));
  const auto is_ink = [&old](i32 x, i32 y) { return *old.image_data(x, y) << x % 8 & 0x80; };
  for (i32 y = 1; y + 1 < image.height; ++y)
    for (i32 x = 1; x + 1 < image.width; ++x) {
      const i32 around = !!is_ink(x - 1, y) + !!is_ink(x + 1, y) + !!is_ink(x, y - 1) + !!is_ink(x, y + 1);
      // One to three inked neighbours mean an edge, seen from either side: ink may become paper
      // and paper ink. Pixels deep in a stroke or out on the paper stay.
      if (around > 0 && around < 4 && dice.chance(share)) *pixels.image_data(x, y) ^= static_cast<u8>(0x80 >> x % 8);
    }
}

// Whether the outline holds both letters; a scan may have parted them.
bool holds(const I2BOX& outline, const tagRECT& left, const tagRECT& right) {
  // The outline has to reach past the middle of both letters. For letters at 10 to 20 and 21 to 31
  // it must start before 15 and end after 26.
  return 2 * outline.x0 < left.left + left.right && 2 * outline.x1 > right.left + right.right;
}

// Columns of the upright ink where letters of that line meet.
std::vector<f64> true_places(const drawn::TouchingText& text, i32 line, const I2BOX& outline, i32 unit,
                             const UPRIGHT_INK& ink) {
  std::vector<f64> places;
  std::vector<bool> touches(text.letters.size());  // the letter before it
  for (const drawn::Joint& joint : text.joints) {
    // Noted before the tests below, so that the second loop does not take up a pair that touches.
    touches[joint.right] = true;
    const drawn::Letter &left = text.letters[joint.left], &right = text.letters[joint.right];
    if (left.line != line || !holds(outline, left.box, right.box)) continue;
    f64 sum = 0, weight = 0;
    for (const drawn::Contact& c : joint.contacts) {
      const i32 y = (c.top + c.bottom) / 2, x = static_cast<i32>(c.x);
      if (!outline.contains(I2COORD{static_cast<i16>(x), static_cast<i16>(y)})) continue;
      // The column depends on the row when the ink leans, so each contact is placed by its middle
      // row, keeping the fraction of its x. Tall contacts count more: 2 rows at 40 and 6 at 44
      // give 43.
      sum += (c.x - x + ink.column_of(x, y)) * (c.bottom - c.top), weight += c.bottom - c.top;
    }
    if (weight > 0) places.push_back(sum / weight);
  }
  // Others stood close, and a worn scan has run them together.
  for (std::size_t i = 1; i < text.letters.size(); ++i) {
    const drawn::Letter &left = text.letters[i - 1], &right = text.letters[i];
    // A gap of up to a third of the x-height is close, 6 pixels for an x-height of 20. Overlapping
    // boxes have a negative gap and pass too.
    if (touches[i] || left.line != line || right.line != line || 3 * (right.box.left - left.box.right) > unit ||
        !holds(outline, left.box, right.box))
      continue;
    const i32 middle = (std::max(left.box.top, right.box.top) + std::min(left.box.bottom, right.box.bottom)) / 2;
    places.push_back(ink.column_of((left.box.right + right.box.left) / 2, middle));
  }
  return places;
}

void add_samples(const drawn::TouchingText& text, POLY_STEP& outline, I2COORD slant, drawn::Dice& dice,
                 std::vector<CutSample>& samples) {
  constexpr f64 AT = 0.05, BESIDE = 0.14;  // x-heights from the true place
  constexpr f64 KEPT = 0.3;                // of the places without a cut
  std::vector<POLY_STEP*> rims{&outline};
  for (POLY_BASE* child : outline.children)
    if (POLY_STEP* hole = as_outline(child)) rims.push_back(hole);
  const I2BOX& box = outline.box;
  const i32 middle = (box.y0 + box.y1) / 2;
  // The first letter that crosses the middle row of the outline tells its line, and with it
  // baseline and x-height. Ink where no letter lies gives no samples.
  const auto letter = std::ranges::find_if(text.letters, [&](const drawn::Letter& l) {
    return l.box.left < box.x1 && l.box.right > box.x0 && l.box.top <= middle && l.box.bottom > middle;
  });
  if (letter == text.letters.end()) return;
  const drawn::TouchingText::Rows& rows = text.rows[letter->line];
  const i32 unit = rows.baseline - rows.x_line;
  if (unit < 6 || box.height() < unit / 2 || box.width() > 20 * unit) return;
  const UPRIGHT_INK ink(rims, slant);
  const std::vector<f64> places = true_places(text, letter->line, box, unit, ink);
  const CUT_VIEW view(ink, ink.row_of(rows.baseline), unit);
  CUT_VIEW::STRIP strip;
  for (i32 u = 1, from = -CUT_VIEW::STRIP_WIDTH; u < ink.width; ++u) {
    f64 distance = 1e9;
    for (const f64 place : places) distance = std::min(distance, std::abs(u - place));
    const bool is_cut = distance <= std::max(0.6, AT * unit);
    // Columns near a place but not on it are neither one nor the other. With an x-height of 20,
    // those up to 1 away are cuts, those from there to 2.8 are dropped, and three in ten of the
    // rest are kept.
    if (!is_cut && (distance < std::max(1.6, BESIDE * unit) || !dice.chance(KEPT))) continue;
    // The strip is filled again only when a kept column lies past its end. The first one always
    // does, as from starts a whole strip before 0.
    if (u >= from + CUT_VIEW::STRIP_WIDTH) view.look(from = u, strip);
    CutSample& sample = samples.emplace_back();
    sample.is_cut = is_cut;
    for (i32 i = 0; i < CUT_VIEW::INPUTS; ++i) sample.inputs[i] = static_cast<u8>(strip.at(i, u - from) * 255 + 0.5f);
  }
}

// A page of text whose letters touch, and the outlines of its ink.
struct TouchingPage {
  drawn::TouchingText text;
  drawn::Drawing drawing;
  bool italic = false;
  POLY_LIST tree;
  const POLY_REGN* region = nullptr;

  // The order matters: letters are pushed together, then the image alone is damaged, so boxes and
  // joints still tell where the letters truly are, and only then are outlines traced from the worn
  // pixels.
  TouchingPage(drawn::Dice& dice, i32 number, const std::vector<drawn::CountedWord>& words) {
    const drawn::Font font{.family = FAMILIES[number % std::ssize(FAMILIES)],
                           .size = dice.between(7, 14),
                           .bold = dice.chance(0.3),
                           .italic = dice.chance(0.25)};
    // Repeated entries come up more often: 300 dpi three times in ten, 240 once.
    constexpr i32 RESOLUTIONS[] = {150, 150, 200, 200, 240, 300, 300, 300, 400, 400};
    constexpr f64 DAMAGED = 0.4;
    const i32 dpi = RESOLUTIONS[dice.below(std::size(RESOLUTIONS))];
    drawn::Page page{.width = 420, .height = 300};
    page.add(
        drawn::Text{.paragraphs = {{.text = text_of(dice, words), .font = font}}, .columns = {{10, 10, 400, 280}}});
    drawing = drawn::draw(page, {.dpi = dpi, .darkness = dice.between(0.3, 0.8)});
    text = drawn::push_together(drawing, dice.chance(0.15) ? -1 : 3, dice.next());
    if (dice.chance(DAMAGED))
      damage(text.image, font.size * dpi / 72, dice);
    else
      roughen(text.image, dice);
    italic = font.italic;
    region = &region_from_box(text.image.width, text.image.height, tree);
    load_outlines_into_tree(PIXELS(text.image), tree, false);
  }
};

// Leans by one column to the right for 3 to 6 rows up. Three in ten italic pieces are taken as
// upright and one upright piece in twenty as leaning, so the network also learns from ink with a
// wrong slant.
I2COORD slant_of(bool italic, drawn::Dice& dice) {
  const bool leans = dice.chance(italic ? 0.7 : 0.05);
  return leans ? I2COORD{1, static_cast<i16>(-3 - static_cast<i32>(dice.below(4)))} : I2COORD{0, -1};
}

std::vector<CutSample> outline_samples(i32 number, const std::vector<drawn::CountedWord>& words) {
  // Each page has its own seed, so threads may draw them in any order. word_samples starts at
  // 100001, past the 800 seeds used here, so the two never share one.
  drawn::Dice dice(static_cast<u64>(number) + 1);
  const TouchingPage page(dice, number, words);
  std::vector<CutSample> samples;
  for (POLY_BASE* node : page.region->children)
    if (POLY_STEP* outline = as_outline(node))
      add_samples(page.text, *outline, slant_of(page.italic, dice), dice, samples);
  return samples;
}

// Where two letters of a word meet, or stand apart: from one column of the upright ink to another.
struct Border {
  f64 from, to;
  f64 middle() const { return (from + to) / 2; }
};

// Gives one border for each pair of neighbours, four for a word of five letters. Where they touch,
// it has no width and lies at the mean of the contacts, weighted by height; otherwise it spans the
// gap.
std::vector<Border> borders_of(const drawn::TouchingText& text, const drawn::Word& word, const UPRIGHT_INK& ink) {
  std::vector<Border> borders;
  for (i32 i = word.first_letter + 1; i < word.first_letter + word.letters; ++i) {
    const tagRECT &left = text.letters[i - 1].box, &right = text.letters[i].box;
    const auto joint = std::ranges::find(text.joints, i, &drawn::Joint::right);
    f64 sum = 0, weight = 0;
    if (joint != text.joints.end())
      for (const drawn::Contact& c : joint->contacts) {
        const i32 y = (c.top + c.bottom) / 2, x = static_cast<i32>(c.x);
        sum += (c.x - x + ink.column_of(x, y)) * (c.bottom - c.top), weight += c.bottom - c.top;
      }
    if (weight > 0) {
      borders.push_back({sum / weight, sum / weight});
    } else {
      const i32 y = (std::max(left.top, right.top) + std::min(left.bottom, right.bottom)) / 2;
      const i32 a = ink.column_of(left.right, y), b = ink.column_of(right.left, y);
      // Boxes can overlap, which puts b left of a, but from must not lie beyond to.
      borders.push_back({static_cast<f64>(std::min(a, b)), static_cast<f64>(std::max(a, b))});
    }
  }
  return borders;
}

std::vector<CutSample> word_samples(i32 number, const std::vector<drawn::CountedWord>& words) {
  constexpr f64 AT = 0.05, BESIDE = 0.14;  // x-heights from the true place
  constexpr f64 SEEN = 0.1, KEPT = 0.25;   // of the words; of the places without a border
  drawn::Dice dice(static_cast<u64>(number) + 100'001);
  const TouchingPage page(dice, number, words);
  const drawn::TouchingText& text = page.text;
  std::vector<CutSample> samples;
  for (const drawn::Word& word : page.drawing.words) {
    if (word.letters < 2 || !dice.chance(SEEN)) continue;
    const tagRECT &first = text.letters[word.first_letter].box,
                  &last = text.letters[word.first_letter + word.letters - 1].box;
    const drawn::TouchingText::Rows& rows = text.rows[word.line];
    const i32 unit = rows.baseline - rows.x_line;
    if (unit < 6) continue;
    I2BOX box;
    std::vector<POLY_STEP*> rims;
    for (POLY_BASE* node : page.region->children) {
      POLY_STEP* outline = as_outline(node);
      if (!outline) continue;
      // x is twice the middle of the outline, to compare with doubled edges, while y is the middle
      // itself. With the baseline at 100 and an x-height of 20, outlines centred on rows 60 to 120
      // are taken, so dots above letters come along.
      const i32 x = outline->box.x0 + outline->box.x1, y = (outline->box.y0 + outline->box.y1) / 2;
      if (x < 2 * first.left || x > 2 * last.right || y < rows.baseline - 2 * unit || y > rows.baseline + unit)
        continue;
      rims.push_back(outline), box |= outline->box;
      for (POLY_BASE* child : outline->children)
        if (POLY_STEP* hole = as_outline(child)) rims.push_back(hole);
    }
    if (rims.empty() || box.width() > 30 * unit || box.height() > 4 * unit) continue;
    const UPRIGHT_INK ink(rims, box, slant_of(page.italic, dice));
    const std::vector<Border> borders = borders_of(text, word, ink);
    const CUT_VIEW view(ink, ink.row_of(rows.baseline), unit);
    CUT_VIEW::STRIP strip;
    for (i32 u = 1, from = -CUT_VIEW::STRIP_WIDTH; u < ink.width; ++u) {
      f64 distance = 1e9, beyond = 1e9;  // from the middle of a border, and from all of it
      for (const Border& border : borders) {
        distance = std::min(distance, std::abs(u - border.middle()));
        // Negative inside the gap, so columns there that are off its middle are left out. For a
        // border from 30 to 36 and an x-height of 20, columns 32 to 34 are cuts, the others from
        // 28 to 38 are dropped, and a quarter of those beyond are kept.
        beyond = std::min(beyond, std::max(border.from - u, u - border.to));
      }
      const bool is_cut = distance <= std::max(0.6, AT * unit);
      if (!is_cut && (beyond < std::max(1.6, BESIDE * unit) || !dice.chance(KEPT))) continue;
      if (u >= from + CUT_VIEW::STRIP_WIDTH) view.look(from = u, strip);
      CutSample& sample = samples.emplace_back();
      sample.is_cut = is_cut;
      for (i32 i = 0; i < CUT_VIEW::INPUTS; ++i) sample.inputs[i] = static_cast<u8>(strip.at(i, u - from) * 255 + 0.5f);
    }
  }
  return samples;
}

using DrawSamples = std::vector<CutSample> (*)(i32 number, const std::vector<drawn::CountedWord>&);

void fit_cuts(const TrainingJob& job, const char* file, DrawSamples draw, i32 passes) {
  std::vector<drawn::CountedWord> words = drawn::counted_words(LANG_ENGLISH);
  // text_of relies on this order. Words of equal count stay as they came, so the same numbers draw
  // the same text.
  std::ranges::stable_sort(words, std::greater(), &drawn::CountedWord::count);
  const i32 pages = job.quick ? PAGES / 10 : PAGES;
  std::vector<std::vector<CutSample>> drawn_samples(static_cast<size_t>(pages));
  // Each page fills its own slot and the slots are joined by number, so the samples have the same
  // order with any number of threads.
  drawn::Crew(job.threads).run(pages, [&](i32 i) { drawn_samples[static_cast<size_t>(i)] = draw(i, words); });
  std::vector<CutSample> samples;
  for (std::vector<CutSample>& part : drawn_samples) {
    samples.insert(samples.end(), part.begin(), part.end());
    part = {};
  }
  show_progress("%zu places, %td of them cuts", samples.size(), std::ranges::count(samples, true, &CutSample::is_cut));
  const std::vector<FittedLayer> layers = fit_network({.sizes = {CUT_VIEW::INPUTS, CUT_NETWORK::HIDDEN, 2},
                                                       .samples = samples.size(),
                                                       .sample =
                                                           [&](size_t i, f32* inputs) {
                                                             for (const u8 share : samples[i].inputs)
                                                               *inputs++ = static_cast<f32>(share) / 255;
                                                             return static_cast<i32>(samples[i].is_cut);
                                                           },
                                                       .passes = passes,
                                                       .threads = job.threads,
                                                       .seed = 1});  // a start that ends well; some do not
  CUT_NETWORK network;
  std::ranges::copy(layers[0].weights, network.weights.begin());
  std::ranges::copy(layers[0].biases, network.biases.begin());
  // Two outputs, no cut and cut, become one by taking the difference of their weights and biases.
  // Where they would give -0.5 and 1.5, the one gives 2; above 0 speaks for a cut.
  for (size_t j = 0; j < CUT_NETWORK::HIDDEN; ++j)
    network.last_weights[j] = layers[1].weights[2 * j + 1] - layers[1].weights[2 * j];
  network.last_bias = layers[1].biases[1] - layers[1].biases[0];
  job.write(file, network.write());
}

// Both networks have the same form and fitting. The first learns from one connected outline at a
// time, the second from all outlines of a word, so it also sees letters that stand apart.
void make_cuts(const TrainingJob& job) { fit_cuts(job, "cuts.bin", outline_samples, 12); }
void make_word_cuts(const TrainingJob& job) { fit_cuts(job, "wordcuts.bin", word_samples, 8); }

const Step step{"cuts", 25, "where touching letters meet", make_cuts};
const Step word_step{"word-cuts", 26, "where the letters of a word end", make_word_cuts};

}  // namespace
}  // namespace zenk::train
