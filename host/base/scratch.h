// Memory on the stack for vectors that their function forgets when it returns: std::pmr::vector<i32>
// sizes(scratch.memory()).
//
// It serves what letters usually need; beyond SIZE bytes the heap takes over. Vectors that grow leave their old place
// unused, so reserve what is usual.
#pragma once

#include <array>
#include <cstddef>
#include <memory_resource>
#include <vector>

namespace zenk {

template <std::size_t SIZE>
class SCRATCH {
 public:
  SCRATCH() : memory_(room_.data(), room_.size()) {}
  std::pmr::memory_resource* memory() { return &memory_; }

 private:
  alignas(std::max_align_t) std::array<std::byte, SIZE> room_;
  std::pmr::monotonic_buffer_resource memory_;
};

}  // namespace zenk
