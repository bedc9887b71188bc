/*
 * Charges four budgets for the pixels in which a column differs from four others, with a surcharge
 * where differing pixels lie in clumps. Two routines do the same count: one takes a row of one
 * column at a time, the other sixteen rows of all four columns with AVX-512. Both carry the
 * differing bits of the last row over to the next, because a patch is found by comparing a row
 * with the one above it. The list of ways puts the wide routine first where the processor can run
 * it, and the first call settles the choice.
 */
#include "Engine/classifiers/amm/differing_rows.h"

#include <algorithm>
#include <array>
#include <bit>

#include "host/base/wide_code.h"

#if defined(__x86_64__) && defined(__GNUC__)
#include <immintrin.h>
#define ZENK_X86_ROWS
#endif

namespace zenk {
namespace {

// For each byte the weights of its runs of set bits.
alignas(64) constexpr std::array<u8, 256> RUN_WEIGHTS = [] {
  // A single pixel adds nothing, since it is already paid for by the count of pixels. The byte
  // 11101100 has runs of 3 and 2 and weighs 9 + 4 = 13. A full byte weighs 255, the most a u8
  // holds.
  constexpr std::array<i32, 9> BY_LENGTH{0, 0, 4, 9, 16, 32, 64, 128, 255};
  std::array<u8, 256> weights{};
  for (std::size_t byte = 0; byte < weights.size(); ++byte) {
    i32 sum = 0;
    std::size_t run = 0;
    // Goes one step past the lowest bit: in the last round the mask is 0, which closes a run that
    // reaches the end of the byte.
    for (u32 bit = 0x100; bit != 0; bit >>= 1) {
      const bool is_set = byte & (bit >> 1);
      if (!is_set) sum += BY_LENGTH[run];
      run = is_set ? run + 1 : 0;
    }
    weights[byte] = static_cast<u8>(sum);
  }
  return weights;
}();

// Runs are cut at byte borders: 0x300 weighs 4, but 0x180 weighs nothing, as its two bits lie in
// different bytes.
i32 weight_of_runs(u32 word) {
  return RUN_WEIGHTS[word & 0xff] + RUN_WEIGHTS[word >> 8 & 0xff] + RUN_WEIGHTS[word >> 16 & 0xff] +
         RUN_WEIGHTS[word >> 24];
}

template <class COMBINE>
[[gnu::always_inline]] inline i32 spend_on(const AMM_COLUMN& a, const AMM_COLUMN& b, i32 top, i32 bottom, i32 budget,
                                           COMBINE combine) {
  // The first row has nothing above it and so pays for no patches.
  u32 above = 0;
  const auto compare = [&](u32 in_a, u32 in_b) {
    const u32 differing = combine(in_a, in_b);
    // Two rows that both differ in the same three pixels of a byte cost 3 and then 3 + 9 = 12.
    budget -= std::popcount(differing) + weight_of_runs(differing & above);
    above = differing;
  };
  // Both lie in nearly all rows: these are read without a question.
  const i32 first = std::clamp(std::max(a.top, b.top), top, bottom);
  // The clamps keep top <= first <= last <= bottom, so the three loops take each row at most once
  // and in order. If the columns share no row the middle loop is empty, which matters because it
  // reads the words unchecked.
  const i32 last = std::clamp(std::min(a.bottom, b.bottom), first, bottom);
  for (i32 row = top; row < first && budget >= 0; ++row) compare(a.at(row), b.at(row));
  for (i32 row = first; row < last && budget >= 0; ++row) compare(a.words[row - a.top], b.words[row - b.top]);
  for (i32 row = last; row < bottom && budget >= 0; ++row) compare(a.at(row), b.at(row));
  return budget;
}

// Bits that are set in a alone are set in both once b is turned over.
ZENK_WIDE void spend(AMM_DIFFERENCE kind, const AMM_COLUMN& a, const AMM_COLUMNS& b, i32 top, i32 bottom,
                     AMM_BUDGETS& budgets) {
  // Outside b its words count as set; turned over, they are clear, so nothing is charged there for
  // ONLY_FIRST.
  const u32 turned = kind == AMM_DIFFERENCE::ONLY_FIRST ? ~0u : 0u;
  for (std::size_t k = 0; k < b.size(); ++k)
    budgets[k] = kind == AMM_DIFFERENCE::ONE
                     ? spend_on(a, b[k], top, bottom, budgets[k], [](u32 in_a, u32 in_b) { return in_a ^ in_b; })
                     : spend_on(a, b[k], top, bottom, budgets[k],
                                [turned](u32 in_a, u32 in_b) { return in_a & (in_b ^ turned); });
}

#ifdef ZENK_X86_ROWS
#define ZENK_512 __attribute__((target("avx512bw,avx512vbmi,avx512vpopcntdq")))
constexpr i32 ROWS = 16;  // at once

// Loads 16 rows and fills those outside the column with ones, as AMM_COLUMN::at does. For a column
// from 3 to 12 and row 0 the mask is 0xfff without its lowest three bits, 0xff8. The masked load
// does not touch the words left out, so the address may lie before the column.
ZENK_512 inline __m512i rows_from(const AMM_COLUMN& column, i32 row) {
  const u32 up_to_end = column.bottom > row ? ~0u >> (32 - std::min(column.bottom - row, ROWS)) : 0;
  const i32 missing = std::clamp(column.top - row, 0, ROWS);
  const __mmask16 inside = static_cast<__mmask16>(up_to_end >> missing << missing);
  const __m512i outside = _mm512_set1_epi32(-1);
  return inside ? _mm512_mask_loadu_epi32(outside, inside, column.words + (row - column.top)) : outside;
}

// Sums of neighbours: two of a, two of b, and so on.
ZENK_512 inline __m512i add_pairs(__m512i a, __m512i b) {
  constexpr __mmask16 ALL = 0xffff;
  return _mm512_add_epi32(_mm512_maskz_unpacklo_epi32(ALL, a, b), _mm512_maskz_unpackhi_epi32(ALL, a, b));
}
// Adds up each of the four vectors and returns the totals in the order of the budgets. After the
// two rounds of unpacking, each 128-bit lane holds one partial sum for each vector; the rest folds
// four lanes into one.
ZENK_512 inline __m128i sums_of(const __m512i* four) {
  constexpr __mmask8 ALL = 0xff;
  const __m512i first = add_pairs(four[0], four[1]), second = add_pairs(four[2], four[3]);
  const __m512i sums = _mm512_add_epi32(_mm512_maskz_unpacklo_epi64(ALL, first, second),
                                        _mm512_maskz_unpackhi_epi64(ALL, first, second));
  const __m256i halves =
      _mm256_add_epi32(_mm512_maskz_extracti64x4_epi64(ALL, sums, 0), _mm512_maskz_extracti64x4_epi64(ALL, sums, 1));
  return _mm_add_epi32(_mm256_castsi256_si128(halves), _mm256_extracti128_si256(halves, 1));
}

ZENK_512 void spend_512(AMM_DIFFERENCE kind, const AMM_COLUMN& a, const AMM_COLUMNS& b, i32 top, i32 bottom,
                        AMM_BUDGETS& budgets) {
  // These loads need the table on a 64-byte border.
  const __m512i w0 = _mm512_load_si512(&RUN_WEIGHTS[0]), w1 = _mm512_load_si512(&RUN_WEIGHTS[64]);
  const __m512i w2 = _mm512_load_si512(&RUN_WEIGHTS[128]), w3 = _mm512_load_si512(&RUN_WEIGHTS[192]);
  const __m512i turned = _mm512_set1_epi32(kind == AMM_DIFFERENCE::ONLY_FIRST ? -1 : 0);
  const __mmask16 in_either = kind == AMM_DIFFERENCE::ONE ? 0xffff : 0;
  __m512i before[4] = {}, costs[4];
  __m128i left = _mm_loadu_si128(reinterpret_cast<const __m128i*>(budgets.data()));
  // Budgets are looked at once in 16 rows, and a spent one is charged on as long as another is
  // left. So the amounts below 0 may differ from those of the other routine, but not which budgets
  // are spent.
  for (i32 row = top; row < bottom && _mm_movemask_ps(_mm_castsi128_ps(left)) != 0xf; row += ROWS) {
    const __m512i in_a = rows_from(a, row);
    // Rows from bottom on are masked out; with 5 rows left the mask is 0x1f.
    const __mmask16 wanted = static_cast<__mmask16>(~0u >> (32 - std::min(bottom - row, ROWS)));
#pragma GCC unroll 4
    for (std::size_t k = 0; k < b.size(); ++k) {
      const __m512i in_b = _mm512_xor_si512(rows_from(b[k], row), turned);
      const __m512i differing =
          _mm512_mask_xor_epi32(_mm512_maskz_and_epi32(wanted, in_a, in_b), wanted & in_either, in_a, in_b);
      // Moves everything down by one row: row 0 gets the last row of the 16 before, the others
      // their neighbour above.
      const __m512i patches =
          _mm512_and_si512(differing, _mm512_maskz_alignr_epi32(wanted, differing, before[k], ROWS - 1));
      // The lookup uses the low seven bits of a byte and reaches half the table, so its top bit
      // chooses between the two halves.
      const __m512i weights =
          _mm512_mask_blend_epi8(_mm512_movepi8_mask(patches), _mm512_permutex2var_epi8(w0, patches, w1),
                                 _mm512_permutex2var_epi8(w2, patches, w3));
      // The byte sums land in 64-bit fields whose upper halves stay 0, so adding them as 32-bit
      // numbers keeps the total right.
      costs[k] = _mm512_add_epi32(_mm512_popcnt_epi32(differing), _mm512_sad_epu8(weights, _mm512_setzero_si512()));
      before[k] = differing;
    }
    left = _mm_sub_epi32(left, sums_of(costs));
  }
  _mm_storeu_si128(reinterpret_cast<__m128i*>(budgets.data()), left);
}
#endif

}  // namespace

// The plain routine is added in any case, so the list is not empty and front() is valid.
std::vector<AMM_SPEND> ways_to_spend_on_columns() {
  std::vector<AMM_SPEND> ways;
#ifdef ZENK_X86_ROWS
  if (__builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vbmi") &&
      __builtin_cpu_supports("avx512vpopcntdq"))
    ways.push_back(spend_512);
#endif
  ways.push_back(spend);
  return ways;
}

void amm_spend_on_columns(AMM_DIFFERENCE kind, const AMM_COLUMN& a, const AMM_COLUMNS& b, i32 top, i32 bottom,
                          AMM_BUDGETS& budgets) {
  static const AMM_SPEND quickest = ways_to_spend_on_columns().front();
  quickest(kind, a, b, top, bottom, budgets);
}

}  // namespace zenk
