// What the engine and its control tool share: a block of memory with one message at a time, and a socket beside it.
//
// Whoever has something to say waits until `word` is IDLE, and writes his message under the mutex; the other side reads
// it and makes the word IDLE again. The socket takes what has no room in the block: the debug windows go to the tool,
// and what the developer does in them comes back.
#pragma once

#include <cstddef>

#include "Orvel/display/records/display_controls.h"
#include "host/base/types.h"

namespace zenk {

struct CONTROL_BLOCK {
  enum WORD : u32 {
    IDLE,
    // Of the tool.
    CONTROLS,  // the developer wants to see something else
    CONTINUE,
    SKIP,  // to the end, without another stop
    QUIT,
    // Of the engine.
    STAGE,
    COUNTER,
  };

  static constexpr i32 NOTE = -1;  // for `extra_b`: news for the developer, while the stage stays what it was

  u32 word = IDLE;
  DISPLAY_CONTROLS controls;
  i32 level = 0;         // stages up to this one are shown, see show_page
  u8 waits = 0;          // the engine waits for an answer; else the message is news alone
  char title[256] = {};  // both end with a zero
  char text[256] = {};   // the stages that may follow, a line each
  u8 beat = 0;           // a tool that changes it now and then, never to 0, is known to be stuck when it no longer does
  u8 unused[2] = {};
  i32 value = 0;  // the stage's level, or the counter's value
  u32 status = 0;
  i32 counters = 0;  // how many there are
  i32 counter = 0;   // which one this is
  i32 kind = 0;      // STAGE_KIND of the current stage
  i32 extra_a = 0, extra_b = 0;
};
static_assert(sizeof(CONTROL_BLOCK) == 708 && offsetof(CONTROL_BLOCK, level) == 160 &&
              offsetof(CONTROL_BLOCK, title) == 165 && offsetof(CONTROL_BLOCK, text) == 421 &&
              offsetof(CONTROL_BLOCK, value) == 680 && offsetof(CONTROL_BLOCK, extra_b) == 704);

inline constexpr char AT_WORK[] = "......";  // the title between two stages

// --- The socket ---

// To the tool: this, and as many bytes.
struct WINDOW_NEWS {
  enum KIND : u32 {
    IMAGE,     // 16 letters of a name, and a PNG file: windows refer to it
    CONTENTS,  // of a window, as MANWIN::contents tells them
    CLOSED,
    NEW_PAGE,  // what closed windows showed, and all images, may go
    WAKE,      // there is a message in the block
  };
  u32 kind = IMAGE;
  u32 window = 0;  // MANWIN::number
  u32 length = 0;
};
inline constexpr std::size_t IMAGE_NAME = 16;

// To the engine: MW_EVENT without pointers. The tool's first one has the type 0, and says that it is there.
struct WINDOW_ACT {
  u32 window = 0, type = 0;
  f32 x0 = 0, y0 = 0, x1 = 0, y1 = 0;
  u16 key = 0;
  u8 modifiers = 0;
  u8 unused = 0;
  char link[228] = {};  // ends with a zero
};
static_assert(sizeof(WINDOW_ACT) == 256);

// The tool's file descriptors: its arguments name them, and after them the engine's process.
inline constexpr int TOOL_BLOCK = 3, TOOL_MUTEX = 4, TOOL_SOCKET = 5;

}  // namespace zenk
