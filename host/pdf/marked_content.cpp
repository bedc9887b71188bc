/*
 * Numbers the marked pieces of a page while it is drawn. `begin` and `end` keep a stack of open
 * pieces, `begin_form` and `end_form` one of the keys that their numbers belong to, so equal
 * numbers in two forms stay apart. Start with `begin_page`, which forgets the page before.
 */
#include "host/pdf/marked_content.h"

#include <XRef.h>

#include <string_view>
#include <utility>

namespace zenk {

void MARKED_CONTENTS::begin_page(int parents, XRef* xref) {
  *this = {};
  parents_ = {parents};
  xref_ = xref;
}

void MARKED_CONTENTS::begin(const char* name, const Dict* properties) {
  constexpr std::size_t MOST = 0xFFFF;
  const Object number = properties ? properties->lookup("MCID") : Object();
  if (number.isInt() && !parents_.empty()) {
    const auto [place, is_new] = places_.try_emplace({parents_.back(), number.getInt()}, 0);
    // Places must fit a u16. A piece beyond 65535 keeps place 0, as if it were unmarked.
    if (is_new && all_.size() < MOST) {
      all_.push_back({parents_.back(), number.getInt(), {}});
      place->second = static_cast<u16>(all_.size());
    }
    open_.push_back(place->second);
  } else {
    // Content without a number is pushed, too, so that each `end` takes away its own `begin`. It
    // inherits the piece around it, except decoration.
    open_.push_back(std::string_view(name ? name : "") == "Artifact" ? 0 : current());
  }
}

void MARKED_CONTENTS::end() {
  if (!open_.empty()) open_.pop_back();
}

// A form without numbers of its own belongs to the piece that draws it.
void MARKED_CONTENTS::begin_form(Ref form) {
  const Object stream = xref_ ? xref_->fetch(form) : Object();
  const Object parents = stream.isStream() ? stream.streamGetDict()->lookup("StructParents") : Object();
  parents_.push_back(parents.isInt() ? parents.getInt() : parents_.empty() ? 0 : parents_.back());
}

void MARKED_CONTENTS::end_form() {
  if (parents_.size() > 1) parents_.pop_back();
}

void MARKED_CONTENTS::add_picture(const tagRECT& box) {
  if (current() == 0) return other_pictures_.push_back(box);
  std::optional<tagRECT>& pictures = all_[current() - 1u].pictures;
  pictures = pictures ? united(*pictures, box) : box;
}

}  // namespace zenk
