#include "host/dictionary.h"
