/*
 * Writes a page's letters as a flat list of records, with marks for the page, its zones, lines and
 * gaps, and hands the list to template matching and font recognition. Upright letters go first,
 * straight from the page. Those of each turned direction are then copied to a temporary page with
 * a rotated image, go the same way, and have their attributes and sizes copied back. CONVERSION
 * carries the state from letter to letter and is good for one run, as it gives its records away.
 */
#include "Engine/pcon/letter_conversion.h"

#include <algorithm>
#include <memory>
#include <new>

#include "Engine/classifiers/csel/template_cache.h"
#include "Engine/fcon/font_recognizer.h"
#include "host/base/log.h"
#include "host/page/turned_letters.h"
#include "host/text/characters.h"
#include "thresholds/recognition_thresholds.h"
#include "thresholds/startup.h"

namespace zenk {
namespace {

constexpr u16 SPACE = 32;
constexpr i32 FARTHEST = 0x7fff;  // where marks begin

CPS mark(CPS::MARK kind) { return {.x = static_cast<i16>(kind)}; }

class CONVERSION {
 public:
  CONVERSION(std::span<const LETTER> letters, const CPage& page) : letters_(letters), page_(page) {
    const CImage* image = page.GetImage(IMAGE_OCR);
    if (!image) return;
    // The limit keeps positions within the i16 that a record's x is cast to. Without an image both
    // stay 0, and is_converted then turns away letters that reach beyond the origin.
    width_ = std::min(image->width, FARTHEST), height_ = std::min(image->height, FARTHEST);
    if (image->x_res > 0) resolution_ = image->x_res;
  }

  std::vector<CPS> run() {
    records_.reserve(letters_.size() * 5 / 4 + 4);
    CPS start = mark(CPS::PAGE_START);
    if (page_.OCRZoneCount() > 0) {
      const i32 print = page_.OCRZone(0).filling_method;
      start.dot_matrix = print == 2 || print == 7;
    }
    records_.push_back(start);
    for (std::size_t i = 0; i < letters_.size(); ++i) {
      const LETTER& letter = letters_[i];
      if (letter.code == SPACE && !(letter.marks & MARK_ENDS)) continue;
      if (is_converted(letter)) add(letter, static_cast<i32>(i));
      // zone_ only rises: going from zone 0 to 3 gives one break, going back to 1 gives none.
      if (i + 1 < letters_.size() && letters_[i + 1].zone > zone_) {
        records_.push_back(mark(CPS::ZONE_BREAK));
        zone_ = letters_[i + 1].zone;
      }
    }
    // back() needs at least one letter, so Letter2CPS returns early when there is none.
    if (!(letters_.back().marks & MARK_LINE_END)) add_break(CPS::LINE_END);
    records_.push_back(mark(CPS::PAGE_END));
    records_.push_back(mark(CPS::END));
    return std::move(records_);
  }

 private:
  bool is_converted(const LETTER& letter) const {
    constexpr i32 SPECK = 3;  // pixels; no letter is as low
    const u32 module = (letter.status & STATUS_MODULE_MASK) >> STATUS_MODULE_SHIFT;
    const bool of_other_kind = (module >= 4 && module <= 10) || module == 14 || module == 17;
    const bool is_upright = !(letter.marks & MARK_DIRECTION);  // templates know no others
    return is_upright && letter.left + letter.width <= width_ && letter.top + letter.height <= height_ &&
           !of_other_kind && !(letter.height <= SPECK && ChrUIsAlNum(letter.code));
  }

  // Puts a gap first if something new starts, then the letter, then the breaks that its marks ask
  // for. The running state is updated only after starts_anew has compared it with the letter.
  void add(const LETTER& letter, i32 index) {
    bool ends_run = false;
    // right_ is 0 until the line has a letter, so no gap comes before the first one.
    if (right_ && starts_anew(letter)) {
      ends_run = continues_;
      continues_ = false;
      // A space letter that stands for 3 or more spaces gives a wide gap, one for 1 or 2 a plain
      // one.
      const u16 code = letter.code == SPACE && letter.spaces > 2 ? CPS::WIDE_SPACE : CPS::SPACE;
      records_.push_back({.x = static_cast<i16>(letter.left),
                          .y = letter.top,
                          .width = static_cast<u16>(letter.left - right_),
                          .code = code,
                          .ends_continuation = ends_run});
    }
    ++in_word_;
    CPS record{.x = static_cast<i16>(letter.left),
               .y = letter.top,
               .width = letter.width,
               .height = letter.height,
               .code = code_of(letter),
               .letter = index,
               .attributes = letter.attributes,
               .zone = letter.zone,
               .cell = static_cast<u16>(letter.cell)};
    constexpr u8 IN_NO_DICTIONARY = 0x80;
    // Told only by the first letter after a word end. A change of group or size adds a gap but
    // does not start the count again.
    record.starts_unsure_word = in_word_ == 1 && letter.confidence & IN_NO_DICTIONARY;
    records_.push_back(record);
    group_ = letter.attributes & LETTER_GROUP;
    continues_ |= (letter.attributes & LETTER_CONTINUATION) != 0;
    size_ = letter.size * 100 / resolution_;
    right_ = letter.left + letter.width;

    // right_ stays as it is here, so the next letter on the line still gets a gap with its
    // position and width.
    if (letter.marks & MARK_WORD_END) add_break(CPS::SPACE), in_word_ = 0;
    if (letter.marks & MARK_LINE_END) add_break(CPS::LINE_END), right_ = 0;
    if (letter.marks & MARK_PAGE_END) add_break(CPS::BLOCK_END), right_ = 0;
  }

