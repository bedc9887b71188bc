// A web server for one person: on this machine only, and for those alone who know the key in its address.
//
// It does nothing by itself: whoever owns it adds its files to a poll() and calls serve(). A request names no file;
// what there is to see, `answer` knows.
#pragma once

#include <poll.h>

#include <functional>
#include <list>
#include <string>
#include <string_view>
#include <vector>

namespace tuvel {

struct REQUEST {
  std::string method;
  std::string path;  // behind the key and its slash
  std::string body;
};

struct ANSWER {
  int status = 200;
  std::string_view type = "text/plain; charset=utf-8";
  std::string body;
  bool is_lasting = false;  // the same for ever
  bool is_stream = false;   // goes on with whatever is published
};

class WEB_SERVER {
 public:
  // Throws std::system_error when there is no port.
  explicit WEB_SERVER(std::function<ANSWER(const REQUEST&)> answer);
  ~WEB_SERVER();
  WEB_SERVER(const WEB_SERVER&) = delete;
  WEB_SERVER& operator=(const WEB_SERVER&) = delete;

  const std::string& address() const { return address_; }
  void add_files(std::vector<pollfd>& files) const;
  void serve();  // all that can be done without waiting
  void publish(std::string_view event);

 private:
  struct VISITOR {
    int socket = -1;
    std::string heard, unsaid;
    bool is_answered = false, is_stream = false, is_gone = false;
  };
  void take_visitors();
  void hear(VISITOR& visitor);
  void say(VISITOR& visitor);
  ANSWER answer(std::string_view head, std::string body) const;

  const std::function<ANSWER(const REQUEST&)> answer_;
  int socket_ = -1;
  std::string key_, host_, address_;
  std::list<VISITOR> visitors_;
};

}  // namespace tuvel
