/// What a relay does with the datagrams of its clients.

#include "testing/relay/relay.h"

#include <algorithm>
#include <sstream>

namespace {

constexpr int MALFORMED = 400;
constexpr int UNAUTHORISED = 401;

std::string text_of(byte_view data)
{
    return {data.begin(), data.end()};
}

/// The service tells all there is to know in the token: call, device, its number, key, the key and size of tags, and
/// the key of the relay's own reports. A key that isn't there is "-", and the last may lack.
std::optional<relay_client> read_token(byte_view token)
{
    std::istringstream words(text_of(token));
    relay_client client;
    std::string key, tag_key;
    // All six must be there, parted by blanks; the size of tags has to be a number.
    if (!(words >> client.call >> client.device >> client.pid >> key >> tag_key >> client.tag_size))
        return {};
    // Capital letters don't count as hexadecimal here, and make the token unreadable.
    const auto is_hex = [](const std::string& text) {
        return text.find_first_not_of("0123456789abcdef") == std::string::npos;
    };
    if ((key != "-" && !is_hex(key)) || (tag_key != "-" && !is_hex(tag_key)))
        return {};
    client.key = key == "-" ? bytes() : from_hex(key);
    client.tag_key = tag_key == "-" ? bytes() : from_hex(tag_key);
    constexpr size_t REPORT_KEY_SIZE = 30;
    // Unlike the other keys, one that lacks or has the wrong form doesn't spoil the token: the
    // client just has no channel for reports, and neither ask_again nor send_report sends it any.
    if (std::string report_key; words >> report_key && report_key.size() == 2 * REPORT_KEY_SIZE && is_hex(report_key))
        client.reports = std::make_shared<report_channel>(from_hex(report_key));
    return client;
}

// The key in clients_: one device in two calls is two clients. Words of a token have no blanks, so
// two different pairs can't give the same name.
std::string name_of(const relay_client& client)
{
    return client.call + " " + client.device;
}

struct packet_info {
    bool is_report = false;
    uint32_t ssrc = 0;
    bool is_video = false;
};

/// RTP, or reports: those name their sender earlier.
packet_info read_packet(byte_view packet)
{
    // The second byte decides. In RTP its top bit is the marker: type 100 with it is 228, beyond
    // the reports, and the mask below makes it 100 again.
    constexpr uint32_t FIRST_REPORT = 192, LAST_REPORT = 223, FIRST_VIDEO = 95, LAST_VIDEO = 105;
    byte_reader reader(packet);
    reader.take(1);
    const uint32_t kind = reader.number(1);
    const bool is_report = kind >= FIRST_REPORT && kind <= LAST_REPORT;
    // The sender's number stands at byte 4 of a report, and at byte 8 of RTP, behind sequence
    // number and timestamp.
    reader.take(is_report ? 2 : 6);
    const uint32_t payload_type = kind & 0x7F;
    return {is_report, reader.number(4), !is_report && payload_type >= FIRST_VIDEO && payload_type <= LAST_VIDEO};
}

bool contains(const std::vector<uint32_t>& numbers, uint32_t number)
{
    return std::ranges::find(numbers, number) != numbers.end();
}

// The receiver's choice of videos comes first, then the sender's lists. The first list that names
// the stream decides alone; a stream in no list goes to everybody.
bool is_meant_for(const relay_client& receiver, const relay_client& sender, const packet_info& packet)
{
    if (packet.is_video && receiver.has_chosen_videos && !contains(receiver.wanted_videos, sender.pid))
        return false;
    for (const stream_recipients& streams : sender.recipients)
        if (contains(streams.ssrcs, packet.ssrc))
            return contains(streams.pids, receiver.pid);
    return true;
}

}  // namespace

// places_ points into clients_, so an entry there has to stay where it is as long as a place leads
// to it.
relay_client* relay::client_at(const endpoint& from)
{
    const auto found = places_.find(from);
    return found == places_.end() ? nullptr : found->second;
}

