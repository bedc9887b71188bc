/*
 * Writes trees of regions or outlines as lines of text, and reads those of regions back. Before a
 * node is printed, all of them get numbers from 1 on in a table, so that a node can name its
 * parent and children, also those that come later; 0 is no parent, and one past the last is a node
 * outside the table. Reading runs the same formats through a reader that keeps its first failure,
 * fills one slot per number, and then links the slots into a tree. The caller's list and
 * resolution change only after the whole tree has passed.
 */
#include "Engine/analysis/region_text_file.h"

#include <algorithm>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <memory>
#include <string_view>
#include <utility>

#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/vector_polygon.h"
#include "Engine/analysis/bit_schema.h"
#include "host/base/strings.h"

namespace zenk {

namespace {

// --- Writing ---

[[gnu::format(printf, 2, 3)]] void print(std::string& text, const char* format, ...) {
  // Longer lines are cut off at 127 characters, so lists of unknown length are put together from
  // several calls.
  char line[128];
  std::va_list values;
  va_start(values, format);
  std::vsnprintf(line, sizeof line, format, values);
  va_end(values);
  text += line;
}

// The vectors of a polygon, or the straight runs of a chain.
std::vector<I2COORD> vectors_of(const POLY_BASE& node) {
  std::vector<I2COORD> vectors;
  if (const POLY_VECT* polygon = as_polygon(&node)) return polygon->points;
  if (const POLY_STEP* outline = as_outline(&node)) {
    // No code is -1, so the first step opens a vector; each change of code opens the next. The
    // codes 0, 0, 0, 1 give two vectors, three steps and one step long.
    int last = -1;
    for_each_step(*outline, [&](i32, i32, int code) {
      if (code != last) vectors.emplace_back();
      vectors.back() += step_vector(code);
      last = code;
    });
  }
  return vectors;
}

void print_id(std::string& text, const NODE_TABLE& table, const POLY_BASE& node) {
  print(text, "Id:%d,parent:%d\n", node_table_index(table, &node), node_table_index(table, node.parent));
}

void print_shape(std::string& text, const POLY_BASE& node) {
  const std::vector<I2COORD> vectors = vectors_of(node);
  print(text, "Box(%d,%d,%d,%d)\n", node.box.x0, node.box.y0, node.box.x1, node.box.y1);
  print(text, "Start(%d,%d)\nnsteps:%d\n", node.start.x, node.start.y, static_cast<i32>(vectors.size()));
  for (const I2COORD vector : vectors) print(text, " %d,%d\n", vector.x, vector.y);
}

void print_children(std::string& text, const NODE_TABLE& table, const POLY_BASE& node, bool all_kinds) {
  // The numbers are gathered apart because their count goes ahead of them and is known only after
  // the loop. Without children there is no line of numbers, and read_region expects none.
  std::string numbers;
  i32 count = 0;
  for (const POLY_BASE* child : node.children) {
    if (!all_kinds && !as_region(child)) continue;
    print(numbers, " %d", node_table_index(table, child));
    ++count;
  }
  print(text, "nchildren:%d\n", count);
  if (count > 0) text += numbers + '\n';
}

const char* kind_name(POLY_KIND kind) {
  constexpr const char* NAMES[] = {"POLYT_BASE", "POLYT_STEP", "POLYT_VECT", "POLYT_REGN"};
  return kind < std::size(NAMES) ? NAMES[kind] : "UNKNOWN";
}

const char* regularity(const POLY_BASE& node) {
  if (poly_test_flag2(node, POLY2_RECTANGULAR)) return "RECTANGULAR";
  return poly_test_flag2(node, POLY2_REGULAR) ? "REGULAR" : "ANOTHER";
}

bool failure(const char* path, const char* reason) {
  file_failure(path, reason);
  return false;
}

bool save_text(const char* path, const std::string& text) {
  return replace_file(local_path(path), text.data(), text.size()) || failure(path, "it cannot be written");
}

// --- Reading ---

// Reads the text as its writer's formats say. The first thing that differs ends it.
class TEXT_READER {
 public:
  explicit TEXT_READER(std::string_view text) : rest_(text) {}

  bool failed() const { return reason_ != nullptr; }
  const char* reason() const { return reason_; }
  void fail(const char* reason) {
    // Keeps the first reason and drops the remaining text, so that later reads fail as well and
    // callers can go on without asking after each call.
    if (!reason_) reason_ = reason;
    rest_ = {};
  }

