#include "host/pdf/pdf_tags.h"

#include <Catalog.h>
#include <PDFDoc.h>
#include <Page.h>
#include <XRef.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <numeric>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

namespace zenk {
namespace {

constexpr int MOST_LEVELS = 100;  // of a structure; deeper ones are damaged

// --- The structure of the file ---

enum class KIND : u8 {
  INLINE,  // a part of a block; also what nobody knows
  BLOCK,
  TABLE,
  CELL,
  FIGURE,
  LABEL,  // the number or sign of a list's item, a note or a caption
  SECTION,
  GROUP,
  PART,  // of the file: holds blocks and nothing else
};

KIND kind_of(std::string_view name) {
  static const std::unordered_map<std::string_view, KIND> KINDS = {
      {"P", KIND::BLOCK},        {"H", KIND::BLOCK},       {"LI", KIND::BLOCK},     {"Caption", KIND::BLOCK},
      {"TOCI", KIND::BLOCK},     {"Note", KIND::BLOCK},    {"Title", KIND::BLOCK},  {"BlockQuote", KIND::BLOCK},
      {"Table", KIND::TABLE},    {"TD", KIND::CELL},       {"TH", KIND::CELL},      {"Figure", KIND::FIGURE},
      {"Formula", KIND::FIGURE}, {"Lbl", KIND::LABEL},     {"Sect", KIND::SECTION}, {"Art", KIND::SECTION},
      {"Div", KIND::GROUP},      {"Document", KIND::PART}, {"Part", KIND::PART},    {"DocumentFragment", KIND::PART},
      {"TOC", KIND::PART},       {"L", KIND::PART},        {"Index", KIND::PART},
  };
  if (name.size() == 2 && name[0] == 'H' && name[1] >= '1' && name[1] <= '9') return KIND::BLOCK;
  const auto found = KINDS.find(name);
  return found != KINDS.end() ? found->second : KIND::INLINE;
}

struct ELEMENT {
  Ref ref = Ref::INVALID();
  KIND kind = KIND::PART;
  const ELEMENT* parent = nullptr;        // null for the root
  std::optional<std::array<f64, 4>> box;  // in the units of the file
  bool is_underlined = false;
  int place = -1;  // among the children of its parent, once somebody asked
};

// Of a page or a form, in the file's table of parents; -1 without one.
int parents_key(const Object& holder) {
  const Object key = holder.isStream() ? holder.streamGetDict()->lookup("StructParents")
                     : holder.isDict() ? holder.dictLookup("StructParents")
                                       : Object();
  return key.isInt() ? key.getInt() : -1;
}

class STRUCTURE {
 public:
  explicit STRUCTURE(PDFDoc& document) : xref_(document.getXRef()) {
    const Object catalog = xref_->getCatalog();
    if (catalog.isDict()) tree_ = catalog.dictLookup("StructTreeRoot");
    if (!tree_.isDict()) return;
    parents_ = tree_.dictLookup("ParentTree");
    roles_ = tree_.dictLookup("RoleMap");
  }

  bool exists() const { return parents_.isDict(); }

  // Null for what belongs to none.
  const ELEMENT* element_of(const MARKED_CONTENT& content) {
    const auto [parents, is_new] = pages_.try_emplace(content.parents);
    if (is_new) parents->second = value_of(content.parents);
    const Object& elements = parents->second;
    if (!elements.isArray() || content.number < 0 || content.number >= elements.arrayGetLength()) return nullptr;
    const Object& element = elements.arrayGetNF(content.number);
    return element.isRef() ? find(element.getRef()) : nullptr;
  }

