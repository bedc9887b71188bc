/*
 * Looks at doubtful words as whole pictures and puts better texts in their place. WHOLE_WORDS
 * finds the words, samples their pictures from the scan, and lets the network rate the present
 * text and the guesses of several machines. features_of describes each text in numbers, which
 * WORD_MENDER weighs against those of the present text. Its mend gathers old and new letters in a
 * second list and attaches that at the end; settled reports words and changes nothing. letters_of
 * relies on the view that the last texts_of left, so the two must be called for the same place.
 */
#include "host/loading/whole_words.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/base/strings.h"
#include "host/loading/text_sense.h"
#include "host/loading/whole_word_weights.h"
#include "host/text/kept_file.h"
#include "host/text/languages.h"
#include "host/text/letter_shapes.h"

namespace zenk {
namespace {

// As a gap it means that no neighbour is known: the margin then takes its full width, and no word
// counts as torn there. In letters_of it keeps spaces from being the nearest letter.
constexpr i32 FAR = 100'000;  // pixels

// The ink of a pixel: 0 for white, 255 for black.
template <i32 BPP>
i32 ink_at(const u8* row, i32 x) {
  if constexpr (BPP == 1) return row[x / 8] >> (7 - x % 8) & 1 ? 255 : 0;
  if constexpr (BPP == 8) return 255 - row[x];
  // The weights add up to 256, so white gives 255 - 255 = 0.
  return 255 - (77 * row[3 * x] + 150 * row[3 * x + 1] + 29 * row[3 * x + 2]) / 256;
}

// Cells of a picture in the scan: where it begins, and from one cell to the next. Lengths are pixels.
struct CELLS {
  // The steps are fractions and have both directions, so a word may lie aslant or on its side in
  // the scan.
  f64 x, y, right_x, right_y, down_x, down_y;
};

template <i32 BPP>
void take_greys(const CImage& scan, const CELLS& cells, WordPicture& picture) {
  constexpr i32 PIXEL = 1 << 8;  // places have this many steps in a pixel
  const auto steps = [](f64 pixels) { return static_cast<i32>(std::lround(pixels * PIXEL)); };
  // One short of the last pixel, because each point also reads the pixel to its right and the one
  // below. With a width of 100 the last column is 98, and its neighbour is 99. The scan must be at
  // least 2 pixels wide and high.
  const i32 last_x = (scan.width - 1) * PIXEL - 1, last_y = (scan.height - 1) * PIXEL - 1;
  // A cell is the mean of parts * parts points, about one for each pixel it covers: a step of 2.6
  // pixels gives 3 * 3 points.
  const i32 parts = std::clamp(static_cast<i32>(std::lround(std::hypot(cells.down_x, cells.down_y))), 1, 4);
  const f64 part = 1. / parts, half = part / 2;
  const i32 down_x = steps(cells.down_x * part), down_y = steps(cells.down_y * part);
  const i32 count = parts * WordPicture::HEIGHT;
  // Each point adds up to 255 * PIXEL * PIXEL, and a cell has parts * parts of them. So a cell
  // that is all black comes to 1.
  const f32 unit = 1 / static_cast<f32>(255 * parts * parts * PIXEL) / PIXEL;
  // Set to 0 because the points are added up. The cells lie column by column, HEIGHT to each.
  picture.cells.assign(static_cast<size_t>(picture.width * WordPicture::HEIGHT), 0);
  for (i32 u = 0; u < picture.width * parts; ++u) {
    const f64 right = u * part + half;
    // The middle of the first pixel lies at 0.5 in the scan, but at 0 for the interpolation below.
    i32 x = steps(cells.x + right * cells.right_x + half * cells.down_x - 0.5);
    i32 y = steps(cells.y + right * cells.right_y + half * cells.down_y - 0.5);
    f32* cell = &picture.cells[static_cast<size_t>(u / parts * WordPicture::HEIGHT)];
    for (i32 v = 0, left = parts; v < count; ++v, x += down_x, y += down_y) {
      // Points outside the scan take the pixels at its edge.
      const i32 at_x = std::clamp(x, 0, last_x), at_y = std::clamp(y, 0, last_y);
      const i32 column = at_x / PIXEL, across = at_x % PIXEL, down = at_y % PIXEL;
      const u8 *const row = scan.row(at_y / PIXEL), *const below = row + scan.stride;
      const i32 upper = (PIXEL - across) * ink_at<BPP>(row, column) + across * ink_at<BPP>(row, column + 1);
      const i32 lower = (PIXEL - across) * ink_at<BPP>(below, column) + across * ink_at<BPP>(below, column + 1);
      *cell += static_cast<f32>((PIXEL - down) * upper + down * lower) * unit;
      // After `parts` points the next cell of the column begins. The next of the `parts` columns
      // of points starts again at its top.
      if (--left == 0) ++cell, left = parts;
    }
  }
}

// Rules of tables and forms run from edge to edge, and passed for accents and strokes of short words: "N" for "Ñ", "x"
// for "x|". Below words they are underlines, which the network knows.
void take_out_rules(WordPicture& picture) {
  constexpr i32 HEIGHT = WordPicture::HEIGHT, CAPS = WordPicture::BASELINE - WordPicture::CAPITAL;
  constexpr f32 DARK = 0.4f, MOST = 0.95f;
  const auto cell = [&](i32 u, i32 v) -> f32& { return picture.cells[static_cast<size_t>(u * HEIGHT + v)]; };
  // Counted before anything is taken out. Otherwise clearing an upright rule would make a level
  // one look shorter.
  std::vector<i32> in_column(static_cast<size_t>(picture.width)), in_row(HEIGHT);  // dark cells
  for (i32 u = 0; u < picture.width; ++u)
    for (i32 v = 0; v < HEIGHT; ++v)
      if (cell(u, v) > DARK) ++in_column[static_cast<size_t>(u)], ++in_row[static_cast<size_t>(v)];
  // A column is a rule when 95 of 100 of its cells are dark. Its neighbours go with it, as a rule
  // seldom ends just at the border of a cell.
  for (i32 u = 0; u < picture.width; ++u)
    if (static_cast<f32>(in_column[static_cast<size_t>(u)]) >= MOST * HEIGHT)
      for (i32 near = std::max(0, u - 1); near <= std::min(u + 1, picture.width - 1); ++near)
        std::fill_n(&cell(near, 0), HEIGHT, 0.f);
  // Only above the tops of capitals, so that bars of letters and underlines stay. The row below
  // the last one is still inside the picture.
  for (i32 v = 0; v < CAPS; ++v)
    if (static_cast<f32>(in_row[static_cast<size_t>(v)]) >= MOST * static_cast<f32>(picture.width))
      for (i32 near = std::max(0, v - 1); near <= v + 1; ++near)
        for (i32 u = 0; u < picture.width; ++u) cell(u, near) = 0;
}

// Null without the file: then all words stay as letters have them.
std::shared_ptr<const WordNetwork> load_network() {
  static KEPT_FILE<WordNetwork> last;
  const std::string path = zTorGetDataPathU8() + "wholes.bin";
  // A missing file and a damaged one end alike, with null. They differ in what the log says.
  try {
    if (auto network =
            last.get(path, [](std::span<const u8> file) { return std::make_shared<const WordNetwork>(file); }))
      return network;
    ZENK_LOG(LOG_GENERAL, 1, "no %s: doubtful words stay as they are", path.c_str());
  } catch (const TextError& problem) {
    ZENK_LOG(LOG_GENERAL, 1, "%s: %s", path.c_str(), problem.what());
  }
  return nullptr;
}

std::vector<i32> languages_of(const CPage& page) {
  std::vector<i32> languages;
  for (i32 language = 0; language < LANGUAGE_NUMBERS; ++language)
    if (page.GetEnabledLanguages()[language]) languages.push_back(language);
  return languages;
}

bool has_latin_letters(i32 language) {
  const LANGUAGE::GROUP group = language_row(language).group;
  // Vietnamese counts as no here, although it is written with Latin letters.
  return group != LANGUAGE::GREEK && group != LANGUAGE::CYRILLIC && language != LANG_VIETNAMESE;
}

std::vector<WHOLE_WORDS::PLACE> words_of(CPage& page) {
  const std::span letters(page.GetLetters().letters());
  std::vector<WHOLE_WORDS::PLACE> words;
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> word) {
    // The words are parts of the same array, so the distance of the pointers is the index of the
    // first letter.
    const std::size_t first = static_cast<std::size_t>(word.data() - letters.data());
    const std::size_t last = words.empty() ? 0 : words.back().end;  // the space behind the last word
    WHOLE_WORDS::PLACE place{first, first + word.size(), FAR, FAR};
    // A gap is measured only between neighbours with a single space and no outer end between them.
    // It belongs to both words: it is set as `before` of this one and `behind` of the last.
    // Elsewhere FAR stays.
    if (last > 0 && first == last + 1 && !((letters[last - 1].marks | letters[last].marks) & MARK_OUTER_ENDS))
      place.before = words.back().behind = word.front().left - letters[last - 1].left - letters[last - 1].width;
    words.push_back(place);
  });
  return words;
}

}  // namespace

