/*
 * Saves and loads the tree of regions and outlines, together with the font table. Nodes are
 * written depth first: tag, head, number of children, the children, and then the tail, so a tail
 * is read when everything below its node is already there. Both directions keep a stack of open
 * nodes instead of recursing, so deep nesting cannot exhaust the call stack. Pointers are stored
 * as numbers that depend on order, so writer and reader have to walk clumps, outlines and chop
 * points in the same sequence. What was read is handed to the caller only if nothing failed.
 */
#include "Engine/analysis/page_tree_file.h"

#include <algorithm>
#include <memory>
#include <unordered_set>
#include <utility>
#include <vector>

#include "Core/ocrclass/characters/font_statistics.h"
#include "Core/ocrclass/records/candidate.h"
#include "Core/ocrclass/records/chain_outline.h"
#include "Core/ocrclass/records/letter.h"
#include "Core/ocrclass/records/region.h"
#include "Core/ocrclass/records/text_line.h"
#include "Core/ocrclass/records/word_lattice.h"
#include "Engine/analysis/region_records.h"

namespace zenk {

namespace {

constexpr int TAG_BITS = 4, NODE_COUNT_BITS = 32;
enum NODE_TAG : u32 { OUTLINE_TAG = 1, REGION_TAG = 3 };

bool is_text(const POLY_BASE* node) {
  const POLY_REGN* region = as_region(node);
  return region && region->type == TEXT_REGN;
}

// An outline belongs to the group of the outline that it is a hole of; islands begin groups of their own.
bool begins_group(const POLY_BASE* parent, bool parent_begins_group) {
  // Groups alternate with depth: an outline below a region begins one, its hole does not, and an
  // island in the hole does again.
  return !as_outline(parent) || !parent_begins_group;
}

// --- Writing ---

bool is_written(const POLY_BASE& node) {
  // A node that is not written takes all that is below it out of the file. Outlines need an
  // outline or a text region as parent, so those at the top of the tree are left out.
  if (const POLY_REGN* region = as_region(&node)) return region->type != NOISE_REGN;
  return as_outline(&node) && (as_outline(node.parent) || is_text(node.parent));
}

// What is below a node, in the order of the file.
struct CHILDREN {
  std::vector<POLY_BASE*> nodes;
  std::vector<u32> of_clumps;  // how many of the first ones belong to each clump; the second list follows the first
};

void append_written(CHILDREN& children, const DLIST<POLY_BASE>& list, const std::unordered_set<POLY_BASE*>& taken) {
  for (POLY_BASE* node : list)
    if (is_written(*node) && !taken.contains(node)) children.nodes.push_back(node);
}

// The outlines of a clump stand together, so that a number is enough to find them again.
CHILDREN children_of(const POLY_REGN& region) {
  // Outlines of clumps come first, in the order of the two clump lists, then the remaining
  // children. With clumps of 2 and 1 outlines and 3 loose children there are 6 nodes, and
  // of_clumps is {2, 1}.
  CHILDREN children;
  std::unordered_set<POLY_BASE*> taken;
  for (const DLIST<CLUMP>* list : {&region.clumps, &region.aside_clumps}) {
    for (const CLUMP* clump : *list) {
      const std::size_t before = children.nodes.size();
      // An outline listed by two clumps is counted for the first one. Counting it twice would
      // shift the outlines of all later clumps when the file is read.
      for (POLY_STEP* outline : clump->outlines)
        if (outline->parent == &region && is_written(*outline) && taken.insert(outline).second)
          children.nodes.push_back(outline);
      children.of_clumps.push_back(static_cast<u32>(children.nodes.size() - before));
    }
  }
  append_written(children, region.children, taken);
  return children;
}

// Numbers the chop points of an outline and its holes.
void number_chops(PAGE_PASS& pass, const POLY_STEP& outline) {
  PAGE_PASS::CHOP_PLACE place;
  const auto add = [&](const POLY_STEP& member) {
    for (const CHOP_PT* chop : member.chops) {
      if (!place.group) place.group = chop;
      ++place.index;
      pass.chops[chop] = place;
    }
  };
  add(outline);
  for (const POLY_BASE* child : outline.children)
    if (const POLY_STEP* hole = as_outline(child)) add(*hole);
}

// The index starts again at 0 in each list, while the outline counts run on over both. Regions
// nested in this one use the same map, so it has to be filled after they are done, right before
// the tail.
void place_clumps(PAGE_PASS& pass, const POLY_REGN& region, const std::vector<u32>& outlines) {
  pass.clumps.clear();
  std::size_t i = 0;
  for (const DLIST<CLUMP>* list : {&region.clumps, &region.aside_clumps}) {
    u32 index = 0;
    for (const CLUMP* clump : *list) pass.clumps[clump] = {list, index++, outlines[i++]};
  }
  pass.words = &region.words;
}

// Walks the tree without recursion: what is still to be written stands on `open`, the next one last.
class TREE_WRITER {
 public:
  explicit TREE_WRITER(PAGE_PASS& pass) : pass_(pass) {}

