/*
 * Turns the tags of a textual PDF page into paragraphs, tables, figures and groups. add_letters
 * hands the letters to blocks by their tag numbers, letters_run_on checks that they come in
 * reading order and settles boxes and shapes, and add_figures then makes one figure record for
 * each section. The steps must keep this order, as the later ones use the maps and boxes that
 * add_letters fills. When project_tags_to_zones returns false, the records may already be partly
 * filled.
 */
#include "Engine/tagged/tag_projection.h"

#include <algorithm>
#include <span>
#include <unordered_map>

#include "Engine/tagged/tagged_views.h"
#include "host/image/image.h"
#include "host/page/page.h"
#include "host/page/pdf_info.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {
namespace {

// The tags of a layout name some hundred blocks, with some hundred lines and cells. Steps that compare each with each
// stay quick up to here.
constexpr std::size_t MOST_BLOCKS = 2000, MOST_LINES = 5000;

// Right and bottom lie one past the letter: one at 10 that is 20 wide ends at 30.
tagRECT box_of(const LETTER& letter) {
  return {letter.left, letter.top, letter.left + letter.width, letter.top + letter.height};
}

bool is_turned(const LETTER& letter) {
  const u32 direction = letter.marks & MARK_DIRECTION;
  return direction == MARK_TURNED_LEFT || direction == MARK_TURNED_RIGHT;
}

// Raised marks and the feet of the line above reach a little into a line.
bool stand_in_one_line(const tagRECT& a, const tagRECT& b) {
  // More than half of the lower height must be shared. For heights of 20 and 12, 7 common rows are
  // enough and 6 are not.
  return 2 * (std::min(a.bottom, b.bottom) - std::max(a.top, b.top)) > std::min(a.height(), b.height());
}
// Letters that overlap may come in any order: accents, and what is set close.
bool runs_back(const tagRECT& last, const tagRECT& next) {
  // The next letter must lie wholly to the left in the same line, so the step to the start of a
  // new line does not count.
  return stand_in_one_line(last, next) && last.left >= next.right;
}

class PROJECTION {
 public:
  PROJECTION(TaggedPdfParse& parse, std::span<PDF_TAG> tags) : parse_(parse), tags_(tags) {}

  // False when a letter has no tag that could be a block.
  bool add_letters(std::vector<LETTER>& letters) {
    // Letters with the same tag in a row reuse the block without a new search. Its pointers stay
    // good while the deques and maps grow.
    const PDF_TAG* last = nullptr;
    BLOCK block;
    tagRECT last_box;
    std::size_t lines = 0;
    bool any = false;
    for (LETTER& letter : letters) {
      // These do not count as letters at all, so a page that has no others fails.
      if (is_turned(letter) || letter.width == 0 || letter.height == 0) continue;
      any = true;
      const tagRECT box = box_of(letter);
      // Comes before the look at the tag, so a letter at the far edges without a tag does not make
      // the page fail.
      if (box.right >= parse_.width || box.bottom >= parse_.height) continue;
      // Tags are numbered from 1, and 0 stands for none.
      if (letter.zone == 0 || letter.zone > tags_.size()) return false;
      PDF_TAG& tag = tags_[letter.zone - 1u];
      if (&tag != last && !find_block(tag, box, block)) return false;
      // A new tag counts as a new line even in the same rows, so cells side by side count one by
      // one. For the first letter the tag differs from null, and the unset last_box is not read.
      lines += &tag != last || !share_rows(last_box, box);
      last = &tag, last_box = box;
      // Changes the letter in the caller's list.
      if (tag.is_marked) letter.attributes |= LETTER_UNDERLINED;
      if (block.paragraph)
        add(*block.paragraph, box);
      else if (block.table)
        add(*block.table, tag, box);
      else
        *block.figure = united(*block.figure, box);
    }
    return any && lines <= MOST_LINES && parse_.paragraphs.size() + parse_.tables.size() <= MOST_BLOCKS;
  }

  // Also boxes of paragraphs and tables are final after this.
  bool letters_run_on() {
    // Stops at the first block that fails, so after false the blocks behind it have no shape yet.
    return std::ranges::all_of(parse_.paragraphs, [](TAG_PARA& p) { return runs_on(p); }) &&
           std::ranges::all_of(parse_.tables, [this](TAG_TABLE& t) { return runs_on(t); });
  }

