/*
 * Runs the control tool as a child process and talks to it over two channels: a block of shared
 * memory under a mutex for stages, counters, controls and answers, and a socket for window
 * contents, pictures and the developer's acts. One word in the block tells what lies there; a
 * message is written only while that word is idle, so it cannot cover one that the other side has
 * yet to take. listen waits by looking at both channels in turn. Whichever call notices a dead or
 * silent tool sets is_gone, and listen or send_message then closes the link.
 */
#include "Orvel/display/control_link.h"

#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <utility>

#include "Core/debug/debug_hooks.h"
#include "Core/ocrclass/records/engine_state.h"
#include "host/base/log.h"
#include "host/base/strings.h"
#include "host/image/png.h"

extern char** environ;

namespace zenk {

namespace {

using CLOCK = std::chrono::steady_clock;
constexpr std::chrono::seconds PATIENCE{5};    // with a tool that lives and does nothing: the machine may be busy
constexpr std::chrono::milliseconds STEP{20};  // between two looks at the block

// Somebody waits for the tool, and looks at the terminal.
void tell(const std::string& problem) {
  std::fprintf(stderr, "%s\n", problem.c_str());
  ZENK_LOG(LOG_JOB, 1, "%s", problem.c_str());
}

// A file descriptor that only this process has, and none of the numbers that the tool gets.
class OWN_FILE {
 public:
  // Takes over `file`: it is copied to the lowest free number from 10 up, and the old one is
  // closed. spawn_tool places its copies one after another, so a source with a low number could be
  // overwritten before its own turn.
  explicit OWN_FILE(int file = -1) {
    constexpr int ABOVE_THE_TOOLS = 10;
    if (file < 0) return;
    file_ = ::fcntl(file, F_DUPFD_CLOEXEC, ABOVE_THE_TOOLS);
    ::close(file);
  }
  ~OWN_FILE() {
    if (file_ >= 0) ::close(file_);
  }
  OWN_FILE(const OWN_FILE&) = delete;
  OWN_FILE& operator=(const OWN_FILE&) = delete;
  OWN_FILE(OWN_FILE&& other) noexcept : file_(std::exchange(other.file_, -1)) {}
  // The old descriptor goes into the temporary and is closed with it. That is how assigning an
  // empty OWN_FILE closes the socket at the end of the statement.
  OWN_FILE& operator=(OWN_FILE&& other) noexcept {
    std::swap(file_, other.file_);
    return *this;
  }
  int get() const { return file_; }

 private:
  int file_ = -1;
};

// Memory for one T that another process may map, too.
template <class T>
class SHARED {
 public:
  // If any step fails, memory_ stays null and start refuses to go on. A new memfd has no length,
  // so it must be stretched before it is mapped, or the first access would end in SIGBUS.
  explicit SHARED(const char* name) : file_(::memfd_create(name, MFD_CLOEXEC)) {
    if (file_.get() < 0 || ::ftruncate(file_.get(), sizeof(T)) != 0) return;
    void* const place = ::mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED, file_.get(), 0);
    if (place != MAP_FAILED) memory_ = new (place) T();
  }
  ~SHARED() {
    if (memory_) ::munmap(memory_, sizeof(T));
  }
  SHARED(const SHARED&) = delete;
  SHARED& operator=(const SHARED&) = delete;
  T* get() const { return memory_; }
  int file() const { return file_.get(); }

 private:
  OWN_FILE file_;
  T* memory_ = nullptr;
};

// Shared, because two processes lock it; robust, because a tool killed while it holds the lock
// would otherwise leave it locked for good.
bool make_mutex(pthread_mutex_t& mutex) {
  pthread_mutexattr_t kind;
  pthread_mutexattr_init(&kind);
  const bool made = pthread_mutexattr_setpshared(&kind, PTHREAD_PROCESS_SHARED) == 0 &&
                    pthread_mutexattr_setrobust(&kind, PTHREAD_MUTEX_ROBUST) == 0 &&
                    pthread_mutex_init(&mutex, &kind) == 0;
  pthread_mutexattr_destroy(&kind);
  return made;
}

// The mutex, unless the other side keeps it too long. One that died with it leaves the block as good as before.
class HELD {
 public:
  explicit HELD(pthread_mutex_t& mutex) : mutex_(mutex) {
    timespec until{};
    // The monotonic clock keeps the limit of 5 seconds when somebody sets the time of the machine.
    clock_gettime(CLOCK_MONOTONIC, &until);
    until.tv_sec += PATIENCE.count();
    const int code = pthread_mutex_clocklock(&mutex, CLOCK_MONOTONIC, &until);
    // With EOWNERDEAD the lock is ours, but the mutex has to be declared consistent before it is
    // unlocked; else no later lock could succeed.
    if (code == EOWNERDEAD) pthread_mutex_consistent(&mutex);
    is_held_ = code == 0 || code == EOWNERDEAD;
  }
  ~HELD() {
    if (is_held_) pthread_mutex_unlock(&mutex_);
  }
  HELD(const HELD&) = delete;
  HELD& operator=(const HELD&) = delete;
  explicit operator bool() const { return is_held_; }

