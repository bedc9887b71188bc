// The intrusive lists in which the engine's records live.
//
// DLIST is a ring round a sentinel inside the list, SLIST a singly linked list, ISLIST a list of pointers whose links
// it owns. No list owns its elements: clearing or destroying one leaves them alone and only resets their links. An
// element sits in at most one DLIST and one SLIST. The insertion rules of the iterators decide the order of results in
// many places; tests/host/lists_test.cpp holds them in one table.
#pragma once

#include <cassert>
#include <cstddef>
#include <utility>

#include "host/base/types.h"

namespace zenk {

struct DLIST_PTR {
  DLIST_PTR *next = nullptr, *prev = nullptr;

  DLIST_PTR() = default;
  // A copy of an element is in no list.
  DLIST_PTR(const DLIST_PTR&) {}
  DLIST_PTR& operator=(const DLIST_PTR&) { return *this; }
  bool is_linked() const { return next != nullptr; }
};

template <class T>
class DLIST {
 public:
  DLIST() { reset(); }
  ~DLIST() { clear(); }
  DLIST(const DLIST&) = delete;
  DLIST& operator=(const DLIST&) = delete;
  DLIST(DLIST&& other) noexcept {
    reset();
    take_before(&head_, other);
  }
  DLIST& operator=(DLIST&& other) noexcept {
    if (this != &other) {
      clear();
      take_before(&head_, other);
    }
    return *this;
  }

  int size() const { return size_; }
  bool empty() const { return size_ == 0; }
  T* front() const { return element(head_.next); }
  T* back() const { return element(head_.prev); }
  T* get_next(const T* e) const { return element(static_cast<const DLIST_PTR*>(e)->next); }
  T* get_prev(const T* e) const { return element(static_cast<const DLIST_PTR*>(e)->prev); }

  void append_at_end(T* e) { link_before(&head_, e); }
  void push_front(T* e) { link_before(head_.next, e); }
  void insert_before(T* where, T* e) { link_before(where, e); }
  void insert_after(T* where, T* e) { link_before(static_cast<DLIST_PTR*>(where)->next, e); }
  void unlink(T* e) {
    DLIST_PTR* p = e;
    assert(p->is_linked());
    p->prev->next = p->next;
    p->next->prev = p->prev;
    p->next = p->prev = nullptr;
    --size_;
  }
  T* pop_front() {
    T* e = front();
    if (e) unlink(e);
    return e;
  }
  void append_list(DLIST& other) { take_before(&head_, other); }

  // Drops the links only.
  void clear() {
    for (DLIST_PTR* p = head_.next; p != &head_;) {
      DLIST_PTR* next = p->next;
      p->next = p->prev = nullptr;
      p = next;
    }
    reset();
  }

  // Merge sort by `cmp(const T&, const T&)` -> negative, 0 or positive. An element moves before another only when the
  // comparison says "greater", so the sort is stable and ends even on comparisons that are no strict order.
  template <class F>
  void sort(F cmp) {
    if (size_ < 2) return;
    DLIST_PTR* chain = head_.next;
    head_.prev->next = nullptr;
    for (int run = 1; run < size_; run *= 2) {
      DLIST_PTR *rest = chain, *tail = nullptr;
      chain = nullptr;
      while (rest) {
        DLIST_PTR* a = rest;
        DLIST_PTR* b = cut(a, run);
        rest = cut(b, run);
        while (a || b) {
          const bool take_b = !a || (b && cmp(static_cast<const T&>(*static_cast<T*>(a)),
                                              static_cast<const T&>(*static_cast<T*>(b))) > 0);
          DLIST_PTR*& from = take_b ? b : a;
          (tail ? tail->next : chain) = from;
          tail = from;
          from = from->next;
        }
        tail->next = nullptr;
      }
    }
    DLIST_PTR* before = &head_;
    for (DLIST_PTR* p = chain; p; p = p->next) {
      before->next = p;
      p->prev = before;
      before = p;
    }
    before->next = &head_;
    head_.prev = before;
  }

  // Range-for; the current element must stay in the list until the loop has moved on.
  struct range_iterator {
    using difference_type = std::ptrdiff_t;
    using value_type = T*;

