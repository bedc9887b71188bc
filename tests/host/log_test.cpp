/*
 * Throws or halts in several ways and expects error_of_exception to return the matching code and
 * leave it for zTorPeekLastError. It is given no exception, so it has to be called inside the
 * catch block.
 */
#include "host/base/log.h"

#include <gtest/gtest.h>

#include <functional>
#include <new>

namespace zenk {
namespace {

TEST(Log, ExceptionsBecomeCodes) {
  const struct {
    std::function<void()> fails;
    RECERR code;
  } cases[] = {
      {[] { throw std::bad_alloc(); }, ERR_NO_MEMORY},
      {[] { i_halt(HALT_NO_MEMORY); }, ERR_NO_MEMORY},
      {[] { i_halt(12); }, ERR_EXCEPTION},
      {[] { throw TextError("no such thing"); }, ERR_NO_CONTEXT},
      {[] { throw 7; }, ERR_EXCEPTION},
  };
  for (const auto& c : cases) {
    try {
      c.fails();
    } catch (...) {
      EXPECT_EQ(error_of_exception(__FILE__, __LINE__), c.code);
      EXPECT_EQ(zTorPeekLastError(), c.code);
    }
  }
}

}  // namespace
}  // namespace zenk