// The places are indexes into the page's letters. Those must not change as long as this object is
// in use.
WHOLE_WORDS::WHOLE_WORDS(const CImage& scan, CPage& page)
    : scan_(scan), page_(page), words_(words_of(page)), network_(load_network()) {
  const std::vector<i32> languages = languages_of(page);
  // One enabled language without Latin letters switches the whole step off for the page.
  if (!std::ranges::all_of(languages, has_latin_letters)) network_.reset();
  if (!network_) return;
  wanted_ = network_->classes().of_languages(languages);
  // The languages are set and the dictionaries loaded before the machines are made from them.
  dictionaries_.set_langs(languages.data(), static_cast<int>(languages.size()));
  dictionaries_.init_all();
  machines_ = std::make_unique<PFSM_FACTORY>(dictionaries_);
}

WHOLE_WORDS::~WHOLE_WORDS() = default;

std::span<const LETTER> WHOLE_WORDS::letters_at(const PLACE& place) const {
  return std::span(page_.GetLetters().letters()).subspan(place.first, place.end - place.first);
}

// The small raised figures that lead to notes, and begin them, look unlike all that the network has learned.
bool WHOLE_WORDS::is_raised(const PLACE& word) const {
  constexpr i32 PART = 4;  // of a capital's height, above the line
  return std::ranges::all_of(letters_at(word), [](const LETTER& letter) {
    // With capitals of 40 pixels, the lower edge must be at least 10 above the line. One letter
    // that stands lower is enough for the word not to be raised.
    return PART * (letter.baseline - letter.top - letter.height) >= letter.size;
  });
}

