/*
 * Turns rows of dots or dashes, as between a heading and its page number, into single leader
 * letters. RunFolding goes through the letters once per kind, replaces long runs at once and
 * remembers short ones as candidates. If enough long leaders were found, align_leader_columns
 * groups them by their right ends and then by their left ends, and candidates that fit such a
 * column are replaced too. Both stages change the page's letter list while they hold places in it,
 * so each replacement has to be allowed for in the places that follow.
 */
#include "Orvel/finish/leader_columns.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace zenk {

namespace {

constexpr i32 LEAST_RUN = 5;  // letters of a run that is a leader by itself
// Holds twice: for the long leaders a page needs before columns are tried, and for the members of
// each column.
constexpr i32 LEAST_COLUMN = 5;

bool is_dot(u16 code) { return code == '.' || code == ','; }
bool is_dash(u16 code) { return code == '-' || code == '_' || code == 0xAD || code == 0x2013 || code == 0x2014; }
bool is_bullet(u16 code) { return code == 0x2022 || code == 0x25AA; }
bool is_page_figure(u16 code) { return code >= '0' && code <= '9'; }

}  // namespace

RUN_REPLACED replace_run_by_leader(CPage& page, i32 first, i32 last, u8 kind, tagRECT& box) {
  CLetterCont& container = page.GetLetters();
  const std::vector<LETTER>& letters = container.letters();
  box = rect_of(letters[first]);
  for (i32 i = first; i <= last; ++i) box = united(box, rect_of(letters[i]));
  box.left = letters[first].left, box.right = right_of(letters[last]);
  // Both ends are judged before the list changes, as the places shift afterwards. A run that fills
  // its whole line leads nowhere and stays.
  const bool begins_line = first == 0 || ends_line(letters[first - 1]);
  const bool is_at_end = last + 1 == container.Count() || ends_line(letters[last]);
  if (begins_line && is_at_end) return RUN_REPLACED::NO;
  const bool is_closed = begins_line || is_at_end || letters[last + 1].code == SPACE_CODE;
  // Inserting behind the run first keeps `first` and `last` valid. For a run from 3 to 9 the
  // leader goes in at 10, then seven letters leave from 3 on, and the leader ends up at 3.
  container.InsertLeader(last + 1, last, box, last - first + 1, kind);
  container.DeleteLetters(first, last - first + 1);
  return is_closed ? RUN_REPLACED::AT_END : RUN_REPLACED::BEFORE_LETTER;
}

bool letter_on_rule(const LETTER& letter, const LEADER_RULE& rule) {
  constexpr f64 MARGIN = 0.4;  // letters
  const i32 y = rule.y_at(letter.left + letter.width / 2), bottom = letter.top + letter.height;
  // The rule has to pass under the middle of the letter and near its bottom. For a letter at left
  // 100, top 50, 20 wide and 30 high, it must start before 108, end after 112 and lie less than 12
  // from 80.
  return rule.x1 < letter.left + MARGIN * letter.width && rule.x2 > right_of(letter) - MARGIN * letter.width &&
         std::abs(y - bottom) < MARGIN * letter.height;
}

// --- Runs ---

namespace {

class RunFolding {
 public:
  RunFolding(CPage& page, u8 kind) : page_(page), kind_(kind), letters_(page.GetLetters()) {}

  void run() {
    // Each fold returns the place to go on from, and the count is read anew because the list
    // shrinks.
    for (i32 i = 0; i < letters_.Count();) i = kind_ == LEADER_DASHED ? fold_dashes(i) : fold_dots(i);
    if (static_cast<i32>(leaders_.size()) < LEAST_COLUMN || candidates_.empty()) return;
    i32 heights = 0;
    for (const tagRECT& leader : leaders_) heights += leader.height();
    align_leader_columns(page_, kind_, leaders_, candidates_, heights / static_cast<i32>(leaders_.size()));
  }

 private:
  struct RUN {
    i32 last;  // its last letter
    i32 read;  // the letter with which the search for its end has stopped
    i32 dots = 0, dashes = 0;
  };

  LETTER& at(i32 i) { return letters_.letters()[i]; }
  const LETTER& at(i32 i) const { return letters_.letters()[i]; }
  bool is_last(i32 i) const { return i + 1 >= letters_.Count() || ends_line(at(i)); }
  i32 pitch(i32 i) const { return at(i).left - at(i - 1).left; }
  // The next mark stands far from the others.
  bool jumps(i32 first, i32 i) const { return i - first >= 2 && pitch(i) > 5 * pitch(i - 1); }

