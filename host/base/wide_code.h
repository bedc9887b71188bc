// ZENK_WIDE before a function whose loops run over long arrays: the compiler makes it once for any processor and once
// for those with wider registers, and the program takes what runs here. Results are the same bits, since nothing is
// contracted or added up in another order.
#pragma once

#if defined(__x86_64__) && defined(__GNUC__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__)
#define ZENK_WIDE [[gnu::target_clones("arch=x86-64-v4", "arch=x86-64-v3", "default")]]
#else
#define ZENK_WIDE
#endif
