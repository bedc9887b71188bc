// A page that somebody watches in the browser, stage by stage: readpage --watch, and this test for the browser.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <string>

#include "tests/temporary_folder.h"

namespace zenk {
namespace {

using CLOCK = std::chrono::steady_clock;

// Each test draws a page, forks readpage on it and plays the browser over a loopback socket.
// begin() fills port_ and key_, which ask() needs for its requests. has_ended() sets reader_ to 0
// once the child is reaped, and only then does status_ hold its exit status.
class WatchedPage : public testing::Test {
 protected:
  void SetUp() override {
    setenv("ZENK_DEBUG_DIR", folder_.path().c_str(), 1);
    ASSERT_EQ(std::system((ZENK_BIN "/draw_page report " + page_ + " > /dev/null").c_str()), 0);
  }
  void TearDown() override { unsetenv("ZENK_DEBUG_DIR"); }

  static std::string output_of(const std::string& command) {
    std::FILE* program = popen(command.c_str(), "r");
    std::string text;
    // The variable is an int so that EOF stays apart from the byte 0xff. If popen fails, the loop
    // is skipped and the text stays empty.
    for (int c; program && (c = std::fgetc(program)) != EOF;) text += static_cast<char>(c);
    if (program) pclose(program);
    return text;
  }
  std::string contents(const char* name) const {
    std::ifstream file(folder_.path() / name);
    return {std::istreambuf_iterator<char>(file), {}};
  }

  // Begins to read the page, and waits until the tool says where it is to be seen.
  void begin() {
    // The child's two streams go to separate files: begin() polls "news" for the address, and the
    // tests compare "text" with a plain run.
    reader_ = fork();
    if (reader_ == 0) {
      if (!std::freopen((folder_.path() / "text").c_str(), "w", stdout)) _exit(1);
      if (!std::freopen((folder_.path() / "news").c_str(), "w", stderr)) _exit(1);
      execl(ZENK_BIN "/readpage", "readpage", "--watch", page_.c_str(), nullptr);
      // Reached only when execl fails; _exit keeps the child from running the exit handlers it
      // inherited from the test.
      _exit(1);
    }
    // Waits for at most 3000 times 20 ms, about a minute. A second begin() needs port_ set back to
    // 0, or this loop would not run at all.
    for (int i = 0; i < 3000 && port_ == 0; ++i) {  // the page is read before it is shown
      usleep(20000);
      char key[40] = "";
      const std::string news = contents("news");
      const std::size_t at = news.find("http://127.0.0.1:");
      // The address counts only once its line is complete, since a half-written file could yield a
      // shortened port or key.
      if (at != news.npos && news.find('\n', at) != news.npos &&
          std::sscanf(news.c_str() + at, "http://127.0.0.1:%d/%32[0-9a-f]", &port_, key) == 2)
        key_ = key;
    }
    ASSERT_GT(port_, 0) << contents("news");
  }
  bool has_ended() {
    // A reaped process must not be waited for again, so reader_ becomes 0 and later calls answer
    // from that.
    if (reader_ > 0 && waitpid(reader_, &status_, WNOHANG) == reader_) reader_ = 0;
    return reader_ == 0;
  }
  void end() {
    for (int i = 0; i < 1500 && !has_ended(); ++i) usleep(20000);
    EXPECT_TRUE(has_ended());
    if (!has_ended()) kill(reader_, SIGKILL);
  }

