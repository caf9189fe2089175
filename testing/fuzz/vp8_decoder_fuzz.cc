/// VP8 pictures from peers.

#include "testing/fuzz/bent_film.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    decode_bent_film(PJMEDIA_FORMAT_VP8, data, size);
    return 0;
}
