// Which lines a pass still has to try.
//
// Passes over the lines of a page run in turn until none of them joins anything. What a pass does with a line hangs on
// the lines it looks at. So one that it has left alone stays so until something changes where it has looked, and a turn
// costs no more than there is near the joins of the last one. The outcome is that of trying all lines each time.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "Engine/pparse/box_index.h"
#include "host/geometry.h"
#include "host/types.h"

namespace zenk {

struct CL_LINE;

// Orders lines by their bottoms; `among_equals` orders those with the same one.
constexpr i64 line_rank(i32 bottom, i32 among_equals) {
  return static_cast<i64>(bottom) * (i64{1} << 32) + among_equals;
}

class LineAgenda {
 public:
  // All lines, by their ranks.
  void assign(std::span<const std::unique_ptr<CL_LINE>> lines);
  void clear() { *this = {}; }
  bool empty() const { return states_.empty(); }

  // Starts a pass. next() then gives the lines that it must try, by their ranks, and null at its end.
  void start(std::string_view pass);
  CL_LINE* next();
  // What the last try has looked at.
  void tried(const CL_LINE& line, const I2BOX& looked_at);

  // To be told of all that changes: a line that another one takes in, and one whose box, characters or levels are new.
  void absorbed(CL_LINE& line, CL_LINE& by);
  void changed(CL_LINE& line);

 private:
  struct STATE {
    CL_LINE* line = nullptr;
    I2BOX looked_at;     // by all tries of the line
    I2BOX told;          // who has looked there knows that the line has changed,
    i32 told_at = 0;     // when it is still the same time
    i32 woken_at = 0;    // when something has changed for the line
    bool listed = true;  // in open_, late_ or awake_
  };

  STATE& state(const CL_LINE& line);
  void tell(CL_LINE& line, const I2BOX& box);
  void wake(const I2BOX& area);
  void put_in_order();

  std::vector<STATE> states_;    // by the lines' places
  BoxIndex looked_at_;           // the same areas
  std::vector<CL_LINE*> open_;   // by their ranks
  std::size_t at_ = 0;           // in open_
  std::size_t kept_ = 0;         // of those before at_, all that may still have to be tried
  std::vector<CL_LINE*> late_;   // woken before their turn: a heap
  std::vector<CL_LINE*> awake_;  // woken after it
  std::vector<CL_LINE*> changed_;
  i64 turn_ = 0;    // the rank up to which the pass has come
  i32 now_ = 0;     // counts passes
  i32 since_ = 0;   // when the pass ran last
  i32 oldest_ = 0;  // when the pass ran that has not run for longest
  i32 newest_ = 0;  // counts the ranks that were given anew, downwards
  std::map<std::string, i32, std::less<>> last_run_;
};

}  // namespace zenk
