// Brings every named threshold into the module, so that the store and the functions by name reach it.
#include "thresholds/job_thresholds.h"
