// Makes pages out of a PDF file. This library alone knows the one that draws such files; only programs link it.
//
// A page that is nothing but a scan comes as the scan would. A drawn page has its own letters, which need no reading:
// `put_pdf_text` puts them into the zones that the engine finds.
#pragma once

#include <memory>
#include <string>

#include "host/loading/page_load.h"

class PDFDoc;

namespace zenk {

class PDF_FILE {
 public:
  // Whether the file begins as such files do, or is called one.
  static bool is_pdf(const char* path);

  // Throws nothing: a file that cannot be opened has no pages, and `problem` tells why.
  explicit PDF_FILE(const std::string& path);
  ~PDF_FILE();
  PDF_FILE(const PDF_FILE&) = delete;
  PDF_FILE& operator=(const PDF_FILE&) = delete;

  int pages() const { return pages_; }
  const std::string& problem() const { return problem_; }

  // Pages from 0. ERR_TIMEOUT for a page that cannot be drawn in time, and has no text, ERR_FILE for one that cannot be
  // drawn at all. The page has no letters of its own when it must be read: scans, and those whose letters have no
  // codes. What is left of a damaged page is drawn: the report tells.
  RECERR load_page(int page_number, const LoadOptions& options, std::unique_ptr<CPage>& out,
                   LoadReport* report = nullptr);
  // The picture of a page that is a scan, with its own pixels; an empty image for drawn pages.
  // Only that of the page that was loaded last is there.
  RECERR load_scan(int page_number, CImage& scan) const;

 private:
  RECERR load(int page_number, const LoadOptions& options, std::unique_ptr<CPage>& out, LoadReport* report);

  const std::string path_;
  std::string problem_;
  std::unique_ptr<PDFDoc> document_;
  int pages_ = 0;
  static constexpr int NO_PAGE = -1;
  int scanned_page_ = NO_PAGE;
  CImage scan_;     // of that page: it may be wanted at several scales
  i32 damage_ = 0;  // that was met when the last page was drawn
  bool lacks_drawings_ = false;
};

}  // namespace zenk
