#include "host/loading/page_reading.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <span>
#include <vector>

#include "host/base/log.h"
#include "host/image/leptonica_bridge.h"
#include "host/loading/better_words.h"
#include "host/loading/doubtful_words.h"
#include "host/loading/image_files.h"
#include "host/loading/stray_text.h"
#include "host/loading/text_sense.h"
#include "host/loading/whole_words.h"
#include "host/scan/stretched_print.h"
#include "host/text/letter_reader.h"

namespace zenk {
namespace {

// Resolutions that a scan is taken for on trial. A small one is enlarged by the first, a large one reduced by the last.
constexpr i32 ENLARGED = 150, AS_IT_IS = 350, REDUCED = 600;
constexpr i32 HEAVIER = 35, LIGHTER = 65;  // brightness of a grey scan: worn strokes need one, filled letters the other
constexpr i64 SMALL_SCAN = 5'000'000;      // pixels
constexpr i64 LARGE_SCAN = 30'000'000;     // a plan or a map, slow to read and full of names, or sharp enough as it is
// Shares of a text's letters. Above SENSIBLE no other way finds much more, but that other amounts of ink mend some
// words of a grey scan. Between that and FAIR, nothing else is worth a trial.
constexpr f32 SENSIBLE = 0.91f, SENSIBLE_GREY = 0.95f, FAIR = 0.87f, LEGIBLE = 0.8f;
constexpr f32 CLEAR = 0.88f;  // a part of the text that needs no more trials
// Glyphs that are read for a page, what is tried included: dense and worn ones would take seconds else.
constexpr i64 MOST_ON_TRIAL = 20'000, MOST_IN_ALL = 32'000;

// Where the scan has the text that was read worst: enough letters to tell one way from another.
SCAN_ROWS sampled_rows(CPage& page) {
  constexpr std::size_t LEAST_LETTERS = 350, SHARE = 6;
  struct PLACE {
    f64 row;
    f32 doubt;
  };
  std::vector<PLACE> letters;
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> word) {
    const f32 doubt = 1 - chance_of(word);
    for (const LETTER& letter : word) letters.push_back({row_in_scan(page, rect_of(letter)), doubt});
  });
  const std::size_t count = std::max(LEAST_LETTERS, letters.size() / SHARE);
  if (letters.size() < 2 * count) return {};
  std::ranges::sort(letters, {}, &PLACE::row);
  SCAN_ROWS worst;
  f64 doubt = 0, most = -1;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    doubt += letters[i].doubt;
    if (i < count) continue;
    doubt -= letters[i - count].doubt;
    if (doubt > most) most = doubt, worst = {letters[i - count].row, letters[i].row};
  }
  return worst;
}

// Letters that run into each other for too much ink leave little paper between them. What tells it from worn ones may
// help them both.
i32 likelier_brightness(CPage& page) {
  constexpr f32 NARROW = 0.075f;  // of the height of letters
  i64 gaps = 0, heights = 0;
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> word) {
    for (std::size_t i = 1; i < word.size(); ++i) {
      gaps += std::max(word[i].left - word[i - 1].left - word[i - 1].width, 0);
      heights += word[i].height;
    }
  });
  return static_cast<f32>(gaps) < NARROW * static_cast<f32>(heights) ? LIGHTER : HEAVIER;
}

// Whether a two-valued scan may have been cut too thin. Small letters would fill with ink: they want to be enlarged.
bool may_be_thin(CPage& page) {
  constexpr i64 TALL = 18;  // pixels, on average
  i64 count = 0, heights = 0;
  for_each_word(page.GetLetters(), [&](std::span<const LETTER> word) {
    for (const LETTER& letter : word) ++count, heights += letter.height;
  });
  return heights >= TALL * count && likelier_brightness(page) == HEAVIER;
}

bool is_better(const TEXT_SENSE& sense, const TEXT_SENSE& than) {
  constexpr f32 CLEARLY = 0.005f;  // of the letters
  return sense.value() > than.value() + CLEARLY * (than.right + than.wrong);
}

bool cut_out(const CImage& scan, i32 top, i32 bottom, CImage& part) {
  if (top >= bottom || !part.Create(scan.width, bottom - top, scan.x_res, scan.y_res, scan.bpp)) return false;
  for (i32 y = top; y < bottom; ++y) std::copy_n(scan.row(y), std::min(scan.stride, part.stride), part.row(y - top));
  return true;
}