  // Puts the figures of each section together, also those that hold no letter.
  void add_figures() {
    std::unordered_map<u32, std::vector<tagRECT>> sections;
    std::vector<u32> order;
    for (const PDF_TAG& tag : tags_) {
      if (tag.type == PDF_TAG::PARAGRAPH || tag.type == PDF_TAG::TABLE) continue;
      // The search finds a table only if letters made one. The tag then goes on below, so its box
      // is also counted among the figures of the section.
      if (const auto table = tables_.find(tag.element); table != tables_.end() && tag.type == PDF_TAG::CONTAINER_TABLE)
        table->second->is_container = true;
      tagRECT box = NO_BOX;
      if (tag.has_box && is_on_page(tag.box)) box = tag.box;
      if (const auto letters = figures_.find(tag.element); letters != figures_.end() && is_on_page(letters->second))
        box = united(box, letters->second);
      // Neither the tag nor its letters gave a place on the page.
      if (box == NO_BOX) continue;
      box = clamped(box);
      const u32 section = section_of(tag);
      // Keeps the sections in the order of their first figure, which the map does not.
      if (!sections.contains(section)) order.push_back(section);
      sections[section].push_back(box);
      if (TAG_GROUP* group = group_of(tag)) group->box = united(group->box, box);
    }
    // The groups have already grown by the figures here, even if no figure record follows.
    if (figures_.size() > MOST_BLOCKS) return;
    for (const u32 section : order) {
      TAG_FIGURE& figure = parse_.figures.emplace_back();
      figure.section = section;
      // Made of the single boxes, so the room between the figures of a section is not part of the
      // shape.
      figure.shape = SSFT_Shape(sections[section]);
      figure.box = figure.shape.GetBoundRectangle();
      if (figure.shape.IsEmpty()) parse_.figures.pop_back();
    }
  }

 private:
  // One of them, where a letter goes.
  struct BLOCK {
    TAG_PARA* paragraph = nullptr;
    TAG_TABLE* table = nullptr;
    tagRECT* figure = nullptr;
  };

  bool is_on_page(const tagRECT& box) const {
    // Boxes without width or height pass, but NO_BOX does not, as its left is greater than its
    // right.
    return box.left <= box.right && box.top <= box.bottom && box.right >= 0 && box.bottom >= 0 &&
           box.left < parse_.width && box.top < parse_.height;
  }
  tagRECT clamped(const tagRECT& box) const {
    return {std::max(box.left, 0), std::max(box.top, 0), std::min(box.right, parse_.width - 1),
            std::min(box.bottom, parse_.height - 1)};
  }

  // From 1 in the order in which they come; 0 outside of all.
  u32 section_of(const PDF_TAG& tag) {
    // The size is taken before the new entry goes in, so the first section gets 1. A known section
    // keeps its number.
    return tag.section == 0 ? 0 : sections_.try_emplace(tag.section, sections_.size() + 1).first->second;
  }
  TAG_GROUP* group_of(const PDF_TAG& tag) {
    if (tag.group == 0) return nullptr;
    const auto [found, is_new] = groups_.try_emplace(tag.group);
    // A new entry holds null until it is set here. The pointer may be kept because groups is a
    // deque.
    if (is_new) {
      found->second = &parse_.groups.emplace_back();
      found->second->key = tag.group;
    }
    return found->second;
  }

  bool find_block(PDF_TAG& tag, const tagRECT& letter, BLOCK& block) {
    block = {};
    switch (tag.type) {
      case PDF_TAG::PARAGRAPH: {
        // Found by element, so several tags can lead to the same paragraph.
        const auto [found, is_new] = paragraphs_.try_emplace(tag.element);
        if (is_new) found->second = &start_block(parse_.paragraphs.emplace_back(), tag);
        block.paragraph = found->second;
        return true;
      }
      case PDF_TAG::TABLE:
      case PDF_TAG::CONTAINER_TABLE: {
        const auto [found, is_new] = tables_.try_emplace(tag.element);
        if (is_new) {
          found->second = &start_block(parse_.tables.emplace_back(), tag);
          // A box off the page is struck from the tag itself. The table then grows by its letters
          // in add, and add_figures passes over that box too.
          tag.has_box = tag.has_box && is_on_page(tag.box);
          found->second->box = tag.has_box ? tag.box : letter;
        }
        block.table = found->second;
        return true;
      }
      case PDF_TAG::FIGURE:
        block.figure = &figures_.try_emplace(tag.element, NO_BOX).first->second;
        return true;
      default:
        return false;
    }
  }
  template <class RECORD>
  RECORD& start_block(RECORD& record, const PDF_TAG& tag) {
    record.key = tag.element;
    record.section = section_of(tag);
    record.group = group_of(tag);
    // Paragraphs and tables share this counter, so their numbers show which came first.
    record.order = parse_.next_order--;
    return record;
  }

