/*
 * Answers HTTP requests on a loopback port without ever waiting. serve() accepts visitors, reads
 * what each has sent, answers once a request is complete and sends as much as the socket takes.
 * Ordinary visitors are closed when their answer is out, while streams stay and get whatever
 * publish() adds. Sockets are closed in one place, at the end of serve(), so the other steps only
 * mark a visitor as gone.
 */
#include "tools/tuvel/web_server.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/random.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <charconv>
#include <system_error>
#include <utility>

namespace tuvel {
namespace {

constexpr std::size_t MOST_VISITORS = 32, LONGEST_REQUEST = 1 << 16;

std::string random_key() {
  unsigned char bytes[16];
  if (::getrandom(bytes, sizeof bytes, 0) != sizeof bytes) throw std::system_error(errno, std::generic_category());
  std::string key;
  // Two digits for each byte, the high half first: 0xa7 becomes "a7", and the key has 32
  // characters.
  for (const unsigned char byte : bytes) key += "0123456789abcdef"[byte >> 4], key += "0123456789abcdef"[byte & 15];
  return key;
}

// As long for a wrong key as for the right one.
bool is_key(std::string_view text, std::string_view key) {
  if (text.size() != key.size()) return false;
  int difference = 0;
  // Collects the differences of all characters instead of stopping at the first.
  for (std::size_t i = 0; i < key.size(); ++i) difference |= text[i] ^ key[i];
  return difference == 0;
}

// The value of a header line, or nothing. `name` is in small letters.
std::string_view header(std::string_view head, std::string_view name) {
  // Begins at the first line break, so the request line is not taken for a header.
  for (std::size_t line = head.find("\r\n"); line != head.npos; line = head.find("\r\n", line + 2)) {
    const std::string_view rest = head.substr(line + 2);
    const std::string_view found = rest.substr(0, name.size());
    const bool is_it = std::ranges::equal(found, name, {}, [](unsigned char c) { return std::tolower(c); });
    // The order matters: only when the name has matched is the rest long enough for substr not to
    // throw.
    if (!is_it || rest.substr(name.size(), 1) != ":") continue;
    // On the last line find gives npos; the count is then still huge, and substr cuts it to what
    // is there.
    std::string_view value = rest.substr(name.size() + 1, rest.find("\r\n") - name.size() - 1);
    value.remove_prefix(std::min(value.find_first_not_of(' '), value.size()));
    return value;
  }
  return {};
}

// Takes the first word and one space behind it off the line; an exhausted line gives an empty
// word.
std::string_view word(std::string_view& line) {
  const std::string_view first = line.substr(0, line.find(' '));
  line.remove_prefix(std::min(first.size() + 1, line.size()));
  return first;
}

const char* reason(int status) {
  switch (status) {
    case 200:
      return "OK";
    case 204:
      return "No Content";
    case 403:
      return "Forbidden";
    case 404:
      return "Not Found";
    case 409:
      return "Conflict";
    case 413:
      return "Content Too Large";
    default:
      return "Bad Request";
  }
}

std::string packed(const ANSWER& answer) {
  std::string text = "HTTP/1.1 " + std::to_string(answer.status) + " " + reason(answer.status) + "\r\n";
  text += "Content-Type: " + std::string(answer.type) + "\r\n";
  text += answer.is_lasting ? "Cache-Control: private, max-age=86400, immutable\r\n" : "Cache-Control: no-store\r\n";
  text +=
      "Referrer-Policy: no-referrer\r\nX-Content-Type-Options: nosniff\r\nX-Frame-Options: DENY\r\n"
      "Content-Security-Policy: default-src 'self'; img-src 'self' data:\r\nConnection: close\r\n";
  // A stream has no known length; its body lasts until the connection is closed.
  if (!answer.is_stream) text += "Content-Length: " + std::to_string(answer.body.size()) + "\r\n";
  return text + "\r\n" + answer.body;
}

}  // namespace

WEB_SERVER::WEB_SERVER(std::function<ANSWER(const REQUEST&)> answer) : answer_(std::move(answer)), key_(random_key()) {
  socket_ = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
  // The port stays 0, so the system picks a free one; getsockname below reads back which, for the
  // address and the host check.
  sockaddr_in place{};
  place.sin_family = AF_INET;
  place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof place;
  sockaddr* const address = reinterpret_cast<sockaddr*>(&place);
  if (socket_ < 0 || ::bind(socket_, address, size) != 0 || ::listen(socket_, 16) != 0 ||
      ::getsockname(socket_, address, &size) != 0)
    throw std::system_error(errno, std::generic_category());
  host_ = "127.0.0.1:" + std::to_string(ntohs(place.sin_port));
  address_ = "http://" + host_ + "/" + key_ + "/";
}

WEB_SERVER::~WEB_SERVER() {
  for (const VISITOR& visitor : visitors_) ::close(visitor.socket);
  ::close(socket_);
}

void WEB_SERVER::add_files(std::vector<pollfd>& files) const {
  files.push_back({socket_, POLLIN, 0});
  // Room to write is asked for only when something is unsent. An idle socket is nearly always
  // writable, and poll() would return at once each time.
  for (const VISITOR& visitor : visitors_)
    files.push_back({visitor.socket, static_cast<short>(visitor.unsaid.empty() ? POLLIN : POLLIN | POLLOUT), 0});
}

void WEB_SERVER::serve() {
  take_visitors();
  for (VISITOR& visitor : visitors_) {
    // Heard first, so that an answer made now can go out in the same pass.
    hear(visitor);
    say(visitor);
  }
  std::erase_if(visitors_, [](const VISITOR& visitor) {
    if (visitor.is_gone) ::close(visitor.socket);
    return visitor.is_gone;
  });
}

void WEB_SERVER::publish(std::string_view event) {
  // An empty line ends an event, so the event itself must contain no line break. It is only queued
  // here; the next serve() sends it.
  for (VISITOR& visitor : visitors_)
    if (visitor.is_stream) visitor.unsaid += "data: " + std::string(event) + "\n\n";
}

// Browsers open connections in advance. When there are too many, the oldest that has asked for nothing goes.
void WEB_SERVER::take_visitors() {
  for (int socket; (socket = ::accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK)) >= 0;) {
    visitors_.push_back({.socket = socket});
    if (visitors_.size() <= MOST_VISITORS) continue;
    // This always finds one, as the newest visitor has neither been answered nor gone. If all the
    // others are answered, it is the newest itself that goes.
    const auto idle = std::ranges::find_if(visitors_, [](const VISITOR& v) { return !v.is_answered && !v.is_gone; });
    idle->is_gone = true;
  }
}

