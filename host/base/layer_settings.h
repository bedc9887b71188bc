// The host's settings for mixed-raster layers. Those that zone location reads, too, stand in settings.h.
#pragma once

#include "host/base/settings.h"

namespace zenk {

extern CIntSetting sts_nMRCVersion;  // 22 parses a page to find its text; any other looks at its outlines alone
// Whether mrc_fg_new_THR and its kin choose how a layer is made. Without, it is made the older way.
extern CBoolSetting sts_bMRCEnableNewFGCreate, sts_bMRCEnableNewBGCreate, sts_bMRCEnableNewSelectorCreate;
extern CIntSetting sts_bMRCEnableSelectorFastBin;        // evens a page out before it becomes black and white
extern CBoolSetting sts_bMRCEnableSelectorfromLetter;    // text is what was read, where the page has letters
extern CIntSetting sts_bMRCEnableUseBGDilatation;        // pixels that the background keeps from the text
extern CBoolSetting sts_bMRCEnableBgConsolidationGauss;  // evens out the grain of the paper
extern CBoolSetting sts_bMRCEnableUseBigSelector;        // masks two or three times as fine as the scan
extern CIntSetting sts_nMRCEnableBgConsolidation;  // its main colours become single ones: ConsolidateBG's mode, or 0

// The resolution of a layer: that of the selector, up to `limit`, divided by `sub_sample`, and kept between the two
// others. With 0 for `sub_sample` the request says how far it is reduced.
struct LayerResolution {
  CIntSetting sub_sample, least_dpi, most_dpi, limit;
};
extern LayerResolution selector_resolution;    // sts_nMRCSubSampleSelLayer and its three kin
extern LayerResolution foreground_resolution;  // sts_nMRCSubSampleFGLayer and its three kin
extern LayerResolution background_resolution;  // sts_nMRCSubSampleBGLayer and its three kin

}  // namespace zenk