  static void add(TAG_PARA& paragraph, const tagRECT& letter) {
    paragraph.box = united(paragraph.box, letter);
    paragraph.letters.push_back(letter);
  }
  void add(TAG_TABLE& table, const PDF_TAG& tag, const tagRECT& letter) {
    if (!tag.has_box) table.box = united(table.box, letter);
    table.letters.push_back(letter);
    // Keeps the index of the cell, not a pointer, as the vector may move its cells when it grows.
    // For a new cell the size is the index that it is about to get.
    const auto [cell, is_new] = cells_.try_emplace(&table).first->second.try_emplace(tag.cell, table.cells.size());
    if (is_new)
      table.cells.push_back({tag.cell, letter});
    else
      table.cells[cell->second].box = united(table.cells[cell->second].box, letter);
  }

  static void grow_group(TAG_BLOCK& block) {
    if (block.group) block.group->box = united(block.group->box, block.box);
  }

  static bool runs_on(TAG_PARA& paragraph) {
    // One step back is enough to give up the whole page, not just this paragraph.
    for (std::size_t i = 1; i < paragraph.letters.size(); ++i)
      if (runs_back(paragraph.letters[i - 1], paragraph.letters[i])) return false;
    paragraph.shape = SSFT_Shape(paragraph.box);
    grow_group(paragraph);
    return true;
  }

  // Cells come one after the other, and a letter never goes back to an earlier one.
  bool runs_on(TAG_TABLE& table) const {
    // Moves forward only. If letters come from cell A, then B, then A again, the last one is not
    // found in B or any later cell, and the table fails unless the boxes overlap there.
    std::size_t cell = 0;
    for (std::size_t i = 0; i < table.letters.size(); ++i) {
      const tagRECT& letter = table.letters[i];
      const std::size_t last_cell = cell;
      while (cell < table.cells.size() && !lies_inside(letter, table.cells[cell].box)) ++cell;
      if (cell == table.cells.size()) return false;
      // The first letter of a cell is not compared with the one before, as a new cell may well
      // begin higher up or farther left.
      if (cell != last_cell || i == 0) continue;
      const tagRECT& last = table.letters[i - 1];
      // Up and to the left at once. A jump up to the right passes, as from the foot of one column
      // to the top of the next.
      const bool goes_up =
          !share_rows(last, letter) && last.left > letter.left && letter.bottom - last.top < letter.height() / 3;
      if (goes_up || runs_back(last, letter)) return false;
    }
    tagRECT cells = NO_BOX;
    for (const TAG_TABLE::CELL& c : table.cells) cells = united(cells, c.box);
    // A box that does not hold all cells is replaced by their bounds, not united with them.
    table.box = clamped(lies_inside(cells, table.box) ? table.box : cells);
    table.shape = SSFT_Shape(table.box);
    grow_group(table);
    return true;
  }

  TaggedPdfParse& parse_;
  const std::span<PDF_TAG> tags_;
  std::unordered_map<u64, u32> sections_;
  std::unordered_map<u64, TAG_GROUP*> groups_;
  std::unordered_map<u64, TAG_PARA*> paragraphs_;
  std::unordered_map<u64, TAG_TABLE*> tables_;
  std::unordered_map<u64, tagRECT> figures_;  // the boxes of their letters
  std::unordered_map<const TAG_TABLE*, std::unordered_map<u64, std::size_t>> cells_;
};

}  // namespace

bool project_tags_to_zones(TaggedPdfParse& parse, const PIXELS& image) {
  const CImage* const picture = image.get_cimage();
  CPage* const page = picture ? picture->GetParentPage() : nullptr;
  if (!page || !page->isTextualPdf()) return false;
  u32 attributes = 0, count = 0;
  PDF_TAG* tags = nullptr;
  // A page without the tagged flag is given up before its tags are asked for.
  if (ImfGetAttribsFromPdfInfo(page->GetPdfInfo(), attributes) != ERR_OK || !(attributes & PDF_IS_TAGGED)) return false;
  if (ImfGetTagsFromPdfInfo(page->GetPdfInfo(), tags, count) != ERR_OK || count == 0) return false;

  parse.image = &image;
  // Must be set before the letters are added, as they are checked against the size of the page.
  parse.width = image.x_size(), parse.height = image.y_size();
  PROJECTION projection(parse, {tags, count});
  if (!projection.add_letters(page->GetPdfLetters()->letters()) || !projection.letters_run_on()) return false;
  projection.add_figures();
  if (pparse_PDF_tagged_debugdetailwin) show_tagged_blocks(parse, "Tag info projected to zones");
  return true;
}

}  // namespace zenk
