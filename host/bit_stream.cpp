#include "host/bit_stream.h"