 private:
  pthread_mutex_t& mutex_;
  bool is_held_ = false;
};

// The tool gets three files and the terminal, and takes no part in what happens there: Ctrl-C is for the host.
pid_t spawn_tool(const std::string& path, int block, int mutex, int socket) {
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, block, TOOL_BLOCK);
  posix_spawn_file_actions_adddup2(&files, mutex, TOOL_MUTEX);
  posix_spawn_file_actions_adddup2(&files, socket, TOOL_SOCKET);
  // Comes after the three copies and closes everything else that the host has open. TOOL_SOCKET
  // has to be the highest of the three numbers, or a wanted one would go too.
  posix_spawn_file_actions_addclosefrom_np(&files, TOOL_SOCKET + 1);
  posix_spawnattr_t attributes;
  posix_spawnattr_init(&attributes);
  sigset_t none, all;
  sigemptyset(&none), sigfillset(&all);
  // Blocked and ignored signals pass on through exec, so whatever the host has set is undone for
  // the tool. A process group of its own keeps it out of Ctrl-C, which goes to the group in the
  // foreground.
  posix_spawnattr_setsigmask(&attributes, &none);
  posix_spawnattr_setsigdefault(&attributes, &all);
  posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETPGROUP);

  std::string arguments[] = {"tuvel", std::to_string(TOOL_BLOCK), std::to_string(TOOL_MUTEX),
                             std::to_string(::getpid()), std::to_string(TOOL_SOCKET)};
  // One place more than there are arguments, all null at first: exec needs the null at the end.
  // The pointers lead into `arguments`, which must live until the spawn is done.
  char* argv[std::size(arguments) + 1] = {};
  std::ranges::transform(arguments, argv, [](std::string& argument) { return argument.data(); });
  pid_t process = -1;
  if (::posix_spawn(&process, path.c_str(), &files, &attributes, argv, environ) != 0) process = -1;
  posix_spawnattr_destroy(&attributes);
  posix_spawn_file_actions_destroy(&files);
  return process;
}

// Places come from the other process. NaN and the infinities become 0, and 40000 becomes 32767, so
// that turning them into integers later is well defined.
f32 sane(f32 place) {
  constexpr f32 FAR = 32767;  // places on a page have 16 bits
  return std::isfinite(place) ? std::clamp(place, -FAR, FAR) : 0;
}

}  // namespace

struct CTRL_LINK::TOOL {
  SHARED<CONTROL_BLOCK> block{"zenk-controls"};
  SHARED<pthread_mutex_t> mutex{"zenk-mutex"};
  OWN_FILE socket;
  pid_t process = -1;
  // has_answered is set by the first whole act, whatever window it is for; ctrl_link_start waits
  // for that.
  bool has_answered = false, is_gone = false;  // gone: dead, or it answers no longer
  u8 beat = 0;                                 // of the block, and when it changed
  CLOCK::time_point last_beat;
  // Bare pointers to windows that were shown since the last sending. CTRL_LINK::closed has to take
  // a window out before it dies.
  std::set<const MANWIN*> unsent;
  // Names of the pictures that the tool has by now; a new page empties the set.
  std::set<std::string> sent_images;
  std::string unread;  // of an act that has come in part

  TOOL() = default;
  ~TOOL();
  TOOL(const TOOL&) = delete;
  TOOL& operator=(const TOOL&) = delete;

  bool start(const DISPLAY_CONTROLS& controls);
  int take_acts(std::chrono::milliseconds wait);  // the number of those that were posted to windows
  void send(const void* bytes, std::size_t length);
  void send_news(WINDOW_NEWS::KIND kind, u32 window, std::string_view name, std::string_view body);
  void send_window(const MANWIN& window);
  void send_windows();
};

