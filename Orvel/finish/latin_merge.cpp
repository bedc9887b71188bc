#include "Orvel/finish/latin_merge.h"

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>

#include "Core/ocrclass/places/box_grid.h"
#include "Orvel/finish/latin_run_rules.h"
#include "host/base/log.h"
#include "host/base/settings.h"
#include "host/image/image_ops.h"
#include "host/page/page_descriptor.h"
#include "thresholds/zone_thresholds.h"

namespace zenk {

namespace {

using LETTER_GRID = BOX_GRID<const LETTER>;

constexpr RECERR NO_LETTERS_FOUND = 0x4c902;

bool is_digit(u16 code) { return code >= '0' && code <= '9'; }

// One reading with its grid. The letters must not move meanwhile.
struct READING {
  std::vector<LETTER>& letters;
  LETTER_GRID grid;

  explicit READING(std::vector<LETTER>& of) : letters(of) {
    std::vector<const LETTER*> inked;
    for (const LETTER& letter : of)
      if (letter.code != ' ') inked.push_back(&letter);
    grid.build(inked);
  }
  LETTER_RUN over(const I2BOX& area) const {
    LETTER_RUN run;
    for (const LETTER* letter : grid.overlapping(area)) {
      run.letters.push_back(static_cast<i32>(letter - letters.data()));
      run.box |= letter_box(*letter);
      ++run.classes[letter_class(letter->code)];
    }
    std::ranges::sort(run.letters);
    return run;
  }
};

class COMPARISON {
 public:
  COMPARISON(const CImage& image, std::vector<LETTER>& latin, std::vector<LETTER>& asian)
      : pixels_(const_cast<CImage&>(image)), latin_(latin), asian_(asian) {}

  void mark() {
    I2BOX done;
    for (i32 i = 0; i < std::ssize(latin_.letters);) {
      LETTER& letter = latin_.letters[i];
      if (letter.code == ' ') {
        letter.confidence = NOT_LATIN;
        ++i;
        continue;
      }
      if (letter.confidence == SURELY_LATIN || (!done.is_empty() && done.contains(letter_box(letter)))) {
        ++i;
        continue;
      }
      const i32 consumed = is_digit(letter.code) ? digit_run_check(i) : 0;
      if (consumed > 0) {
        i += consumed;
        continue;
      }
      i = mark_run(i, done);
    }
  }

 private:
  // The letters of both readings that cover one area: each side draws in what the other one covers.
  void collect_area_runs(const I2BOX& start, LETTER_RUN& latin, LETTER_RUN& asian) const {
    constexpr int MOST_STEPS = 15;
    I2BOX area = start;
    for (int step = 0; step < MOST_STEPS; ++step) {
      asian = asian_.over(area);
      I2BOX wider = area;
      if (asian.size() > 0) wider |= asian.box;
      latin = latin_.over(wider);
      I2BOX next = wider;
      if (latin.size() > 0) next |= latin.box;
      if (next == area) return;
      area = next;
    }
  }

  static void renew(std::optional<UNIT_STATS>& unit, const std::vector<LETTER>& letters, i32 at) {
    const LETTER& l = letters[at];
    const bool holds =
        unit && unit->baseline != 0 && unit->zone == l.zone && std::abs(l.baseline - unit->baseline) <= l.height / 2;
    if (!holds) unit = unit_class_stats(letters, at);
  }

  void mark_both(const LETTER_RUN& latin, const LETTER_RUN& asian) {
    set_area_mark(latin_.letters, latin.letters, SURELY_LATIN);
    set_area_mark(asian_.letters, asian.letters, SURELY_LATIN);
  }

  // The letter from which the walk goes on.
  i32 mark_run(i32 at, I2BOX& done) {
    if (asian_.over(letter_box(latin_.letters[at])).size() == 0) {
      latin_.letters[at].confidence = SURELY_LATIN;
      return at + 1;
    }
    LETTER_RUN latin, asian;
    collect_area_runs(letter_box(latin_.letters[at]), latin, asian);
    done = latin.box;
    const i32 before = std::exchange(last_asian_, -1);
    if (latin.size() == 0 || asian.size() == 0) return at + 1;
    const i32 x = asian.letters.front();
    renew(latin_unit_, latin_.letters, at);
    renew(asian_unit_, asian_.letters, x);

    if (asian.size() == 1 && latin.size() <= 2) {
      if (latin.size() == 1) {
        const VERDICT verdict =
            compare_single_letters(asian_.letters, x, &latin_.letters[latin.letters[0]], *asian_unit_);
        if (verdict == VERDICT::LATIN) mark_both(latin, asian);
        if (verdict != VERDICT::OPEN) {
          last_asian_ = x;
          return at + 1;
        }
      }
      const LETTER* after = at + 1 < std::ssize(latin_.letters) ? &latin_.letters[at + 1] : nullptr;
      if (skip_asian_pair(asian_.letters[x], latin_.letters[at], after) || zero_rule(at, latin, asian, before)) {
        last_asian_ = x;
        return std::max(latin.letters.back(), at) + 1;
      }
    }
    check_latin_run(latin, asian);
    return at + 1;
  }