  // The places of the element and of all around it, from the root down: files are read in this order.
  std::vector<int> path_of(const ELEMENT& element) {
    std::vector<int> path;
    for (const ELEMENT* e = &element; e->parent; e = e->parent) {
      if (e->place < 0) number_children(*e->parent);
      path.push_back(e->place < 0 ? std::numeric_limits<int>::max() : e->place);
    }
    std::ranges::reverse(path);
    return path;
  }
  // The same for a piece of the element's own text, which may stand between its children.
  std::vector<int> path_of(const ELEMENT& element, const MARKED_CONTENT& text) {
    std::vector<int> path = path_of(element);
    if (with_known_texts_.insert(element.ref.num).second) number_children(element);
    const auto place = text_places_.find({text.parents, text.number});
    if (place != text_places_.end()) path.push_back(place->second);
    return path;
  }

 private:
  // The value of a key in the table of parents, which is a sorted tree.
  Object value_of(int key) const {
    Object node = parents_.copy();
    for (int level = 0; level < MOST_LEVELS && node.isDict(); ++level) {
      const Object pairs = node.dictLookup("Nums"), kids = node.dictLookup("Kids");
      if (pairs.isArray())
        for (int i = 0; i + 1 < pairs.arrayGetLength(); i += 2)
          if (const Object number = pairs.arrayGet(i); number.isInt() && number.getInt() == key)
            return pairs.arrayGet(i + 1);
      if (!kids.isArray()) return {};
      int first = 0, end = kids.arrayGetLength();
      while (end - first > 1) {
        const int middle = (first + end) / 2;
        (starts_behind(kids.arrayGet(middle), key) ? end : first) = middle;
      }
      node = first < end ? kids.arrayGet(first) : Object();
    }
    return {};
  }
  static bool starts_behind(const Object& node, int key) {
    const Object limits = node.isDict() ? node.dictLookup("Limits") : Object();
    const Object least = limits.isArray() && limits.arrayGetLength() > 0 ? limits.arrayGet(0) : Object();
    return least.isInt() && least.getInt() > key;
  }

  // Null for the root, which has no type.
  const ELEMENT* find(Ref ref) {
    std::vector<std::pair<Ref, Object>> unknown;  // from the element up
    const ELEMENT* above = &root_;
    while (unknown.size() < MOST_LEVELS) {
      if (const auto known = elements_.find(ref.num); known != elements_.end()) {
        above = &known->second;
        break;
      }
      if (others_.contains(ref.num)) break;
      Object element = xref_->fetch(ref);
      if (!element.isDict() || !element.dictLookup("S").isName()) {
        others_.insert(ref.num);
        break;
      }
      const Object parent = element.dictLookupNF("P").copy();
      unknown.emplace_back(ref, std::move(element));
      if (!parent.isRef()) break;
      ref = parent.getRef();
    }
    for (auto element = unknown.rbegin(); element != unknown.rend(); ++element)
      above = &elements_.try_emplace(element->first.num, make_element(element->first, element->second, above))
                   .first->second;
    return above == &root_ ? nullptr : above;
  }

  ELEMENT make_element(Ref ref, const Object& from, const ELEMENT* parent) const {
    ELEMENT element{.ref = ref, .kind = kind_of_element(from), .parent = parent};
    const Object attributes = from.dictLookup("A");
    if (attributes.isDict()) add_attributes(attributes, element);
    for (int i = 0; attributes.isArray() && i < attributes.arrayGetLength(); ++i)
      if (const Object set = attributes.arrayGet(i); set.isDict()) add_attributes(set, element);
    return element;
  }
  static void add_attributes(const Object& attributes, ELEMENT& element) {
    if (attributes.dictLookup("TextDecorationType").isName("Underline")) element.is_underlined = true;
    const Object box = attributes.dictLookup("BBox");
    if (!box.isArray() || box.arrayGetLength() != 4) return;
    std::array<f64, 4> corners;
    for (int i = 0; i < 4; ++i) {
      const Object corner = box.arrayGet(i);
      if (!corner.isNum()) return;
      corners[static_cast<std::size_t>(i)] = corner.getNum();
    }
    element.box = corners;
  }

