#include "host/base/layer_settings.h"

namespace zenk {

CIntSetting sts_nMRCVersion{"Kernel.Mrc.Version", 22};
CBoolSetting sts_bMRCEnableSelectorfromLetter{"Kernel.Mrc.SelectorfromLetter", 0, false};
CIntSetting sts_bMRCEnableUseBGDilatation{"Kernel.Mrc.UseBGDilatation", 2};
CIntSetting sts_nMRCPaperGrain{"Kernel.Mrc.PaperGrain", 10};
CIntSetting sts_nMRCEnableBgConsolidation{"Kernel.Mrc.BgConsolidation", 0};

LayerResolution foreground_resolution{{"Kernel.Mrc.FG.SubSample", 6},
                                      {"Kernel.Mrc.FG.MinDPI", 25},
                                      {"Kernel.Mrc.FG.MaxDPI", 300},
                                      {"Kernel.Mrc.FG.LimitRes", 600}};
LayerResolution background_resolution{{"Kernel.Mrc.BG.SubSample", 3},
                                      {"Kernel.Mrc.BG.MinDPI", 50},
                                      {"Kernel.Mrc.BG.MaxDPI", 300},
                                      {"Kernel.Mrc.BG.LimitRes", 600}};

}  // namespace zenk
