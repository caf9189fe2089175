#pragma once

/// The record of a message that came in.

#include <new>

#include <ko/call_message.h>
#include <ko/engine.h>
#include <pj/pool.h>
#include <pjlib-util/wipe.h>

/// Keeps the record in a pool of its own. At the end of the scope both go, and with them the keys of the message.
class received_message {
public:
    explicit received_message(const char* pool_name) { ko_call_create_pool(&pool_, pool_name, 512, 512); }
    ~received_message()
    {
        if (header_)
            pj_wipe(header_, length_);
        pj_pool_safe_release(&pool_);
    }
    received_message(const received_message&) = delete;
    received_message& operator=(const received_message&) = delete;

    /// None when memory is short.
    pj_pool_t* pool() const { return pool_; }

    /// The record, to be made once. None when memory is short.
    template <class Record>
    Record* make()
    {
        // pj_pool_new would clear these large records twice.
        void* memory = pj_pool_alloc(pool_, sizeof(Record));
        if (!memory)
            return nullptr;
        auto* record = new (memory) Record{};
        header_ = record;
        length_ = sizeof(Record);
        return record;
    }

    const call_message_header* header() const { return header_; }
    size_t length() const { return length_; }

private:
    pj_pool_t* pool_ = nullptr;
    call_message_header* header_ = nullptr;
    size_t length_ = 0;
};

// The readers of each way in. They fill `out`, also when they fail later.

pj_status_t convert_xmpp_msg_to_msg(const ko_xmpp_msg_args& args, call_message_type type, received_message* out);
/// PJ_EIGNORED when the ack carries nothing to act on.
pj_status_t convert_xmpp_ack_to_msg(const ko_xmpp_ack_args& args, call_message_type type, received_message* out);
pj_status_t convert_xmpp_receipt_to_msg(const ko_xmpp_msg_args& args, call_message_type type, received_message* out);