  void write(const DLIST<POLY_BASE>& nodes) {
    CHILDREN top;
    append_written(top, nodes, {});
    push(top.nodes, false);
    while (!open_.empty() && !pass_.failed()) {
      // Has to be a copy: begin() pushes onto the stack, which can move its entries.
      const OPEN next = open_.back();
      open_.pop_back();
      next.children_done ? end(*next.node) : begin(next);
    }
  }

 private:
  struct OPEN {
    POLY_BASE* node;
    bool begins_group;
    bool children_done;
  };

  void push(const std::vector<POLY_BASE*>& nodes, bool below_group) {
    // The count is written even when it is 0. The nodes are then pushed in reverse, so that the
    // first one lies on top and is written first.
    pass_.stream.write_bits(static_cast<u32>(nodes.size()), NODE_COUNT_BITS);
    for (std::size_t i = nodes.size(); i-- > 0;)
      open_.push_back({nodes[i], begins_group(nodes[i]->parent, below_group), false});
  }

  void begin(const OPEN& next) {
    // The node goes back below its children, marked as done, so that its tail is written after all
    // of theirs.
    open_.push_back({next.node, next.begins_group, true});
    CHILDREN children;
    if (POLY_STEP* outline = as_outline(next.node)) {
      pass_.stream.write_bits(OUTLINE_TAG, TAG_BITS);
      outline_head(pass_, *outline);
      // Holes write their tails before their outline does, so the whole group must have its
      // numbers before the first of them.
      if (next.begins_group) number_chops(pass_, *outline);
      append_written(children, outline->children, {});
    } else {
      POLY_REGN& region = *as_region(next.node);
      pass_.stream.write_bits(REGION_TAG, TAG_BITS);
      region_head(pass_, region);
      children = children_of(region);
      of_clumps_.push_back(std::move(children.of_clumps));
    }
    push(children.nodes, next.begins_group);
  }

  void end(POLY_BASE& node) {
    if (POLY_STEP* outline = as_outline(&node)) return outline_tail(pass_, *outline);
    POLY_REGN& region = *as_region(&node);
    // Regions end in the reverse order of their beginning, so the last entry is the one of this
    // region.
    place_clumps(pass_, region, of_clumps_.back());
    of_clumps_.pop_back();
    region_tail(pass_, region);
  }