    DLIST_PTR* at = nullptr;
    T* operator*() const { return static_cast<T*>(at); }
    range_iterator& operator++() {
      at = at->next;
      return *this;
    }
    range_iterator operator++(int) { return std::exchange(*this, {at->next}); }
    bool operator==(const range_iterator&) const = default;
  };
  range_iterator begin() const { return {head_.next}; }
  range_iterator end() const { return {const_cast<DLIST_PTR*>(&head_)}; }

 private:
  template <class>
  friend class DLIST_ITERATOR;

  T* element(DLIST_PTR* p) const { return p == &head_ || !p ? nullptr : static_cast<T*>(p); }
  void reset() {
    head_.next = head_.prev = &head_;
    size_ = 0;
  }
  void link_before(DLIST_PTR* where, DLIST_PTR* e) {
    assert(!e->is_linked());
    e->next = where;
    e->prev = where->prev;
    where->prev->next = e;
    where->prev = e;
    ++size_;
  }
  void take_before(DLIST_PTR* where, DLIST& other) {
    if (other.size_ == 0 || &other == this) return;
    DLIST_PTR *first = other.head_.next, *last = other.head_.prev;
    first->prev = where->prev;
    where->prev->next = first;
    last->next = where;
    where->prev = last;
    size_ += other.size_;
    other.reset();
  }
  static DLIST_PTR* cut(DLIST_PTR* from, int count) {
    for (; from && count > 1; --count) from = from->next;
    return from ? std::exchange(from->next, nullptr) : nullptr;
  }

  DLIST_PTR head_;
  int size_ = 0;
};

// A list and a current element; the sentinel is the end, and both steps pass through it. Iterators survive insertions
// and the removal of other elements.
template <class T>
class DLIST_ITERATOR {
 public:
  explicit DLIST_ITERATOR(DLIST<T>& list) : list_(&list), at_(list.head_.next) {}

  T* operator*() const { return list_->element(at_); }
  T* operator->() const { return list_->element(at_); }
  DLIST_ITERATOR& operator++() {
    at_ = at_->next;
    return *this;
  }
  DLIST_ITERATOR& operator--() {
    at_ = at_->prev;
    return *this;
  }
  // The element k places on, null beyond either end.
  T* operator[](int k) const {
    DLIST_PTR* p = at_;
    for (; k > 0 && p != &list_->head_; --k) p = p->next;
    for (; k < 0; ++k) {
      p = p->prev;
      if (p == &list_->head_) break;
    }
    return list_->element(p);
  }
  void set_at(DLIST<T>& list, T* e) {
    list_ = &list;
    at_ = e ? static_cast<DLIST_PTR*>(e) : &list.head_;
  }
  DLIST<T>& list() const { return *list_; }
  bool at_end() const { return at_ == &list_->head_; }

  // Before the current element (at the end: appended); e becomes current.
  void insert(T* e) {
    list_->link_before(at_, e);
    at_ = e;
  }
  // Before the current element (at the end: appended); the current element stays.
  void insert_before(T* e) { list_->link_before(at_, e); }
  // After the current element (at the end: appended); e becomes current.
  void append(T* e) {
    list_->link_before(at_end() ? at_ : at_->next, e);
    at_ = e;
  }
  // Last in the list; the current element stays.
  void append_at_end(T* e) { list_->append_at_end(e); }
  // Unlinks and returns the current element; the next becomes current.
  T* remove() {
    T* e = **this;
    if (e) {
      at_ = at_->next;
      list_->unlink(e);
    }
    return e;
  }
  // Move all of another list, in order, before or after the current element, which stays.
  void insert_list(DLIST<T>& other) { list_->take_before(at_, other); }
  void append_list(DLIST<T>& other) { list_->take_before(at_end() ? at_ : at_->next, other); }

 private:
  DLIST<T>* list_;
  DLIST_PTR* at_;
};

struct SLIST_PTR {
  SLIST_PTR* next = nullptr;

