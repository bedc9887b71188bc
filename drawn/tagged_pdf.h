// PDF files that say of their text what it is, as those of word processors do.
//
//   drawn::TaggedPdf file("page.pdf", 595, 842);
//   file.begin("H1"), file.text(72, 90, "Rivers"), file.end();
//
// Lengths are points from the upper left corner. What is drawn outside of all elements has no tag, as page numbers.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "host/base/types.h"

namespace zenk::drawn {

class TaggedPdf {
 public:
  TaggedPdf(const std::string& path, f64 width, f64 height);
  ~TaggedPdf();  // writes the file
  TaggedPdf(const TaggedPdf&) = delete;
  TaggedPdf& operator=(const TaggedPdf&) = delete;

  void begin(const char* element);  // "P", "Table", "TR" ... inside those that are open
  void end();
  void text(f64 x, f64 baseline, const std::string& line, f64 size = 12);
  void lines(f64 x, f64 baseline, const std::vector<std::string>& lines, f64 size = 12);
  void picture(f64 x, f64 y, f64 width, f64 height);
  void rule(f64 x1, f64 y1, f64 x2, f64 y2);

 private:
  struct Drawing;
  std::unique_ptr<Drawing> drawing_;
};

}  // namespace zenk::drawn