  // Noughts of a number are taken for one square character.
  bool zero_rule(i32 at, const LETTER_RUN& latin, const LETTER_RUN& asian, i32 before) {
    constexpr u16 ADD = 0x52A0, FULL_STOP = 0xFF0E, FULL_COMMA = 0xFF0C;
    std::vector<LETTER>& letters = latin_.letters;
    if (letters[at].code != '0' || at == 0 || at + 1 >= std::ssize(letters) || letters[at + 1].code != '0' ||
        asian_.letters[asian.letters[0]].code != ADD)
      return false;
    LETTER& sign = letters[at - 1];
    if (!is_digit(sign.code) && sign.code != ',' && sign.code != '.') return false;
    mark_both(latin, asian);
    if (before >= 0) {
      LETTER& known = asian_.letters[before];
      if ((sign.code == '.' && known.code == FULL_STOP) || (sign.code == ',' && known.code == FULL_COMMA))
        sign.confidence = known.confidence = SURELY_LATIN;
    }
    return true;
  }

  void check_latin_run(const LETTER_RUN& latin, const LETTER_RUN& asian) {
    const bool is_latin =
        asian.classes[ASIAN] == 0 ||
        (!misread_table_match(asian_.letters, asian, latin_.letters, latin) &&
         (latin_context(asian_.letters, asian) ||
          latin_width_check(latin_.letters, latin, *latin_unit_, asian_.letters, asian, *asian_unit_)));
    if (is_latin) mark_both(latin, asian);
  }

  // --- Numbers ---

  // The box of the ink that the digit is a part of.
  I2BOX blob_at(const I2BOX& box) const {
    constexpr int LONGEST = 1 << 16;
    i16 runs[1][2];
    if (box.y0 < 0 || box.y0 >= pixels_.y_size() || GetRuns(pixels_, box.y0, box.x0, box.x1, 1, runs) < 1) return box;
    std::vector<u8> codes(LONGEST);
    const int n = ImageContur(pixels_, {runs[0][0], box.y0}, codes.data(), LONGEST, nullptr);
    i32 x = runs[0][0], y = box.y0, left = x, right = x, top = y, bottom = y;
    for (int i = 0; i < n; ++i) {
      x += codes[i] == 0 ? 1 : codes[i] == 2 ? -1 : 0;
      y += codes[i] == 3 ? 1 : codes[i] == 1 ? -1 : 0;
      left = std::min(left, x), right = std::max(right, x), top = std::min(top, y), bottom = std::max(bottom, y);
    }
    return n > 0 ? I2BOX(left, top, right, bottom) : box;
  }

  I2BOX number_around(i32 at) const {
    const std::vector<LETTER>& letters = latin_.letters;
    const auto belongs = [](const LETTER& l) {
      const LETTER_CLASS kind = letter_class(l.code);
      return kind == FIGURE || kind == POINT;
    };
    I2BOX box = letter_box(letters[at]);
    for (i32 i = at + 1; i < std::ssize(letters) && belongs(letters[i]); ++i) box |= letter_box(letters[i]);
    for (i32 i = at - 1; i >= 0 && belongs(letters[i]) && letters[i].confidence != DIGIT_OF_ASIAN; --i)
      box |= letter_box(letters[i]);
    return box;
  }

  i32 consume(i32 at, const LETTER_RUN& latin, const LETTER_RUN& asian) {
    mark_both(latin, asian);
    i32 before = 0;
    for (i32 i = at; i > 0 && latin_.letters[i].left > latin.box.x0; --i) ++before;
    return std::max(latin.size() - before, 1);
  }