  SLIST_PTR() = default;
  SLIST_PTR(const SLIST_PTR&) {}
  SLIST_PTR& operator=(const SLIST_PTR&) { return *this; }
};

template <class T>
class SLIST_ITERATOR;

template <class T>
class SLIST {
 public:
  SLIST() = default;
  ~SLIST() { clear(); }
  SLIST(const SLIST&) = delete;
  SLIST& operator=(const SLIST&) = delete;
  SLIST(SLIST&& other) noexcept : head_(std::exchange(other.head_, nullptr)) {}
  SLIST& operator=(SLIST&& other) noexcept {
    if (this != &other) {
      clear();
      head_ = std::exchange(other.head_, nullptr);
    }
    return *this;
  }

  // Counts the elements.
  int size() const {
    int n = 0;
    for (SLIST_PTR* p = head_; p; p = p->next) ++n;
    return n;
  }
  bool empty() const { return !head_; }
  T* front() const { return static_cast<T*>(head_); }
  T* get_next(const T* e) const { return static_cast<T*>(static_cast<const SLIST_PTR*>(e)->next); }
  void push_front(T* e) {
    static_cast<SLIST_PTR*>(e)->next = head_;
    head_ = e;
  }
  // Walks to the end.
  void append_at_end(T* e) {
    SLIST_PTR** link = &head_;
    while (*link) link = &(*link)->next;
    *link = e;
    static_cast<SLIST_PTR*>(e)->next = nullptr;
  }
  T* pop_front() {
    T* e = front();
    if (e) head_ = std::exchange(static_cast<SLIST_PTR*>(e)->next, nullptr);
    return e;
  }
  void clear() {
    while (head_) head_ = std::exchange(head_->next, nullptr);
  }
  // As DLIST::sort.
  template <class F>
  void sort(F cmp) {
    head_ = merge_sort(head_, size(), cmp);
  }

  struct range_iterator {
    SLIST_PTR* at;
    T* operator*() const { return static_cast<T*>(at); }
    range_iterator& operator++() {
      at = at->next;
      return *this;
    }
    bool operator==(const range_iterator&) const = default;
  };
  range_iterator begin() const { return {head_}; }
  range_iterator end() const { return {nullptr}; }

 private:
  friend class SLIST_ITERATOR<T>;

  // The depth is the logarithm of the length.
  template <class F>
  static SLIST_PTR* merge_sort(SLIST_PTR* chain, int count, F& cmp) {
    if (count < 2) return chain;
    SLIST_PTR* middle = chain;
    for (int i = 1; i < count / 2; ++i) middle = middle->next;
    SLIST_PTR* b = merge_sort(std::exchange(middle->next, nullptr), count - count / 2, cmp);
    SLIST_PTR* a = merge_sort(chain, count / 2, cmp);
    SLIST_PTR* result = nullptr;
    SLIST_PTR** link = &result;
    while (a && b) {
      const bool take_b =
          cmp(static_cast<const T&>(*static_cast<T*>(a)), static_cast<const T&>(*static_cast<T*>(b))) > 0;
      SLIST_PTR*& from = take_b ? b : a;
      *link = from;
      link = &from->next;
      from = *link;
    }
    *link = a ? a : b;
    return result;
  }

  SLIST_PTR* head_ = nullptr;
};

// Keeps the predecessor, so every operation but append_at_end and append_list takes constant time.
template <class T>
class SLIST_ITERATOR {
 public:
  explicit SLIST_ITERATOR(SLIST<T>& list) : list_(&list) { begin(); }

  T* begin() {
    prev_ = nullptr;
    at_ = list_->head_;
    moved_ = false;
    return **this;
  }
  T* next() {
    if (at_) {
      prev_ = at_;
      at_ = at_->next;
      moved_ = true;
    }
    return **this;
  }
  SLIST_ITERATOR& operator++() {
    next();
    return *this;
  }
  T* operator*() const { return static_cast<T*>(at_); }
  T* operator->() const { return static_cast<T*>(at_); }

