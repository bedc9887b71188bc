/*
 * Keeps the tool's picture of the engine up to date and passes the developer's wishes back. Two
 * channels feed it: a memory block shared under a mutex, which carries stages, counters and
 * controls one word at a time, and a socket, which carries windows and images as a stream of
 * messages. serve() handles both without waiting. Wishes queue up in unsaid_ until the block is
 * idle, and changes_ grows with news so that the caller knows when to publish state() again.
 */
#include "tools/tuvel/engine_side.h"

#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <system_error>
#include <utility>

#include "host/base/json.h"

namespace tuvel {

using namespace zenk;

namespace {

template <class T>
T* mapped(int file) {
  struct stat status {};
  if (::fstat(file, &status) != 0) throw std::system_error(errno, std::generic_category());
  // Touching mapped memory beyond the end of a file kills the process with a signal, so a file
  // that is too short is refused here.
  if (status.st_size < static_cast<off_t>(sizeof(T))) throw std::system_error(EINVAL, std::generic_category());
  void* const memory = ::mmap(nullptr, sizeof(T), PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
  if (memory == MAP_FAILED) throw std::system_error(errno, std::generic_category());
  return static_cast<T*>(memory);
}

template <std::size_t SIZE>
std::string text_of(const char (&text)[SIZE]) {
  // The text may fill its array with no zero at the end; then all SIZE characters are taken.
  return std::string(text, ::strnlen(text, SIZE));
}

constexpr std::string_view BEFORE_TITLE = "{\"title\":";  // so each window's contents begin

// The title as it stands there: in quotes.
std::string title_of(const std::string& contents) {
  // Begins behind the opening quote and steps over a backslash with the character after it, so an
  // escaped quote doesn't end the title. In {"title":"Ab", the quotes are at 9 and 12, and four
  // characters are returned. Without a closing quote the result is an empty JSON text.
  std::size_t end = BEFORE_TITLE.size() + 1;
  while (end < contents.size() && contents[end] != '"') end += contents[end] == '\\' ? 2 : 1;
  return end < contents.size() ? contents.substr(BEFORE_TITLE.size(), end + 1 - BEFORE_TITLE.size()) : "\"\"";
}

}  // namespace

ENGINE_SIDE::ENGINE_SIDE(int block, int mutex, int socket)
    : block_(mapped<CONTROL_BLOCK>(block)), mutex_(mapped<pthread_mutex_t>(mutex)), socket_(socket) {
  controls_ = block_->controls;
  act({});  // says that somebody is here
}

bool ENGINE_SIDE::serve() {
  exchange_messages();
  return take_news();
}

void ENGINE_SIDE::exchange_messages() {
  // Only tries: if the engine holds the mutex, nothing is exchanged now and the next serve() tries
  // again.
  const int code = pthread_mutex_trylock(mutex_);
  // The last owner died while holding the mutex. The lock is ours, but it must be marked
  // consistent before it is unlocked, or nobody could lock it again.
  if (code == EOWNERDEAD) pthread_mutex_consistent(mutex_);
  if (code != 0 && code != EOWNERDEAD) return;
  if (status_ != block_->status) status_ = block_->status, ++changes_;
  // Remembered because the word may be set to idle and then to a wish before it is tested again
  // below.
  const u32 was = block_->word;
  if (was == CONTROL_BLOCK::STAGE) {
    take_stage();
    block_->word = CONTROL_BLOCK::IDLE;
  } else if (was == CONTROL_BLOCK::COUNTER) {
    constexpr int MOST = 1000;
    if (block_->counter == 0) counters_.clear();
    // Counters come in order, and number 0 starts a new list. After three of them only number 3 is
    // added; a repeated or skipped one is passed over, though the block is still freed.
    if (block_->counter == static_cast<int>(counters_.size()) && block_->counter < MOST)
      counters_.push_back({text_of(block_->title), block_->value});
    block_->word = CONTROL_BLOCK::IDLE;
    ++changes_;
  }
  bool has_said = false;
  const bool has_heard = was == CONTROL_BLOCK::STAGE || was == CONTROL_BLOCK::COUNTER;
  // One wish at a time, and only into an idle block, so a word that waits to be read is not
  // overwritten.
  if (block_->word == CONTROL_BLOCK::IDLE && !unsaid_.empty()) {
    block_->controls = unsaid_.front().controls;
    block_->word = unsaid_.front().word;
    unsaid_.pop_front();
    has_said = true;
  }
  block_->level = level_;
  // Runs from 1 to 255 and then back to 1, so the tool never writes 0 here.
  block_->beat = static_cast<u8>(block_->beat % 255 + 1);
  pthread_mutex_unlock(mutex_);
  if (has_said || has_heard) act({});  // wakes the engine, which may wait for the block
}

// Called with the mutex held, as it reads the block. Of the controls it takes only truth_error, so
// the developer's other settings stay as they are here. A note leaves the stage, its title and
// whether the engine waits untouched.
void ENGINE_SIDE::take_stage() {
  const std::string title = text_of(block_->title);
  controls_.truth_error = block_->controls.truth_error;
  kind_ = block_->kind;
  if (block_->extra_b == CONTROL_BLOCK::NOTE) {
    note_ = title;
    ++notes_;
  } else {
    waits_ = block_->waits;
    // Counts only stages that wait for an answer; answer() compares its number with this one.
    if (waits_) ++stage_;
    if (title != AT_WORK) title_ = title, menu_ = text_of(block_->text);
  }
  ++changes_;
}

bool ENGINE_SIDE::take_news() {
  char bytes[1 << 16];
  ssize_t length = 0;
  while ((length = ::recv(socket_, bytes, sizeof bytes, MSG_DONTWAIT)) > 0)
    heard_.append(bytes, static_cast<std::size_t>(length));
  // Length 0 means that the other end has closed. EAGAIN only says that everything has been read
  // for now.
  if (length == 0 || (errno != EAGAIN && errno != EINTR)) return false;
  std::size_t from = 0;
  for (WINDOW_NEWS news; heard_.size() - from >= sizeof news;) {
    std::memcpy(&news, heard_.data() + from, sizeof news);
    // The body hasn't arrived in full. Header and beginning stay in heard_ until a later call
    // brings the rest.
    if (heard_.size() - from - sizeof news < news.length) break;
    take(news, heard_.substr(from + sizeof news, news.length));
    from += sizeof news + news.length;
  }
  heard_.erase(0, from);
  return true;
}

void ENGINE_SIDE::take(const WINDOW_NEWS& news, std::string body) {
  ++changes_;
  switch (news.kind) {
    case WINDOW_NEWS::IMAGE:
      // The name has a fixed length and the image follows it directly; a body without an image is
      // ignored.
      if (body.size() > IMAGE_NAME) images_[body.substr(0, IMAGE_NAME)] = body.substr(IMAGE_NAME);
      break;
    case WINDOW_NEWS::CONTENTS: {
      WINDOW& window = windows_[news.window];
      // Must come before the contents are moved away below.
      window.title = title_of(body);
      window.is_text = body.find(",\"font\":", BEFORE_TITLE.size() + window.title.size()) ==
                       BEFORE_TITLE.size() + window.title.size();
      window.contents = std::move(body);
      // changes_ has just grown, so the number is new and the page can tell which windows to fetch
      // again.
      window.version = changes_;
      break;
    }
    case WINDOW_NEWS::CLOSED:
      // The contents stay readable until a new page begins.
      if (const auto found = windows_.find(news.window); found != windows_.end()) found->second.is_closed = true;
      break;
    case WINDOW_NEWS::NEW_PAGE:
      std::erase_if(windows_, [](const auto& window) { return window.second.is_closed; });
      images_.clear();
      counters_.clear();
      break;
    default:
      break;
  }
}

// --- What there is to see ---

std::string ENGINE_SIDE::state() const {
  const auto number = [](const char* name, auto value) {
    return std::string(",\"") + name + "\":" + std::to_string(value);
  };
  std::string json = "{\"title\":" + json_string(title_) + ",\"menu\":" + json_string(menu_) +
                     ",\"note\":" + json_string(note_) + number("notes", notes_) + number("stage", stage_) +
                     number("waits", static_cast<int>(waits_)) + number("level", level_) + number("kind", kind_) +
                     number("status", status_) + number("error", controls_.truth_error) +
                     ",\"controls\":" + json_string(display_controls_list(controls_)) + ",\"counters\":[";
  for (const COUNTER& counter : counters_)
    json += "[" + json_string(counter.name) + "," + std::to_string(counter.value) + "],";
  // Takes off the last comma. With an empty list it would take off the opening bracket instead.
  if (!counters_.empty()) json.pop_back();
  json += "],\"windows\":[";
  for (const auto& [id, window] : windows_)
    json += "[" + std::to_string(id) + "," + std::to_string(window.version) + "," +
            std::to_string(static_cast<int>(window.is_closed)) + "," +
            std::to_string(static_cast<int>(window.is_text)) + "," + window.title + "],";
  if (!windows_.empty()) json.pop_back();
  return json + "]}";
}

// The pointer holds only until the next news, which may replace or remove the window.
const std::string* ENGINE_SIDE::window(u32 number) const {
  const auto found = windows_.find(number);
  return found == windows_.end() ? nullptr : &found->second.contents;
}

const std::string* ENGINE_SIDE::image(std::string_view name) const {
  const auto found = images_.find(name);
  return found == images_.end() ? nullptr : &found->second;
}

// --- What the developer wants ---

bool ENGINE_SIDE::answer(std::string_view how, int stage) {
  const bool quits = how == "quit";
  // Quitting is possible at any time; the other answers need an engine that waits, at this very
  // stage.
  if (!quits && (!waits_ || stage != stage_ || (how != "continue" && how != "skip"))) return false;
  unsaid_.push_back({quits           ? CONTROL_BLOCK::QUIT
                     : how == "skip" ? CONTROL_BLOCK::SKIP
                                     : CONTROL_BLOCK::CONTINUE,
                     controls_});
  waits_ = false;
  ++changes_;
  return true;
}

bool ENGINE_SIDE::set_controls(std::string_view list) {
  // Changed in a copy, so a list that is refused leaves the controls as they were.
  DISPLAY_CONTROLS wanted = controls_;
  if (!change_display_controls(wanted, list).empty()) return false;
  controls_ = wanted;
  // These two ask for something done once. The queued copy keeps them; ours drops them so that
  // later wishes don't ask again.
  controls_.command = -1;
  controls_.wants_thresholds = 0;
  // A wish that waits still is replaced by a later one, unless it asks for something that is done once.
  if (!unsaid_.empty() && unsaid_.back().word == CONTROL_BLOCK::CONTROLS && unsaid_.back().controls.command < 0 &&
      !unsaid_.back().controls.wants_thresholds)
    unsaid_.pop_back();
  unsaid_.push_back({CONTROL_BLOCK::CONTROLS, wanted});
  ++changes_;
  return true;
}

void ENGINE_SIDE::set_level(int level) {
  level_ = std::clamp(level, 0, 4);
  ++changes_;
}

bool ENGINE_SIDE::act(const WINDOW_ACT& act) {
  // A full or closed socket gives false instead of waiting or raising SIGPIPE.
  return ::send(socket_, &act, sizeof act, MSG_NOSIGNAL | MSG_DONTWAIT) == sizeof act;
}

}  // namespace tuvel