  // The whole answer; empty when nobody is there.
  std::string ask(const std::string& key, const std::string& path, const std::string& body = "",
                  std::string host = "") {
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in place{};
    place.sin_family = AF_INET;
    place.sin_port = htons(static_cast<uint16_t>(port_));
    place.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    std::string answer;
    if (connect(socket, reinterpret_cast<sockaddr*>(&place), sizeof place) == 0) {
      if (host.empty()) host = "127.0.0.1:" + std::to_string(port_);
      const std::string request = (body.empty() ? "GET /" : "POST /") + key + "/" + path +
                                  " HTTP/1.1\r\nHost: " + host + "\r\nContent-Length: " + std::to_string(body.size()) +
                                  "\r\n\r\n" + body;
      // MSG_NOSIGNAL turns a connection closed by the reader into a failed send; SIGPIPE would
      // otherwise end the test program.
      send(socket, request.data(), request.size(), MSG_NOSIGNAL);
      char bytes[4096];
      for (ssize_t n; (n = recv(socket, bytes, sizeof bytes, 0)) > 0;)
        answer.append(bytes, static_cast<std::size_t>(n));
    }
    close(socket);
    return answer;
  }
  // The number of the stage that waits for an answer; 0 when none does.
  int waiting_stage() {
    const std::string state = ask(key_, "state");
    const std::size_t at = state.find("\"stage\":");
    // The 8 skips "stage": with its quotes and colon, so that "stage":12 gives 12.
    return state.find("\"waits\":1") == state.npos || at == state.npos ? 0 : std::atoi(state.c_str() + at + 8);
  }
  // Answers one stage after the other; the number of those.
  int go_on(int most) {
    int stages = 0;
    const auto until = CLOCK::now() + std::chrono::seconds(60);
    while (stages < most && !has_ended() && CLOCK::now() < until) {
      const int stage = waiting_stage();
      // The answer names the stage it is meant for, and only a 204 counts. Otherwise the stage is
      // asked for again after 5 ms.
      if (stage > 0 && ask(key_, "answer", "continue " + std::to_string(stage)).find(" 204 ") != std::string::npos)
        ++stages;
      else
        usleep(5000);
    }
    return stages;
  }
  pid_t tool() const {
    // Linux lists the children of each thread there; atoi takes the first, and gives 0 when there
    // is none.
    return std::atoi(output_of("cat /proc/" + std::to_string(reader_) + "/task/*/children").c_str());
  }

  // Has to stand before page_, whose initial value is built from this folder: members are
  // initialised in the order of their declaration.
  const TEMPORARY_FOLDER folder_;
  const std::string page_ = (folder_.path() / "page.png").string();
  pid_t reader_ = 0;
  int status_ = 0, port_ = 0;
  std::string key_;
};

TEST_F(WatchedPage, ReadsTheSameStageByStage) {
  const std::string text = output_of(ZENK_BIN "/readpage " + page_ + " 2>/dev/null");
  ASSERT_NO_FATAL_FAILURE(begin());
  EXPECT_NE(ask(key_, "level", "4").find(" 204 "), std::string::npos);
  EXPECT_NE(ask(key_, "controls", "regions,lines,words,letters,cuts=1,zones,letter_boxes,word_boxes,word_window")
                .find(" 204 "),
            std::string::npos);
  for (int i = 0; i < 3; ++i) {  // an answer may come while the engine does something else
    ask(key_, "controls", "command=7");
    EXPECT_EQ(go_on(1), 1);
  }
  EXPECT_GT(go_on(1000), 30);
  end();
  // Zero means a normal exit with code 0; death by a signal would leave another value.
  EXPECT_EQ(status_, 0);
  EXPECT_EQ(contents("text"), text);
}

TEST_F(WatchedPage, IsSeenWithItsKeyAlone) {
  ASSERT_NO_FATAL_FAILURE(begin());
  std::string wrong = key_;
  // The digit is replaced by one that surely differs, so the key keeps its length and form but is
  // wrong.
  wrong[5] = wrong[5] == '0' ? '1' : '0';
  EXPECT_NE(ask(key_, "").find("<title>"), std::string::npos);
  // A wrong key, no key, and the right key under a foreign Host name. The last one also asks to
  // quit, and the reader must still run afterwards.
  for (const std::string& answer :
       {ask(wrong, ""), ask("", ""), ask(key_, "", "", "zenk.example:" + std::to_string(port_)),
        ask(wrong, "answer", "quit")})
    EXPECT_TRUE(answer.starts_with("HTTP/1.1 403")) << answer;
  for (const char* path : {"../page.png", "/etc/passwd", "image/../../page.png", "window/99"})
    EXPECT_TRUE(ask(key_, path).starts_with("HTTP/1.1 404")) << path;
  EXPECT_FALSE(has_ended());
  ask(key_, "answer", "quit");
  end();
  EXPECT_EQ(WEXITSTATUS(status_), 1);  // the page was not read
}

TEST_F(WatchedPage, IsReadToItsEndWhenTheToolDies) {
  const std::string text = output_of(ZENK_BIN "/readpage " + page_ + " 2>/dev/null");
  // The tool dies once before any answer and once after three.
  for (const int stages : {0, 3}) {
    port_ = 0;
    ASSERT_NO_FATAL_FAILURE(begin());
    EXPECT_EQ(go_on(stages), stages);
    // Signalling process 0 would hit the test's own process group, so a missing child has to stop
    // the test here.
    ASSERT_GT(tool(), 1);
    kill(tool(), SIGKILL);
    end();
    EXPECT_EQ(contents("text"), text) << stages;
  }
}

}  // namespace
}  // namespace zenk
