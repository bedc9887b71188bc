// Counts which code has run, in the section where libFuzzer looks for counters. The compiler calls this at the start of
// every basic block.
#include <cstdint>

__attribute__((section("__libfuzzer_extra_counters"))) static std::uint8_t counters[1 << 16];

extern "C" __attribute__((no_sanitize("address", "undefined"))) void __sanitizer_cov_trace_pc() {
  const auto caller = reinterpret_cast<std::uintptr_t>(__builtin_return_address(0));
  ++counters[caller * 0x9E3779B97F4A7C15u >> 48];
}

// Comparisons of floats, which libFuzzer has no use for.
extern "C" void __sanitizer_cov_trace_cmpf(float, float) {}
extern "C" void __sanitizer_cov_trace_cmpd(double, double) {}