bool WHOLE_WORDS::is_doubtful(const PLACE& word) const {
  constexpr f32 DOUBTFUL = 0.93f;
  // Ditto marks stand where no quotation mark does, and look like commas there.
  const std::span<const LETTER> letters = letters_at(word);
  const bool is_ditto = letters.size() == 1 && letters.front().code == '"';
  return chance_of(letters) < DOUBTFUL && !is_raised(word) && !is_ditto;
}

f32 WHOLE_WORDS::odds_of(const PLACE& word) const {
  constexpr f32 SUREST = 0.985f;
  // Without the limit, a chance of 1 would divide by 0. It caps the odds at about 4.2; a chance of
  // 0.5 gives 0, and 0.93 gives about 2.6.
  const f32 share = std::min(chance_of(letters_at(word)), SUREST);
  return std::log(share / (1 - share));
}

std::optional<WHOLE_WORDS::PLACE> WHOLE_WORDS::torn(std::size_t first_word) const {
  constexpr f32 WIDEST = 0.45f;  // of a capital's height
  if (first_word + 1 >= words_.size()) return {};
  const PLACE &word = words_[first_word], &next = words_[first_word + 1];
  const auto is_unknown = [&](const PLACE& place) {
    return (letters_at(place).front().confidence & NOT_IN_DICTIONARY) != 0;
  };
  // With capitals of 40 pixels the gap must be below 18. FAR never passes.
  const bool stand_close = word.behind < WIDEST * letters_at(word).front().size;
  // One of the two must be in no dictionary and one must be doubtful, but it need not be the same
  // one.
  if (!stand_close || is_raised(word) || !(is_unknown(word) || is_unknown(next)) ||
      !(is_doubtful(word) || is_doubtful(next)))
    return {};
  // Covers the space between them too, and keeps the outer gaps for the margins of the picture.
  return PLACE{word.first, next.end, word.before, next.behind};
}