// Only looks, and changes nothing: the test program asks this before the datagram has made its
// way, to learn whose network it goes through. A token counts for more than the place it came
// from.
const relay_client* relay::find_client(const endpoint& from, byte_view datagram) const
{
    const auto plain = unscramble(datagram, rule_);
    const auto message = read_request(plain ? byte_view(plain->data) : datagram);
    const attribute* const token = message ? message->find(attribute_type::TOKEN) : nullptr;
    const auto named = token ? read_token(token->value) : std::nullopt;
    if (!named) {
        const auto found = places_.find(from);
        return found == places_.end() ? nullptr : found->second;
    }
    // The system gives the ports of clients that have gone to others.
    const auto found = clients_.find(name_of(*named));
    // Somebody with a token who isn't known yet gets null, not the client that had this place
    // before.
    return found == clients_.end() ? nullptr : &found->second;
}

void relay::send(relay_client& client, const endpoint& to, byte_view datagram)
{
    // Counts the bytes before scrambling, as receive() counts them after unscrambling.
    client.counts.bytes_out += datagram.size();
    around_.send(client, to,
                 client.is_scrambling ? scramble(datagram, rule_, &client.scrambler_value)
                                      : bytes(datagram.begin(), datagram.end()));
}

// Sorts a datagram by what it is. Requests are tried first, for they alone may come from a place
// that isn't known; the rest needs a client there.
void relay::receive(const endpoint& from, byte_view datagram)
{
    constexpr std::string_view HEALTH = "health", OK = "OK";
    if (mood_ == relay_mood::SILENT)
        return;
    const auto plain = unscramble(datagram, rule_);
    const byte_view data = plain ? byte_view(plain->data) : datagram;
    relay_client* const sender = client_at(from);
    if (sender) {
        // Follows each datagram, so that answers look like what the client sent last.
        sender->is_scrambling = plain.has_value();
        sender->counts.bytes_in += data.size();
    }
    if (const auto message = read_request(data)) {
        handle_request(from, data, *message, plain.has_value());
    } else if (!sender) {
        return;
    } else if (std::ranges::equal(data, HEALTH)) {
        // Counts as a ping even when a mute relay leaves it without an answer.
        ++sender->counts.pings;
        if (mood_ != relay_mood::MUTE)
            send(*sender, from, {reinterpret_cast<const uint8_t*>(OK.data()), OK.size()});
    } else if (!data.empty() && data[0] == MEDIA_CONTROL_MARK) {
        handle_media_control(*sender, data);
    } else {
        // What is nothing else counts as a packet, and goes on without media control.
        ++sender->counts.packets_in;
        forward(*sender, data, nullptr);
    }
}

void relay::handle_request(const endpoint& from, byte_view datagram, const request& message, bool is_scrambled)
{
    // Null at a place that isn't known yet, which only the allocates can do with.
    relay_client* const client = client_at(from);
    switch (message.type) {
        case message_type::ALLOCATE:
        case message_type::PROBING_ALLOCATE:
            allocate(from, datagram, message, is_scrambled);
            break;
        // Only this place is forgotten. The client keeps its entry and its counts, and other
        // places it asked from still lead to it.
        case message_type::DEALLOCATE:
            // Without an answer: it would count as one to an allocate.
            if (client && (client->key.empty() || has_integrity(datagram, client->key)))
                places_.erase(from);
            break;
        case message_type::PING:
        case message_type::SIZED_PING:
            if (client && mood_ != relay_mood::MUTE)
                answer_ping(*client, from, datagram, message);
            break;
        default:
            break;
    }
}