  PAGE_PASS& pass_;
  std::vector<OPEN> open_;
  std::vector<std::vector<u32>> of_clumps_;  // of the regions on `open_`
};

// --- Reading ---

// Turns the numbers of chop points into links. Those of this group lie from `first` on.
void link_chops(PAGE_PASS& pass, POLY_STEP& outline, std::size_t first) {
  if (pass.links.size() == first) return;
  // Slot 0 is null, so that the number 0 links nowhere and the others count from 1.
  std::vector<CHOP_PT*> group{nullptr};
  group.insert(group.end(), outline.chops.begin(), outline.chops.end());
  for (POLY_BASE* child : outline.children)
    if (POLY_STEP* hole = as_outline(child)) group.insert(group.end(), hole->chops.begin(), hole->chops.end());
  // Stops at `first`: the links before it belong to groups further out that are not complete yet.
  // With 5 points in the group the numbers 0 to 5 are valid, and 6 fails before it is used as an
  // index.
  for (; pass.links.size() > first; pass.links.pop_back()) {
    const auto [chop, partner, next] = pass.links.back();
    if (partner >= group.size() || next >= group.size()) return pass.stream.fail("a cut leads to no chop point");
    chop->partner = group[partner];
    chop->next_chop = group[next];
  }
}

// Gives each letter its end clump. Numbers that lead beyond the list mean its end.
void link_letters(PAGE_PASS& pass, const DLIST<CLUMP>& list) {
  // Far more than can end at one clump of a page; each one that ends there makes the others slower to delete.
  constexpr std::size_t MOST_ENDS = 1000;
  const std::vector<CLUMP*> clumps(list.begin(), list.end());
  for (std::size_t i = 0; i < clumps.size(); ++i) {
    for (LETTER_REC* letter : clumps[i]->letters) {
      // With 5 clumps, a letter at index 3 that spans 4 would end at 7; its count is cut to 2 and
      // it gets no end clump. Ending exactly at 5 is valid and also means none.
      const std::size_t end = i + letter->clump_count;
      if (end > clumps.size()) letter->clump_count = static_cast<u16>(clumps.size() - i);
      if (end == i || end >= clumps.size()) continue;
      letter_set_end_clump(*letter, clumps[end]);
      if (clumps[end]->ending_letters.size() > MOST_ENDS) return pass.stream.fail("too many letters end at one place");
    }
  }
}

// Until now `measure` has held the number of outlines that belong to the clump. They are dealt out
// from the head of the children, across both lists as children_of laid them down, and the field is
// cleared for its proper use. It must therefore run once, with all children attached.
void link_outlines(POLY_REGN& region) {
  POLY_BASE* next = region.children.front();
  for (const DLIST<CLUMP>* list : {&region.clumps, &region.aside_clumps}) {
    for (CLUMP* clump : *list) {
      for (i32 left = static_cast<i32>(clump->measure); left > 0 && next; next = region.children.get_next(next))
        if (POLY_STEP* outline = as_outline(next)) clump->outlines.push_back(outline), --left;
      clump->measure = 0;
    }
  }
}

// The first line that holds the box.
LINE_REC* line_of(const DLIST<LINE_REC>& lines, const I2BOX& box) {
  for (LINE_REC* line : lines)
    if (line->box.contains(box)) return line;
  return nullptr;
}

void link_words(PAGE_PASS& pass, POLY_REGN& region) {
  constexpr i64 MOST_COMPARISONS = 100'000'000;  // of a word's box with those of lines
  // Checked before the work starts, since line_of may compare each word with all lines. The
  // product is formed in 64 bits, where a 32 bit one could overflow.
  if (static_cast<i64>(region.words.size()) * region.lines.size() > MOST_COMPARISONS)
    return pass.stream.fail("a region has too many words and lines");
  const std::vector<WORD_REC*> words(region.words.begin(), region.words.end());
  CLUMP* clump = region.clumps.front();
  for (std::size_t i = 0; i < words.size(); ++i) {
    WORD_REC& word = *words[i];
    for (WORD_ALT* alternative : word.alternatives) {
      // `rank` arrives as the number of words that the alternative spans. At word 2 of 4 a rank of
      // 3 is cut to next = 4: the last word is words[3], and null stands for the word behind it.
      const std::size_t next = std::min(i + alternative->rank, words.size());
      alternative->first_word = &word;
      alternative->last_word = words[next - 1];
      alternative->rank = std::min<u8>(alternative->rank, 127);
      word_alt_move(*alternative, next < words.size() ? words[next] : nullptr);
    }
    if (word.clump_count <= 0) continue;
    // Words hold only a number of clumps, so one cursor runs through the list for all of them. For
    // clumps a, b, space, c and counts 2 and 1, the first word goes from a up to the space; the
    // space is then skipped, and the second word begins at c and ends at null.
    word.first_clump = clump;
    for (i32 left = word.clump_count; left > 0 && clump; --left) clump = region.clumps.get_next(clump);
    word.end_clump = clump;
    while (clump && clump_space_kind(*clump)) clump = region.clumps.get_next(clump);
    word.line = line_of(region.lines, word.box);
  }
}

void link_region(PAGE_PASS& pass, POLY_REGN& region) {
  for (LINE_REC* line : region.lines) line->region = &region;
  link_letters(pass, region.clumps);
  link_letters(pass, region.aside_clumps);
  link_outlines(region);
  link_words(pass, region);
}

// Reads a tree without recursion: the nodes whose end is still to come stand on `open`, the innermost last.
class TREE_READER {
 public:
  explicit TREE_READER(PAGE_PASS& pass) : pass_(pass) {}

