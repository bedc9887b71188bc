/*
 * Builds an engine from preset parameter tables.
 */
#include "Engine/classifiers/zlv/records/zlv_state.h"

namespace zenk {

ZLV_ENGINE::ZLV_ENGINE()
    : engine_params(ZLV_ENGINE_PARAMS), classifier_params(ZLV_CLASSIFIER_PARAMS), page_params(ZLV_PAGE_PARAMS) {
  // Overrides whatever value the copied table brings for this entry.
  classifier_params[ZLV_STATE] = 0;
}

ZLV_ENGINE::~ZLV_ENGINE() = default;

}  // namespace zenk
