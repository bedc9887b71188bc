// Makes a page out of an image file. The engine never includes this.
//
// What a page looks like when the engine gets it decides more than any single stage: upright, 200 to 400 dpi, dark on
// light, a clean 1-bit image beside the grey or colour one.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "host/image/text_bend.h"
#include "host/page/page.h"
#include "host/page/printed_text.h"

namespace zenk {

struct READ_PICTURE;

// Scans that are read as less are enlarged: their greys hold more of a letter than as many bits can keep.
inline constexpr i32 ENLARGE_BELOW_DPI = 205;

// How a scan becomes black and white.
struct READING_WAY {
  i32 read_as = 0;             // the resolution that steps and limits are chosen for; 0: `dpi`, as far as letters allow
  i32 brightness = 50;         // up to 100: the lower, the more of a grey scan is ink; of a two-valued one a pixel more
  bool is_smoothed = false;    // what is not enlarged: rough strokes get even edges, but small letters run together
  bool all_hairlines = false;  // of a grey scan; else only where letters fall to pieces without them
};

// How the text of a scan lies.
struct PAGE_LAY {
  i32 width = 0, height = 0;  // of the scan as it was measured, in pixels
  int quarters = 0;           // turns, clockwise, that set it upright
  f32 degrees = 0;            // by which it is turned then, to set its lines level
  TEXT_BEND bend;             // that is taken out of them
};

// A scan that was made ready, but for its ink: greys that stand upright and have their final size.
struct READY_GREYS;

struct LoadOptions {
  int dpi = 0;      // 0: the file's, or a guess from its size
  READING_WAY way;  // when that is known better than from the file and its letters
  PAGE_LAY lay;     // of a page that was loaded before, or that this is a part of: the lean of lines is measured again
                    // where the scan has another size
  bool deskew = true;
  bool auto_turn = false;         // a page on its side or its head is set upright; else it is read as it lies
  bool colour = false;            // image 2 keeps them, for hosts that ask for the colours of text
  std::vector<i32> languages{0};  // of the text; they tell which side of it is up, too
  bool whole_words = true;        // doubtful words get a second look, see whole_words.h
  bool keeps_greys = false;       // for cut_ink_again(), where there are some and they are no large ones
  bool (*stopped)() = nullptr;    // asked on the way; after a yes loading ends with ERR_CANCELLED
};

// One of several readings of a page.
struct PAGE_READING {
  LoadOptions how;          // it was loaded
  i32 top = 0, height = 0;  // the rows of the scan that were read; no height: all of them
  // In pixels of the page's ink: the places of the words that were read, if not all of the page was, and letters of
  // others that reach into them.
  std::vector<tagRECT> wanted, left_out;
  bool as_wholes = false;          // its words were looked at as a whole, on the page that was read like this
  std::optional<READING_WAY> ink;  // was cut anew from the greys of the page that was loaded so
};

struct LoadReport {
  int dpi = 0;  // resolution taken for the source
  READING_WAY way;
  PAGE_LAY lay;
  bool dpi_assumed = false;  // the file gave none that could be true
  bool has_greys = false;  // from which the ink was cut, also of some two-valued scans: there can be more or less of it
  i32 codec_errors = 0;    // damage that was met in the pixels: parts of the page may be missing
  std::shared_ptr<const READY_GREYS> greys;
  bool lacks_drawings = false;  // a page of a PDF file that takes too long to draw: its text alone is there
  // Of ReadPage: the readings that have voted on the words, by reading_of(), and where they differed. The page that
  // came out is the first one.
  std::vector<PAGE_READING> readings;
  std::vector<WORD_VOTE> votes;
};

// Pages from 0. ERR_FILE for a file that is missing, no image, or cut short; ERR_IMAGE_SIZE for one that is too large.
// A file that is damaged in some place is read all the same: the report tells. PDF files are for host/pdf/pdf_file.h.
RECERR LoadPage(const char* path, int page_number, const LoadOptions& options, std::unique_ptr<CPage>& out,
                LoadReport* report = nullptr);
// The same for an image that is in memory already.
RECERR LoadPage(const CImage& image, const LoadOptions& options, std::unique_ptr<CPage>& out,
                LoadReport* report = nullptr);
// For a picture of `image_files.h`, which can so be loaded more than once. Private to host/.
RECERR LoadPage(READ_PICTURE picture, const char* path, int page_number, const LoadOptions& options,
                std::unique_ptr<CPage>& out, LoadReport* report = nullptr);
// The page of these greys with the ink of another way to read it, which may be smoothed, too, but no larger: all steps
// before that are spared, and those behind see only the words that are wanted.
RECERR cut_ink_again(const READY_GREYS& greys, const PAGE_READING& reading, std::unique_ptr<CPage>& out);
// 0 when the file cannot be read; so for PDF files. Where one is cut off, the last page stands for all that are lost,
// and gives ERR_FILE.
int CountPages(const char* path);

// The pixels of an image file as they are, in 1 or 8 bits, or with its colours. The resolution is 0 where it has none.
RECERR ReadPicture(const char* path, bool colour, CImage& out);

}  // namespace zenk
