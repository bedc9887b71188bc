// Which lines, or blocks, a pass still has to try.
//
// Passes over the pieces of a page's text run in turn until none of them joins anything. What a pass does with a piece
// hangs on those it looks at. So one that it has left alone stays so until something changes where it has looked, and a
// turn costs no more than there is near the joins of the last one. The outcome is that of trying all of them each time.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "Core/ocrclass/places/box_index.h"
#include "host/base/geometry.h"
#include "host/base/types.h"

namespace zenk {

// What a text line and a block of lines have in common.
struct TEXT_PIECE {
  I2BOX box;      // of all that it holds
  u32 flags = 0;  // 1: another piece has absorbed it
  i32 place = 0;  // in its set's list
  i64 rank = 0;   // the order in which passes take them: by their bottoms

  bool merged() const { return flags & 1; }
};

// Of pieces with the same bottom, the lower `among_equals` comes first.
constexpr i64 rank_at(i32 bottom, i32 among_equals) { return static_cast<i64>(bottom) * (i64{1} << 32) + among_equals; }

class JoinAgenda {
 public:
  enum class Order : u8 {
    onwards,     // from the first piece to the last
    from_first,  // again from the first one that may have something to join, after each join
  };

  // All pieces by their ranks, and their boxes by their places.
  void assign(std::vector<TEXT_PIECE*> pieces, const BoxIndex& boxes);
  void clear() { *this = {}; }
  bool empty() const { return states_.empty(); }

  // Starts a pass. next() then gives the pieces that it must try, and null at its end.
  void start(std::string_view pass, Order order = Order::onwards);
  TEXT_PIECE* next();
  // What the last try has looked at.
  void tried(const TEXT_PIECE& piece, const I2BOX& looked_at);

  // To be told of all that changes; without pieces these do nothing. `by` already has its new box.
  void absorbed(const TEXT_PIECE& piece, TEXT_PIECE& by);
  void changed(TEXT_PIECE& piece);
  void changed(const I2BOX& area);

 private:
  struct STATE {
    TEXT_PIECE* piece = nullptr;
    I2BOX looked_at;   // by all tries of the piece
    I2BOX told;        // who has looked there knows that the piece has changed,
    i32 told_at = -1;  // when it is still the same time
    i32 woken_at = 0;  // when something has changed for the piece
    i32 tried_at = -1;
    bool listed = true;   // in open_ or awake_
    bool queued = false;  // in late_
  };

  STATE& state(const TEXT_PIECE& piece) { return states_[static_cast<u32>(piece.place)]; }
  void tell(TEXT_PIECE& piece, const I2BOX& box);
  void list_all();
  void put_in_order();

  std::vector<STATE> states_;         // by the places of the pieces
  BoxIndex looked_at_;                // the same areas
  std::vector<TEXT_PIECE*> open_;     // by their ranks
  std::size_t at_ = 0;                // in open_
  std::size_t kept_ = 0;              // of those before at_, all that may still have to be tried
  std::vector<TEXT_PIECE*> late_;     // woken, and to be tried by this pass: a heap
  std::vector<TEXT_PIECE*> awake_;    // woken, and not yet in open_
  std::vector<TEXT_PIECE*> changed_;  // in this pass
  Order order_ = Order::onwards;
  i64 turn_ = 0;                  // the rank up to which the pass has come
  bool has_dropped_ = false;      // pieces that no pass has to try
  i32 now_ = 0;                   // counts passes
  i32 since_ = 0;                 // when this pass ran last
  i32 oldest_ = 0;                // the same of the pass that has not run for longest
  i32 lowest_ = 0, highest_ = 0;  // ranks among equals that have been given so far
  std::map<std::string, i32, std::less<>> last_run_;
};

}  // namespace zenk