// Checks the token, then the digest, and only then makes an entry, so a request that fails either
// check leaves no trace in clients_.
void relay::allocate(const endpoint& from, byte_view datagram, const request& message, bool is_scrambled)
{
    const attribute* const token = message.find(attribute_type::TOKEN);
    const auto named = token ? read_token(token->value) : std::nullopt;
    // Stands for a sender without an entry, as send() needs a client to know whether to scramble.
    // It ends with this call, so who gets it through around_ must not keep it.
    relay_client stranger;
    stranger.is_scrambling = is_scrambled;
    const auto refuse = [&](relay_client& client, int code, std::string_view reason) {
        ++client.counts.refused;
        answer refusal(message_type::REFUSED, message.transaction);
        refusal.add_error(code, reason);
        // A refusal has no digest, whatever the token says.
        send(client, from, refusal.finish({}));
    };
    if (!named)
        return refuse(stranger, MALFORMED, "unknown token");
    // A token without a key asks for no digest.
    if (!named->key.empty() && !has_integrity(datagram, named->key))
        return refuse(stranger, UNAUTHORISED, "wrong digest");
    // A client that is known keeps its entry with counts, numbers and the keys of its first token;
    // of a new token only the client's number is taken over.
    relay_client& client = clients_.try_emplace(name_of(*named), *named).first->second;
    client.pid = named->pid;  // a call of two has become one of several
    if (mood_ == relay_mood::REFUSING) {
        // Refusing also cuts off a client that was let in before: without the place its packets
        // from there are dropped.
        places_.erase(from);
        return refuse(client, UNAUTHORISED, "not today");
    }

    ++client.counts.allocates;
    places_[from] = &client;  // it may go on asking from the earlier ones
    // All that the relay sends unasked goes to the latest place, though datagrams from earlier
    // ones are still taken.
    client.where = from;
    client.is_scrambling = is_scrambled;
    // A probing allocate adds its lists behind those there are, where the earlier ones win in
    // is_meant_for. A plain one starts anew.
    if (message.type == message_type::ALLOCATE)
        client.recipients.clear();
    for (const attribute& each : message.attributes) {
        if (each.type == attribute_type::SENT_TO)
            client.recipients.push_back(read_recipients(each.value));
        if (each.type == attribute_type::SENT_TO_AS_TEXT)
            client.recipients.push_back(read_recipients_as_text(each.value));
        if (each.type == attribute_type::WANTED_VIDEOS) {
            // Needed beside the list, since an empty one is a choice too: no video at all.
            client.has_chosen_videos = true;
            client.wanted_videos = read_wanted_videos(each.value);
        }
    }

    // A mute relay has done all the rest by now, so the client is let in without learning of it.
    if (mood_ == relay_mood::MUTE)
        return;
    // The request itself, back to front.
    if (mood_ == relay_mood::TALKING_RUBBISH)
        return send(client, from, bytes(datagram.rbegin(), datagram.rend()));
    answer accepted(message_type::ALLOCATED, message.transaction);
    accepted.add_address(attribute_type::OWN_ADDRESS, from);
    accepted.add_number(attribute_type::TIME, around_.time_ms(), 8);
    send(client, from, accepted.finish(client.key));
}

void relay::answer_ping(relay_client& client, const endpoint& from, byte_view datagram, const request& message)
{
    // Counted before the digest is checked, so a ping that is refused below appears in both
    // counts.
    ++client.counts.pings;
    // A plain ping needs no digest, and its answer has none.
    if (message.type == message_type::PING) {
        answer pong(message_type::PONG, message.transaction);
        // Only a ping that wants something back gets the time as well.
        if (const attribute* const reflexive = message.find(attribute_type::REFLEXIVE)) {
            pong.add_number(attribute_type::TIME, around_.time_ms(), 8);
            pong.add(attribute_type::REFLEXIVE, reflexive->value);
        }
        return send(client, from, pong.finish({}));
    }
    if (!client.key.empty() && !has_integrity(datagram, client.key)) {
        ++client.counts.refused;
        return;
    }
    answer pong(message_type::SIZED_PONG, message.transaction);
    pong.add_number(attribute_type::TIME, around_.time_ms(), 8);
    const attribute* const wanted = message.find(attribute_type::ANSWER_SIZE);
    const size_t size = wanted ? byte_reader(wanted->value).number(2) : 0;
    // The 4 bytes are the padding's own type and length. With a key that makes 32 + 4 + 24 = 60,
    // so a wanted size of 100 takes 40 bytes of padding. Attributes are filled up to 4 bytes: 101
    // becomes 104.
    const size_t without_padding = pong.size() + 4 + (client.key.empty() ? 0 : INTEGRITY_SIZE);
    // An answer that is already as long as wanted goes out without padding, and is not cut.
    if (size > without_padding)
        pong.add(attribute_type::PADDING, bytes(size - without_padding));
    send(client, from, pong.finish(client.key));
}

