// What goes on around a running job: the progress line on a terminal, and Ctrl-C.
#pragma once

#include <string>

#include "host/page/recognition.h"

namespace readpage {

// From now on Ctrl-C cancels the engine's job; pressed again it ends the program.
void watch_interrupt();
bool interrupted();
// Ends the program by the signal itself, when all is tidied up. A shell that runs it in a loop ends the loop only then.
[[noreturn]] void end_as_interrupted();

// Shows one page's progress in the last line of a terminal, and takes it away at the end. On no terminal: nothing.
class ProgressLine {
 public:
  explicit ProgressLine(std::string page_name);
  ~ProgressLine() { clear(); }
  ProgressLine(const ProgressLine&) = delete;
  ProgressLine& operator=(const ProgressLine&) = delete;

  void stage(const char* name);  // what the percentages that follow are about
  void clear();
  // The engine's callback, with the line as its context. It stops the job after Ctrl-C.
  static zenk::RECERR report(const zenk::PROGRESS_RECORD* progress, void* line);

 private:
  void show(int percent);

  std::string page_name_;
  const char* stage_ = "";
  int shown_ = -1;  // the percentage in the line, -1 without a line
  bool on_terminal_;
};

}  // namespace readpage