  void read(POLY_LIST& nodes) {
    for (u32 count = read_count(); count > 0 && !pass_.failed(); --count)
      read_node(pass_.stream.read_bits(TAG_BITS), nodes);
  }

  // One node with all that is below it.
  void read_node(u32 tag, POLY_LIST& nodes) {
    begin(tag);
    while (!open_.empty() && !pass_.failed()) {
      if (open_.back().children_left > 0) {
        // Counted down before begin(), which may push and so move the entries of the stack.
        --open_.back().children_left;
        begin(pass_.stream.read_bits(TAG_BITS));
      } else {
        end(nodes);
      }
    }
  }

 private:
  struct OPEN {
    // Owned here until the node is complete; when reading fails, the open nodes are released
    // together with the stack.
    std::unique_ptr<POLY_BASE> node;
    u32 children_left;
    bool begins_group;
    std::size_t first_link;
  };

  u32 read_count() { return pass_.read_count(NODE_COUNT_BITS, TAG_BITS); }

  void begin(u32 tag) {
    const OPEN* above = open_.empty() ? nullptr : &open_.back();
    // Must be settled before the push below, which can make `above` invalid.
    const bool group = begins_group(above ? above->node.get() : nullptr, above && above->begins_group);
    std::unique_ptr<POLY_BASE> node;
    bool has_children = false;
    if (tag == OUTLINE_TAG) {
      auto outline = std::make_unique<POLY_STEP>();
      has_children = outline_head(pass_, *outline);
      node = std::move(outline);
    } else if (tag == REGION_TAG) {
      auto region = std::make_unique<POLY_REGN>();
      has_children = region_head(pass_, *region);
      node = std::move(region);
    } else {
      return;  // such a node has no content
    }
    const u32 children = has_children ? read_count() : 0;
    // Remembers how many links were pending before the children, so that the end of the group
    // resolves its own and no others.
    open_.push_back({std::move(node), children, group, pass_.links.size()});
  }

  void end(POLY_LIST& nodes) {
    OPEN done = std::move(open_.back());
    open_.pop_back();
    if (POLY_STEP* outline = as_outline(done.node.get())) {
      outline_tail(pass_, *outline);
      // The links of a hole wait for the outline around it, since its cuts may lead to points that
      // are not read yet.
      if (done.begins_group && !pass_.failed()) link_chops(pass_, *outline, done.first_link);
    } else {
      POLY_REGN& region = *as_region(done.node.get());
      region_tail(pass_, region);
      if (!pass_.failed()) link_region(pass_, region);
    }
    if (pass_.failed()) return;
    POLY_BASE* node = done.node.release();
    if (open_.empty()) return nodes.append_at_end(node);
    // The box in the file holds what is below it already.
    POLY_BASE& parent = *open_.back().node;
    parent.children.append_at_end(node);
    node->parent = &parent;
    // At least one more than the highest child, never less than before, and held at 255 to fit the
    // byte: a child of height 2 raises a parent of 0 to 3.
    parent.height = static_cast<u8>(std::clamp(node->height + 1, i32{parent.height}, 255));
  }