// Closing the socket asks the tool to leave. It gets 250 ms for that, looked at every 2 ms, and is
// killed then; the last waitpid collects it, so that no zombie stays behind.
CTRL_LINK::TOOL::~TOOL() {
  if (process < 0) return;
  socket = OWN_FILE();  // it ends when this does
  for (const auto until = CLOCK::now() + std::chrono::milliseconds(250); CLOCK::now() < until;) {
    // 0 means that it still runs. Its number, or -1 when there is nothing to wait for, ends the
    // wait.
    if (::waitpid(process, nullptr, WNOHANG) != 0) return;
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  ::kill(process, SIGKILL);
  ::waitpid(process, nullptr, 0);
}

// The mutex and the controls are ready before the process exists, so they can be written here
// without a lock.
bool CTRL_LINK::TOOL::start(const DISPLAY_CONTROLS& controls) {
  int ends[2];
  if (!block.get() || !mutex.get() || !make_mutex(*mutex.get()) ||
      ::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) {
    ZENK_LOG(LOG_JOB, 1, "control tool: no shared memory: %s\n", std::strerror(errno));
    return false;
  }
  socket = OWN_FILE(ends[0]);
  // Closed when this method returns. If the host kept this end open, the death of the tool would
  // not show as the end of the stream in take_acts.
  const OWN_FILE its_end(ends[1]);
  block.get()->controls = controls;
  const std::string path = path_of_tool("tuvel");
  process = spawn_tool(path, block.file(), mutex.file(), its_end.get());
  if (process < 0) tell("Failed to start " + path + ": it is to be installed beside the module");
  return process >= 0;
}

// Waits up to `wait` for bytes, then cuts whole acts off the front of `unread`. The stream knows
// no borders between acts: if one and a half come, one is posted and the half stays for the next
// call.
int CTRL_LINK::TOOL::take_acts(std::chrono::milliseconds wait) {
  pollfd looked_at{socket.get(), POLLIN, 0};
  if (::poll(&looked_at, 1, static_cast<int>(wait.count())) <= 0) return 0;
  char bytes[16 * sizeof(WINDOW_ACT)];
  const ssize_t length = ::recv(socket.get(), bytes, sizeof bytes, MSG_DONTWAIT);
  // A length of 0 means that the other end is closed. EAGAIN and EINTR only mean that there is
  // nothing this time.
  if (length == 0 || (length < 0 && errno != EAGAIN && errno != EINTR)) is_gone = true;
  if (length <= 0) return 0;
  unread.append(bytes, static_cast<std::size_t>(length));
  int posted = 0;
  while (unread.size() >= sizeof(WINDOW_ACT)) {
    WINDOW_ACT act;
    std::memcpy(&act, unread.data(), sizeof act);
    unread.erase(0, sizeof act);
    has_answered = true;
    // The window may have been closed while the act was on its way; such an act is dropped and not
    // counted.
    MANWIN* const window = MANWIN::of_number(act.window);
    if (!window) continue;
    ++posted;
    // The link's text may fill its whole field without a final zero, so its length is looked for
    // within the field alone.
    window->post_event({.type = act.type,
                        .x0 = sane(act.x0),
                        .y0 = sane(act.y0),
                        .x1 = sane(act.x1),
                        .y1 = sane(act.y1),
                        .key = act.key,
                        .modifiers = act.modifiers,
                        .link = std::string(act.link, ::strnlen(act.link, sizeof act.link))});
  }
  return posted;
}

// Sends all bytes or sets is_gone. If 300 of 1000 go out, the next round starts at byte 300 with
// 700 left. MSG_NOSIGNAL turns a closed socket into an error; otherwise SIGPIPE could end the
// host.
void CTRL_LINK::TOOL::send(const void* bytes, std::size_t length) {
  const char* from = static_cast<const char*>(bytes);
  while (length > 0 && !is_gone) {
    const ssize_t sent = ::send(socket.get(), from, length, MSG_NOSIGNAL | MSG_DONTWAIT);
    if (sent > 0) {
      from += sent, length -= static_cast<std::size_t>(sent);
    } else if (errno == EAGAIN) {
      pollfd room{socket.get(), POLLOUT, 0};
      // 0 means that there was no room for 5 seconds. With any other result the send is tried
      // again and shows itself what is wrong.
      is_gone = ::poll(&room, 1, static_cast<int>(std::chrono::milliseconds(PATIENCE).count())) == 0;
    } else {
      is_gone = errno != EINTR;
    }
  }
}

// The header has one length for name and body together and nothing marks where the body starts, so
// the reader must know the length of the name from elsewhere: pictures have names of IMAGE_NAME
// letters.
void CTRL_LINK::TOOL::send_news(WINDOW_NEWS::KIND kind, u32 window, std::string_view name, std::string_view body) {
  const WINDOW_NEWS news{.kind = kind, .window = window, .length = static_cast<u32>(name.size() + body.size())};
  send(&news, sizeof news);
  send(name.data(), name.size());
  send(body.data(), body.size());
}

// Pictures go ahead of the contents, so that they are there when the contents arrive. insert tells
// whether a name is new; a picture that was sent for this page is not encoded again.
void CTRL_LINK::TOOL::send_window(const MANWIN& window) {
  for (const auto& [name, image] : window.images())
    if (name.size() == IMAGE_NAME && sent_images.insert(name).second)
      send_news(WINDOW_NEWS::IMAGE, 0, name, png_of(*image));
  send_news(WINDOW_NEWS::CONTENTS, window.number(), {}, window.contents());
}

// A window that was shown ten times since the last call is sent once, with its contents of now.
void CTRL_LINK::TOOL::send_windows() {
  for (const MANWIN* window : std::exchange(unsent, {})) send_window(*window);
}

// --- Messages ---

namespace {

enum class HEARD { NOTHING, CHANGE, ACT, ANSWER };

// Reads what the tool has written into the block, if it has.
HEARD take_message(CTRL_LINK& link) {
  CTRL_LINK::TOOL& tool = *link.tool;
  const HELD held(*tool.mutex.get());
  if (!held) {
    tool.is_gone = true;
    return HEARD::NOTHING;
  }
  CONTROL_BLOCK& block = *tool.block.get();
  // The beat is compared before its age is tested: when the engine has worked for a minute and the
  // beat has moved on meanwhile, last_beat becomes now, and the tool is not blamed for the pause.
  if (std::exchange(tool.beat, block.beat) != block.beat) tool.last_beat = CLOCK::now();
  // A beat of 0 is exempt, so a tool that has not begun to count is not given up for that.
  if (block.beat != 0 && CLOCK::now() - tool.last_beat > PATIENCE) tool.is_gone = true;
  const u32 word = block.word;
  if (word < CONTROL_BLOCK::CONTROLS || word > CONTROL_BLOCK::QUIT) return HEARD::NOTHING;
  // Frees the block for the next message; the fields are still ours until the lock is released.
  block.word = CONTROL_BLOCK::IDLE;
  if (word == CONTROL_BLOCK::CONTROLS) {
    link.controls = block.controls;
    block.controls.wants_thresholds = 0;
    // The command moves out of both copies, so it is carried out once. wants_thresholds is cleared
    // in the block alone: the engine's copy keeps it until serve_developer takes it.
    link.pending_command = std::exchange(link.controls.command, CTRL_LINK::NO_COMMAND);
    block.controls.command = CTRL_LINK::NO_COMMAND;
    return HEARD::CHANGE;
  }
  // A skip and a quit also set flags that stay set and end every later wait, until ctrl_link_start
  // clears them.
  link.pending_command = word == CONTROL_BLOCK::SKIP ? CTRL_LINK::SKIPPED : CTRL_LINK::NO_COMMAND;
  link.wants_quit |= word == CONTROL_BLOCK::QUIT;
  link.skips |= word == CONTROL_BLOCK::SKIP;
  return HEARD::ANSWER;
}

// Goes through all of them without stopping at the first: signals that came together make one
// change, not several.
bool takes_signals(CTRL_LINK& link) {
  bool any = false;
  for (std::atomic<bool>& semaphore : link.change_semaphores) any |= semaphore.exchange(false);
  return any;
}

// Until there is something. An answer stands for all ends: of the developer's patience, the job or the tool.
HEARD listen(CTRL_LINK& link) {
  while (link.tool && !link.skips && !link.wants_quit && !link.is_closing && !engine_state().cancelled()) {
    // Windows go out before anything can end this round, so the developer sees the newest state
    // while he is asked.
    link.tool->send_windows();
    if (std::exchange(link.has_answer, false)) return HEARD::ANSWER;
    if (takes_signals(link)) return HEARD::CHANGE;
    if (const HEARD heard = take_message(link); heard != HEARD::NOTHING) return heard;
    // This is also the pause of the loop: it sleeps for up to 20 ms, and wakes early when an act
    // comes.
    if (link.tool->take_acts(STEP) > 0) return HEARD::ACT;
    // Closing resets link.tool, which ends the loop with an answer.
    if (link.tool->is_gone) ctrl_link_close(link);
  }
  return HEARD::ANSWER;
}

// Has `write` fill the block, as soon as it is free. What the tool has said meanwhile is kept for the next wait of the
// stage; an answer between two stages belongs to a question that is none any more.
template <class WRITE>
bool send_message(CTRL_LINK& link, CONTROL_BLOCK::WORD word, WRITE write) {
  if (!link.tool) return false;
  for (const auto until = CLOCK::now() + PATIENCE; !link.tool->is_gone && CLOCK::now() < until;) {
    const HEARD heard = take_message(link);
    link.has_news |= heard == HEARD::CHANGE;
    link.has_answer |= heard == HEARD::ANSWER && link.is_at_stage;
    bool is_written = false;
    {
      const HELD held(*link.tool->mutex.get());
      CONTROL_BLOCK& block = *link.tool->block.get();
      // The lock was free since take_message, so the word is looked at again. It is set after the
      // fields, both under one lock, so the tool cannot see half a message.
      if (held && block.word == CONTROL_BLOCK::IDLE) {
        write(block);
        block.word = word;
        is_written = true;
      }
    }
    if (is_written) {
      // Sent after the lock is released, because sending may have to wait for room in the socket.
      link.tool->send_news(WINDOW_NEWS::WAKE, 0, {}, {});
      return true;
    }
    // The pause between two attempts; acts that come in it still reach their windows.
    link.tool->take_acts(std::chrono::milliseconds(1));
  }
  // Nobody took the earlier message within 5 seconds. With the link closed, later messages fail at
  // once instead of waiting as long again.
  ctrl_link_close(link);
  return false;
}

// Cuts the text to leave room for a zero: of "thresholds", a field of 8 gets "thresho". The rest
// is zeroed, so nothing of a longer text before it remains. Null counts as empty.
template <std::size_t SIZE>
void copy_text(char (&to)[SIZE], const char* text) {
  const std::size_t length = ::strnlen(text ? text : "", SIZE - 1);
  std::memcpy(to, text ? text : "", length);
  std::memset(to + length, 0, SIZE - length);
}

}  // namespace

// --- The link ---

CTRL_LINK::CTRL_LINK() = default;
CTRL_LINK::~CTRL_LINK() { ctrl_link_close(*this); }

void CTRL_LINK::shown(const MANWIN& window) {
  if (tool) tool->unsent.insert(&window);
}

void CTRL_LINK::closed(const MANWIN& window) {
  if (!tool) return;
  // A window that closes before the next wait would otherwise never show its last contents.
  // Erasing it also drops the pointer.
  if (tool->unsent.erase(&window)) tool->send_window(window);
  tool->send_news(WINDOW_NEWS::CLOSED, window.number(), {}, {});
}

// True when an event has reached some window, false when the wait ended otherwise. At a stage the
// request is a note on that stage, which is emptied afterwards; else it is a stage of its own,
// followed by AT_WORK.
bool CTRL_LINK::wait(const MANWIN* window) {
  // The tool knows by these words that keys are for the window.
  const std::string title = "Click or press a key" + (window ? " in \"" + window->title() + "\"" : std::string());
  ctrl_link_send_stage(*this, title.c_str(), true, 0, nullptr, 0, is_at_stage ? CONTROL_BLOCK::NOTE : 0);
  HEARD heard = listen(*this);
  // Changed controls do not end this wait: they are served, and it goes on.
  for (; heard == HEARD::CHANGE; heard = listen(*this))
    if (serve) serve();
  if (is_at_stage)
    ctrl_link_tell(*this, "");
  else
    ctrl_link_send_stage(*this, AT_WORK, false, 0, nullptr, 0, 0);
  return heard == HEARD::ACT;
}

bool ctrl_link_start(CTRL_LINK& link) {
  ctrl_link_close(link);
  auto tool = std::make_unique<CTRL_LINK::TOOL>();
  // The tool belongs to this function until it has answered; on each early return it is ended, and
  // the link stays closed.
  if (!tool->start(link.controls)) return false;
  const auto until = CLOCK::now() + PATIENCE;
  while (!tool->is_gone && !tool->has_answered && CLOCK::now() < until) tool->take_acts(STEP);
  if (!tool->has_answered) {
    tell("The control tool does not answer");
    return false;
  }
  link.tool = std::move(tool);
  link.wants_quit = link.skips = false;
  MANWIN::set_viewer(&link);
  return true;
}

void ctrl_link_close(CTRL_LINK& link) {
  if (!link.tool) return;
  // Before the reset, so that no window reports to a tool that is being taken down.
  MANWIN::set_viewer(nullptr);
  link.tool.reset();
}

bool ctrl_link_poll(CTRL_LINK& link) {
  if (!link.tool) {
    ZENK_LOG(LOG_JOB, 1, "The control tool must be open to be asked\n");
    return false;
  }
  // Controls that send_message met while the engine was busy were copied already; without this
  // flag the change would go unnoticed.
  if (std::exchange(link.has_news, false)) return true;
  HEARD heard = listen(link);
  while (heard == HEARD::ACT) heard = listen(link);
  return heard == HEARD::CHANGE;
}

bool ctrl_link_send_stage(CTRL_LINK& link, const char* title, bool waits, i32 level, const char* menu, i32 extra_a,
                          i32 extra_b) {
  return send_message(link, CONTROL_BLOCK::STAGE, [&](CONTROL_BLOCK& block) {
    // Without a title the block keeps its last one, while a null menu empties the text.
    if (title) copy_text(block.title, title);
    copy_text(block.text, menu);
    block.waits = waits;
    block.value = level;
    block.extra_a = extra_a, block.extra_b = extra_b;
  });
}

void ctrl_link_tell(CTRL_LINK& link, const char* note) {
  ctrl_link_send_stage(link, note, true, 0, nullptr, 0, CONTROL_BLOCK::NOTE);
}

bool ctrl_link_send_counter(CTRL_LINK& link, const char* name, i32 value, i32 index, i32 count) {
  return send_message(link, CONTROL_BLOCK::COUNTER, [&](CONTROL_BLOCK& block) {
    copy_text(block.title, name);
    block.value = value;
    block.counter = index;
    block.counters = count;
  });
}

namespace {

// Reads or writes a value in the block that is no message. Without a tool: `otherwise`.
template <class VALUE, class BODY>
VALUE with_block(CTRL_LINK& link, VALUE otherwise, BODY body) {
  if (!link.tool) return otherwise;
  const HELD held(*link.tool->mutex.get());
  if (!held) link.tool->is_gone = true;
  return held ? body(*link.tool->block.get()) : otherwise;
}

}  // namespace

void ctrl_link_set_status(CTRL_LINK& link, u32 set, u32 clear) {
  // Clearing comes first, so a bit in both masks ends up set: status 6 with clear 2 and set 1
  // gives 5.
  with_block(link, 0u, [&](CONTROL_BLOCK& block) { return block.status = (block.status & ~clear) | set; });
}

i32 ctrl_link_take_command(CTRL_LINK& link) { return std::exchange(link.pending_command, CTRL_LINK::NO_COMMAND); }

i32 ctrl_link_level(CTRL_LINK& link) {
  static constexpr i32 LEAST_IMPORTANT = 4;
  // The level comes from the tool and is forced into 0 to 4: 7 becomes 4.
  return with_block(link, 0, [](CONTROL_BLOCK& block) { return std::clamp(block.level, 0, LEAST_IMPORTANT); });
}

STAGE_KIND ctrl_link_kind(CTRL_LINK& link, STAGE_KIND kind) {
  // SAME just reads. Without a tool the caller gets back the kind that it passed.
  return with_block(link, kind, [kind](CONTROL_BLOCK& block) {
    if (kind != STAGE_KIND::SAME) block.kind = static_cast<i32>(kind);
    return static_cast<STAGE_KIND>(block.kind);
  });
}

std::atomic<bool>& ctrl_link_add_change_semaphore(CTRL_LINK& link) {
  // A deque leaves its elements in place when it grows at the end, so references handed out
  // earlier stay valid.
  return link.change_semaphores.emplace_back(false);
}

void ctrl_link_store_error(CTRL_LINK& link, i32 index) {
  // take_message copies the controls out of the block as a whole, so the index has to stand there
  // and not just in the engine's copy.
  with_block(link, 0, [index](CONTROL_BLOCK& block) { return block.controls.truth_error = index; });
}

void ctrl_link_begin_page(CTRL_LINK& link) {
  if (!link.tool) return;
  link.tool->sent_images.clear();
  link.tool->send_news(WINDOW_NEWS::NEW_PAGE, 0, {}, {});
}

}  // namespace zenk
