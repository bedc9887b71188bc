#include "host/base/memory.h"

#include <malloc.h>
#include <sys/mman.h>

#include <cstdint>
#include <initializer_list>

namespace zenk {

void keep_freed_memory() {
  constexpr int MEGABYTE = 1024 * 1024, LARGE_PAGE = 2 * MEGABYTE;
  // Images are blocks of the heap as well, and its free end stays when it is no longer than this.
  constexpr int KEPT = 256 * MEGABYTE;
  mallopt(M_MMAP_THRESHOLD, KEPT);
  mallopt(M_TRIM_THRESHOLD, KEPT);
  // What a large page takes, and what the heap of a further thread can hold. The addresses stay with the heap when the
  // block is released. Nothing is written there, so no memory is taken yet; when it is, the system hands it out in
  // large pages: a few hundred faults instead of thirty thousand.
  for (const int size : {192 * MEGABYTE, 48 * MEGABYTE}) {
    void* volatile const block = std::malloc(static_cast<std::size_t>(size));
    if (!block) continue;
    const std::uintptr_t begin = (reinterpret_cast<std::uintptr_t>(block) + LARGE_PAGE - 1) / LARGE_PAGE * LARGE_PAGE;
    madvise(reinterpret_cast<void*>(begin), static_cast<std::size_t>(size - LARGE_PAGE), MADV_HUGEPAGE);
    std::free(block);
  }
}

}  // namespace zenk
