// tuvel: shows a page between the stages of its recognition in a browser, and tells the engine when to go on.
//
// The engine starts it; see Orvel/display/records/control_block.h for what they say to each other.
#include <poll.h>
#include <unistd.h>

#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <exception>
#include <string>
#include <string_view>
#include <vector>

#include "page_files.h"
#include "tools/tuvel/engine_side.h"
#include "tools/tuvel/web_server.h"

namespace tuvel {
namespace {

// Takes the next word, up to a space, off a text and reads it as a number; 0 when it is none.
template <class NUMBER>
NUMBER next_number(std::string_view& text) {
  const std::string_view word = text.substr(0, text.find(' '));
  NUMBER number = 0;
  std::from_chars(word.data(), word.data() + word.size(), number);
  text.remove_prefix(std::min(word.size() + 1, text.size()));
  return number;
}

// "WINDOW TYPE X0 Y0 X1 Y1 KEY MODIFIERS LINK"
zenk::WINDOW_ACT act_of(std::string_view text) {
  zenk::WINDOW_ACT act;
  act.window = next_number<zenk::u32>(text);
  act.type = next_number<zenk::u32>(text);
  for (zenk::f32* place : {&act.x0, &act.y0, &act.x1, &act.y1}) *place = next_number<zenk::f32>(text);
  act.key = next_number<zenk::u16>(text);
  act.modifiers = next_number<zenk::u8>(text);
  std::memcpy(act.link, text.data(), std::min(text.size(), sizeof act.link - 1));
  return act;
}

ANSWER done(bool is_done) { return {.status = is_done ? 204 : 409}; }

ANSWER order(ENGINE_SIDE& engine, const REQUEST& request) {
  std::string_view body = request.body;
  if (request.path == "answer") {
    const std::string_view how = body.substr(0, body.find(' '));
    body.remove_prefix(std::min(how.size() + 1, body.size()));
    return done(engine.answer(how, next_number<int>(body)));
  }
  if (request.path == "controls") return done(engine.set_controls(body));
  if (request.path == "act") return done(engine.act(act_of(body)));
  if (request.path != "level") return {.status = 404};
  engine.set_level(next_number<int>(body));
  return done(true);
}

ANSWER show(const ENGINE_SIDE& engine, std::string_view path) {
  constexpr std::string_view WINDOW = "window/", IMAGE = "image/";
  if (path.empty()) return {.type = "text/html; charset=utf-8", .body = std::string(PAGE_HTML)};
  if (path == "page.css") return {.type = "text/css; charset=utf-8", .body = std::string(PAGE_CSS)};
  if (path == "page.js") return {.type = "text/javascript; charset=utf-8", .body = std::string(PAGE_JS)};
  if (path == "state") return {.type = "application/json", .body = engine.state()};
  if (path == "events")
    return {.type = "text/event-stream", .body = "data: " + engine.state() + "\n\n", .is_stream = true};
  if (path.starts_with(WINDOW)) {
    path.remove_prefix(WINDOW.size());
    if (const std::string* contents = engine.window(next_number<zenk::u32>(path)))
      return {.type = "application/json", .body = *contents};
  } else if (path.starts_with(IMAGE)) {
    if (const std::string* png = engine.image(path.substr(IMAGE.size())))
      return {.type = "image/png", .body = *png, .is_lasting = true};
  }
  return {.status = 404};
}

int run(int block, int mutex, int socket) {
  ENGINE_SIDE engine(block, mutex, socket);
  WEB_SERVER server([&engine](const REQUEST& request) {
    if (request.method == "POST") return order(engine, request);
    return request.method == "GET" ? show(engine, request.path) : ANSWER{.status = 400};
  });
  std::fprintf(stderr, "%sWatch the page at %s\n", ::isatty(STDERR_FILENO) ? "\r\033[K" : "", server.address().c_str());
  for (unsigned told = 0; engine.serve();) {
    if (told != engine.changes()) {
      told = engine.changes();
      server.publish(engine.state());
    }
    server.serve();
    constexpr int LOOK = 10, SOON = 1;  // milliseconds between two looks into the block
    std::vector<pollfd> files{{engine.socket(), POLLIN, 0}};
    server.add_files(files);
    ::poll(files.data(), files.size(), engine.has_unsaid() ? SOON : LOOK);
  }
  return EXIT_SUCCESS;
}

}  // namespace
}  // namespace tuvel

// BLOCK MUTEX ENGINE SOCKET: three files that the engine hands over, and its process.
int main(int argc, char** argv) {
  if (argc != 5) {
    std::fprintf(stderr, "tuvel is started by the engine: readpage --watch FILE\n");
    return 2;
  }
  try {
    return tuvel::run(std::atoi(argv[1]), std::atoi(argv[2]), std::atoi(argv[4]));
  } catch (const std::exception& error) {
    std::fprintf(stderr, "tuvel: %s\n", error.what());
    return EXIT_FAILURE;
  }
}
