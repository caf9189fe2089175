#pragma once

#include <memory>

#include <ko/stanza.h>
#include <pj/pool.h>

/// A pool of the engine's with identifiers and a stanza, on its way between script and the engine. Its last holder
/// wipes and releases it, whether the way was gone to its end or not.
class stanza_pool {
public:
    /// None when the engine has no memory.
    static std::shared_ptr<stanza_pool> create(const char* name);
    explicit stanza_pool(pj_pool_t* pool, ko_xmpp_element* stanza = nullptr) : pool_(pool), stanza_(stanza) {}
    ~stanza_pool();
    stanza_pool(const stanza_pool&) = delete;
    stanza_pool& operator=(const stanza_pool&) = delete;

    pj_pool_t* get() const { return pool_; }
    /// It may hold keys.
    void set_stanza(ko_xmpp_element* stanza) { stanza_ = stanza; }

private:
    pj_pool_t* pool_;
    ko_xmpp_element* stanza_;
};