  // Files give their own names to elements, and say what these are like.
  KIND kind_of_element(const Object& element) const {
    constexpr int MOST_ROLES = 8;
    std::string name = element.dictLookup("S").getName();
    for (int i = 0; i < MOST_ROLES && roles_.isDict() && kind_of(name) == KIND::INLINE; ++i) {
      const Object role = roles_.dictLookup(name.c_str());
      if (!role.isName()) break;
      name = role.getName();
    }
    return kind_of(name);
  }

  void number_children(const ELEMENT& parent) {
    const Object element = &parent == &root_ ? tree_.copy() : xref_->fetch(parent.ref);
    if (!element.isDict()) return;
    const Object children = element.dictLookup("K");
    const int page = parents_key(element.dictLookup("Pg"));
    const auto number = [&](const Object& child, int place) {
      if (child.isInt()) text_places_.try_emplace({page, child.getInt()}, place);
      if (child.isDict("MCR")) text_places_.try_emplace(place_of_text(child, page), place);
      const auto known = child.isRef() ? elements_.find(child.getRef().num) : elements_.end();
      if (known != elements_.end() && known->second.parent == &parent) known->second.place = place;
    };
    if (!children.isArray()) return number(element.dictLookupNF("K"), 0);
    for (int i = 0; i < children.arrayGetLength(); ++i) number(children.arrayGetNF(i), i);
  }

  // What says more than a number stands in a form, or on another page than the element begins on.
  static std::pair<int, int> place_of_text(const Object& reference, int page) {
    const Object number = reference.dictLookup("MCID"), form = reference.dictLookup("Stm");
    const int other_page = parents_key(reference.dictLookup("Pg"));
    return {form.isStream()   ? parents_key(form)
            : other_page >= 0 ? other_page
                              : page,
            number.isInt() ? number.getInt() : -1};
  }

  XRef* const xref_;
  Object tree_, parents_, roles_;
  ELEMENT root_;
  std::unordered_map<int, ELEMENT> elements_;
  std::unordered_set<int> others_;  // objects that are none, as the root: it may be long, and each look reads it all
  std::unordered_map<int, Object> pages_;
  std::map<std::pair<int, int>, int> text_places_;  // among the children of their element, as those of MARKED_CONTENT
  std::unordered_set<int> with_known_texts_;        // objects
};

// --- Blocks ---

const ELEMENT* nearest(const ELEMENT* from, KIND kind) {
  while (from && from->kind != kind) from = from->parent;
  return from;
}
u64 key_of(const ELEMENT* element) { return element ? static_cast<u64>(element->ref.num) : 0; }

// A tag, and the element whose place in the file is the tag's own.
struct PLACED_TAG {
  PDF_TAG tag;
  const ELEMENT* element = nullptr;
  const ELEMENT* loose_in = nullptr;     // the group whose text it is, where that stands in no block
  const MARKED_CONTENT* text = nullptr;  // of that
  std::vector<int> path;
};

// The tag of text in that element. Null when it only stands in a part of the file: that tells nothing of its blocks.
std::optional<PLACED_TAG> tag_of_text(const ELEMENT& element) {
  const ELEMENT* const table = nearest(&element, KIND::TABLE);
  const ELEMENT* block = table;
  for (const KIND kind : {KIND::BLOCK, KIND::FIGURE, KIND::GROUP})
    if (!block) block = nearest(&element, kind);
  if (!block) return std::nullopt;
  PLACED_TAG placed{.element = block};
  PDF_TAG& tag = placed.tag;
  tag.element = key_of(block);
  tag.type = table ? PDF_TAG::TABLE : block->kind == KIND::FIGURE ? PDF_TAG::FIGURE : PDF_TAG::PARAGRAPH;
  if (block->kind == KIND::GROUP) placed.loose_in = block;
  tag.section = key_of(nearest(block->parent, KIND::SECTION));
  tag.group = key_of(nearest(placed.loose_in ? block : block->parent, KIND::GROUP));
  for (const ELEMENT* e = &element; e != block; e = e->parent) {
    if (table && e->kind == KIND::CELL) tag.cell = key_of(e), placed.element = e;
    tag.is_marked |= e->is_underlined;
  }
  return placed;
}

tagRECT moved(const std::array<f64, 4>& box, const std::array<f64, 6>& to_page) {
  const auto x = [&](f64 at_x, f64 at_y) { return at_x * to_page[0] + at_y * to_page[2] + to_page[4]; };
  const auto y = [&](f64 at_x, f64 at_y) { return at_x * to_page[1] + at_y * to_page[3] + to_page[5]; };
  const auto [left, right] = std::minmax({x(box[0], box[1]), x(box[2], box[3])});
  const auto [top, bottom] = std::minmax({y(box[0], box[1]), y(box[2], box[3])});
  const auto pixel = [](f64 value) {
    return std::isfinite(value) ? static_cast<i32>(std::clamp<f64>(value, -MAX_IMAGE_SIDE, MAX_IMAGE_SIDE)) : 0;
  };
  return {pixel(std::floor(left)), pixel(std::floor(top)), pixel(std::ceil(right)), pixel(std::ceil(bottom))};
}

// The tags of a page, each once.
class TAG_LIST {
 public:
  // From 1.
  std::size_t add(PLACED_TAG placed) {
    const PDF_TAG& tag = placed.tag;
    const auto [place, is_new] = places_.try_emplace({tag.element, tag.cell, tag.is_marked}, tags_.size() + 1);
    if (is_new) tags_.push_back(std::move(placed));
    return place->second;
  }
  void add_box(std::size_t place, const tagRECT& box) {
    PDF_TAG& tag = tags_[place - 1].tag;
    tag.box = tag.has_box ? united(tag.box, box) : box;
    tag.has_box = true;
  }
  std::vector<PLACED_TAG>& all() { return tags_; }

