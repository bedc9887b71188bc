// Loads a page and has it read at the scale at which its text makes most sense.
//
// Of a grey scan that was read fairly well, the doubtful words are read again, smoothed, with more of its grey as ink
// and with less. Where many words were hardly read right, the worst part of the page tells what would help: the
// resolution of a scan says little about its letters, and files often name a wrong one. So it is read at other scales,
// smoothed, and with other amounts of ink, and then the whole page in the best of these ways, unless that takes too
// long. In the end all readings vote on each word.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "host/loading/page_load.h"

namespace zenk {

// Takes a page through the engine, post-processing included. For a page that is hard to read it is called several
// times, each with another page or a part of it, and the progress that the engine reports begins anew each time.
using PAGE_READER = std::function<RECERR(CPage& page)>;

// Where a scan comes from, which may be wanted more than once.
struct SCAN_SOURCE {
  std::function<RECERR(const LoadOptions& options, std::unique_ptr<CPage>& out, LoadReport* report)> load;
  std::function<RECERR(CImage& scan)> unpack;  // an empty image when there is nothing to read
};

// The unpacked scan is kept for the next reading, as long as it is no large one.
SCAN_SOURCE scan_of_file(const char* path, int page_number);

// As LoadPage, and then what `read` answers for the page that comes out. A page that could be loaded comes out in any
// case. Its images have the resolution of the scan, whatever it was read as.
RECERR ReadPage(const char* path, int page_number, const LoadOptions& options, const PAGE_READER& read,
                std::unique_ptr<CPage>& out, LoadReport* report = nullptr);
RECERR ReadPage(const SCAN_SOURCE& source, const LoadOptions& options, const PAGE_READER& read,
                std::unique_ptr<CPage>& out, LoadReport* report = nullptr);

// Once more, exactly as for one of the report's readings: for who wants to see how its text came about. The source must
// be the one that ReadPage had.
RECERR ReadAgain(const SCAN_SOURCE& source, const PAGE_READING& reading, const PAGE_READER& read,
                 std::unique_ptr<CPage>& out);
// What sets a reading apart from others, as "600 dpi, more ink".
std::string name_of(const PAGE_READING& reading);

}  // namespace zenk
