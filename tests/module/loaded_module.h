// The module, loaded at run time as a host does it.
#pragma once

#include <dlfcn.h>

#include <stdexcept>

namespace zenk {

class LoadedModule {
 public:
  LoadedModule() : handle_(dlopen(PATH, RTLD_NOW | RTLD_LOCAL)) {
    if (!handle_) throw std::runtime_error(dlerror());
  }
  ~LoadedModule() { dlclose(handle_); }
  LoadedModule(const LoadedModule&) = delete;
  LoadedModule& operator=(const LoadedModule&) = delete;

  template <class FUNCTION>
  FUNCTION* find(const char* name) const {
    void* address = dlsym(handle_, name);
    if (!address) throw std::runtime_error(name);
    return reinterpret_cast<FUNCTION*>(address);
  }

  static constexpr const char* PATH = ZENK_BIN "/libzenk.so";

 private:
  void* handle_;
};
// An exported function, to be called: EXPORT(module, InitOrvel)().
#define EXPORT(module, name) (module).find<decltype(name)>(#name)

}  // namespace zenk