WordPicture WHOLE_WORDS::picture_of(const PLACE& place) const {
  // How much paper is shown on each side: in heights of capitals, and at most so much of a gap.
  constexpr f64 BESIDE = 0.36, SHARE_OF_GAP = 0.4;
  constexpr i32 LEAST = 4, MOST = 400;  // pixels of a capital
  constexpr i32 WIDEST = 2000;
  const std::span letters = letters_at(place);
  tagRECT box = rect_of(letters.front());
  for (const LETTER& letter : letters) box = united(box, rect_of(letter));
  const f64 capital = letters.front().size;
  const auto runs = [&](auto middle) { return std::abs(middle(letters.back()) - middle(letters.front())); };
  const auto across_page = [](const LETTER& letter) { return 2 * letter.left + letter.width; };
  const auto down_page = [](const LETTER& letter) { return 2 * letter.top + letter.height; };
  // From the first letter to the last, the way down is longer than the way across: the word runs
  // down the page, and no picture is made. All refusals give a picture of width 0.
  if (letters.size() > 1 && runs(down_page) > runs(across_page)) return {};
  if (capital < LEAST || capital > MOST || scan_.width < 2 || scan_.height < 2) return {};
  if (scan_.bpp != 1 && scan_.bpp != 8 && scan_.bpp != 24) return {};
  // With capitals of 40 pixels and a gap of 10, min(14.4, 4) = 4 pixels are shown, so the next
  // word stays out. Letters that overlap give no margin.
  const auto margin = [&](i32 gap) { return std::min(BESIDE * capital, SHARE_OF_GAP * std::max(gap, 0)); };
  const f64 left = box.left - margin(place.before), right = box.right + margin(place.behind);
  const f64 cell = capital / WordPicture::CAPITAL;
  WordPicture picture{.width = static_cast<i32>((right - left) / cell), .cells = {}};
  if (picture.width < 2 || picture.width > WIDEST) return {};

  const auto in_scan = [&](f64 x, f64 y) {
    page_.TransPre2Or(x, y);
    return std::array{x, y};
  };
  const f64 first_line = letters.front().baseline, last_line = letters.back().baseline;
  // Both ends lie on the baselines of their own letters, so a line that rises or falls is
  // followed. TransPre2Or adds whatever turn the page has against the scan.
  const auto origin = in_scan(left, first_line), end = in_scan(right, last_line);
  const auto up = in_scan(left, first_line - capital);
  std::array<f64, 2> across, down;
  for (size_t i = 0; i < 2; ++i) {
    // The way along the baseline is divided among the columns, and the height of a capital among
    // CAPITAL rows.
    across[i] = (end[i] - origin[i]) / picture.width;
    down[i] = (origin[i] - up[i]) / WordPicture::CAPITAL;
  }
  // `origin` lies on the baseline, while the cells begin BASELINE rows above it.
  const CELLS cells{origin[0] - WordPicture::BASELINE * down[0],
                    origin[1] - WordPicture::BASELINE * down[1],
                    across[0],
                    across[1],
                    down[0],
                    down[1]};
  scan_.bpp == 1   ? take_greys<1>(scan_, cells, picture)
  : scan_.bpp == 8 ? take_greys<8>(scan_, cells, picture)
                   : take_greys<24>(scan_, cells, picture);
  even_out(picture);
  // Its limit for dark cells is applied to what even_out leaves. In the other order different
  // cells would count as dark.
  take_out_rules(picture);
  return picture;
}

WHOLE_WORDS::TEXT::WORD WHOLE_WORDS::word_of(std::u16string_view text) {
  const auto read_by = [](const PFSM* start, std::u16string_view letters) {
    PFSM_HANDLE machine(start);
    // The handle goes one letter further each time. Whether it can end there or merely go on is
    // for the caller to ask.
    for (const char16_t c : letters) machine = PFSM_HANDLE(machine.advance(c));
    return machine;
  };
  constexpr std::size_t SHORTEST_PART = 2;
  TEXT::WORD word{.length = static_cast<i32>(text.size())};
  // The first test that holds decides, so a word that the dictionary and the number machine both
  // accept counts as a dictionary word.
  if (const PFSM_HANDLE machine = read_by(machines_->get_dict_machine(), text); machine.at_end()) {
    // The rarity is used as a KIND as it stands. letters_of and features_of take every kind below
    // NUMBER for a dictionary word, so the two must keep in step.
    word.kind = static_cast<TEXT::KIND>(machine.get_machine()->rarity());
    word.language = machine.get_machine()->get_end_type();
  } else if (read_by(machines_->get_number_machine(), text).at_end()) {
    word.kind = TEXT::NUMBER;
  } else if (text.ends_with(u'-') && text.size() > SHORTEST_PART &&
             read_by(machines_->get_dict_machine(), text.substr(0, text.size() - 1)).is_set()) {
    word.kind = TEXT::PART;
  } else if (read_by(machines_->get_alpha_machine(), text).at_end()) {
    word.kind = TEXT::LIKE_A_WORD;
  }
  return word;
}

