/// The parameter record: its life and its defaults.

#include <ko/voip_params.h>

namespace {

// Most of the record, worked out by the compiler. Constructed in place it would be some 1,300 stores in every file that
// makes a message with parameters. Not const: the compiler would turn the copy into those stores again.
constinit ko_media_params media_defaults;

}  // namespace

ko_voip_params::ko_voip_params() : media(media_defaults) {}
