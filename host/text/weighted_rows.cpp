/*
 * Adds up rows of weights, each times its value, in three interchangeable ways: plain C++, AVX2
 * and AVX-512. Each first packs the values that are not 0, with their row numbers, into a CHOSEN
 * on the stack, then goes through these two rows at a time. The wide versions work in strips of 64
 * columns and touch `sums` only once a strip is done. The way is picked at the first call of
 * `add_weighted_rows` and kept from then on.
 */
#include "host/text/weighted_rows.h"

#include <cassert>
#include <cstring>

#if defined(__x86_64__) && defined(__GNUC__)
#include <immintrin.h>
#define ZENK_X86_ROWS
#endif

namespace zenk {
namespace {

// The values that are not 0, and where they stood. Their number is made even with one that is 0.
struct CHOSEN {
  // Room is also needed by `make_even`, which writes at `count` even when all 2048 places are
  // taken.
  static constexpr size_t SPARE = 32;  // whole registers are written

  alignas(64) i16 values[MOST_WEIGHTED_ROWS + SPARE];
  alignas(64) u16 rows[MOST_WEIGHTED_ROWS + SPARE];
  size_t count = 0;

  i32 pair(size_t i) const {  // two values as they lie in memory
    i32 both;
    std::memcpy(&both, values + i, sizeof both);
    return both;
  }
  // An odd count gets a partner of value 0 that points at row 0: 3 becomes 4, and the extra
  // product adds nothing. With an even count the zero is written but stays outside the count.
  void make_even() {
    values[count] = 0, rows[count] = 0;
    count += count % 2;
  }
};

void choose(std::span<const i16> values, CHOSEN& chosen) {
  for (size_t i = 0; i < values.size(); ++i) {  // no branch: nobody can foresee which values are 0
    // Each value is written at `count`, which moves on only if the value is not 0, so the next one
    // overwrites a zero: 0, 5, 0, 7 leaves values 5, 7 and rows 1, 3.
    chosen.values[chosen.count] = values[i], chosen.rows[chosen.count] = static_cast<u16>(i);
    chosen.count += values[i] != 0;
  }
  chosen.make_even();
}

void add_rows(std::span<const i16> values, const i8* rows, i32 width, i32* __restrict sums) {
  CHOSEN chosen;
  choose(values, chosen);
  for (size_t i = 0; i < chosen.count; i += 2) {
    const i8 *row_a = rows + chosen.rows[i] * width, *row_b = rows + chosen.rows[i + 1] * width;
    const i32 a = chosen.values[i], b = chosen.values[i + 1];
    for (i32 j = 0; j < width; ++j) sums[j] += a * row_a[j] + b * row_b[j];
  }
}

#ifdef ZENK_X86_ROWS
// Two values of 16 bits are multiplied and added up in one step, and the sums of some columns stay in registers while
// all rows go by. Weights are merged within parts of 128 bits: `even` gets the first half of each, `odd` the second.

#define ZENK_256 __attribute__((target("avx2")))

ZENK_256 inline __m256i weights_256(const i8* row) {
  return _mm256_cvtepi8_epi16(_mm_loadu_si128(reinterpret_cast<const __m128i*>(row)));
}
ZENK_256 inline void add_256(__m256i more, i32* sums) {
  __m256i* const to = reinterpret_cast<__m256i*>(sums);
  _mm256_storeu_si256(to, _mm256_add_epi32(_mm256_loadu_si256(to), more));
}

ZENK_256 void add_rows_256(std::span<const i16> values, const i8* rows, i32 width, i32* sums) {
  constexpr i32 PARTS = 4;
  CHOSEN chosen;
  choose(values, chosen);
  // A strip is read and written whole, so a width that is no multiple of 64 would run past the
  // rows and `sums`.
  for (i32 j = 0; j < width; j += 16 * PARTS) {
    __m256i even[PARTS] = {}, odd[PARTS] = {};
    for (size_t i = 0; i < chosen.count; i += 2) {
      const i8 *a = rows + chosen.rows[i] * width + j, *b = rows + chosen.rows[i + 1] * width + j;
      // Repeats the pair a, b in all lanes. Against weights interleaved as a, b, a, b, madd then
      // yields a * row_a[j] + b * row_b[j] as 32 bits for each column.
      const __m256i both = _mm256_set1_epi32(chosen.pair(i));
#pragma GCC unroll 4
      for (i32 k = 0; k < PARTS; ++k) {
        const __m256i of_a = weights_256(a + 16 * k), of_b = weights_256(b + 16 * k);
        // Of 16 columns, `even` receives 0-3 and 8-11, `odd` 4-7 and 12-15.
        even[k] = _mm256_add_epi32(even[k], _mm256_madd_epi16(_mm256_unpacklo_epi16(of_a, of_b), both));
        odd[k] = _mm256_add_epi32(odd[k], _mm256_madd_epi16(_mm256_unpackhi_epi16(of_a, of_b), both));
      }
    }
#pragma GCC unroll 4
    for (i32 k = 0; k < PARTS; ++k) {
      // Restores the order of the columns: 0x20 joins the lower halves to columns 0-7, 0x31 the
      // upper ones to 8-15.
      add_256(_mm256_permute2x128_si256(even[k], odd[k], 0x20), sums + j + 16 * k);
      add_256(_mm256_permute2x128_si256(even[k], odd[k], 0x31), sums + j + 16 * k + 8);
    }
  }
}

#define ZENK_512 __attribute__((target("avx512bw,avx512vbmi2,avx512vnni")))

ZENK_512 void choose_512(std::span<const i16> values, CHOSEN& chosen) {
  constexpr size_t LANES = 32;
  alignas(64) static constexpr u16 FIRST[LANES] = {0,  1,  2,  3,  4,  5,  6,  7,  8,  9,  10, 11, 12, 13, 14, 15,
                                                   16, 17, 18, 19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31};
  __m512i rows = _mm512_load_si512(FIRST);
  for (size_t i = 0; i < values.size(); i += LANES) {
    const size_t left = values.size() - i;
    // For the last values only: 5 left give the mask 31. A full block is a case of its own because
    // shifting 32 bits by 32 is undefined. Lanes outside the mask are not read from memory, so the
    // load may reach beyond the end of `values`.
    const __mmask32 inside = left < LANES ? (1u << left) - 1 : ~0u;
    const __m512i some = _mm512_maskz_loadu_epi16(inside, values.data() + i);
    const __mmask32 used = _mm512_test_epi16_mask(some, some);
    // Compressing moves the used lanes to the front and fills up with zeros. All 32 lanes are
    // stored, but `count` grows only by those in use, so the next store covers the rest.
    _mm512_storeu_si512(chosen.values + chosen.count, _mm512_maskz_compress_epi16(used, some));
    _mm512_storeu_si512(chosen.rows + chosen.count, _mm512_maskz_compress_epi16(used, rows));
    chosen.count += static_cast<size_t>(__builtin_popcount(used));
    rows = _mm512_add_epi16(rows, _mm512_set1_epi16(LANES));
  }
  chosen.make_even();
}

ZENK_512 inline __m512i weights_512(const i8* row) {
  return _mm512_cvtepi8_epi16(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(row)));
}
ZENK_512 inline void add_512(__m512i more, i32* sums) {
  _mm512_storeu_si512(sums, _mm512_add_epi32(_mm512_loadu_si512(sums), more));
}

ZENK_512 void add_rows_512(std::span<const i16> values, const i8* rows, i32 width, i32* sums) {
  constexpr i32 PARTS = 2;
  // Indices 0-7 pick 64 bits, two sums, from `even`, and 8-15 from `odd`. `first` thus gathers
  // columns 0-15 and `second` 16-31.
  const __m512i first = _mm512_setr_epi64(0, 1, 8, 9, 2, 3, 10, 11),
                second = _mm512_setr_epi64(4, 5, 12, 13, 6, 7, 14, 15);
  CHOSEN chosen;
  choose_512(values, chosen);
  for (i32 j = 0; j < width; j += 32 * PARTS) {
    __m512i even[PARTS] = {}, odd[PARTS] = {};
    for (size_t i = 0; i < chosen.count; i += 2) {
      const i8 *a = rows + chosen.rows[i] * width + j, *b = rows + chosen.rows[i + 1] * width + j;
      const __m512i both = _mm512_set1_epi32(chosen.pair(i));
#pragma GCC unroll 2
      for (i32 k = 0; k < PARTS; ++k) {
        const __m512i of_a = weights_512(a + 32 * k), of_b = weights_512(b + 32 * k);
        even[k] = _mm512_dpwssd_epi32(even[k], _mm512_unpacklo_epi16(of_a, of_b), both);
        odd[k] = _mm512_dpwssd_epi32(odd[k], _mm512_unpackhi_epi16(of_a, of_b), both);
      }
    }
#pragma GCC unroll 2
    for (i32 k = 0; k < PARTS; ++k) {
      add_512(_mm512_permutex2var_epi64(even[k], first, odd[k]), sums + j + 32 * k);
      add_512(_mm512_permutex2var_epi64(even[k], second, odd[k]), sums + j + 32 * k + 16);
    }
  }
}
#endif

}  // namespace

// The plain version needs no special processor and is added last, so the list is not empty and
// `front()` below is valid.
std::vector<ADD_WEIGHTED_ROWS> ways_to_add_weighted_rows() {
  std::vector<ADD_WEIGHTED_ROWS> ways;
#ifdef ZENK_X86_ROWS
  if (__builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vbmi2") &&
      __builtin_cpu_supports("avx512vnni"))
    ways.push_back(add_rows_512);
  if (__builtin_cpu_supports("avx2")) ways.push_back(add_rows_256);
#endif
  ways.push_back(add_rows);
  return ways;
}

void add_weighted_rows(std::span<const i16> values, const i8* rows, i32 width, i32* sums) {
  static const ADD_WEIGHTED_ROWS quickest = ways_to_add_weighted_rows().front();
  // Checked in debug builds only; callers must keep to both limits, since CHOSEN has a fixed size.
  assert(values.size() <= MOST_WEIGHTED_ROWS && width % WEIGHTS_AT_ONCE == 0);
  quickest(values, rows, width, sums);
}

}  // namespace zenk
