#include "host/base/memory.h"

namespace zenk {

void keep_freed_memory() {
  // The allocator of glibc raises its limits to the largest block that was released, up to this size. The block's pages
  // are never touched, so this costs next to nothing.
  constexpr std::size_t LARGEST = 32 * 1024 * 1024 - 8192;
  void* volatile block = std::malloc(LARGEST);
  std::free(block);
}

}  // namespace zenk