  // How many letters belong to a number that the other reading takes for something else.
  i32 digit_run_check(i32 at) {
    constexpr std::u16string_view UPRIGHT_STROKE = u"\u7684\u4E2D\u4E0A",
                                  OF_DATES = u"\u5E74\u6708\u65E5\u4ED6\u62C5\u4EF6\u5F97\u8BF4";
    const auto is_one_of = [this](i32 i, std::u16string_view set) {
      return set.find(static_cast<char16_t>(asian_.letters[i].code)) != set.npos;
    };
    LETTER& digit = latin_.letters[at];
    const I2BOX number = number_around(at);
    I2BOX blob = blob_at(letter_box(digit));
    if (digit.code == '1' && blob.width() > blob.height()) {
      const LETTER_RUN over = asian_.over(blob);
      if (over.size() > 0 && is_one_of(over.letters[0], UPRIGHT_STROKE) &&
          asian_.letters[over.letters[0]].width == blob.width()) {
        digit.confidence = DIGIT_OF_ASIAN;
        return 1;
      }
    }
    if (number.width() > blob.width()) {
      const LETTER_RUN latin = latin_.over(number);
      if (latin.size() >= 4 && latin.classes[FIGURE] + latin.classes[POINT] == latin.size() &&
          latin.classes[POINT] <= 1) {
        const LETTER_RUN asian = asian_.over(number);
        const bool is_one = asian.size() == 1 && asian_.letters[asian.letters[0]].width == number.width();
        const bool has_date = std::ranges::any_of(asian.letters, [&](i32 i) { return is_one_of(i, OF_DATES); });
        if (!is_one && !has_date && asian.size() <= latin.size() + 1) return consume(at, latin, asian);
      }
    }
    if (2 * blob.width() < 3 * blob.height()) return 0;
    blob |= number;
    if (2 * blob.width() <= 5 * blob.height() || std::abs(blob.height() - digit.height) > 2) return 0;
    const LETTER_RUN latin = latin_.over(blob);
    if (latin.size() < 3 || latin.classes[FIGURE] < 3) return 0;
    return consume(at, latin, asian_.over(blob));
  }

  const PIXELS pixels_;
  READING latin_, asian_;
  std::optional<UNIT_STATS> latin_unit_, asian_unit_;
  i32 last_asian_ = -1;  // the letter that the step before was about
};

void normalise(std::vector<LETTER>& letters, bool drops_wide_spaces) {
  for (LETTER& letter : letters)
    if (letter.code != ' ') letter.confidence = letter.confidence == SURELY_LATIN ? LATIN : NOT_LATIN;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    LETTER& space = letters[i];
    if (space.code != ' ') continue;
    const bool is_inside = i > 0 && i + 1 < letters.size();
    const bool is_between = is_inside && letters[i - 1].confidence == LATIN && letters[i + 1].confidence == LATIN;
    const bool is_wide = drops_wide_spaces && space.width >= 5 * space.height && space.width > 0;
    space.confidence = (is_between || (is_inside && (space.marks & 1))) && !is_wide ? LATIN : NOT_LATIN;
  }
}

std::string file_stem(const CPage& page) {
  const std::string_view path = page.GetPathName() ? page.GetPathName() : "";
  const std::string_view name = path.substr(path.find_last_of('/') + 1);
  return std::string(name.substr(0, name.rfind('.')));
}

void dump(const CPage& page, const std::vector<LETTER>& letters, const char* ending) {
  if (!_LatinAsianMergeLCS.is_set()) return;
  CLetterCont container;
  container.Attach(std::vector<LETTER>(letters));
  OcrWriteLcs(container, (_LatinAsianMergeLCS.value + file_stem(page) + ending).c_str());
}

}  // namespace

void set_area_mark(std::vector<LETTER>& letters, std::span<const i32> places, u8 mark) {
  for (const i32 i : places) letters[i].confidence = mark;
}

void mark_latin_runs(const CImage& image, std::vector<LETTER>& latin, std::vector<LETTER>& asian) {
  COMPARISON(image, latin, asian).mark();
}

void normalise_area_marks(std::vector<LETTER>& latin, std::vector<LETTER>& asian) {
  normalise(asian, false);
  normalise(latin, true);
}

