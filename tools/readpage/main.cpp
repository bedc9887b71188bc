#include "zenk/zenk.h"

int main() { return static_cast<int>(zenk::InitOrvel()); }
