// The engine's end of the control tool: a program of its own that shows a page in the browser, and tells what the
// developer wants.
//
// The tool may be missing, killed or hung at any time. Each wait here notices that and ends; the link is closed then,
// and the engine goes on as if nobody had looked. Nothing is asked of the tool but that it keeps to the block's rules:
// what comes from there is checked.
//
// All calls are for the thread that runs the job, but for ctrl_link_signal, which any may call.
#pragma once

#include <atomic>
#include <deque>
#include <memory>

#include "Core/debug/debug_hooks.h"
#include "Orvel/display/records/control_block.h"
#include "host/image/debug_window.h"

namespace zenk {

struct CTRL_LINK final : WINDOW_VIEWER {
  enum COMMAND : i32 { NO_COMMAND = -1, SKIPPED = -2 };  // else one of DISPLAY_COMMAND
  struct TOOL;                                           // the program, and what it shares with the engine

  DISPLAY_CONTROLS controls;  // the engine's copy
  std::unique_ptr<TOOL> tool;
  i32 pending_command = NO_COMMAND;
  bool has_answer = false;                 // that came while the engine did what it was asked for
  bool has_news = false;                   // controls that came while the engine was busy
  bool wants_quit = false, skips = false;  // both end all waits
  std::atomic<bool> is_closing{false};     // of another thread: as if the tool had gone
  bool is_at_stage = false;                // the engine stands still anyway
  void (*serve)() = nullptr;               // does what the developer wants while a debug window waits for him
  std::deque<std::atomic<bool>> change_semaphores;

  CTRL_LINK();
  ~CTRL_LINK() override;
  CTRL_LINK(const CTRL_LINK&) = delete;
  CTRL_LINK& operator=(const CTRL_LINK&) = delete;

  bool is_open() const { return tool != nullptr; }
  void shown(const MANWIN& window) override;
  void closed(const MANWIN& window) override;
  bool wait(const MANWIN* window) override;
};

// Starts the tool that lies beside the module. False when there is none, or it does not answer.
bool ctrl_link_start(CTRL_LINK& link);
void ctrl_link_close(CTRL_LINK& link);  // ends the tool

// Waits. True: something has changed, the developer's controls or a semaphore. False: he has answered (then
// `pending_command` and `wants_quit` tell how), the job is to stop, or the tool has gone.
bool ctrl_link_poll(CTRL_LINK& link);
// Both answer false when nobody has taken the message.
bool ctrl_link_send_stage(CTRL_LINK& link, const char* title, bool waits, i32 level, const char* menu, i32 extra_a,
                          i32 extra_b);
void ctrl_link_tell(CTRL_LINK& link, const char* note);  // while a stage waits; empty: no longer
bool ctrl_link_send_counter(CTRL_LINK& link, const char* name, i32 value, i32 index, i32 count);
void ctrl_link_set_status(CTRL_LINK& link, u32 set, u32 clear);
i32 ctrl_link_take_command(CTRL_LINK& link);  // once, then NO_COMMAND
i32 ctrl_link_level(CTRL_LINK& link);
STAGE_KIND ctrl_link_kind(CTRL_LINK& link, STAGE_KIND kind);  // stores the kind of a stage, or answers the last: SAME
void ctrl_link_store_error(CTRL_LINK& link, i32 index);       // the one that is shown, for the tool
void ctrl_link_begin_page(CTRL_LINK& link);                   // the tool forgets the windows of the last one

// What else makes a poll return: each holds one signal.
std::atomic<bool>& ctrl_link_add_change_semaphore(CTRL_LINK& link);
inline void ctrl_link_signal(std::atomic<bool>& semaphore) { semaphore = true; }

}  // namespace zenk