  i32 fold_dashes(i32 first) {
    if (!is_dash(at(first).code)) return first + 1;
    i32 last = first, read = first;
    while (!is_last(last)) {
      read = last + 1;
      // A jump needs two marks before it for comparison: after a step of 10, a step of more than
      // 50 ends the run.
      if (!is_dash(at(read).code) || jumps(first, read)) break;
      last = read;
    }
    return fold(first, last, read + 1);
  }

  // Replaces a long run, and keeps a short one in mind; `next` is where the search goes on when all stays as it is.
  i32 fold(i32 first, i32 last, i32 next) {
    if (last - first + 1 < LEAST_RUN) {
      const bool leads_to_number = !is_last(last) && is_page_figure(at(last + 1).code);
      // A single dot is usually a full stop, so it is kept only when a figure follows on the same
      // line.
      if (kind_ == LEADER_DASHED || last > first || leads_to_number) {
        const tagRECT ends = united(rect_of(at(first)), rect_of(at(last)));
        // These places stay valid during the search, since later replacements only touch letters
        // further on. It also leaves the candidates in rising order, which Columns::fill needs.
        candidates_.push_back({{at(first).left, ends.top, right_of(at(last)), ends.bottom}, first, last});
      }
      return next;
    }
    tagRECT box;
    if (replace_run_by_leader(page_, first, last, kind_, box) == RUN_REPLACED::NO)
      return kind_ == LEADER_DOTTED ? last + 2 : next;
    leaders_.push_back(box);
    // The new leader stands at `first`, so the search goes on right behind it.
    return first + 1;
  }

  i32 fold_dots(i32 first) {
    if (at(first).code != '.') return first + 1;
    const bool is_second_time = first < read_twice_until_;
    RUN run = dotted_run(first, is_second_time);
    // Too many dashes for a dotted run: 4 dots and 3 dashes give 8 < 9, while 6 and 4 give 12 and
    // pass. The same start is then read again with dashes as ends; the limit set here prevents a
    // third reading.
    if (!is_second_time && run.last - first + 1 >= LEAST_RUN && 2 * run.dots < 3 * run.dashes) {
      read_twice_until_ = run.last + 1;
      return first;
    }
    while (run.last > first && (is_dash(at(run.last).code) || at(run.last).code == SPACE_CODE)) --run.last;
    if (run.last - first + 1 >= LEAST_RUN) {
      // Goes backwards so that a deletion does not move the letters still to be visited. The run
      // may become short by it: ". . ." counts 5 letters, keeps 3 dots, and fold then treats it as
      // a candidate.
      for (i32 i = run.last; i >= first; --i) {
        if (at(i).code != SPACE_CODE) {
          at(i).code = '.';
          continue;
        }
        letters_.DeleteLetter(i);
        // All three are places behind the deleted space and have to move with it.
        --run.last, --run.read, --read_twice_until_;
      }
    }
    return fold(first, run.last, run.read + 1);
  }

  RUN dotted_run(i32 first, bool dashes_end_it) {
    RUN run{first, first, 1, 0};
    for (i32 i = first + 1; !is_last(i - 1); ++i) {
      run.read = i;
      const u16 code = at(i).code;
      const bool is_between_dots = !is_last(i) && is_dot(at(i - 1).code) && is_dot(at(i + 1).code);
      if (code == SPACE_CODE) {
        // A space belongs to the run only between two dots of the same line; one that is already a
        // leader ends it.
        if (is_leader(at(i)) || !is_between_dots || i + 2 >= letters_.Count()) return run;
        continue;
      }
      if (is_bullet(code)) {
        const auto is_level = [&](i32 beside) { return std::abs(at(i).top - at(beside).top) < 3; };
        // A bullet off the level of its neighbours does not end the run. It is not counted, but a
        // later dot still takes it in.
        if (!is_between_dots || !is_level(i - 1) || !is_level(i + 1) || jumps(first, i)) continue;
        at(i).code = '.';
      } else if (!is_dot(code) && (!is_dash(code) || dashes_end_it)) {
        return run;
      }
      if (jumps(first, i)) return run;
      ++(is_dash(code) ? run.dashes : run.dots);
      run.last = i;
    }
    return run;
  }

  CPage& page_;
  const u8 kind_;
  CLetterCont& letters_;
  i32 read_twice_until_ = 0;  // a run of more dashes than dots: its dots alone may be leaders
  std::vector<tagRECT> leaders_;
  std::vector<LEADER_CANDIDATE> candidates_;
};

}  // namespace

void fold_dotted_runs(CPage& page) { RunFolding(page, LEADER_DOTTED).run(); }
void fold_dashed_runs(CPage& page) { RunFolding(page, LEADER_DASHED).run(); }

// --- Columns ---