void relay::handle_media_control(relay_client& sender, byte_view datagram)
{
    // The tag covers all before it, so it is checked and cut off before anything is read.
    if (sender.tag_size > 0) {
        // A datagram shorter than the tag is taken whole: 5 bytes are then compared with a tag of
        // 10, which can't be equal, and it is refused.
        const size_t size = std::min(sender.tag_size, datagram.size());
        const byte_view tag = datagram.last(size);
        datagram = datagram.first(datagram.size() - size);
        if (!std::ranges::equal(tag, tag_of(datagram, sender.tag_key, sender.tag_size))) {
            ++sender.counts.refused;
            return;
        }
    }
    const auto message = read_media_control(datagram);
    if (!message)
        return;
    // The watch begins with the first message that can be read; report_uplinks passes over clients
    // without one.
    if (!sender.uplink)
        sender.uplink.emplace();
    sender.uplink->take(*message, datagram.size(), around_.time_ms());
    // It was only about the connection, and there is nothing to hand on.
    if (message->packet.empty())
        return;
    ++sender.counts.packets_in;
    forward(sender, message->packet, &*message);
}

/// For packets that were lost on the way to the relay.
void relay::ask_again(relay_client& sender, byte_view packet)
{
    if (!sender.reports)
        return;
    byte_reader reader(packet);
    // In RTP the sequence number stands at byte 2 and the stream's at byte 8, with the timestamp
    // between them.
    reader.take(2);
    const auto number = static_cast<uint16_t>(reader.number(2));
    reader.take(4);
    const uint32_t ssrc = reader.number(4);
    const std::vector<uint16_t> missing = sender.gaps.take(ssrc, number);
    if (missing.empty())
        return;
    sender.counts.missed += static_cast<uint32_t>(missing.size());
    // The request goes back to the sender itself, protected with the key that its token gave.
    send(sender, sender.where, sender.reports->protect(write_nack(ssrc, missing)));
}

// Goes to the first client of that device with a channel for reports, whatever its call. False
// means that there was none.
bool relay::send_report(const std::string& device, byte_view report)
{
    for (auto& [name, client] : clients_) {
        if (client.device != device || !client.reports)
            continue;
        send(client, client.where, client.reports->protect(report));
        return true;
    }
    return false;
}

void relay::send_media_control(relay_client& receiver, media_control message)
{
    // The low 16 bits of the clock, which start again every 65.536 seconds.
    message.time = static_cast<uint16_t>(around_.time_ms());
    bytes datagram = write_media_control(message);
    // Made last, since it covers time, attributes and packet, and with the receiver's own key:
    // each one needs a datagram of its own.
    if (receiver.tag_size > 0)
        append(&datagram, tag_of(datagram, receiver.tag_key, receiver.tag_size));
    send(receiver, receiver.where, datagram);
}

void relay::report_uplinks()
{
    if (mood_ == relay_mood::SILENT)
        return;
    for (auto& [name, client] : clients_) {
        // A client whose place is gone, or belongs to another now, is left out. Its watch isn't
        // finished either, so what it counted waits for the next report.
        if (!client.uplink || client_at(client.where) != &client)
            continue;
        media_control message;
        // Starts a new period, so it may be called only once for a report. It doesn't know the
        // bandwidth, which is filled in behind it.
        message.uplink = client.uplink->finish(around_.time_ms());
        message.uplink->bandwidth = around_.uplink_kbps(client);
        send_media_control(client, message);
    }
}

