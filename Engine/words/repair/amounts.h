// Amounts of money and other numbers with two decimals: one page parts them all alike, and they stand in columns.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>

namespace zenk {

struct POLY_REGN;

// Of an amount that begins with its currency, where its figures begin; 0 of others.
std::size_t end_of_currency(std::u16string_view text);

void settle_amounts(std::span<POLY_REGN* const> regions);

}  // namespace zenk
