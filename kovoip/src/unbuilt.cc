// Functions whose turn has not come: they let their callers go on as if there were nothing to do.

#include "binding_state.h"
#include "device_manager.h"
#include "js_api.h"

// clang-format off


// Devices
bool has_device_manager() { return false; }
std::shared_ptr<device_manager_base> device_manager_handle() { return nullptr; }
void create_device_manager(const device_manager_options&) {}

