/// The one record of what the binding keeps.

#include "binding_state.h"

kovoip_binding_state& binding_state()
{
    static kovoip_binding_state& state = *new kovoip_binding_state;
    return state;
}