namespace {

// Leaders that end, or begin, below each other.
struct ALIGNED_LEADERS {
  tagRECT box;
  std::vector<tagRECT> members;
};

template <bool RIGHT>
class Columns {
 public:
  Columns(CPage& page, u8 kind, i32 height) : page_(page), kind_(kind), margin_(3 * height) {}

  // Each round removes at least the front leader, which matches itself, so the loop ends. Ends are
  // measured against that one only: with 500 as reference, 509 joins and 510 does not.
  void gather(std::vector<tagRECT> leaders) {
    while (!leaders.empty()) {
      const i32 reference = end(leaders.front());
      ALIGNED_LEADERS column{leaders.front(), {}};
      std::erase_if(leaders, [&](const tagRECT& leader) {
        if (std::abs(end(leader) - reference) >= CLOSE) return false;
        column.box = united(column.box, leader);
        column.members.push_back(leader);
        return true;
      });
      if (static_cast<i32>(column.members.size()) < LEAST_COLUMN) continue;
      // The box is widened beyond the true leaders, so that candidates a little above, below or
      // past the end still fall inside.
      column.box.top -= margin_, column.box.bottom += margin_;
      (RIGHT ? column.box.right : column.box.left) += RIGHT ? CLOSE : -CLOSE;
      columns_.push_back(std::move(column));
    }
  }

  // A column that grows may reach further candidates.
  void fill(std::vector<LEADER_CANDIDATE>& candidates) {
    for (bool grows = !columns_.empty(); grows;) {
      grows = false;
      i32 removed = 0;  // letters
      std::vector<LEADER_CANDIDATE> others;
      for (LEADER_CANDIDATE candidate : candidates) {
        // Earlier replacements in this round have shortened the list: once 10 to 13 has become one
        // leader, a candidate at 40 to 42 stands at 37 to 39. Those put back carry the corrected
        // places into the next round.
        candidate.first -= removed, candidate.last -= removed;
        const bool may_stand_in_column = RIGHT || candidate.first < candidate.last;
        const auto column = std::ranges::find_if(columns_, [&](const auto& c) { return takes(c, candidate.box); });
        if (!may_stand_in_column || column == columns_.end()) {
          others.push_back(candidate);
          continue;
        }
        tagRECT box;
        // A run that fills its line is dropped for good, and as nothing was replaced, `removed`
        // stays.
        if (replace_run_by_leader(page_, candidate.first, candidate.last, kind_, box) == RUN_REPLACED::NO) continue;
        removed += candidate.last - candidate.first;
        grows |= add(*column, box);
      }
      candidates = std::move(others);
    }
  }

 private:
  static constexpr i32 CLOSE = 10, INSET = 15;  // pixels
  static i32 end(const tagRECT& box) { return RIGHT ? box.right : box.left; }

  // Whether the column reaches further then.
  bool add(ALIGNED_LEADERS& column, const tagRECT& leader) const {
    column.members.push_back(leader);
    const tagRECT before = column.box;
    // Only top and bottom grow, so a column gets longer but never wider.
    column.box.top = std::min(before.top, leader.top - margin_);
    column.box.bottom = std::max(before.bottom, leader.bottom + margin_);
    return column.box != before;
  }

  bool takes(const ALIGNED_LEADERS& column, const tagRECT& box) const {
    // The union changes nothing only if the box lies wholly inside the column.
    if (united(column.box, box) != column.box) return false;
    const i32 edge = end(column.box) + (RIGHT ? -INSET : INSET);
    // The narrower the candidate, the closer it must end. If the furthest right end is 500, the
    // column reaches to 510 and the edge is 495: a box 20 wide may end from 476 to 510, a dot 4
    // wide from 492 to 498.
    return std::abs(end(box) - edge) < box.width() && std::ranges::any_of(column.members, [&](const tagRECT& member) {
             return (box.top > member.top ? box.top - member.bottom : member.top - box.bottom) < margin_;
           });
  }

  CPage& page_;
  const u8 kind_;
  const i32 margin_;
  std::vector<ALIGNED_LEADERS> columns_;
};

}  // namespace

// Both passes share one candidate list: the first takes out what it replaces and corrects the
// places of the rest, so the second must follow it with the same list. The leaders are boxes, not
// places, and serve both unchanged.
void align_leader_columns(CPage& page, u8 kind, const std::vector<tagRECT>& leaders,
                          std::vector<LEADER_CANDIDATE> candidates, i32 mean_height) {
  Columns<true> by_right_ends(page, kind, mean_height);
  by_right_ends.gather(leaders);
  by_right_ends.fill(candidates);
  Columns<false> by_left_ends(page, kind, mean_height);
  by_left_ends.gather(leaders);
  by_left_ends.fill(candidates);
}

}  // namespace zenk