  // Unlinks and returns the current element; the next becomes current.
  T* remove() {
    SLIST_PTR* e = at_;
    if (e) {
      at_ = std::exchange(e->next, nullptr);
      link() = at_;
    }
    return static_cast<T*>(e);
  }
  // Before the current element; e becomes current. On a fresh iterator: at the front.
  void insert(T* e) {
    static_cast<SLIST_PTR*>(e)->next = at_;
    link() = e;
    at_ = e;
    moved_ = true;
  }
  // After the current element, at the end without one; e becomes current, so repeated calls keep their order.
  void append(T* e) {
    if (at_) {
      prev_ = at_;
      at_ = at_->next;
    }
    insert(e);
  }
  void append_at_end(T* e) {
    list_->append_at_end(e);
    if (!at_) at_ = e;
  }
  // Moves all of another list, in order: to the list's end on a fresh iterator, else behind the current element.
  void append_list(SLIST<T>& other) {
    if (!other.head_ || &other == list_) return;
    SLIST_PTR** where = moved_ && at_ ? &at_->next : &link();
    if (!(moved_ && at_))
      while (*where) where = &(*where)->next;
    SLIST_PTR* rest = *where;
    *where = std::exchange(other.head_, nullptr);
    while (*where) where = &(*where)->next;
    *where = rest;
    if (!at_) at_ = link();
  }

 private:
  SLIST_PTR*& link() { return prev_ ? prev_->next : list_->head_; }

  SLIST<T>* list_;
  SLIST_PTR* prev_ = nullptr;
  SLIST_PTR* at_ = nullptr;
  bool moved_ = false;
};

// One place of an ISLIST.
template <class T>
struct ISLIST_LINK : SLIST_PTR {
  explicit ISLIST_LINK(T* object) : item(object) {}
  T* item;
};

// A list of pointers; one object may stand in many of them.
template <class T>
class ISLIST {
 public:
  ISLIST() = default;
  ~ISLIST() { shallow_clear(); }
  ISLIST(ISLIST&&) noexcept = default;
  ISLIST& operator=(ISLIST&& other) noexcept {
    if (this != &other) {
      shallow_clear();
      links_ = std::move(other.links_);
    }
    return *this;
  }

  int size() const { return links_.size(); }
  bool empty() const { return links_.empty(); }
  T* front() const { return links_.front() ? links_.front()->item : nullptr; }
  void push_front(T* e) { links_.push_front(new ISLIST_LINK<T>(e)); }
  void append_at_end(T* e) { links_.append_at_end(new ISLIST_LINK<T>(e)); }
  // Drops the links; the objects stay.
  void shallow_clear() {
    while (ISLIST_LINK<T>* link = links_.pop_front()) delete link;
  }
  template <class F>
  void sort(F cmp) {
    links_.sort([&](const ISLIST_LINK<T>& a, const ISLIST_LINK<T>& b) {
      return cmp(static_cast<const T&>(*a.item), static_cast<const T&>(*b.item));
    });
  }

  struct range_iterator {
    typename SLIST<ISLIST_LINK<T>>::range_iterator at;
    T* operator*() const { return (*at)->item; }
    range_iterator& operator++() {
      ++at;
      return *this;
    }
    bool operator==(const range_iterator&) const = default;
  };
  range_iterator begin() const { return {links_.begin()}; }
  range_iterator end() const { return {links_.end()}; }

 private:
  template <class>
  friend class ISLIST_ITERATOR;
  SLIST<ISLIST_LINK<T>> links_;
};

// The rules of SLIST_ITERATOR.
template <class T>
class ISLIST_ITERATOR {
 public:
  explicit ISLIST_ITERATOR(ISLIST<T>& list) : at_(list.links_) {}
  T* begin() { return item(at_.begin()); }
  T* next() { return item(at_.next()); }
  ISLIST_ITERATOR& operator++() {
    next();
    return *this;
  }
  T* operator*() const { return item(*at_); }
  T* operator->() const { return item(*at_); }
  T* remove() {
    ISLIST_LINK<T>* link = at_.remove();
    T* object = item(link);
    delete link;
    return object;
  }
  void insert(T* e) { at_.insert(new ISLIST_LINK<T>(e)); }
  void append(T* e) { at_.append(new ISLIST_LINK<T>(e)); }
  void append_at_end(T* e) { at_.append_at_end(new ISLIST_LINK<T>(e)); }
  void append_list(ISLIST<T>& other) { at_.append_list(other.links_); }

 private:
  static T* item(ISLIST_LINK<T>* link) { return link ? link->item : nullptr; }
  SLIST_ITERATOR<ISLIST_LINK<T>> at_;
};

}  // namespace zenk
