// What a stage hangs on a record of the page.
//
// The record owns it and deletes it without knowing its type; the stage that made it casts it back.
#pragma once

namespace zenk {

struct EXTENDER {
  EXTENDER() = default;
  EXTENDER(const EXTENDER&) = delete;
  EXTENDER& operator=(const EXTENDER&) = delete;
  virtual ~EXTENDER() = default;
};

}  // namespace zenk
