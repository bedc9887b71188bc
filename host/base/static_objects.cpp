// No static object of this library is ever destroyed: when the process ends, other threads may still read a page.
//
// The linker leads here what the compiler asks for behind the constructor of each (--wrap=__cxa_atexit).

extern "C" [[gnu::visibility("hidden")]] int __wrap___cxa_atexit(void (*)(void*), void*, void*) { return 0; }