/// Hands the packet on as it came, or behind media control that is the receiver's own.
void relay::forward(relay_client& sender, byte_view packet, const media_control* control)
{
    const packet_info info = read_packet(packet);
    if (info.is_report && info.ssrc == REPORT_CHANNEL_SSRC)
        return;  // for the relay alone
    // Reports have no sequence number at that place, so only RTP is searched for gaps.
    if (!info.is_report)
        ask_again(sender, packet);
    for (auto& [name, receiver] : clients_) {
        // The last place has to lead to this very receiver still; otherwise its packets would go
        // to whoever has that place now.
        if (&receiver == &sender || receiver.call != sender.call || client_at(receiver.where) != &receiver ||
            !is_meant_for(receiver, sender, info))
            continue;
        ++receiver.counts.packets_out;
        if (!control) {
            send(receiver, receiver.where, packet);
            continue;
        }
        media_control message;
        // Counted for each pair of sender and receiver, and only for packets that are really sent,
        // so that one held back doesn't look lost. The sender's own number ends at the relay.
        message.number = receiver.next_numbers[&sender]++;
        message.report = control->report;
        message.rollover_counter = control->rollover_counter;
        message.packet = packet;
        send_media_control(receiver, message);
    }
}

// ---- how clients are received ----

void uplink_watch::take(const media_control& message, size_t size, uint64_t now_ms)
{
    // Messages without a number count here too, but not for the loss.
    bytes_ += size;
    if (message.report) {
        // By the client's clock, not the relay's; the relay's own time goes into the delay.
        told_.report_time = message.time;
        report_came_ms_ = now_ms;
    }
    if (message.settings)
        told_.settings = *message.settings;
    if (!message.number)
        return;
    received_++;
    // The cast carries it across the wrap: 2 after 65535 is -65533, which becomes 3. The first
    // number counts as one ahead.
    const auto ahead = static_cast<int16_t>(*message.number - highest_.value_or(*message.number - 1));
    // A late one counts as received but not as expected, as the jump over it was counted already:
    // 5, 8, 6 make 4 expected, 3 received and 1 lost.
    if (ahead <= 0)
        return;  // others overtook it
    expected_ += static_cast<uint32_t>(ahead);
    highest_ = message.number;
}

uplink_report uplink_watch::finish(uint64_t now_ms)
{
    // At least 1, for the division below.
    const uint64_t passed_ms = std::max<uint64_t>(now_ms - began_ms_, 1);
    // Late packets of an earlier period, or doubled ones, can make more received than expected;
    // that is no loss. It also keeps the division below from an expected count of 0.
    const uint32_t lost = expected_ > received_ ? expected_ - received_ : 0;
    // In 1/256: 4 lost of 16 give 64.
    told_.loss = static_cast<uint8_t>(lost == 0 ? 0 : std::min(lost * 256 / expected_, 255u));
    // Bits in a millisecond are kbit/s: 125000 bytes in 1000 ms are 1000. While began_ms_ is 0
    // there is no period to divide by yet.
    told_.bitrate = static_cast<uint16_t>(began_ms_ == 0 ? 0 : bytes_ * 8 / passed_ms);
    // Held at the top of its 16 bits, where a smaller type would start again from 0.
    if (report_came_ms_)
        told_.delay = static_cast<uint16_t>(std::min<uint64_t>(now_ms - *report_came_ms_, 0xFFFF));
    began_ms_ = now_ms;
    // The highest number stays, so that a gap between two periods still counts. Settings and
    // report time stay as well, and are told again until newer ones come.
    bytes_ = expected_ = received_ = 0;
    return told_;
}