RECERR merge_latin_areas(CPage& page, std::vector<LETTER>& asian, std::vector<LETTER>& latin, READ_PAGE read,
                         CLetterCont& read_again) {
  const CImage* image = page.GetImage(IMAGE_OCR);
  auto areas = std::make_unique<CImage>();
  if (!areas->Create(image->width, image->height, image->bpp)) return ERR_NO_MEMORY;
  areas->x_res = image->x_res, areas->y_res = image->y_res;
  bool any = false;
  for (std::vector<LETTER>* letters : {&asian, &latin}) {
    for (const LETTER& letter : *letters) {
      const tagRECT box = to_rect(letter_box(letter));
      if (letter.confidence != LATIN || box.is_empty()) continue;
      any |= areas->CopyRect(*image, &box, letter_box(letter).top_left());
    }
    std::erase_if(*letters, [](const LETTER& letter) { return letter.confidence == LATIN; });
  }
  if (!any) return ERR_OK;

  CPage other;
  other.Attach(IMAGE_PREPROCESSED, image->Clone());
  other.Attach(IMAGE_PAGE_PARSE, areas.release());
  for (int i = 0; i < page.OCRZoneCount(); ++i) {
    constexpr i32 OTHER_MODULE = 14;
    CZone zone = page.OCRZone(i);
    if (zone.module != OTHER_MODULE) zone.filling_method = 16, zone.type = WT_GRAPHIC;
    zone.module = ENGINE_MODULE;
    zone.region = nullptr;
    other.InsertUserZone(i, zone);
  }
  other.SetPageDescriptor(ZONES_ONLY);
  const SettingsScope settings;
  zTorSetIntSettingU8(settings.id(), "Kernel.OcrMgr.DetectSingleLanguage", 0);
  zTorSetIntSettingU8(settings.id(), "Kernel.OcrMgr.DisableFullPostProc", 1);
  sts_bSureText = true;  // in the scope's own collection
  const RECERR code = read(other);
  read_again.Attach(other.GetLetters().Detach());
  return code;
}

std::vector<LETTER> merge_latin_letters(const std::vector<LETTER>& asian, const std::vector<LETTER>& read_again) {
  std::vector<LETTER> merged = asian;
  merged.insert(merged.end(), read_again.begin(), read_again.end());
  // Lines of a zone: what shares a baseline, from top to bottom.
  std::ranges::stable_sort(merged, {}, [](const LETTER& l) { return std::pair(l.zone, l.baseline); });
  for (std::size_t begin = 0; begin < merged.size();) {
    std::size_t end = begin + 1;
    const auto is_of_line = [&](const LETTER& l) {
      const LETTER& first = merged[begin];
      return l.zone == first.zone && l.baseline - first.baseline <= std::max<i32>(first.size, l.size) / 2;
    };
    while (end < merged.size() && is_of_line(merged[end])) ++end;
    std::stable_sort(merged.begin() + static_cast<std::ptrdiff_t>(begin),
                     merged.begin() + static_cast<std::ptrdiff_t>(end),
                     [](const LETTER& a, const LETTER& b) { return a.left < b.left; });
    for (std::size_t i = begin; i < end; ++i) {
      constexpr u16 LINE_ENDS = MARK_LINE_END | MARK_ZONE_END | MARK_PAGE_END;
      merged[i].marks &= static_cast<u16>(~LINE_ENDS);
    }
    merged[end - 1].marks |= MARK_LINE_END | MARK_WORD_END;
    begin = end;
  }
  return merged;
}

RECERR merge_latin_letters_of(CPage& page, CLetterCont& letters, READ_PAGE read) {
  const CImage* image = page.GetImage(IMAGE_OCR);
  if (!page.second_letters || page.second_letters->Count() == 0 || letters.Count() == 0 || !image) return ERR_OK;
  std::vector<LETTER> asian = letters.letters(), latin = page.second_letters->letters();
  dump(page, asian, "_input0.lcst");
  dump(page, latin, "_input0.lcsf");
  if (_LatinAsianMergeLCS.is_set()) image->Save((_LatinAsianMergeLCS.value + file_stem(page) + ".tif").c_str());

  mark_latin_runs(*image, latin, asian);
  normalise_area_marks(latin, asian);
  std::vector<u8> confidences;  // the marks stood in their place
  for (std::size_t i = 0; i < asian.size(); ++i)
    if (asian[i].confidence != LATIN) confidences.push_back(letters.letters()[i].confidence);
  CLetterCont read_again;
  const RECERR code = merge_latin_areas(page, asian, latin, read, read_again);
  dump(page, asian, "_input.lcst");
  dump(page, read_again.letters(), "_input.lcsm");
  if (code == NO_LETTERS_FOUND) return ERR_OK;
  if (code != ERR_OK) return zTorSetError(code, __FILE__, __LINE__, "Error in Asian-English merge");
  if (read_again.Count() == 0) return ERR_OK;
  for (std::size_t i = 0; i < asian.size(); ++i) asian[i].confidence = confidences[i];
  letters.Attach(merge_latin_letters(asian, read_again.letters()));
  dump(page, letters.letters(), "_output.lcsa");
  return ERR_OK;
}

}  // namespace zenk
