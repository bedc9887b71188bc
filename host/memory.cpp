/*
 * Returns unused heap pages to the system through glibc.
 */
#include "host/memory.h"

#include <malloc.h>

namespace zenk {

// The 0 asks for the least slack at the heap's top.
void tidyup_fastmem() { malloc_trim(0); }

}  // namespace zenk
