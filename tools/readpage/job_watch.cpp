/*
 * Turns Ctrl-C into a cancelled job and keeps a progress line on stderr. The signal handler sets a
 * flag and cancels the engine; the progress callback looks at the flag too, so a job that missed
 * the cancelling stops at its next report.
 */
#include "tools/readpage/job_watch.h"

#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "zenk/zenk.h"

namespace readpage {
namespace {

// Set beside the engine's own flag, which a job that is just starting lowers.
volatile std::sig_atomic_t interrupt_seen = 0;

extern "C" void on_interrupt(int) {
  interrupt_seen = 1;
  zenk::CancelProcess();
}

}  // namespace

void watch_interrupt() {
  struct sigaction action = {};
  action.sa_handler = on_interrupt;
  // SA_RESETHAND puts the default action back after the first signal, so the second one kills.
  // SA_RESTART lets interrupted system calls carry on.
  action.sa_flags = SA_RESETHAND | SA_RESTART;
  sigaction(SIGINT, &action, nullptr);
}

void end_as_interrupted() {
  // Death by a signal does not flush stdio, so buffered output would be lost.
  std::fflush(stdout);
  std::signal(SIGINT, SIG_DFL);
  std::raise(SIGINT);
  std::_Exit(EXIT_FAILURE);  // the signal was blocked
}

bool interrupted() { return interrupt_seen != 0; }

ProgressLine::ProgressLine(std::string page_name)
    : page_name_(std::move(page_name)), on_terminal_(isatty(STDERR_FILENO) == 1) {}

void ProgressLine::stage(const char* name) {
  stage_ = name;
  show(0);
}

void ProgressLine::clear() {
  // Back to the first column, then erase to the end of the line.
  if (shown_ >= 0) std::fputs("\r\033[K", stderr);
  shown_ = -1;
}

void ProgressLine::show(int percent) {
  if (!on_terminal_) return;
  shown_ = percent;
  std::fprintf(stderr, "\r%s: %s %d %%\033[K", page_name_.c_str(), stage_, percent);
}

zenk::RECERR ProgressLine::report(const zenk::PROGRESS_RECORD* progress, void* line) {
  auto& self = *static_cast<ProgressLine*>(line);
  if (progress->percent != self.shown_) self.show(progress->percent);
  return interrupted() ? zenk::ERR_CANCELLED : zenk::ERR_OK;
}

}  // namespace readpage