 private:
  std::vector<PLACED_TAG> tags_;
  std::map<std::tuple<u64, u64, bool>, std::size_t> places_;
};

// --- Letters that are only decoration ---

f32 distance_of_lines(const PDF_LETTER& a, const PDF_LETTER& b) { return std::abs(a.y - b.y); }
bool stand_in_one_line(const PDF_LETTER& a, const PDF_LETTER& b) {
  constexpr f32 RAISED = 0.6f;  // of the size
  return a.quarter() == b.quarter() && distance_of_lines(a, b) < RAISED * std::max(a.size, b.size);
}

// How far text may stand from what belongs to it, before and behind that, in sizes of the type.
constexpr f32 FAR_BEFORE = 4, FAR_BEHIND = 3;

// Finds letters by the heights of their lines.
class LINES {
 public:
  explicit LINES(const std::vector<PDF_LETTER>& letters) : letters_(letters) {
    for (std::size_t i = 0; i < letters.size(); ++i)
      if (letters[i].tag != 0) by_height_.emplace_back(letters[i].y, i);
    std::ranges::sort(by_height_);
  }

  // The tagged letter that stands before this one on its line, or close behind it. Null: there is none.
  const PDF_LETTER* neighbour_of(const PDF_LETTER& letter) const {
    const PDF_LETTER* best = nullptr;
    f32 least = std::numeric_limits<f32>::max();
    for (auto near = std::ranges::lower_bound(by_height_, std::pair(letter.y - letter.size, std::size_t{0}));
         near != by_height_.end() && near->first < letter.y + letter.size; ++near) {
      const PDF_LETTER& other = letters_[near->second];
      if (!stand_in_one_line(letter, other)) continue;
      const bool is_before = other.x < letter.x;
      const f32 gap = is_before ? letter.x - other.next_x : other.x - letter.next_x;
      if (gap > letter.size * (is_before ? FAR_BEFORE : FAR_BEHIND) || gap >= least) continue;
      best = &other, least = gap;
    }
    return best;
  }

