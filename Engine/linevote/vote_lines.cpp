/*
 * Settles the rule lines of one page in place: the page's own line list is both input and result.
 * A page with a PDF input image takes over the engine's lines directly, has them snapped and
 * merged, and is sorted; other pages go through end correction and the vote. Both ways add box
 * sides and finish by merging double lines. Around this, thresholds switch on pictures and saved
 * copies, for which the engine's lines and the state before the vote are gathered while the page
 * is still unchanged.
 */
#include "Engine/linevote/vote_lines.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "Engine/linevote/double_lines.h"
#include "Engine/linevote/line_dump.h"
#include "Engine/linevote/line_post_processor.h"
#include "Engine/linevote/line_voter.h"
#include "Engine/linevote/page_lines.h"
#include "Engine/pparse/rules/page_line_merging.h"
#include "thresholds/layer_thresholds.h"

namespace zenk {

namespace {

enum SAVED : u32 { OF_IMAGE = 1, OF_ENGINE = 2, VOTED = 4 };

// A file name that is set asks for its output by itself, without the matching bit in
// save_lines_flag.
u32 save_mask() {
  return static_cast<u32>(save_lines_flag) | (save_lines_img.is_set() ? u32{OF_IMAGE} : 0) |
         (save_lines_orv.is_set() ? u32{OF_ENGINE} : 0) | (save_lines_vote.is_set() ? u32{VOTED} : 0);
}

// "FOLDER/NAME", or the page's own name with an ending that says what it is.
void save(const CPage& page, const CPage& lines, const ARRAY_THRESHOLD& name, const char* ending) {
  const std::string_view path = page.GetPathName() ? page.GetPathName() : "page";
  std::string folder = save_lines_dir.value;
  if (!folder.empty() && folder.back() != '/') folder += '/';
  // A name that is set is used as it stands, without the ending. Otherwise "a/b.png" becomes
  // "b.png" plus the ending; in a path without a slash, npos + 1 wraps to 0 and the whole name
  // stays.
  save_lines(folder + (name.is_set() ? name.value : std::string(path.substr(path.find_last_of('/') + 1)) + ending),
             lines);
}

void show(const CPage& page, const char* title) {
  if (postprocess_display_linevoting) display_lines(page, title);
}

// Two sets of lines in one picture: those that both have are drawn double.
void compare(const CPage& page, const CPage& other, const char* title) {
  CPage both;
  if (const CImage* image = page.GetImage(IMAGE_PAGE_PARSE)) both.Attach(IMAGE_PAGE_PARSE, image->Clone());
  for (int i = 0; i < page.LineCount(); ++i) both.InsertLine(-1, page.Line(i));
  for (int i = 0; i < other.LineCount(); ++i) {
    RLINE line = other.Line(i);
    line.style = 2;
    both.InsertLine(-1, line);
  }
  display_lines(both, title);
}

// Level lines first, from the lowest up; then upright ones from the right.
void sort_lines(CPage& page) {
  std::vector<RLINE> lines;
  for (int i = 0; i < page.LineCount(); ++i) lines.push_back(page.Line(i));
  std::ranges::stable_sort(lines, {}, [](const RLINE& l) {
    const bool is_level = std::abs(l.x2 - l.x1) > std::abs(l.y2 - l.y1);
    // False sorts before true, which puts level lines first. The negated place turns the order
    // round: level lines at 900 and 100 get -900 and -100, so the one at 900 leads.
    return std::pair(!is_level, is_level ? -l.y1 : -l.x1);
  });
  for (std::size_t i = 0; i < lines.size(); ++i) page.SetLine(static_cast<int>(i), lines[i]);
}

void vote_on_scan(CPage& page, const DLIST<POLY_BASE>& tree, std::span<POLY_REGN* const> nontext_blocks,
                  const u8* palette) {
  show(page, "Lines before LinePostProcessor");
  LinePostProcessor ends(page);
  ends.Run();
  ends.write_back();
  show(page, "Lines after LinePostProcessor");
  merge_double_lines(page);  // lines so near to each other would pass for one that was found twice
  // The sides have to be in the page before the voter runs, or they would take no part in the
  // vote.
  add_box_sides(page, nontext_blocks);
  // At 0 or below, the page keeps its corrected lines and the box sides, and nothing of the engine
  // is added.
  if (postprocess_Lines_LineVoting > 0) {
    CLineVoter voter(page);
    voter.Run(tree, palette);
    voter.write_back(page);
  }
  show(page, "Lines after LineVoter");
}

}  // namespace

RECERR vote_lines(CPage& page, DLIST<POLY_BASE>& outline_tree, std::span<POLY_REGN* const> nontext_blocks,
                  const u8* palette) {
  const u32 saved = save_mask();
  if (saved & (OF_IMAGE | OF_ENGINE) || postprocess_displaylines_ImgVsOrvel) {
    CPage of_engine;
    engine_lines_to_page(outline_tree, of_engine, palette);
    if (saved & OF_ENGINE) save(page, of_engine, save_lines_orv, ".engine-lines");
    if (postprocess_displaylines_ImgVsOrvel) compare(page, of_engine, "Img vs Orvel lines");
  }
  // Stays empty unless the picture at the end is wanted; the copy must be made before either
  // branch changes the page.
  CPage before;
  if (postprocess_displaylines_BeforeVsAfter)
    for (int i = 0; i < page.LineCount(); ++i) before.InsertLine(-1, page.Line(i));

  if (page.GetImage(IMAGE_PDF_INPUT) && page.GetImage(IMAGE_PAGE_PARSE)) {
    for (const POLY_BASE* node : outline_tree) insert_engine_lines(page, *node, palette);
    drawn_lines::snap_line_ends(PIXELS(*page.GetImage(IMAGE_PAGE_PARSE)), page, outline_tree);
    drawn_lines::merge_line_pieces(page, page.GetImage(IMAGE_PAGE_PARSE)->x_res);
    // Added after the pieces are merged, so that step does not see the sides, but before sorting,
    // so they are put in order with the rest.
    add_box_sides(page, nontext_blocks);
    sort_lines(page);
  } else {
    vote_on_scan(page, outline_tree, nontext_blocks, palette);
  }
  // On a scan this is the second pass, needed because the vote may have moved lines next to each
  // other or added new ones.
  merge_double_lines(page);
  show(page, "Lines after find_and_create_double_lines");
  if (_save_linesthr.is_set()) write_rulerline_xml(_save_linesthr.value, page);
  if (saved & VOTED) save(page, page, save_lines_vote, ".voted-lines");
  if (postprocess_displaylines_BeforeVsAfter) compare(page, before, "Before vs After VoteLines");
  return ERR_OK;
}

void save_image_lines(const PIXELS& image) {
  if (!(save_mask() & OF_IMAGE)) return;
  const CImage* pixels = image.get_cimage();
  // Without an image or a parent page nothing is saved. The page serves twice, for the file's name
  // and for its lines.
  if (const CPage* page = pixels ? pixels->GetParentPage() : nullptr)
    save(*page, *page, save_lines_img, ".image-lines");
}

}  // namespace zenk