void WEB_SERVER::hear(VISITOR& visitor) {
  char bytes[4096];
  ssize_t length = 0;
  // Reads on even when the text is no longer kept, since only reading shows that the other end has
  // closed.
  while ((length = ::recv(visitor.socket, bytes, sizeof bytes, 0)) > 0)
    if (!visitor.is_answered && visitor.heard.size() <= LONGEST_REQUEST)
      visitor.heard.append(bytes, static_cast<std::size_t>(length));
  if (length == 0 || (errno != EAGAIN && errno != EINTR)) visitor.is_gone = true;
  if (visitor.is_answered || visitor.is_gone) return;

  const std::size_t end = visitor.heard.find("\r\n\r\n");
  // Stands unless both the request so far and its announced body are within the limit.
  ANSWER answer{.status = 413};
  if (visitor.heard.size() <= LONGEST_REQUEST) {
    if (end == std::string::npos) return;
    const std::string_view head = std::string_view(visitor.heard).substr(0, end);
    const std::string_view length_text = header(head, "content-length");
    // Stays 0 when the header is missing or is no number, so such a request counts as having no
    // body.
    std::size_t body = 0;
    std::from_chars(length_text.data(), length_text.data() + length_text.size(), body);
    if (body <= LONGEST_REQUEST) {
      // Waits for the rest of the body. With "Content-Length: 12", twelve bytes must follow the
      // empty line; until then a later call looks at the request afresh.
      if (visitor.heard.size() < end + 4 + body) return;
      answer = this->answer(head, visitor.heard.substr(end + 4, body));
    }
  }
  visitor.is_answered = true;
  visitor.is_stream = answer.is_stream;
  visitor.unsaid = packed(answer);
  // Only now, because head and length_text point into this text.
  visitor.heard.clear();
}

void WEB_SERVER::say(VISITOR& visitor) {
  std::size_t said = 0;
  while (!visitor.is_gone && said < visitor.unsaid.size()) {
    const ssize_t n = ::send(visitor.socket, visitor.unsaid.data() + said, visitor.unsaid.size() - said, MSG_NOSIGNAL);
    // The socket takes no more for now; the remainder stays in unsaid, and add_files() then asks
    // for room to write.
    if (n < 0 && errno == EAGAIN) break;
    if (n > 0)
      said += static_cast<std::size_t>(n);
    else if (errno != EINTR)
      visitor.is_gone = true;
  }
  visitor.unsaid.erase(0, said);
  // An empty unsaid alone is not enough: a visitor whose request is still incomplete has nothing
  // to be sent either.
  if (visitor.is_answered && !visitor.is_stream && visitor.unsaid.empty()) visitor.is_gone = true;
}

// A page elsewhere may give its own name the address of this machine; the browser then tells that name as the host.
ANSWER WEB_SERVER::answer(std::string_view head, std::string body) const {
  // A path looks like "/KEY/state". With a key of 32 characters the second slash is at 33, and
  // what follows it is passed on as the path. A missing slash, a wrong key and a foreign host all
  // get the same 403, and answer_ is not called.
  std::string_view line = head.substr(0, head.find("\r\n"));
  const std::string_view method = word(line), path = word(line);
  const std::size_t slash = path.find('/', 1);
  if (path.empty() || slash == path.npos || !is_key(path.substr(1, slash - 1), key_) || header(head, "host") != host_)
    return {.status = 403, .body = "This address is good only with its key.\n"};
  return answer_({std::string(method), std::string(path.substr(slash + 1)), std::move(body)});
}

}  // namespace tuvel
