// Which marked piece of a PDF page's content each letter and picture stands in. Tagged files number these pieces, and
// their structure says what they are (`read_tags`).
#pragma once

#include <Object.h>

#include <map>
#include <optional>
#include <vector>

#include "host/base/geometry.h"
#include "host/base/types.h"

class XRef;

namespace zenk {

// Files number the pieces of a page, and those of each form that it draws, from 0 on. `parents` says whose: it is a key
// of the structure's table of parents.
struct MARKED_CONTENT {
  int parents = 0, number = 0;
  std::optional<tagRECT> pictures;  // around all that were drawn in it
};

class MARKED_CONTENTS {
 public:
  // The page is being drawn from its beginning.
  void begin_page(int parents, XRef* xref);
  void begin(const char* name, const Dict* properties);
  void end();
  void begin_form(Ref form);
  void end_form();

  // The place of the innermost piece in `all`, from 1; 0 outside of all, and in decoration.
  u16 current() const { return open_.empty() ? 0 : open_.back(); }
  void add_picture(const tagRECT& box);
  const std::vector<MARKED_CONTENT>& all() const { return all_; }
  // Those that stand in no piece.
  const std::vector<tagRECT>& other_pictures() const { return other_pictures_; }

 private:
  std::vector<MARKED_CONTENT> all_;
  std::map<std::pair<int, int>, u16> places_;
  std::vector<tagRECT> other_pictures_;
  std::vector<u16> open_;     // the pieces that are open, each with those around it
  std::vector<int> parents_;  // of the page and the forms that are open
  XRef* xref_ = nullptr;
};

}  // namespace zenk
