// Settings that one thread changes for a while must reach the workers that it starts, and nobody else.
#include "host/base/settings.h"

#include <gtest/gtest.h>

#include <atomic>
#include <new>
#include <stdexcept>
#include <vector>

#include "host/base/threads.h"

namespace zenk {
namespace {

TEST(SettingsTest, ScopesNestAndEnd) {
  const HSETTING setting = zTorSettingGetHandle("Test.Nesting");
  i32 value = -7;
  // A setting that nobody has set returns false and leaves the variable alone, so callers can put
  // their default in it beforehand.
  EXPECT_FALSE(zTorSettingGetInt(kGetSID(), setting, value));
  EXPECT_EQ(value, -7) << "the caller's default stands";
  {
    const SettingsScope outer;
    // The name differs from the one above in case only and must reach the same setting.
    zTorSetIntSettingU8(outer.id(), "TEST.nesting", 1);
    {
      const SettingsScope inner;
      // The inner scope has set nothing yet and sees the value of the outer one. Its own 2 then
      // hides that value until it ends.
      EXPECT_TRUE(zTorSettingGetInt(kGetSID(), setting, value));
      EXPECT_EQ(value, 1);
      zTorSetIntSetting(inner.id(), setting, 2);
      zTorSettingGetInt(inner.id(), setting, value);
      EXPECT_EQ(value, 2);
    }
    zTorSettingGetInt(kGetSID(), setting, value);
    EXPECT_EQ(value, 1);
  }
  EXPECT_FALSE(zTorSettingGetInt(kGetSID(), setting, value));
  EXPECT_EQ(static_cast<int>(sts_quoteWiderPartRate), 150);
}

TEST(SettingsTest, WorkersInheritTheStartersCollection) {
  const SettingsScope scope;
  sts_bSureText = true;
  const i32 id = scope.id();

  // The worker's code comes back through the join, so 42 stands for a successful check inside the
  // thread.
  HFORK job = ImgFork([&]() -> RECERR {
    const bool inherited = kGetSID() == id && sts_bSureText;
    const SettingsScope own;  // stays the worker's
    // This lands in the worker's own scope; the starter must still read true after the join.
    sts_bSureText = false;
    return inherited ? 42 : 1;
  });
  EXPECT_EQ(ImgJoin(job), 42u);
  EXPECT_EQ(ImgJoin(job), 0u) << "a second join has nothing to tell";
  EXPECT_TRUE(sts_bSureText);

  struct Shared {
    std::atomic<int> next{0};
    std::vector<int> done = std::vector<int>(1000);
    i32 id = 0;
  } shared;
  shared.id = id;
  // Each worker gets the same pointer, and there are as many entries as ImgEnterMultiThread
  // returns.
  std::vector<void*> arguments(static_cast<std::size_t>(ImgEnterMultiThread()), &shared);
  const auto work = [](void* argument) -> RECERR {
    auto& s = *static_cast<Shared*>(argument);
    // The atomic counter hands out each index once, so no two workers touch the same element and
    // the plain increments need no lock.
    for (int i = s.next++; i < 1000; i = s.next++) ++s.done[i];
    return kGetSID() == s.id ? ERR_OK : ERR_EXCEPTION;
  };
  EXPECT_EQ(ImgStartMultiThreadFunction(work, arguments), ERR_OK);
  EXPECT_EQ(shared.done, std::vector<int>(1000, 1));
}

TEST(ThreadsTest, ExceptionsBecomeCodes) {
  EXPECT_EQ(ImgStartFunctionsParallel({[] { return ERR_OK; }, []() -> RECERR { throw std::bad_alloc(); },
                                       []() -> RECERR { throw std::runtime_error("broken"); }}),
            ERR_NO_MEMORY);
  // A thrown int is no std::exception and must be caught as well, and the success of the second
  // function must not hide it.
  EXPECT_EQ(ImgStartFunctionsParallel({[]() -> RECERR { throw 1; }, [] { return ERR_OK; }}), ERR_EXCEPTION);
}

}  // namespace
}  // namespace zenk
