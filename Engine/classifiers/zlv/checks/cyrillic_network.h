// The built-in network of cyrillic_check, in the form that networks have in files.
#pragma once

#include <span>

#include "host/base/types.h"

namespace zenk {

extern const std::span<const u8> CYRILLIC_NETWORK;

}  // namespace zenk
