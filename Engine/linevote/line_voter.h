// Decides which rule lines a page has, out of those that the host found in its image and those of the engine's regions.
//
// Lines of one direction that lie on one straight line are a group. Within the groups the lines of the page move onto
// those of the engine, take over their ends, and get new ones where the engine alone has seen a rule: dashed and dotted
// ones above all. All work is done on lines that are turned along themselves, so that both directions share it.
#pragma once

#include <array>
#include <optional>
#include <vector>

#include "Engine/linevote/oriented_line.h"

namespace zenk {

struct POLY_BASE;
template <class T>
class DLIST;

struct VOTER_LINE {
  enum STATE : u32 { OF_PAGE = 1, OF_ENGINE = 2 };  // only those of the page reach it

  RLINE line;  // oriented
  STATE state = OF_PAGE;
};

// Where another line crosses one.
struct LINE_CROSSING {
  i32 along = 0;
  u16 width = 0;  // of the other line
};

class CLineVoter {
 public:
  explicit CLineVoter(const CPage& page);

  // Takes the page's lines and the engine's, and votes. The page keeps its own until write_back.
  void Run(const DLIST<POLY_BASE>& outline_tree, const u8* palette);
  void write_back(CPage& page) const;  // without lines that come twice
  void ShowLines() const;

  // Takes the parts of the page's lines away that run through words. No step of the vote asks for it.
  void TrimLinesAtWords();

 private:
  using GROUP = std::vector<VOTER_LINE>;  // in their order along
  using GROUPS = std::vector<GROUP>;      // in their order across

  // --- line_voter ---
  std::size_t CollectCandidates(const DLIST<POLY_BASE>& outline_tree, const u8* palette);  // how many of the engine
  void add_zone_edges();
  std::vector<LINE_CROSSING> ComputeCrossings(const RLINE& line, int direction) const;  // by the table's other lines

  // --- line_groups ---
  void GroupLines(int direction);
  bool edge_between(const RLINE& line, i32 from, i32 to, int direction) const;

  // --- voting_passes ---
  void MovePageLines(GROUPS& groups);
  std::optional<VOTER_LINE> moved_onto(const GROUP& group, const VOTER_LINE& line) const;
  void SplitThickLines(int direction);
  void AdjustPageLineEnds(GROUP& group) const;
  void AddEngineLines(GROUP& group, int direction) const;
  i32 millimetre() const { return static_cast<i32>(dpi_.cx / 25.4); }

  // --- lines_through_words ---
  bool trim_at_words(GROUP& group, std::size_t at, int direction) const;

  const tagSIZE size_, dpi_;
  const bool textual_pdf_;
  const CPage& page_;
  std::array<std::vector<tagRECT>, 2> words_;  // oriented
  std::array<std::vector<VOTER_LINE>, 2> candidates_;
  std::array<std::vector<RLINE>, 2> edges_;  // of zones, by their place across
  std::array<GROUPS, 2> table_;
};
inline bool overlap_along(const RLINE& a, const RLINE& b) { return a.x1 < b.x2 && b.x1 < a.x2; }

}  // namespace zenk
