#include "Orvel/mrc/layer_plan.h"

#include <algorithm>
#include <bit>

namespace zenk {

i32 layer_dpi(const LayerResolution& settings, i32 page_dpi, i32 selector_dpi, u32 reduction) {
  const i32 sub_sample = settings.sub_sample;
  const i32 least = std::max<i32>(settings.least_dpi, 1), most = std::max<i32>(settings.most_dpi, least);
  if (page_dpi < least) return std::max(page_dpi, 1);
  if (sub_sample > 0) {
    const i32 target = std::min<i32>(selector_dpi, settings.limit) / sub_sample;
    return std::max(sub_sample == 1 ? target : std::clamp(target, least, most), 1);
  }
  // Half or a third, a third or a quarter ...: the smaller one where a selector finer than the scan asks for more than
  // the scan has.
  const i32 divisor = reduction ? std::countr_zero(reduction) + 2 : 1;
  const i32 larger = selector_dpi / divisor;
  return std::clamp(larger > page_dpi ? selector_dpi / (divisor + 1) : larger, least, most);
}

tagSIZE size_at(tagSIZE page, i32 page_dpi, i32 dpi) {
  const auto side = [&](i32 pixels) { return std::max<i32>(static_cast<i32>(i64{pixels} * dpi / page_dpi), 1); };
  return {side(page.cx), side(page.cy)};
}

}  // namespace zenk
