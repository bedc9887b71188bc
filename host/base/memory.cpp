#include "host/base/memory.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <initializer_list>

namespace zenk {
namespace {

constexpr int MEGABYTE = 1024 * 1024, LARGE_PAGE = 2 * MEGABYTE;

// The sanitizers' heap heeds no wishes, and marks every byte of a block: tens of milliseconds each time.
#ifdef __SANITIZE_ADDRESS__
constexpr bool HEAP_HEEDS_WISHES = false;
#else
constexpr bool HEAP_HEEDS_WISHES = true;
#endif

constexpr std::uintptr_t next_large_page(std::uintptr_t address) {
  return (address + LARGE_PAGE - 1) / LARGE_PAGE * LARGE_PAGE;
}

// The heap begins somewhere within a large page, and what lies before the next one comes in small pages: hundreds of
// faults in the first images. A block that is never written keeps these addresses from being used.
void begin_at_large_page(std::uintptr_t heap_end) {
  constexpr std::uintptr_t HEADER = 64, LEAST = 65536;
  const std::uintptr_t gap = next_large_page(heap_end) - heap_end;
  if (gap < LEAST) return;
  [[maybe_unused]] static void* volatile const unused = std::malloc(gap - HEADER);
}

}  // namespace

void keep_freed_memory() {
  if (!HEAP_HEEDS_WISHES) return;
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
    const std::uintptr_t begin = reinterpret_cast<std::uintptr_t>(block);
    madvise(reinterpret_cast<void*>(next_large_page(begin)), static_cast<std::size_t>(size - LARGE_PAGE),
            MADV_HUGEPAGE);
    std::free(block);
    begin_at_large_page(begin);
    // Had the first block its place in the heap of the process, the second one would only have a page fetched for what
    // the heap notes behind it.
    if (begin < reinterpret_cast<std::uintptr_t>(sbrk(0))) break;
  }
}

}  // namespace zenk
