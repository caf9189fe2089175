/// Texts of socket addresses.

#include <cstdlib>

#include <pj/sockaddr.h>

/// Whatever is read as a numeric address prints as a text that is read as the same address.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const std::string_view text(reinterpret_cast<const char*>(data), size);
    for (const int wanted : {PJ_AF_UNSPEC, PJ_AF_INET, PJ_AF_INET6}) {
        std::string_view host;
        uint16_t port;
        int family;
        uint8_t bytes[16];
        // Any other host is a name: it would go to the resolver.
        if (pj_sockaddr_parse2(wanted, 0, text, &host, &port, &family) != PJ_SUCCESS ||
            pj_inet_pton(family, host, bytes) != PJ_SUCCESS)
            continue;

        pj_sockaddr address;
        pj_sockaddr again;
        char printed[PJ_SOCKADDR_STRLEN];
        pj_sockaddr_init(family, &address, host, port);
        pj_sockaddr_print(&address, printed, sizeof(printed), PJ_SOCKADDR_PRINT_PORT | PJ_SOCKADDR_PRINT_BRACKETS);
        if (pj_sockaddr_parse(PJ_AF_UNSPEC, 0, printed, &again) != PJ_SUCCESS || pj_sockaddr_cmp(&address, &again) != 0)
            std::abort();
    }
    return 0;
}
