// A set of layers as a host hands it in: scales and depth, then for each layer the bytes of its file (two bytes, the
// low one first), its place (four such numbers), and the file.
#include <cstdlib>
#include <cstring>
#include <memory>
#include <span>

#include "Orvel/mrc/mrc.h"

using namespace zenk;

namespace {

class INPUT {
 public:
  explicit INPUT(std::span<const u8> bytes) : rest_(bytes) {}

  i32 number() {
    const std::span<const u8> two = take(2);
    return two.size() < 2 ? 0 : static_cast<i16>(two[0] | two[1] << 8);
  }
  std::span<const u8> take(std::size_t bytes) {
    const std::span<const u8> taken = rest_.first(std::min(bytes, rest_.size()));
    rest_ = rest_.subspan(taken.size());
    return taken;
  }
  bool empty() const { return rest_.empty(); }

 private:
  std::span<const u8> rest_;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const u8* bytes, std::size_t size) {
  constexpr i32 MOST_LAYERS = 4;
  constexpr std::size_t MOST_BYTES = 20'000;  // beyond, the time goes into pixels
  if (size > MOST_BYTES) return 0;
  INPUT input({bytes, size});
  auto* const set = static_cast<MrcMemLayerSet*>(std::calloc(1, sizeof(MrcMemLayerSet)));
  set->entries = static_cast<MrcMemLayer*>(std::calloc(MOST_LAYERS, sizeof(MrcMemLayer)));
  set->xScaleNum = input.number(), set->xScaleDen = input.number();
  set->yScaleNum = input.number(), set->yScaleDen = input.number();
  set->bitsPerPixel = static_cast<u16>(input.number());
  while (!input.empty() && set->count < MOST_LAYERS) {
    MrcMemLayer& layer = set->entries[set->count++];
    const std::size_t length = static_cast<u16>(input.number());
    layer.left = input.number(), layer.top = input.number();
    layer.right = input.number(), layer.bottom = input.number();
    const std::span<const u8> file = input.take(length);
    layer.size = static_cast<i32>(file.size());
    layer.data = static_cast<u8*>(std::malloc(std::max<std::size_t>(file.size(), 1)));
    if (!file.empty()) std::memcpy(layer.data, file.data(), file.size());
  }
  CPage* page = nullptr;
  const RECERR code = load_memory_layers(*set, page);
  if (code != ERR_OK && page) __builtin_trap();
  delete page;
  delete_memory_layers(*set);
  return 0;
}