// These rows, and some more, so that no line of them is cut. `top` becomes the first one.
bool cut_out(const CImage& scan, const SCAN_ROWS& rows, i32 dpi, i32& top, CImage& part) {
  constexpr i32 LINES_PER_INCH = 6;
  const i32 line = dpi / LINES_PER_INCH;
  top = static_cast<i32>(std::clamp<f64>(rows.top - line, 0, scan.height));
  const i32 bottom = static_cast<i32>(std::clamp<f64>(rows.bottom + line, 0, scan.height));
  return cut_out(scan, top, bottom, part);
}

// What loads the page once more as it was.
LoadOptions as_loaded(const LoadOptions& options, const LoadReport& report) {
  LoadOptions result = options;
  result.way = report.way, result.lay = report.lay;
  return result;
}

LoadOptions read_in(const READING_WAY& way, const LoadReport& report, const LoadOptions& options) {
  LoadOptions result = as_loaded(options, report);
  result.dpi = report.dpi, result.way = way;
  return result;
}

READING_WAY way_of(const PAGE_READING& reading) { return reading.ink.value_or(reading.how.way); }

// A way in which a part of the page was read, or all of it.
struct TRIED {
  PAGE_READING reading;
  f32 value = 0;                    // TEXT_SENSE::value() of the part
  std::optional<SCAN_WORDS> words;  // what it has read
  std::unique_ptr<CPage> page;      // where that is the whole page
};

// Reads the worst part of the page in the ways that may make more sense of it.
class TRIALS {
 public:
  std::vector<TRIED> tried;

  TRIALS(const CImage& scan, CPage& first_page, const LoadReport& report, const LoadOptions& options,
         const PAGE_READER& read, i64 glyphs_before)
      : report_(report),
        options_(options),
        read_(read),
        glyphs_before_(glyphs_before),
        glyphs_of_page_(glyphs_read() - glyphs_before),
        may_be_thin_(!report.has_greys && may_be_thin(first_page)),
        likelier_brightness_(likelier_brightness(first_page)),
        height_(scan.height),
        is_small_(i64{scan.width} * scan.height <= SMALL_SCAN),
        rows_(sampled_rows(first_page)),
        has_part_(cut_out(scan, rows_, report.way.read_as, first_row_, part_)),
        best_(sense_of(first_page, rows_)) {}

  // One thing after the other is changed on the way that was best so far. What has changed nothing, or done harm, tells
  // which others need not be tried.
  RECERR run() {
    constexpr i32 NEAR = 50;  // resolutions that make no difference
    if (!has_part_) return ERR_OK;
    const bool is_enlarged = report_.way.read_as < ENLARGE_BELOW_DPI;
    if (may_be_thin_ && leaves_whole_page(2)) {
      const RECERR code = change(&READING_WAY::brightness, HEAVIER);
      if (code || effect_ == BETTER) return code;
    }
    RECERR code = is_enlarged ? ERR_OK : smooth();
    if (!code && !is_smoothed()) {
      // Where the resolution is a guess, the pixels of the scan are often the best ones, and the quickest to read.
      const bool may_be_sharp = report_.dpi_assumed && std::abs(report_.way.read_as - AS_IT_IS) > NEAR;
      if (may_be_sharp) code = change(&READING_WAY::read_as, AS_IT_IS);
      const bool is_sharp = may_be_sharp && effect_ == BETTER;
      if (!code && !is_sharp) code = change(&READING_WAY::read_as, is_small_ ? ENLARGED : REDUCED);
    }
    if (!code && is_enlarged) code = smooth();
    if (!report_.has_greys) return code;
    if (!code) code = change(&READING_WAY::brightness, likelier_brightness_);
    const bool is_heavy = likelier_brightness_ == LIGHTER;
    const bool may_lack_strokes = !is_heavy && effect_ != WORSE && !is_smoothed();
    // The other amount hardly ever wins, but votes where all of the text is read.
    if (!code && effect_ != BETTER && is_whole()) code = change(&READING_WAY::brightness, is_heavy ? HEAVIER : LIGHTER);
    return code || !may_lack_strokes ? code : change(&READING_WAY::all_hairlines, true);
  }

 private:
  enum EFFECT { WORSE, SAME, BETTER };

  // Whether the page can still be read as a whole after so many trials.
  bool leaves_whole_page(i64 trials) const {
    const i64 part = glyphs_of_page_ * part_.height / std::max(height_, 1);
    return glyphs_read() - glyphs_before_ + trials * part + glyphs_of_page_ <= MOST_IN_ALL;
  }
  bool is_smoothed() const { return better_ && better_->is_smoothed; }
  bool is_whole() const { return part_.height == height_; }  // of a short text all is read
  RECERR smooth() {
    const bool can_be = part_.bpp > 1 && better_.value_or(report_.way).read_as >= ENLARGE_BELOW_DPI;
    return can_be ? change(&READING_WAY::is_smoothed, true) : ERR_OK;
  }