  // A word, raised or lowered letters, or the smaller ones behind an initial.
  bool starts_anew(const LETTER& letter) const {
    // The size test is for a word's second letter. At 300 dpi a first letter of size 100 gives 33.
    // A second one of 48 gives 32 and starts anew, one of 50 gives 33 and does not.
    return in_word_ == 0 || (continues_ && !(letter.attributes & LETTER_CONTINUATION)) ||
           (letter.attributes & LETTER_GROUP) != group_ || (in_word_ == 1 && size_ > letter.size * 200 / resolution_);
  }

  static u16 code_of(const LETTER& letter) {
    constexpr u16 NO_CODE = 15, REPLACEMENT = 0xfffd;
    u16 code = NO_CODE;
    // What is not handed to the conversion keeps 15: the replacement character and codes below 32.
    if (letter.code != REPLACEMENT && letter.code >= SPACE)
      ChrConvUnicode2CPBuffer(letter.code, ENGINE_CODE_PAGE, code);
    return code;
  }

  void add_break(CPS::BREAK code) { records_.push_back({.code = code}); }

  const std::span<const LETTER> letters_;
  const CPage& page_;
  i32 width_ = 0, height_ = 0, resolution_ = 300;
  std::vector<CPS> records_;
  // Of the letters so far.
  i32 in_word_ = 0, right_ = 0, size_ = 0;  // size in hundredths of an inch
  u16 group_ = 0, zone_ = 0;
  bool continues_ = false;
};

// The templates are kept for one page.
struct TEMPLATES {
  // Runs also when an exception leaves convert_upright.
  ~TEMPLATES() { tm_clear_templates(); }
};

void convert_upright(CPage& page, CImage& image) {
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  const TEMPLATES templates;
  std::vector<CPS> records = Letter2CPS(letters, page);
  setTemplIdx2CPS(PIXELS(image), records);
  // This engine has told italic and size from its words already, and bold for whole fonts; others know none of it.
  constexpr u8 ALL = SET_SMALL_CAPS | SET_PITCH | SET_FACE | SET_BOLD | SET_ITALIC | SET_SIZE;
  const bool is_own = std::ranges::any_of(letters, [](const LETTER& letter) {
    return (letter.status & STATUS_MODULE_MASK) == ENGINE_MODULE << STATUS_MODULE_SHIFT;
  });
  fconForLETTER(page, records, is_own ? static_cast<u8>(fcon_attrib_flag) : ALL);
}

// Text that runs up or down, on a page of its own that is turned.
void convert_turned(CPage& page, CImage& image, u16 direction) {
  constexpr int RIGHT = 2, LEFT = 4;  // rotations
  std::vector<LETTER>& letters = page.GetLetters().letters();
  const auto is_of_it = [direction](const LETTER& letter) { return (letter.marks & MARK_DIRECTION) == direction; };
  if (std::ranges::none_of(letters, is_of_it)) return;
  CPage turned;
  auto pixels = std::make_unique<CImage>();
  // A failed rotation leaves as bad_alloc, which pcon1 passes on instead of turning it into an
  // error code.
  if (!image.RotateImageArea(*pixels, nullptr, direction == MARK_TURNED_LEFT ? RIGHT : LEFT)) throw std::bad_alloc();
  turned.Attach(IMAGE_OCR, pixels.release());
  // The zones go over under the same numbers, and unturned.
  for (int i = 0; i < page.OCRZoneCount(); ++i) turned.InsertOCRZone(i, page.OCRZone(i));
  for (const LETTER& letter : letters)
    if (is_of_it(letter)) {
      const LETTER upright = upright_letter(letter, {image.width, image.height});
      turned.GetLetters().AddLetter(&upright);
    }
  convert_upright(turned, *turned.GetImage(IMAGE_OCR));
  auto found = turned.GetLetters().letters().begin();
  // found steps on only at letters of this direction, the ones that were copied, so both lists
  // stay in step.
  for (LETTER& letter : letters)
    if (is_of_it(letter)) letter.attributes = found->attributes, letter.size = found->size, ++found;
}

}  // namespace

std::vector<CPS> Letter2CPS(std::span<const LETTER> letters, const CPage& page) {
  return letters.empty() ? std::vector<CPS>{} : CONVERSION(letters, page).run();
}

RECERR pcon1(CPage& page) {
  if (!sts_bEnableFCon) return ERR_OK;
  ZENK_LOG(LOG_BLOCKING, 6, "pcon1: pPage=%p\n", static_cast<void*>(&page));
  CImage* image = page.GetImage(IMAGE_OCR);
  const std::vector<LETTER>& letters = page.GetLetters().letters();
  // Also true for a page without letters, which therefore ends here.
  const bool all_fixed = std::ranges::all_of(letters, [](const LETTER& l) { return l.attributes_fixed != 0; });
  if (!image || all_fixed) return ERR_OK;
  try {
    // is_converted leaves the turned letters out of this call; the loop below then takes them one
    // direction at a time.
    convert_upright(page, *image);
    for (const u16 direction : {MARK_TURNED_LEFT, MARK_TURNED_RIGHT}) convert_turned(page, *image, direction);
  } catch (const std::bad_alloc&) {
    throw;
  } catch (const std::exception& error) {
    ZENK_LOG(LOG_BLOCKING, 1, "pcon1 exception catched!\n%s\n", error.what());
    return ERR_EXCEPTION;
  }
  return ERR_OK;
}

}  // namespace zenk
