// The rules of the list iterators: the order of many results hangs on them.
#include "host/base/lists.h"

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

namespace zenk {
namespace {

// The two bases let one Item stand in a DLIST and an SLIST at the same time; the sort test relies
// on this.
struct Item : DLIST_PTR, SLIST_PTR {
  explicit Item(char c) : name(c) {}
  char name;
};

std::string names(const auto& list) {
  std::string text;
  for (Item* item : list) text += item->name;
  return text;
}

// Each operation runs on the list "abc" with the iterator at the given place (3 is the end), and on an empty list.
TEST(ListsTest, DoublyLinkedIteratorRules) {
  using Iterator = DLIST_ITERATOR<Item>;
  struct Row {
    const char* operation;
    std::function<void(Iterator&, Item*, DLIST<Item>&)> run;
    std::string order[4], on_empty;  // list after the operation; "|" stands before the current element
  };
  const Row rows[] = {
      {"insert", [](Iterator& i, Item* e, DLIST<Item>&) { i.insert(e); }, {"|xabc", "a|xbc", "ab|xc", "abc|x"}, "|x"},
      {"insert_before",
       [](Iterator& i, Item* e, DLIST<Item>&) { i.insert_before(e); },
       {"x|abc", "ax|bc", "abx|c", "abcx|"},
       "x|"},
      {"append", [](Iterator& i, Item* e, DLIST<Item>&) { i.append(e); }, {"a|xbc", "ab|xc", "abc|x", "abc|x"}, "|x"},
      {"append_at_end",
       [](Iterator& i, Item* e, DLIST<Item>&) { i.append_at_end(e); },
       {"|abcx", "a|bcx", "ab|cx", "abcx|"},
       "x|"},
      {"remove", [](Iterator& i, Item*, DLIST<Item>&) { i.remove(); }, {"|bc", "a|c", "ab|", "abc|"}, "|"},
      {"insert_list",
       [](Iterator& i, Item*, DLIST<Item>& o) { i.insert_list(o); },
       {"12|abc", "a12|bc", "ab12|c", "abc12|"},
       "12|"},
      {"append_list",
       [](Iterator& i, Item*, DLIST<Item>& o) { i.append_list(o); },
       {"|a12bc", "a|b12c", "ab|c12", "abc12|"},
       "12|"},
  };
  for (const Row& row : rows) {
    // Places 0 to 3 step through "abc" and past its end. Place 4 leaves the list empty, so the
    // iterator is not advanced and on_empty is compared.
    for (int place = 0; place < 5; ++place) {
      SCOPED_TRACE(std::string(row.operation) + " at " + std::to_string(place));
      // Items and lists are made anew in each round, since the operations relink them.
      Item a('a'), b('b'), c('c'), x('x'), one('1'), two('2');
      DLIST<Item> list, other;
      if (place < 4)
        for (Item* item : {&a, &b, &c}) list.append_at_end(item);
      other.append_at_end(&one);
      other.append_at_end(&two);
      Iterator at(list);
      for (int i = 0; i < place && place < 4; ++i) ++at;
      row.run(at, &x, other);
      std::string order = names(list);
      // With no current element the bar goes to the end. Example: insert at place 1 turns "abc"
      // into "axbc" with x current, so find gives 1 and the text becomes "a|xbc".
      std::size_t current = order.size();
      if (*at) current = order.find((*at)->name);
      order.insert(current, "|");
      EXPECT_EQ(order, place < 4 ? row.order[place] : row.on_empty);
      // The bar is not an element, hence the 1 taken off.
      EXPECT_EQ(list.size(), static_cast<int>(order.size()) - 1);
    }
  }
}

TEST(ListsTest, IndexStopsAtTheEnds) {
  Item a('a'), b('b'), c('c');
  DLIST<Item> list;
  for (Item* item : {&a, &b, &c}) list.append_at_end(item);
  DLIST_ITERATOR<Item> at(list);
  ++at;
  EXPECT_EQ(at[1], &c);
  EXPECT_EQ(at[-1], &a);
  EXPECT_EQ(at[2], nullptr);
  EXPECT_EQ(at[-2], nullptr);
}

TEST(ListsTest, SortIsStableAndEndsOnComparisonsThatAreNoOrder) {
  std::vector<Item> items;
  const std::string text = "dBacbDAC";
  // The vector may move its items while it grows, so their addresses go into the lists only after
  // the last one has been added.
  for (char c : text) items.emplace_back(c);
  DLIST<Item> list;
  SLIST<Item> single;
  for (Item& item : items) list.append_at_end(&item), single.append_at_end(&item);
  // Upper and lower case compare equal, so the two cases of a letter must keep their order in the
  // text: d stays before D, but B before b.
  const auto by_letter = [](const Item& a, const Item& b) { return std::toupper(a.name) - std::toupper(b.name); };
  list.sort(by_letter);
  single.sort(by_letter);
  EXPECT_EQ(names(list), "aABbcCdD");
  EXPECT_EQ(names(single), "aABbcCdD");
  EXPECT_EQ(list.back()->name, 'D');
  EXPECT_EQ(list.get_prev(list.back())->name, 'd');
  // Says of each pair that the first is greater, whichever way round it is asked. The sort must
  // still end and lose none of the eight items.
  list.sort([](const Item&, const Item&) { return 1; });
  EXPECT_EQ(list.size(), 8);
}

TEST(ListsTest, SinglyLinkedIteratorRules) {
  Item a('a'), b('b'), c('c'), x('x'), y('y');
  ISLIST<Item> list;
  for (Item* item : {&a, &b, &c}) list.append_at_end(item);
  ISLIST_ITERATOR<Item> at(list);
  at.next();
  at.append(&x);
  at.append(&y);  // repeated calls keep their order
  EXPECT_EQ(names(list), "abxyc");
  at.begin();
  EXPECT_EQ(at.remove(), &a);
  EXPECT_EQ(*at, &b);
  at.insert(&a);
  EXPECT_EQ(names(list), "abxyc");

  // x and y still stand in list here and appear there twice afterwards, so an ISLIST must not
  // depend on links inside its items.
  ISLIST<Item> other;
  other.append_at_end(&x);
  other.append_at_end(&y);
  ISLIST_ITERATOR<Item> fresh(list);
  fresh.append_list(other);  // at the end, since the iterator has not moved
  EXPECT_EQ(names(list), "abxycxy");
  EXPECT_TRUE(other.empty());
}

}  // namespace
}  // namespace zenk
