#include "host/characters.h"
