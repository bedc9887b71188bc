#include "host/settings.h"