  // Reads the part with this change, and keeps it where it is better.
  template <class VALUE>
  RECERR change(VALUE READING_WAY::*member, VALUE value) {
    effect_ = SAME;
    const bool is_clear = best_.share() >= CLEAR && !tried.empty();
    if (is_clear || glyphs_read() - glyphs_before_ > MOST_ON_TRIAL) return ERR_OK;
    READING_WAY way = better_.value_or(report_.way);
    way.*member = value;
    LoadOptions on_trial = read_in(way, report_, options_);
    on_trial.colour = false;
    std::unique_ptr<CPage> trial;
    RECERR code = LoadPage(part_, on_trial, trial);
    if (!code) {
      trial->SetMoreFlag(PAGE_IS_SAMPLE, !is_whole());
      code = read_(*trial);
    }
    if (code) return code == ERR_CANCELLED ? code : ERR_OK;
    const TEXT_SENSE sense = sense_of(*trial, rows_, first_row_);
    effect_ = is_better(sense, best_) ? BETTER : is_better(best_, sense) ? WORSE : SAME;
    if (effect_ == BETTER) best_ = sense, better_ = way;
    tried.push_back(
        {{on_trial, first_row_, is_whole() ? 0 : part_.height}, sense.value(), SCAN_WORDS(*trial, first_row_)});
    if (is_whole()) tried.back().page = std::move(trial);
    return ERR_OK;
  }

  const LoadReport& report_;
  const LoadOptions& options_;
  const PAGE_READER& read_;
  i64 glyphs_before_;  // that the page was begun
  i64 glyphs_of_page_;
  bool may_be_thin_;  // and has no greys, that could give more ink
  i32 likelier_brightness_;
  i32 height_;  // of the scan
  bool is_small_;
  SCAN_ROWS rows_;     // of the scan
  i32 first_row_ = 0;  // of the part
  CImage part_;
  bool has_part_;
  TEXT_SENSE best_;
  std::optional<READING_WAY> better_;  // than the first one
  EFFECT effect_ = SAME;               // of the last change
};

// Fax machines scan half as many rows as columns, and only their files tell.
bool has_square_pixels(const CImage& scan) {
  constexpr f64 SQUARE_ENOUGH = 0.05;
  return scan.x_res <= 0 || scan.y_res <= 0 || std::abs(scan.x_res - scan.y_res) < SQUARE_ENOUGH * scan.x_res;
}

// Letters have the size on paper that the file says, whatever scale they were read at.
void set_true_resolution(CPage& page, f64 factor) {
  for (int index = 0; index < PAGE_IMAGES; ++index)
    if (CImage* image = page.GetImage(index)) {
      image->x_res = static_cast<i32>(std::lround(image->x_res * factor));
      image->y_res = static_cast<i32>(std::lround(image->y_res * factor));
    }
}

// `greys`: those of a page that was loaded in the same way, or null.
RECERR read_once_more(const SCAN_SOURCE& source, const PAGE_READING& reading, const PAGE_READER& read,
                      std::shared_ptr<const READY_GREYS> greys, std::unique_ptr<CPage>& out) {
  RECERR code = ERR_OK;
  if (reading.height == 0) {
    LoadReport report;
    if (!reading.ink || !greys) code = source.load(reading.how, out, &report), greys = report.greys;
    if (!code && reading.ink && greys)
      code = cut_ink_again(*greys, reading, out);
    else if (!code && !reading.wanted.empty())
      leave_alone(reading.wanted, reading.left_out, *out);
  } else {
    CImage scan, part;
    code = source.unpack(scan);
    if (!code && !cut_out(scan, reading.top, std::min(reading.top + reading.height, scan.height), part))
      code = ERR_NO_IMAGE;
    if (!code) code = LoadPage(part, reading.how, out);
    if (!code) out->SetMoreFlag(PAGE_IS_SAMPLE, true);
  }
  return code ? code : read(*out);
}

