// Widths of numbers and the error codes that cross the module's boundary.
//
// Every exported function answers a RECERR: 0 for success, else one of the codes below. The codes belong to the
// host framework; the engine neither renumbers nor interprets them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zenk {

using i8 = std::int8_t;
using u8 = std::uint8_t;
using i16 = std::int16_t;
using u16 = std::uint16_t;
using i32 = std::int32_t;
using u32 = std::uint32_t;
using i64 = std::int64_t;
using u64 = std::uint64_t;
using f32 = float;
using f64 = double;

using RECERR = u32;
using IMAGEINDEX = i32;
using FILLINGMETHOD = i32;
using TAGGED_PDF_INFO = i32;

inline constexpr RECERR ERR_OK = 0;
inline constexpr RECERR ERR_FILE = 0x8004c104;  // a file cannot be opened
inline constexpr RECERR ERR_NO_MEMORY = 0x8004c201;
inline constexpr RECERR ERR_NO_VOTE = 0x8004c202;  // the line-vote object could not be made
inline constexpr RECERR ERR_CANCELLED = 0x8004c405;
inline constexpr RECERR ERR_CALLBACK_STOP = 0x8004c406;  // a callback's wish to stop; the engine answers ERR_CANCELLED
inline constexpr RECERR ERR_LANGUAGE_DATA = 0x8004c40b;  // the language pack is unreadable
inline constexpr RECERR ERR_NO_CONTEXT = 0x8004c40d;     // no engine context or image, or a failure with a message
inline constexpr RECERR ERR_EXCEPTION = 0x8004c40e;      // an unexpected exception
inline constexpr RECERR ERR_MACHINE_PAGE = 0x8004c414;   // a tagged page is to be parsed again
inline constexpr RECERR ERR_TIMEOUT = 0x8004c417;        // page parse ran out of time
inline constexpr RECERR ERR_LAYER_BITS = 0x8004c608;     // a one-bit page cannot be split into layers
inline constexpr RECERR ERR_LAYER_MEMORY = 0x8004c702;   // no memory for the layer array
inline constexpr RECERR ERR_NO_IMAGE = 0x8004c705;       // a required page image is missing
inline constexpr RECERR ERR_PIXEL_DEPTH = 0x8004c708;    // a service does not take images of that depth
inline constexpr RECERR ERR_SPLITTER_END = 0x0004c70d;   // end of a walk over splitters; no failure
inline constexpr RECERR ERR_IMAGE_SIZE = 0x8004c70e;     // more than 32767 pixels on a side
inline constexpr RECERR ERR_NO_PAGE = 0x8004c801;
inline constexpr RECERR ERR_BAD_HANDLE = 0x8004c802;    // the page handle names no living page
inline constexpr RECERR ERR_NOTHING_READ = 0x0004c902;  // the recognition found nothing

// Coordinates are 16 bits wide, so no image may be larger than this on a side.
inline constexpr i32 MAX_IMAGE_SIDE = 32767;

}  // namespace zenk