 private:
  const std::vector<PDF_LETTER>& letters_;
  std::vector<std::pair<f32, std::size_t>> by_height_;
};

// Page numbers, the dots of leaders, labels and the like have no tags. They go with the text beside them, or each run
// becomes a paragraph: ahead of the page's text, behind it, or where the file draws it. The number of letters in such
// paragraphs.
i64 adopt_decoration(std::vector<PDF_LETTER>& letters, TAG_LIST& tags) {
  constexpr f32 NEXT_LINE = 1.6f;  // times the size
  constexpr u64 OWN_KEYS = u64{1} << 40;
  const LINES lines(letters);
  f32 first = std::numeric_limits<f32>::max(), last = 0;
  for (const PDF_LETTER& letter : letters)
    if (letter.tag != 0) first = std::min(first, letter.y), last = std::max(last, letter.y);
  std::vector<const PDF_LETTER*> next_tagged(letters.size());
  for (std::size_t i = letters.size(); i-- > 1;)
    next_tagged[i - 1] = letters[i].tag != 0 ? &letters[i] : next_tagged[i];
  bool is_own = false;  // the letter before has a paragraph that was made here
  i64 own_letters = 0;
  for (std::size_t i = 0; i < letters.size(); ++i) {
    PDF_LETTER& letter = letters[i];
    const PDF_LETTER *const previous = i > 0 ? &letters[i - 1] : nullptr, *const next = next_tagged[i];
    if (letter.tag != 0) {
      is_own = false;
      continue;
    }
    const bool goes_on =
        previous && ((stand_in_one_line(*previous, letter) && previous->x <= letter.x) || letter.in_ligature ||
                     (is_own && distance_of_lines(*previous, letter) < NEXT_LINE * letter.size));
    const bool leads_on = next && stand_in_one_line(letter, *next) && letter.x < next->x &&
                          next->x - letter.next_x < FAR_BEHIND * letter.size;
    const PDF_LETTER* const neighbour = goes_on ? previous : leads_on ? next : lines.neighbour_of(letter);
    if (neighbour) {
      letter.tag = neighbour->tag;
      is_own = is_own && goes_on;
      own_letters += is_own;
      continue;
    }
    PLACED_TAG own;
    own.tag.element = OWN_KEYS + tags.all().size();
    if (letter.y > last)
      own.path = {std::numeric_limits<int>::max()};
    else if (letter.y >= first && previous)
      own.path = tags.all()[previous->tag - 1u].path, own.path.push_back(0);
    letter.tag = static_cast<u16>(tags.add(std::move(own)));
    is_own = true;
    ++own_letters;
  }
  return own_letters;
}

// Word processors name no element for a picture that stands in a line of text. What lies behind text is no picture but
// its ground.
void add_other_pictures(const std::vector<tagRECT>& pictures, const std::vector<PDF_LETTER>& letters, TAG_LIST& tags) {
  constexpr u64 OWN_KEYS = u64{1} << 41;
  constexpr std::size_t MOST = 200;  // a drawing has more
  constexpr i32 SMALL = 30;          // pixels
  constexpr std::ptrdiff_t FEW_LETTERS = 3;
  if (pictures.size() > MOST) return;
  for (const tagRECT& picture : pictures) {
    const auto holds = [&picture](const PDF_LETTER& letter) {
      const i32 x = (letter.box.left + letter.box.right) / 2, y = (letter.box.top + letter.box.bottom) / 2;
      return picture.left <= x && x < picture.right && picture.top <= y && y < picture.bottom;
    };
    if (picture.width() < SMALL || picture.height() < SMALL || std::ranges::count_if(letters, holds) >= FEW_LETTERS)
      continue;
    PLACED_TAG own;
    own.tag.element = OWN_KEYS + tags.all().size(), own.tag.type = PDF_TAG::FIGURE;
    tags.add_box(tags.add(std::move(own)), picture);
  }
}

}  // namespace

int parents_of_page(PDFDoc& document, int page_number) {
  Page* const page = document.getPage(page_number);
  return page ? parents_key(document.getXRef()->fetch(page->getRef())) : -1;
}

void read_tags(PDFDoc& document, const MARKED_CONTENTS& contents, const std::array<f64, 6>& to_page, PDF_INFO& info) {
  const std::vector<MARKED_CONTENT>& pieces = contents.all();
  std::vector<i64> letters_of(pieces.size() + 1);
  for (const PDF_LETTER& letter : info.letters) ++letters_of[letter.tag];
  const auto leave_untagged = [&info] {
    for (PDF_LETTER& letter : info.letters) letter.tag = 0;
  };

  constexpr u64 LOOSE_KEYS = u64{1} << 42;
  STRUCTURE structure(document);
  if (!structure.exists() || pieces.empty()) return leave_untagged();
  TAG_LIST tags;
  std::vector<std::size_t> tag_of(pieces.size() + 1);
  for (std::size_t i = 0; i < pieces.size(); ++i) {
    const ELEMENT* const element = structure.element_of(pieces[i]);
    if (!element) continue;
    if (letters_of[i + 1] > 0 && !nearest(element, KIND::LABEL)) {
      std::optional<PLACED_TAG> tag = tag_of_text(*element);
      if (!tag) return leave_untagged();
      if (tag->loose_in) tag->tag.element = LOOSE_KEYS + i, tag->element = element, tag->text = &pieces[i];
      tag_of[i + 1] = tags.add(std::move(*tag));
    }
    if (const ELEMENT* const figure = nearest(element, KIND::FIGURE); figure && (figure->box || pieces[i].pictures)) {
      PLACED_TAG tag = *tag_of_text(*figure);
      tag.tag.element = key_of(figure), tag.tag.type = PDF_TAG::FIGURE, tag.tag.cell = 0;
      tag.element = figure;
      tags.add_box(tags.add(std::move(tag)), figure->box ? moved(*figure->box, to_page) : *pieces[i].pictures);
    }
  }
  for (PLACED_TAG& tag : tags.all())
    tag.path = tag.text ? structure.path_of(*tag.element, *tag.text) : structure.path_of(*tag.element);
  for (PDF_LETTER& letter : info.letters) letter.tag = static_cast<u16>(tag_of[letter.tag]);
  const bool has_room = tags.all().size() + info.letters.size() < 0xFF00;  // tags have 16 bits
  if (!has_room || 2 * adopt_decoration(info.letters, tags) > std::ssize(info.letters)) return leave_untagged();
  add_other_pictures(contents.other_pictures(), info.letters, tags);

  std::vector<std::size_t> order(tags.all().size());
  std::iota(order.begin(), order.end(), std::size_t{0});
  std::ranges::stable_sort(order, {}, [&tags](std::size_t i) -> const std::vector<int>& { return tags.all()[i].path; });
  std::vector<u16> numbers(order.size() + 1), blocks(order.size() + 1);  // underlined words have tags of their own
  const ELEMENT* loose_in = nullptr;
  for (const std::size_t i : order) {
    PDF_TAG& tag = tags.all()[i].tag;
    // Loose text is one paragraph up to the next block of its group.
    const ELEMENT* const last_group = std::exchange(loose_in, tags.all()[i].loose_in);
    if (loose_in && loose_in == last_group) tag.element = info.tags.back().element;
    const bool goes_on =
        !info.tags.empty() && info.tags.back().element == tag.element && info.tags.back().cell == tag.cell;
    info.tags.push_back(tag);
    numbers[i + 1] = static_cast<u16>(info.tags.size());
    blocks[info.tags.size()] = goes_on ? blocks[info.tags.size() - 1] : numbers[i + 1];
  }
  for (PDF_LETTER& letter : info.letters) letter.tag = numbers[letter.tag];
  std::ranges::stable_sort(info.letters, {}, [&blocks](const PDF_LETTER& letter) { return blocks[letter.tag]; });
  info.is_tagged = true;
}

}  // namespace zenk
