// The module's static objects go when it is unloaded, and stay when the process ends.
//
// At the end of the process other threads may still read a page: without its tables they would crash.
#pragma once

namespace zenk {

// For the first call into the module: an object is in use only from then on.
void keep_static_objects_at_exit();

}  // namespace zenk