std::vector<WHOLE_WORDS::TEXT> WHOLE_WORDS::texts_of(const PLACE& place) {
  const WordPicture picture = picture_of(place);
  // Nothing can be said of this place. An empty result is different from a single text, which
  // means that no other came up.
  if (picture.width == 0) return {};
  constexpr std::size_t OF_EACH = 2;
  constexpr const char16_t* HARDLY_KNOWN = u"_[]{}\\|~^<>";  // the network has met few of these signs
  constexpr f32 FITS_WELL = -1;  // nothing else ever fits so much better that it would come in its place
  const WordView& view = view_.emplace(*network_, picture, wanted_);
  // The first text is the present one and stays first: best_of and mend compare the others with
  // it.
  std::vector<TEXT> texts(1);
  for (const LETTER& letter : letters_at(place)) texts[0].text += static_cast<char16_t>(letter.code);
  if (!view.knows(texts[0].text) || texts[0].text.find_first_of(HARDLY_KNOWN) != texts[0].text.npos) return {};
  texts[0].fit = view.chance_of(texts[0].text);
  // Returned before its words are filled in, so callers have to look at the number of texts before
  // they use `words`.
  if (texts[0].fit > FITS_WELL) return texts;
  machines_->trim();
  const PFSM* const machines[] = {machines_->get_dict_machine(), machines_->get_number_machine(),
                                  machines_->get_alpha_machine(), nullptr};
  // At most two guesses from each of four passes, the last one without a machine. A text found
  // before is skipped, so the present one does not come up again as its own rival.
  for (const PFSM* const machine : machines)
    for (WordGuess& guess : guess_words(view, machine, OF_EACH))
      if (std::ranges::find(texts, guess.text, &TEXT::text) == texts.end())
        texts.push_back({std::move(guess.text), guess.chance, {}});
  for (TEXT& text : texts)
    for (std::size_t at = 0, end; at <= text.text.size(); at = end + 1) {
      end = std::min(text.text.find(u' ', at), text.text.size());
      text.words.push_back(word_of(std::u16string_view(text.text).substr(at, end - at)));
    }
  return texts;
}

std::vector<LETTER> WHOLE_WORDS::letters_of(const PLACE& place, const TEXT& text, f32 chance) const {
  constexpr u8 LEAST_SURE = 99;  // of LETTER::confidence
  const std::span old = letters_at(place);
  std::vector<f32> borders = view_->borders_of(text.text);
  // Borders are shares of the box's width. Where the view gave too few, the letters are spread
  // evenly: the second of four begins at 0.25.
  for (std::size_t i = borders.size(); i <= text.text.size(); ++i)
    borders.push_back(static_cast<f32>(i) / static_cast<f32>(text.text.size()));
  tagRECT box = rect_of(old.front());
  for (const LETTER& letter : old) box = united(box, rect_of(letter));
  // With equal numbers each new letter keeps the box of the old one in its place. Otherwise the
  // boxes come from the borders.
  const bool are_as_many = old.size() == text.text.size();
  std::vector<LETTER> letters;
  auto word_of_text = text.words.begin();
  for (std::size_t i = 0; i < text.text.size(); ++i) {
    const auto at = [&](std::size_t border) { return box.left + static_cast<i32>(borders[border] * box.width()); };
    // At least one pixel wide, even where two borders fall together.
    const i32 left = at(i), right = std::max(at(i + 1), left + 1);
    // The old letter whose middle is nearest lends its other fields. The distances are doubled to
    // stay in whole numbers.
    const LETTER& near = are_as_many ? old[i] : *std::ranges::min_element(old, {}, [&](const LETTER& letter) {
      return letter.code == ' ' ? FAR : std::abs(2 * letter.left + letter.width - left - right);
    });
    LETTER letter = near;
    if (!are_as_many) letter.left = static_cast<u16>(left), letter.width = static_cast<u16>(right - left);
    // The marks and the line start of a copied letter may be wrong in the new place. Word ends are
    // set at spaces, and those of the whole place after the loop.
    letter.marks &= ~MARK_ENDS, letter.line_start = 0;
    if (text.text[i] == u' ') {
      // There must be a letter already, so a text may not begin with a space.
      letters.back().marks |= MARK_WORD_END;
      ++word_of_text;
      // An old space is taken over as it is. Where a letter was nearest, a fresh space is made, so
      // that it does not inherit what belongs to that letter.
      if (near.code != ' ') {
        letter = {.left = letter.left, .top = near.top, .height = near.height, .size = near.size};
        letter.baseline = near.baseline, letter.zone = near.zone, letter.code = ' ', letter.spaces = 1;
      }
      letters.push_back(letter);
      continue;
    }
    letter.code = text.text[i];
    // Low means sure: a chance of 0.9 gives 9, and a chance of 0 gives 99. The dictionary flag is
    // added below.
    letter.confidence = static_cast<u8>(std::clamp((1 - chance) * LEAST_SURE, 0.f, f32{LEAST_SURE}));
    letter.dictionary = 0xffff;
    if (word_of_text->kind < TEXT::NUMBER)
      letter.dictionary = static_cast<u16>(word_of_text->language);
    else
      letter.confidence |= NOT_IN_DICTIONARY;
    // The alternatives were those of the old sign.
    letter.alternatives = 0, letter.alternatives_offset = 0;
    letters.push_back(letter);
  }
  letters.front().line_start = old.front().line_start;
  letters.back().marks |= old.back().marks & MARK_ENDS;
  return letters;
}

