// Shows a developer why one block is read before another.
//
// Each block gets the numbers of the parts that it fell into: "2.1.3" is the third part of the first part of the
// second. The first number in which two blocks differ belongs to the rule that parted them, which the list names.
#pragma once

#include <memory>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

class MANWIN;
struct POLY_REGN;

class READING_VIEW {
 public:
  // Null unless debug windows are shown: "reading-order.png" has the page as it was ordered last, "reading-order.txt"
  // all the times.
  static std::unique_ptr<READING_VIEW> create(const I2BOX& level);
  ~READING_VIEW();

  void begin(const char* rule, std::size_t parts);  // a division
  void next();                                      // the next part of it, also before the first
  void end();
  void put(const POLY_REGN& region);  // read now

 private:
  READING_VIEW();
  std::string path() const;

  std::unique_ptr<MANWIN> picture_, list_;
  std::vector<i32> parts_;  // the present part of each open division
  i32 read_ = 0;            // blocks
};

// One division while its parts are read. Does nothing without a view.
class SHOWN_DIVISION {
 public:
  SHOWN_DIVISION(READING_VIEW* view, const char* rule, std::size_t parts) : view_(parts > 1 ? view : nullptr) {
    if (view_) view_->begin(rule, parts);
  }
  ~SHOWN_DIVISION() {
    if (view_) view_->end();
  }
  SHOWN_DIVISION(const SHOWN_DIVISION&) = delete;
  SHOWN_DIVISION& operator=(const SHOWN_DIVISION&) = delete;
  void next() {
    if (view_) view_->next();
  }

 private:
  READING_VIEW* view_;
};

}  // namespace zenk
