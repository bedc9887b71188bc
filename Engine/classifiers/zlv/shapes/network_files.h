// Networks in files, and what they make of a glyph.
#pragma once

#include <span>

#include "Engine/classifiers/zlv/records/file_streams.h"
#include "Engine/classifiers/zlv/records/network.h"
#include "host/base/types.h"

namespace zenk {

// Bit 15 of an output's code says that the code belongs to the network's group; only class networks keep it. Throws
// ZLV_ERROR for a damaged one.
ZLV_NETWORK zlv_read_network(CIoObj& stream, bool keeps_group_bits = false);
void zlv_write_network(ZLV_WRITER& out, const ZLV_NETWORK& network);

// Leaves its answer in `network.activations`. ZLV_BAD_LIMIT when the layers do not fit each other or the input.
i32 zlv_network_forward(std::span<const i16> input, ZLV_NETWORK& network);

// What a sum becomes: 502 * tanh(sum / 170.5), between -499 and 499. Whoever trains networks bends sums the same way.
i32 zlv_activation(i32 sum);

}  // namespace zenk
