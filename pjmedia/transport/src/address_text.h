#pragma once

/// The text of an address for a log line: address_text(relay).text

#include <pj/sockaddr.h>

struct address_text {
    explicit address_text(const pj_sockaddr& address)
    {
        pj_sockaddr_print(&address, text, sizeof text, PJ_SOCKADDR_PRINT_PORT | PJ_SOCKADDR_PRINT_BRACKETS);
    }
    char text[PJ_SOCKADDR_STRLEN] = {};
};