  void expect(std::string_view text) {
    if (!rest_.starts_with(text)) return fail("a line is not as it should be");
    rest_.remove_prefix(text.size());
  }
  i32 number() {
    i32 value = 0;
    // from_chars takes a minus, but no blanks and no plus, and reports a number too large for i32
    // as an error; value is then still 0.
    const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value);
    if (error != std::errc{})
      fail("a number is missing");
    else
      rest_.remove_prefix(static_cast<std::size_t>(end - rest_.data()));
    return value;
  }
  i16 coordinate() {
    const i32 value = number();
    if (value != static_cast<i16>(value)) fail("a point lies outside any page");
    return static_cast<i16>(value);
  }
  // A number of things that take a line or a word each.
  i32 count() {
    const i32 value = number();
    // Each thing takes at least one character, so a count above what is left of the text is wrong.
    // This also bounds the vectors that callers size by it.
    if (value < 0 || static_cast<std::size_t>(value) > rest_.size()) fail("a count is wrong");
    return failed() ? 0 : value;
  }
  std::string_view line() {
    const std::string_view line = rest_.substr(0, rest_.find('\n'));
    rest_.remove_prefix(line.size());
    expect("\n");
    return line;
  }

 private:
  std::string_view rest_;
  const char* reason_ = nullptr;
};

u32 type_of_name(std::string_view name) {
  for (u32 type = TEXT_REGN; type < SIGN_REGN; ++type)
    if (name == region_type_name(type)) return type;
  return SIGN_REGN;
}

struct READ_REGION {
  std::unique_ptr<POLY_REGN> region;
  i32 parent = 0;
};

void read_region(TEXT_READER& in, std::vector<READ_REGION>& regions) {
  const i32 count = static_cast<i32>(regions.size()) - 1;
  in.expect("Id:");
  const i32 number = in.number();
  in.expect(",parent:");
  const i32 parent = in.number();
  in.expect("\n");
  const u32 type = type_of_name(in.line());
  in.expect("Box(");
  // The box is read for its form and dropped; the region is set up from its start and vectors
  // alone.
  for (const char* end : {",", ",", ",", ")\n"}) in.coordinate(), in.expect(end);
  in.expect("Start(");
  I2COORD start;
  start.x = in.coordinate(), in.expect(","), start.y = in.coordinate();
  in.expect(")\nnsteps:");
  std::vector<I2COORD> vectors(static_cast<std::size_t>(in.count()));
  in.expect("\n");
  i32 x = start.x, y = start.y;
  for (I2COORD& vector : vectors) {
    in.expect(" ");
    vector.x = in.coordinate(), in.expect(","), vector.y = in.coordinate();
    in.expect("\n");
    x += vector.x, y += vector.y;
    if (x != static_cast<i16>(x) || y != static_cast<i16>(y)) in.fail("a point lies outside any page");
    if (in.failed()) return;
  }
  if (x != start.x || y != start.y) in.fail("the outline of a region is not closed");
  in.expect("nchildren:");
  const i32 children = in.count();
  in.expect("\n");
  // The child numbers are dropped too: the parent numbers alone make the tree.
  for (i32 i = 0; i < children && !in.failed(); ++i) in.expect(" "), in.number();
  if (children > 0) in.expect("\n");

  // A parent one past the last is a node that the file does not hold.
  if (type == SIGN_REGN) in.fail("a region is of an unknown type");
  // With 3 regions, parents 1 to 3 are regions, 0 is the top, and 4 ends up at the top as well.
  if (number < 1 || number > count || parent < 0 || parent > count + 1) in.fail("a number names no region");
  if (in.failed()) return;
  READ_REGION& read = regions[number];
  // As many regions are read as there are slots from 1 on, so without doubles each slot is filled;
  // build_tree relies on that.
  if (read.region) return in.fail("two regions have one number");
  read.region = std::make_unique<POLY_REGN>();
  read.region->type = type;
  read.parent = parent > count ? 0 : parent;
  vect_set_points(*read.region, start, std::move(vectors));
}

// Hangs the regions into each other, those at the top into the list, all in the order of their numbers.
void build_tree(TEXT_READER& in, std::vector<READ_REGION>& regions, DLIST<POLY_BASE>& top) {
  std::vector<std::vector<std::size_t>> children(regions.size());
  for (std::size_t i = 1; i < regions.size(); ++i) children[regions[i].parent].push_back(i);
  std::vector<std::size_t> order{0};  // parents ahead of their children
  // Goes by index, as order grows and may move while the loop runs. Regions that are each other's
  // parents, such as 2 under 3 and 3 under 2, are not reached from 0 and leave order short.
  for (std::size_t i = 0; i < order.size(); ++i)
    order.insert(order.end(), children[order[i]].begin(), children[order[i]].end());
  if (order.size() < regions.size()) return in.fail("a region lies inside itself");

  POLY_LIST roots;
  // Goes backwards, children ahead of parents: a parent is still held by its slot when its
  // children ask for it, and its box and height are complete before they are passed on to its own
  // parent. Together with push_front this keeps the order of the numbers. Entry 0 is the top and
  // is left out; its slot is empty, so regions right below it have no parent.
  for (std::size_t i = order.size(); i-- > 1;) {
    POLY_REGN* region = regions[order[i]].region.release();
    POLY_REGN* parent = regions[regions[order[i]].parent].region.get();
    region->parent = parent;
    (parent ? parent->children : roots).push_front(region);
    if (!parent) continue;
    parent->box |= region->box;
    parent->height = static_cast<u8>(std::clamp(region->height + 1, i32{parent->height}, 255));
  }
  top.append_list(roots);
}

}  // namespace

