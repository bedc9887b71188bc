// A host may load the module, use it and drop it as often as it likes, and give values to thresholds at any time.
#include <dlfcn.h>
#include <gtest/gtest.h>

#include "host/threshold.h"
#include "host/types.h"

namespace zenk {
namespace {

constexpr const char* MODULE_PATH = ZENK_BIN "/libzenk.so";

class Module {
 public:
  Module() : handle_(dlopen(MODULE_PATH, RTLD_NOW | RTLD_LOCAL)) { EXPECT_NE(handle_, nullptr) << dlerror(); }
  ~Module() { dlclose(handle_); }
  Module(const Module&) = delete;
  Module& operator=(const Module&) = delete;

  // The exported function of that name, called with `arguments` as they are.
  template <class... ARGUMENTS>
  RECERR call(const char* name, ARGUMENTS... arguments) const {
    const auto function = reinterpret_cast<RECERR (*)(ARGUMENTS...)>(dlsym(handle_, name));
    EXPECT_NE(function, nullptr) << name;
    return function(arguments...);
  }

 private:
  void* handle_;
};

bool is_loaded() { return dlopen(MODULE_PATH, RTLD_NOW | RTLD_NOLOAD) != nullptr; }

TEST(LoadTest, ModuleIsGoneAfterEachRound) {
  ASSERT_FALSE(is_loaded());
  for (int round = 0; round < 50; ++round) {
    {
      const Module module;
      EXPECT_EQ(module.call("InitOrvel"), ERR_OK);
      EXPECT_EQ(module.call("CancelProcess"), ERR_OK);
    }
    ASSERT_FALSE(is_loaded()) << "round " << round;
  }
}

TEST(LoadTest, ThresholdsTakeValuesBeforeAndAfterLoading) {
  preset_threshold("title_on", "0");
  preset_threshold("word_debug_control", "CDM_PAUSE");  // its type comes with the module
  preset_threshold("zone_minrulelength", "half an inch");
  const std::size_t names_before = threshold_names().size();
  {
    const Module module;
    EXPECT_EQ(get_int_value("title_on"), 0);
    EXPECT_EQ(get_int_value("word_debug_control"), 3);
    EXPECT_TRUE(set_value("csel_debug_control", "CDM_DISPLAY"));
    EXPECT_EQ(get_int_value("csel_debug_control"), 2);
    char* const length = get_value("zone_minrulelength");
    EXPECT_STREQ(length, "0.25");
    free_value(length);
  }
  EXPECT_EQ(threshold_names().size(), names_before);
}

}  // namespace
}  // namespace zenk
