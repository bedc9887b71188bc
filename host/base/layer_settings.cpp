/*
 * Defines the global settings for mixed-raster layers, each built from its key and starting
 * values. The three resolutions are aggregates, so their rows must keep the member order of
 * LayerResolution: divisor, lower bound, upper bound, limit.
 */
#include "host/base/layer_settings.h"

namespace zenk {

CIntSetting sts_nMRCVersion{"Kernel.Mrc.Version", 22};
CBoolSetting sts_bMRCEnableNewFGCreate{"Kernel.Mrc.NewFGCreate", 0, true};
CBoolSetting sts_bMRCEnableNewBGCreate{"Kernel.Mrc.NewBGCreate", 0, true};
CBoolSetting sts_bMRCEnableNewSelectorCreate{"Kernel.Mrc.NewSelectorCreate", 0, true};
CIntSetting sts_bMRCEnableSelectorFastBin{"Kernel.Mrc.SelectorFastBin", 0};
CBoolSetting sts_bMRCEnableSelectorfromLetter{"Kernel.Mrc.SelectorfromLetter", 0, false};
CIntSetting sts_bMRCEnableUseBGDilatation{"Kernel.Mrc.UseBGDilatation", 2};
CBoolSetting sts_bMRCEnableBgConsolidationGauss{"Kernel.Mrc.BgConsolidationGauss", 0, true};
CBoolSetting sts_bMRCEnableUseBigSelector{"Kernel.Mrc.UseBigSelector", 0, false};
CIntSetting sts_nMRCEnableBgConsolidation{"Kernel.Mrc.BgConsolidation", 0};

LayerResolution selector_resolution{{"Kernel.Mrc.Sel.SubSample", 0},
                                    {"Kernel.Mrc.Sel.MinDPI", 1},
                                    {"Kernel.Mrc.Sel.MaxDPI", 2400},
                                    {"Kernel.Mrc.Sel.LimitRes", 600}};
// By the header's rule a selector of 600 dpi gives 600 / 6 = 100 here, and one of 120 gives 20,
// which is raised to 25.
LayerResolution foreground_resolution{{"Kernel.Mrc.FG.SubSample", 6},
                                      {"Kernel.Mrc.FG.MinDPI", 25},
                                      {"Kernel.Mrc.FG.MaxDPI", 300},
                                      {"Kernel.Mrc.FG.LimitRes", 600}};
// The smaller divisor makes this layer finer than the foreground: 600 / 3 = 200, within 50 to 300.
LayerResolution background_resolution{{"Kernel.Mrc.BG.SubSample", 3},
                                      {"Kernel.Mrc.BG.MinDPI", 50},
                                      {"Kernel.Mrc.BG.MaxDPI", 300},
                                      {"Kernel.Mrc.BG.LimitRes", 600}};

}  // namespace zenk