// Reads the doubtful words of a grey scan again, with more of its grey as ink and with less, and has all readings vote.
// Both times its strokes get even edges: what was misread for rough ones is then hardly misread in the same way.
RECERR read_doubtful_words(const SCAN_SOURCE& source, const LoadOptions& options, const PAGE_READER& read,
                           i64 glyphs_before, CPage& page, LoadReport& report) {
  std::vector<SCAN_WORDS> others;
  std::vector<std::size_t> settled;
  if (CImage scan; options.whole_words && !source.unpack(scan)) settled = settled_words(scan, page);
  const i32 likelier = likelier_brightness(page);
  for (const i32 brightness : {likelier, HEAVIER + LIGHTER - likelier}) {
    DOUBTFUL_WORDS doubtful = find_doubtful_words(page, others, settled);
    if (doubtful.places.empty() || glyphs_read() - glyphs_before > MOST_ON_TRIAL) break;
    READING_WAY way = report.way;
    way.brightness = brightness, way.is_smoothed = way.read_as >= ENLARGE_BELOW_DPI;
    PAGE_READING again;
    if (report.greys)
      again = report.readings.front(), again.ink = way;
    else
      again.how = read_in(way, report, options);
    again.how.colour = false;
    again.wanted = std::move(doubtful.places), again.left_out = std::move(doubtful.clear_letters);
    std::unique_ptr<CPage> other;
    const RECERR code = read_once_more(source, again, read, report.greys, other);
    if (code == ERR_CANCELLED) return code;
    if (code) continue;
    others.emplace_back(*other, 0, false);
    report.readings.push_back(std::move(again));
  }
  take_likeliest_words(page, others, &report.votes, settled);
  return ERR_OK;
}

// Reads the page again where that makes more of it. What fails on the way, but for a wish to stop, leaves it as it is.
RECERR read_better(const SCAN_SOURCE& source, const LoadOptions& options, const PAGE_READER& read, i64 glyphs_before,
                   std::unique_ptr<CPage>& page, LoadReport& report) {
  const i64 glyphs_of_page = glyphs_read() - glyphs_before;
  const auto allows_one_more = [&](i64 most) { return glyphs_read() - glyphs_before + glyphs_of_page <= most; };
  TEXT_SENSE sense = sense_of(*page);
  if (options.dpi > 0 || sense.share() >= SENSIBLE_GREY) return ERR_OK;
  // What tells how to read a page better is of little use where that would take too long.
  if (sense.share() >= LEGIBLE && !allows_one_more(MOST_IN_ALL)) return ERR_OK;
  std::vector<TRIED> tried;
  bool is_fair = false;
  {
    CImage scan;
    const RECERR unpacked = source.unpack(scan);
    if (unpacked == ERR_CANCELLED) return unpacked;
    if (unpacked || scan.empty() || !has_square_pixels(scan)) return ERR_OK;
    if (i64{scan.width} * scan.height > LARGE_SCAN) return ERR_OK;
    if (!report.has_greys && sense.share() >= SENSIBLE) return ERR_OK;
    is_fair = report.has_greys && sense.share() >= FAIR;
    if (!is_fair) {
      TRIALS trials(scan, *page, report, options, read, glyphs_before);
      if (const RECERR code = trials.run()) return code;
      tried = std::move(trials.tried);
      std::ranges::stable_sort(tried, std::greater(), &TRIED::value);
    }
  }
  if (is_fair) return read_doubtful_words(source, options, read, glyphs_before, *page, report);
  // All of the page is read in the best way, unless that takes too long.
  std::vector<SCAN_WORDS> others;
  bool is_read_again = false;
  const PAGE_READING first = report.readings.front();
  const i32 scale = report.way.read_as;
  for (TRIED& trial : tried) {
    std::unique_ptr<CPage> other = options.colour ? nullptr : std::move(trial.page);
    if (!other && !is_read_again && allows_one_more(MOST_IN_ALL)) {
      PAGE_READING whole{read_in(trial.reading.how.way, report, options)};
      if (const READING_WAY way = whole.how.way; report.greys && !options.colour && way.read_as == scale)
        whole = first, whole.ink = way;
      const RECERR code = read_once_more(source, whole, read, report.greys, other);
      if (code == ERR_CANCELLED) return code;
      if (code)
        other.reset();
      else
        trial.reading = std::move(whole);
      is_read_again = true;
    }
    if (other) {
      if (page->GetPathName()) other->SetPathName(page->GetPathName());
      other->SetPage(page->GetPage());
    }
    if (!other && !trial.words) continue;
    PAGE_READING& reading = report.readings.emplace_back(std::move(trial.reading));
    if (!other) {
      others.push_back(std::move(*trial.words));
      continue;
    }
    if (const TEXT_SENSE of_other = sense_of(*other); is_better(of_other, sense)) {
      std::swap(page, other);
      std::swap(reading, report.readings.front());
      sense = of_other, report.way = way_of(report.readings.front());
    }
    others.emplace_back(*other);
  }
  take_likeliest_words(*page, others, &report.votes);
  return ERR_OK;
}

