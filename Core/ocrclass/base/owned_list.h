// Intrusive lists that own their elements: what still stands in one when it ends is deleted.
//
// They pass wherever a plain list is asked for. An element that is unlinked, or moved into another list, changes its
// owner with that.
#pragma once

#include "host/base/lists.h"

namespace zenk {

template <class T>
class OWNED_DLIST : public DLIST<T> {
 public:
  OWNED_DLIST() = default;
  ~OWNED_DLIST() { delete_all(); }
  OWNED_DLIST(OWNED_DLIST&&) noexcept = default;
  OWNED_DLIST& operator=(OWNED_DLIST&& other) noexcept {
    if (this != &other) {
      delete_all();
      DLIST<T>::operator=(std::move(other));
    }
    return *this;
  }
  // From the front, one by one: an element may still reach those behind it while it ends.
  void delete_all() {
    while (T* e = this->pop_front()) delete e;
  }
};

template <class T>
class OWNED_SLIST : public SLIST<T> {
 public:
  OWNED_SLIST() = default;
  ~OWNED_SLIST() { delete_all(); }
  OWNED_SLIST(OWNED_SLIST&&) noexcept = default;
  OWNED_SLIST& operator=(OWNED_SLIST&& other) noexcept {
    if (this != &other) {
      delete_all();
      SLIST<T>::operator=(std::move(other));
    }
    return *this;
  }
  void delete_all() {
    while (T* e = this->pop_front()) delete e;
  }
};

}  // namespace zenk
