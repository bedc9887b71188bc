// What the tool knows of the engine: its stage, its windows, and what the developer wants of it.
#pragma once

#include <pthread.h>

#include <deque>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "Orvel/display/records/control_block.h"

namespace tuvel {

class ENGINE_SIDE {
 public:
  // Throws std::system_error when these are no files of an engine.
  ENGINE_SIDE(int block, int mutex, int socket);

  int socket() const { return socket_; }
  // Takes and hands over what can be. False: the engine has gone.
  bool serve();
  bool has_unsaid() const { return !unsaid_.empty(); }

  // --- What there is to see. `changes` grows with it ---
  unsigned changes() const { return changes_; }
  std::string state() const;  // as JSON
  const std::string* window(zenk::u32 number) const;
  const std::string* image(std::string_view name) const;

  // --- What the developer wants. False: that cannot be now ---
  // "continue", "skip" or "quit"; with the number of the stage that it is an answer to, so that a second click does not
  // answer the next one.
  bool answer(std::string_view how, int stage);
  bool set_controls(std::string_view list);  // "regions=1,command=7", as display_controls_of takes them
  void set_level(int level);
  bool act(const zenk::WINDOW_ACT& act);

 private:
  struct WINDOW {
    std::string contents, title;  // the title as a JSON text
    bool is_text = false;
    unsigned version = 0;
    bool is_closed = false;
  };
  struct WISH {
    zenk::CONTROL_BLOCK::WORD word;
    zenk::DISPLAY_CONTROLS controls;
  };
  struct COUNTER {
    std::string name;
    int value = 0;
    bool is_on = true;
  };
  void exchange_messages();
  void take_stage();
  bool take_news();
  void take(const zenk::WINDOW_NEWS& news, std::string body);

  zenk::CONTROL_BLOCK* block_ = nullptr;
  pthread_mutex_t* mutex_ = nullptr;
  const int socket_;
  std::string heard_;
  std::deque<WISH> unsaid_;
  unsigned changes_ = 1;

  zenk::DISPLAY_CONTROLS controls_;
  int level_ = 0, kind_ = 0, stage_ = 0;
  unsigned status_ = 0;
  bool waits_ = false;
  std::string title_, menu_, note_;
  int notes_ = 0;
  std::vector<COUNTER> counters_;
  std::map<zenk::u32, WINDOW> windows_;
  std::map<std::string, std::string, std::less<>> images_;
};

}  // namespace tuvel