void node_table_add(NODE_TABLE& table, const POLY_BASE& node, bool all_kinds) {
  poly_tree_visit(node, [&](const POLY_BASE& n) {
    const bool is_new = (all_kinds || as_region(&n)) && !table.numbers.contains(&n);
    if (is_new) {
      table.nodes.push_back(&n);
      // Taken after push_back, so the first node is 1. A node met again keeps its number.
      table.numbers[&n] = static_cast<i32>(table.nodes.size());
    }
    return is_new;
  });
}

i32 node_table_index(const NODE_TABLE& table, const POLY_BASE* node) {
  if (!node) return 0;
  const auto place = table.numbers.find(node);
  return place == table.numbers.end() ? static_cast<i32>(table.nodes.size()) + 1 : place->second;
}

bool region_tree_dump_text(const char* path, std::span<POLY_REGN* const> first, std::span<POLY_REGN* const> second,
                           i32 resolution) {
  // One table serves both lists, so a region in both is written once. It takes regions only, which
  // the use of as_region below needs.
  NODE_TABLE table;
  for (const auto list : {first, second})
    for (const POLY_REGN* region : list) node_table_add(table, *region, false);
  std::string text;
  print(text, "Ver%d\ndpi:%d\nnPoly:%d\n", 0, resolution, static_cast<i32>(table.nodes.size()));
  for (const POLY_BASE* node : table.nodes) {
    print_id(text, table, *node);
    print(text, "%s\n", region_type_name(as_region(node)->type));
    print_shape(text, *node);
    print_children(text, table, *node, false);
  }
  return save_text(path, text);
}

bool dump_outline_tree(const char* path, const DLIST<POLY_BASE>& nodes) {
  NODE_TABLE table;
  for (const POLY_BASE* node : nodes) node_table_add(table, *node, true);
  std::string text;
  print(text, "Ver%d\nnPoly:%d\n", 0, static_cast<i32>(table.nodes.size()));
  for (const POLY_BASE* node : table.nodes) {
    print_id(text, table, *node);
    print(text, "%s\n%s\n", kind_name(node->kind), regularity(*node));
    print_shape(text, *node);
    print(text, "Color=%d\n", poly_color(*node));
    print_children(text, table, *node, true);
  }
  return save_text(path, text);
}

bool region_tree_load_text(const char* path, DLIST<POLY_BASE>& regions, i32& resolution) {
  const std::optional<std::string> text = text_file_open(path);
  if (!text) return failure(path, "it cannot be read");
  TEXT_READER in(*text);
  in.expect("Ver");
  if (in.number() < 0) in.fail("its version is wrong");
  in.expect("\ndpi:");
  const i32 dpi = in.number();
  if (dpi < 1) in.fail("its resolution is wrong");
  in.expect("\nnPoly:");
  std::vector<READ_REGION> read(static_cast<std::size_t>(in.count()) + 1);
  in.expect("\n");
  for (std::size_t i = 1; i < read.size() && !in.failed(); ++i) read_region(in, read);
  if (!in.failed()) build_tree(in, read, regions);
  if (in.failed()) return failure(path, in.reason());
  resolution = dpi;
  return true;
}

std::optional<std::string> text_file_open(const char* path) {
  // Text mode turns CR LF into a plain line break on Windows; the reader accepts nothing else at
  // the end of a line.
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(fopenU8(path, "rt"),
                                                             [](std::FILE* f) { return std::fclose(f); });
  if (!file) return std::nullopt;
  std::string text;
  char part[65536];
  while (const std::size_t size = std::fread(part, 1, sizeof part, file.get())) text.append(part, size);
  // fread returns 0 at the end and on an error alike; ferror tells them apart, so that half a text
  // is not given out.
  return std::ferror(file.get()) ? std::nullopt : std::optional(std::move(text));
}

}  // namespace zenk
