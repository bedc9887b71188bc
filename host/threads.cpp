#include "host/threads.h"