namespace {

std::u16string_view without_marks(std::u16string_view text) {
  // Signs inside stay: "(it's)," becomes "it's".
  const auto is_mark = [](char16_t c) { return !ChrUIsAlNum(c); };
  while (!text.empty() && is_mark(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_mark(text.back())) text.remove_suffix(1);
  return text;
}

std::u16string lower(std::u16string text) {
  for (char16_t& c : text) c = ChrUConv2Lower(c);
  return text;
}

std::ptrdiff_t accents_of(std::u16string_view text) {
  // Any letter beyond ASCII counts, not just those with an accent.
  return std::ranges::count_if(text, [](char16_t c) { return c >= 0x80 && ChrUIsAlpha(c); });
}

// What is better in the place of a page's words.
class WORD_MENDER {
 public:
  WORD_MENDER(const CImage& scan, CPage& page) : page_(page), whole_(scan, page) {}

  std::vector<std::size_t> settled() {
    // Leads are differences between weighted sums, fits are the network's own measure. The two
    // cannot be compared.
    constexpr f32 CLEAR_LEAD = 2, LEAST_FIT = -3;
    std::vector<std::size_t> letters;
    if (!whole_.can_look()) return letters;
    for (const WHOLE_WORDS::PLACE& word : whole_.words()) {
      if (!whole_.is_doubtful(word)) continue;
      const bool may_be_dirt = this->may_be_dirt(word);
      // A short and very unsure word is looked at only when its first sign is a letter or figure
      // with more shape than a stroke.
      if (may_be_dirt && !begins_with_shape(word)) continue;
      const std::vector<WHOLE_WORDS::TEXT> texts = look_at(word);
      if (texts.empty()) continue;
      // Settled means decided either way: no other text came up, or another one leads by so much
      // that it will hardly be wrong. Possible dirt has to show that its own text fits the ink.
      const bool is_settled = may_be_dirt
                                  ? texts.front().fit > LEAST_FIT
                                  : texts.size() == 1 || best_of(texts, whole_.odds_of(word)).lead >= CLEAR_LEAD;
      if (is_settled) letters.push_back(word.first);
    }
    return letters;
  }

  i32 mend(i32 reading, std::vector<WORD_VOTE>* votes) {
    if (!whole_.can_look()) return 0;
    const std::vector<WHOLE_WORDS::PLACE>& words = whole_.words();
    for (std::size_t i = 0; i < words.size(); ++i) {
      // The pair is tried before its first word alone. If it is taken, the second word is skipped;
      // if not, that word gets its own turn next.
      const std::optional<WHOLE_WORDS::PLACE> pair = whole_.torn(i);
      // As both words must be right for the present text to hold, the odds of the two are added
      // and stand for the pair.
      if (pair && mend(*pair, whole_.odds_of(words[i]) + whole_.odds_of(words[i + 1]), true))
        ++i;
      else if (whole_.is_doubtful(words[i]))
        mend(words[i], whole_.odds_of(words[i]), false);
    }
    // Without a change, the letters and the votes stay untouched.
    if (count_ == 0) return 0;
    take_up_to(old().size());
    // Before Attach, because add_to still reads the old letters by their old places.
    if (votes) add_to(*votes, reading);
    // Letters that were merely copied keep the reading they came from.
    for (const CHANGE& change : changes_)
      for (std::size_t i = change.first; i < change.end; ++i) set_reading(letters_[i], reading);
    page_.GetLetters().Attach(std::move(letters_));
    return count_;
  }

 private:
  struct BEST {
    const WHOLE_WORDS::TEXT* text = nullptr;
    f32 lead = 0;
  };

  struct CHANGE {
    WHOLE_WORDS::PLACE place;    // of the old letters
    std::size_t first, end;      // new letters
    std::u16string old, better;  // texts
    f32 odds, lead;
  };

  // Of a page that is full of doubtful words only the first ones: it would take seconds.
  std::vector<WHOLE_WORDS::TEXT> look_at(const WHOLE_WORDS::PLACE& place) {
    constexpr i32 MOST_LOOKS = 1500;
    // Each look counts, also one at a pair that is then refused. After the last one the list is
    // empty, and both callers leave the word as it is.
    return looks_++ < MOST_LOOKS ? whole_.texts_of(place) : std::vector<WHOLE_WORDS::TEXT>();
  }
  const std::vector<LETTER>& old() const { return page_.GetLetters().letters(); }
  // Old letters are copied in order from `done_` on, so changes must come from front to back and
  // may not overlap.
  void take_up_to(std::size_t end) {
    letters_.insert(letters_.end(), old().begin() + static_cast<std::ptrdiff_t>(done_),
                    old().begin() + static_cast<std::ptrdiff_t>(end));
    done_ = end;
  }
  // Votes on words that stay move with their letters. One on a word that changed gets another voice.
  void add_to(std::vector<WORD_VOTE>& votes, i32 reading) const {
    // The way back from odds_of: 0 gives 0.5.
    const auto share_of = [](f32 odds) { return 1 / (1 + std::exp(-odds)); };
    std::vector<WORD_VOTE> result;
    auto vote = votes.begin();
    std::size_t from = 0, to = 0;  // old and new letters that stand in one place
    const auto take_before = [&](std::size_t letter) {
      // If the last change ended at 12 among the old letters and at 13 among the new ones, a vote
      // on letter 20 moves to 21.
      for (; vote != votes.end() && vote->letter < letter; ++vote)
        result.emplace_back(std::move(*vote)).letter += to - from;
    };
    std::ranges::sort(votes, {}, &WORD_VOTE::letter), vote = votes.begin();
    for (const CHANGE& change : changes_) {
      take_before(change.place.first);
      WORD_VOTE& changed = result.emplace_back();
      // A vote that is there already keeps its voices. Otherwise the old text gets the first
      // voice, so that the new one does not stand alone.
      if (vote != votes.end() && vote->letter == change.place.first)
        changed = std::move(*vote);
      else
        changed.voices.push_back({reading_of(old()[change.place.first]), change.old, share_of(change.odds)});
      changed.letter = change.first;
      changed.voices.push_back({reading, change.better, share_of(change.lead)});
      while (vote != votes.end() && vote->letter < change.place.end) ++vote;
      // Votes that began inside the changed place were passed over, since their letters are gone.
      // From here on the new distance applies.
      from = change.place.end, to = change.end;
    }
    take_before(old().size());
    votes = std::move(result);
  }
  // "1", "I" and the like: what stands around tells which.
  static bool is_stroke(std::u16string_view text) { return text.size() == 1 && is_one_of(text[0], u"1Il|"); }
  // Dirt and edges look like strokes, but hardly ever like other letters.
  bool begins_with_shape(const WHOLE_WORDS::PLACE& word) const {
    const u16 code = old()[word.first].code;
    return ChrUIsAlNum(code) && !(letter_shape(code) & STROKE);
  }
  // What other readings do not find there at all is left out.
  bool may_be_dirt(const WHOLE_WORDS::PLACE& word) const {
    constexpr std::size_t MOST_LETTERS = 3;
    constexpr f32 MOST_ODDS = 0.4f;
    // Odds below 0.4 are a chance below about 0.6.
    return word.end - word.first <= MOST_LETTERS && whole_.odds_of(word) < MOST_ODDS;
  }
  // Of at least two texts the one that leads most over the first: by the logarithm of the odds.
  static BEST best_of(std::span<const WHOLE_WORDS::TEXT> texts, f32 odds) {
    const auto weight_of = [&](const WHOLE_WORDS::TEXT& text) {
      // The first text must be handed on as the same object, not as a copy: features_of knows it
      // by its address.
      const auto features = features_of(text, texts.front(), odds);
      return std::inner_product(features.begin(), features.end(), std::begin(WHOLE_WORD_WEIGHTS), 0.f);
    };
    BEST best;
    for (const WHOLE_WORDS::TEXT& text : texts.subspan(1))
      if (const f32 weight = weight_of(text); !best.text || weight > best.lead) best = {&text, weight};
    // Until here `lead` held the plain weight of the best text. It is below 0 when the present
    // text is the better one.
    best.lead -= weight_of(texts.front());
    return best;
  }
  bool mend(const WHOLE_WORDS::PLACE& place, f32 odds, bool is_pair) {
    constexpr f32 MARGIN = 0.3f;
    const std::vector<WHOLE_WORDS::TEXT> texts = look_at(place);
    if (texts.size() < 2) return false;
    const auto [best, lead] = best_of(texts, odds);
    // The picture can hardly tell one stroke from another, so such a swap is not made.
    if (is_stroke(texts.front().text) && is_stroke(best->text)) return false;
    // Figures stand apart in times and columns, and yet are one number.
    const bool comes_apart = best->words.size() > texts.front().words.size();
    if (comes_apart && std::ranges::any_of(best->text, ChrUIsDigit)) return false;
    // A pair is taken only if the number of words changes. Better letters in words that stay apart
    // are left to the looks at each of them.
    if (lead < MARGIN || (is_pair && best->words.size() == texts.front().words.size())) return false;
    // The letters before the place must be in the new list before its size is taken as the start
    // of the change.
    take_up_to(place.first);
    const std::vector<LETTER> better = whole_.letters_of(place, *best, 1 / (1 + std::exp(-lead)));
    const std::size_t first = letters_.size();
    letters_.insert(letters_.end(), better.begin(), better.end());
    // Skips the old letters of this place, so the next copy begins behind them.
    done_ = place.end;
    changes_.push_back({place, first, letters_.size(), texts.front().text, best->text, odds, lead});
    ++count_;
    return true;
  }

  CPage& page_;
  WHOLE_WORDS whole_;
  std::vector<LETTER> letters_;  // those before `done_`, mended
  std::vector<CHANGE> changes_;
  std::size_t done_ = 0;
  i32 count_ = 0, looks_ = 0;
};

}  // namespace

std::array<f32, WHOLE_WORD_FEATURES> features_of(const WHOLE_WORDS::TEXT& text, const WHOLE_WORDS::TEXT& own,
                                                 f32 odds) {
  using TEXT = WHOLE_WORDS::TEXT;
  constexpr f32 WORST_FIT = 30;
  constexpr i32 LONG = 8;  // letters; more tell no more
  constexpr std::size_t KINDS = TEXT::KINDS;
  // The order is that of WHOLE_WORD_WEIGHTS. Moving a name gives each value the weight of another,
  // and the check below sees nothing but the number. KIND takes KINDS places, one for each kind.
  enum : std::size_t {
    MISFIT,
    ITS_ROOT,
    KIND,
    KNOWN_LENGTH = 2 + KINDS,
    UNKNOWN_LENGTH,
    MORE_WORDS,
    NO_LETTERS,
    OWN,
    OWN_ODDS,
    OTHER_MARKS,
    OTHER_MARKS_ODDS,
    OTHER_CASE,
    OTHER_CASE_ODDS,
    NEW_ACCENTS,
    COUNT
  };
  static_assert(COUNT == WHOLE_WORD_FEATURES);
  std::array<f32, WHOLE_WORD_FEATURES> features{};
  // Fits are 0 at best and fall from there. A fit of -4 gives 4 here and 2 as its root, and
  // anything worse than -30 counts as 30.
  features[MISFIT] = std::clamp(-text.fit, 0.f, WORST_FIT);
  features[ITS_ROOT] = std::sqrt(features[MISFIT]);
  bool is_unknown = false;
  for (const TEXT::WORD& word : text.words) {
    // A word of 5 letters gives 0.625, and from 8 letters on it is 1. Words of the same sort add
    // up.
    const f32 length = static_cast<f32>(std::min(word.length, LONG)) / LONG;
    ++features[KIND + static_cast<std::size_t>(word.kind)];
    if (word.kind < TEXT::NUMBER) features[KNOWN_LENGTH] += length;
    if (word.kind == TEXT::LIKE_A_WORD || word.kind == TEXT::PART) features[UNKNOWN_LENGTH] += length;
    is_unknown |= word.kind > TEXT::NUMBER;
  }
  features[MORE_WORDS] = static_cast<f32>(text.words.size()) - 1;
  features[NO_LETTERS] = std::ranges::none_of(text.text, ChrUIsAlNum);
  // Compares addresses, not texts. Of this and the two cases below at most one applies, and the
  // odds of the present text go with it, so that they weigh differently in each.
  if (&text == &own) {
    features[OWN] = 1, features[OWN_ODDS] = odds;
  } else if (without_marks(text.text) == without_marks(own.text)) {
    features[OTHER_MARKS] = 1, features[OTHER_MARKS_ODDS] = odds;
  } else if (lower(text.text) == lower(own.text)) {
    features[OTHER_CASE] = 1, features[OTHER_CASE_ODDS] = odds;
  }
  // Accents that the present text lacks count only where a word is in no dictionary, because there
  // nothing else speaks for them.
  features[NEW_ACCENTS] = is_unknown && accents_of(text.text) > accents_of(own.text);
  return features;
}

std::vector<std::size_t> settled_words(const CImage& scan, CPage& page) { return WORD_MENDER(scan, page).settled(); }

// Returns how many places were changed. `votes` may be null; otherwise they are moved along with
// the letters.
i32 take_whole_words(const CImage& scan, CPage& page, i32 reading, std::vector<WORD_VOTE>* votes) {
  return WORD_MENDER(scan, page).mend(reading, votes);
}

}  // namespace zenk