  PAGE_PASS& pass_;
  std::vector<OPEN> open_;
};

bool has_plain_boxes(const SCHEMA& in_file) {
  const SCHEMA& own = outline_tree_schema();
  // The size is tested first, because the schema of a file may have fewer records than this
  // program knows.
  return in_file.size() > BOX_RECORD && in_file[POINT_RECORD] == own[POINT_RECORD] &&
         in_file[BOX_RECORD] == own[BOX_RECORD];
}

template <class T>
void drop(PAGE_PASS& pass) {
  T record;
  fields(pass, record);
}

}  // namespace

bool PAGE_PASS::drop_record(int type) {
  // Chop points that are dropped leave links to objects that die here. Cutting the list back to
  // its old length keeps link_chops from writing through them.
  const std::size_t before = links.size();
  POLY_LIST nodes;
  switch (type) {
    case CHOP_RECORD:
      drop<CHOP_PT>(*this);
      break;
    case CHOICE_RECORD:
      drop<CHOICE>(*this);
      break;
    case CLUMP_RECORD:
      drop<CLUMP>(*this);
      break;
    case OUTLINE_RECORD:
      TREE_READER(*this).read_node(OUTLINE_TAG, nodes);
      break;
    case REGION_RECORD:
      TREE_READER(*this).read_node(REGION_TAG, nodes);
      break;
    default:
      return false;
  }
  links.resize(std::min(before, links.size()));
  return true;
}

int outline_list_write(PAGE_PASS& pass, const DLIST<POLY_BASE>& nodes) {
  TREE_WRITER(pass).write(nodes);
  return pass.failed() ? -1 : 0;
}

int outline_list_read(PAGE_PASS& pass, DLIST<POLY_BASE>& nodes) {
  POLY_LIST read;
  TREE_READER(pass).read(read);
  if (pass.failed()) return -1;
  nodes.append_list(read);
  return 0;
}

int outline_list_skip(PAGE_PASS& pass) {
  POLY_LIST dropped;
  return outline_list_read(pass, dropped);
}

int fontstat_table_write(PAGE_PASS& pass, const FONTSTAT_TABLE& table) {
  i32 count = table.count();
  classind_serialize(table.classes, pass.stream);
  FIELDS(pass, FONT_TABLE_RECORD).number(16, count);
  // Slot 0 is no font and is not written; the reader puts an empty one in its place. A count of 3
  // is thus followed by two fonts.
  for (std::size_t i = 1; i < table.fonts.size(); ++i) fields(pass, *table.fonts[i]);
  return pass.failed() ? -1 : 0;
}

int fontstat_table_read(PAGE_PASS& pass, FONTSTAT_TABLE& table) {
  FONTSTAT_TABLE read;
  u16 count = 0;
  if (classind_deserialize(read.classes, pass.stream) < 0) pass.stream.fail("its character classes are wrong");
  FIELDS f(pass, FONT_TABLE_RECORD);
  f.number(16, count);
  f.end();
  if (count > 0) read.fonts.emplace_back();
  for (; count > 1 && !pass.failed(); --count) {
    const u64 begin = pass.stream.position();
    read.fonts.push_back(std::make_unique<FONTSTAT>());
    fields(pass, *read.fonts.back());
    pass.check_length(begin);
  }
  if (pass.failed()) return -1;
  // The caller's table is replaced only now, so a failed read leaves it as it was.
  table = std::move(read);
  return 0;
}

int fontstat_table_skip(PAGE_PASS& pass) {
  FONTSTAT_TABLE dropped;
  return fontstat_table_read(pass, dropped);
}

int save_outline_tree(const char* file, const DLIST<POLY_BASE>& nodes, const FONTSTAT_TABLE& fonts, u32 letter_filter) {
  PAGE_PASS pass(PAGE_PASS::WRITING);
  pass.letter_filter = letter_filter;
  // The order is that of the file, and the first failure ends the chain. Closing counts as a step
  // of its own, since it can fail after all writes seemed to succeed.
  const bool done = serialize_schema(file, outline_tree_schema(), pass.stream) == 0 &&
                    outline_list_write(pass, nodes) == 0 && fontstat_table_write(pass, fonts) == 0 &&
                    pass.stream.close() == 0;
  if (!done) return file_failure(file, pass.failed() ? pass.stream.reason() : "it cannot be written");
  return 0;
}

int load_outline_tree(const char* file, DLIST<POLY_BASE>& nodes, FONTSTAT_TABLE* fonts) {
  PAGE_PASS pass(PAGE_PASS::READING);
  POLY_LIST read;
  deserialize_schema(file, pass.stream, pass.schema);
  // Has to be known before the first node is read, as it decides how points and boxes are taken
  // from the file.
  pass.plain_boxes = has_plain_boxes(pass.schema);
  outline_list_read(pass, read);
  // A file without a font table leaves the caller's fonts unchanged. When the caller wants none,
  // the table is still read and thrown away, so that damage in it is noticed.
  if (schema_has_field(pass.schema, FONT_TABLE_RECORD, 0))
    fonts ? fontstat_table_read(pass, *fonts) : fontstat_table_skip(pass);
  // Tested once for all steps; until here the nodes are in a local list, so a failure adds nothing
  // to the caller's.
  if (pass.failed()) return file_failure(file, pass.stream.reason());
  nodes.append_list(read);
  return 0;
}

void region_words_recount(POLY_REGN& region) {
  for (WORD_REC* word : region.words) {
    // Words that were given no clumps have nothing to count or to number again.
    if (!word->first_clump) continue;
    word_count_letters(*word, region.clumps);
    letters_resequence(word->first_clump, word->end_clump, region.clumps);
  }
}

}  // namespace zenk
