// The numbers of a list, which go up one by one: "160. 461. 162." is misread.
#pragma once

#include <span>

namespace zenk {

struct POLY_REGN;

// `regions` stand in reading order.
void settle_list_numbers(std::span<POLY_REGN* const> regions);

}  // namespace zenk