void look_at_whole_words(const SCAN_SOURCE& source, CPage& page, LoadReport& report) {
  CImage scan;
  if (source.unpack(scan) || scan.empty()) return;
  const i32 number = static_cast<i32>(report.readings.size());
  if (take_whole_words(scan, page, number, &report.votes) == 0) return;
  report.readings.push_back({.how = report.readings.front().how, .as_wholes = true});
}

PAGE_READER with_plain_letters(const PAGE_READER& read) {
  return [&read](CPage& page) {
    const STRETCHED_PRINT print(page);
    return read(page);
  };
}

}  // namespace

RECERR ReadPage(const SCAN_SOURCE& source, const LoadOptions& options, const PAGE_READER& reader,
                std::unique_ptr<CPage>& out, LoadReport* report) {
  const PAGE_READER read = with_plain_letters(reader);
  const i64 glyphs_before = glyphs_read();
  LoadOptions first = options;
  first.keeps_greys = options.dpi <= 0;  // else the page is read only once
  LoadReport found;
  RECERR code = ERR_OK;
  try {
    code = source.load(first, out, &found);
    if (!code) code = read(*out);
    found.readings = {{as_loaded(first, found)}};
  } catch (...) {
    code = error_of_exception(__FILE__, __LINE__);
  }
  try {
    if (!code) code = read_better(source, options, read, glyphs_before, out, found);
  } catch (const std::exception& error) {
    ZENK_LOG(LOG_GENERAL, 1, "a page stays as it was read first: %s", error.what());
  }
  found.greys.reset();
  if (!code) take_out_strays(*out, &found.votes);
  try {
    if (!code && options.whole_words) look_at_whole_words(source, *out, found);
  } catch (const std::exception& error) {
    ZENK_LOG(LOG_GENERAL, 1, "the words of a page were not looked at as a whole: %s", error.what());
  }
  if (found.dpi_assumed) found.dpi = found.way.read_as;  // the letters know better than the paper's width
  if (!code && found.dpi != found.way.read_as)
    set_true_resolution(*out, static_cast<f64>(found.dpi) / found.way.read_as);
  if (report) *report = found;
  return code;
}

RECERR ReadPage(const char* path, int page_number, const LoadOptions& options, const PAGE_READER& read,
                std::unique_ptr<CPage>& out, LoadReport* report) {
  return ReadPage(scan_of_file(path, page_number), options, read, out, report);
}

SCAN_SOURCE scan_of_file(const char* path, int page_number) {
  const auto greys = std::make_shared<PixPtr>();  // unpacked once for all scales
  const auto load = [greys, file = std::string(path), page_number](const LoadOptions& how, std::unique_ptr<CPage>& page,
                                                                   LoadReport* found) {
    READ_PICTURE picture;
    if (*greys && !how.colour) {
      picture.pix.reset(pixClone(greys->get()));
    } else if (const RECERR code = read_image_file(file.c_str(), page_number, how.colour, how.stopped, picture)) {
      return code == ERR_CANCELLED ? code : zTorSetError(code, __FILE__, __LINE__, file.c_str());
    }
    const bool may_be_read_again = i64{pixGetWidth(picture.pix.get())} * pixGetHeight(picture.pix.get()) <= LARGE_SCAN;
    if (may_be_read_again) greys->reset(pixClone(picture.pix.get()));
    return LoadPage(std::move(picture), file.c_str(), page_number, how, page, found);
  };
  const auto unpack = [greys](CImage& scan) {
    return !*greys || from_pix(greys->get(), scan) ? ERR_OK : GetImgErrorCode();
  };
  return {load, unpack};
}

RECERR ReadAgain(const SCAN_SOURCE& source, const PAGE_READING& reading, const PAGE_READER& read,
                 std::unique_ptr<CPage>& out) {
  return read_once_more(source, reading, with_plain_letters(read), nullptr, out);
}

std::string name_of(const PAGE_READING& reading) {
  if (reading.as_wholes) return "words as a whole";
  const READING_WAY way = way_of(reading);
  std::string name = std::to_string(way.read_as) + " dpi";
  if (way.is_smoothed) name += ", smoothed";
  if (way.brightness != READING_WAY().brightness)
    name += way.brightness < READING_WAY().brightness ? ", more ink" : ", less ink";
  if (way.all_hairlines) name += ", all hairlines";
  if (!reading.wanted.empty()) name += ", doubtful words alone";
  return reading.height > 0 ? name + ", this part alone" : name;
}

}  // namespace zenk
