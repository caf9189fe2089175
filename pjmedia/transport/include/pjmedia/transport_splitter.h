#pragma once

/// The splitter: the top of a call's transports, shared by all its streams.

#include <ko/voip_params.h>

struct pjmedia_transport;

/// Other parameters came into use.
pj_status_t pjmedia_transport_splitter_update_config(pjmedia_transport* splitter,
                                                     const ko_transport_splitter_params& params);
