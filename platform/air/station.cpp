#include "platform/air/station.h"

#include "platform/air/cipher.h"
#include "platform/air/wep.h"
#include "platform/kernel/world.h"

#include <bit>

namespace air {

namespace {

constexpr u32 OTHERS = 16; // row in `numbers` for frames that are not QoS data
constexpr u32 SCAN_DWELL_MS = 20;
constexpr u8 END_OF_SERVICE_PERIOD =
    0x10; // EOSP bit of the QoS Control field: the last frame of a U-APSD service period
constexpr u16 STATUS_NO_RESPONSE = 0xFFFF;
constexpr u32 ANSWER_US = 100; // longest time in which an access point responds to a frame of a dozing station
constexpr u8 ALL_CATEGORIES = 0xF;
constexpr u8 TRIGGERS[4] = {7, 5, 1, 0};             // for each bit of `uapsd`: the TID of a trigger frame
constexpr u8 CATEGORY[8] = {3, 2, 2, 3, 1, 1, 0, 0}; // for each TID: the bit of `uapsd`
enum Element : u8 {
    SSID = 0,
    RATES = 1,
    TIM = 5,
    CHALLENGE = 16,
    POWER_CAPABILITY = 33,
    CHANNEL_SWITCH = 37,
    HT = 45,
    MORE_RATES = 50,
    OPERATING_CLASSES = 59,
    VHT = 191,
    VENDOR = 221
};
enum Category : u8 { BLOCK_ACK = 3, SA_QUERY = 8 };
constexpr u32 QUESTIONS = 5, SA_QUERY_INTERVAL_MS = 200;

constexpr bool on5GHz(u8 channel) { return channel > 14; }

std::span<const u8> getBeaconElements(const Frame &frame)
{
    const auto body = frame.body();
    return body.subspan(std::min<std::size_t>(body.size(), 12));
}

} // namespace

Station::Station(Medium &its_medium, std::string name, const Address &address)
    : medium(its_medium), called(std::move(name)), own(address)
{
    medium.join(*this);
}

Station::~Station() { medium.leave(*this); }

// --- joining -----------------------------------------------------------------------------------------------------
bool Station::join(const std::string &wanted, u64 patience_ms)
{
    startJoin(wanted);
    kern::kernel().runUntil([this] { return joined() || now == State::Away; }, 1000 * patience_ms);
    return joined();
}

void Station::startJoin(const std::string &wanted)
{
    ssid = wanted;
    old_ap = {};
    status = deauth = 0;
    endAssociation();
    channels_to_scan = behaviour.channels;
    if (channels_to_scan.empty())
        for (u8 channel = 1; channel < 200; channel++)
            if (medium.isChannelUsed(channel))
                channels_to_scan.push_back(channel);
    enterState(State::Seeking);
}

void Station::startReassociation(const Address &to, u8 channel)
{
    old_ap = ap;
    ap = to;
    tuned = channel;
    status = 0;
    enterState(State::Authenticating);
}

void Station::enterState(State next)
{
    now = next;
    tries = 0;
    challenge.clear();
    if (next == State::Seeking)
        probeNextChannel();
    else if (next != State::Away && next != State::Associated)
        sendJoinRequest();
    else
        step++;
}

void Station::probeNextChannel()
{
    if (channels_to_scan.empty())
        return failJoinAttempt(STATUS_NO_RESPONSE);
    tuned = channels_to_scan.front();
    channels_to_scan.erase(channels_to_scan.begin());

    Frame probe = createFrame(PROBE_REQUEST, BROADCAST_ADDRESS, BROADCAST_ADDRESS, OTHERS);
    addElement(probe.bytes, SSID, {reinterpret_cast<const u8 *>(ssid.data()), ssid.size()});
    add(probe.bytes, buildOwnElements(false));
    transmit(std::move(probe));
    medium.scheduleAction(this, 1000 * SCAN_DWELL_MS, [this, mine = ++step] {
        if (mine == step)
            probeNextChannel();
    });
}

// Begins to authenticate with the sender of a beacon or probe response, if the frame contains the SSID that the station
// looks for.
void Station::joinMatchingAp(const Frame &frame)
{
    const auto name = element(getBeaconElements(frame), SSID);
    if (now != State::Seeking || std::string(name.begin(), name.end()) != ssid)
        return;
    ap = frame.address(2);
    const auto elements = getBeaconElements(frame);
    offer.assign(elements.begin(), elements.end());
    constexpr u32 capabilities_at = 10;
    constexpr u8 privacy = 0x10;
    ap_privacy = frame.body().size() > capabilities_at && frame.body()[capabilities_at] & privacy;
    enterState(State::Authenticating);
}

void Station::sendJoinRequest()
{
    if (tries++ == behaviour.attempts)
        return failJoinAttempt(STATUS_NO_RESPONSE);

    if (now == State::Authenticating) {
        const bool shared = behaviour.authentication.value_or(behaviour.wep_shared) == 1;
        if (!challenge.empty()) {
            Frame answer = createFrame(AUTHENTICATION, ap, ap, OTHERS);
            answer.bytes[1] |= PROTECTED;
            add(answer.bytes, buildSharedKeyReply(challenge));
            transmit(std::move(answer));
        } else {
            Bytes body;
            add16(body, behaviour.authentication.value_or(shared));
            add16(body, 1);
            add16(body, 0);
            sendManagement(AUTHENTICATION, std::move(body));
        }
    } else {
        Bytes body;
        add16(body, behaviour.capabilities | (supplicant || !behaviour.wep_key.empty() ? 0x10 : 0));
        add16(body, behaviour.listen_interval);
        const bool again = old_ap != Address{};
        if (again)
            add(body, old_ap);
        addElement(body, SSID, {reinterpret_cast<const u8 *>(ssid.data()), ssid.size()});
        add(body, buildOwnElements(true));
        sendManagement(again ? REASSOCIATION_REQUEST : ASSOCIATION_REQUEST, std::move(body));
    }
    medium.scheduleAction(this, 1000 * behaviour.join_request_timeout_ms, [this, mine = ++step] {
        if (mine == step)
            sendJoinRequest();
    });
}

Bytes Station::buildOwnElements(bool association) const
{
    const bool high = on5GHz(tuned);
    Bytes all;
    addElement(all, RATES, high ? behaviour.rates_5g : behaviour.rates);
    if (!high && !behaviour.more_rates.empty())
        addElement(all, MORE_RATES, behaviour.more_rates);
    if (association) { // ordinary stations send both elements, and an access point may ignore them
        addElement(all, POWER_CAPABILITY, std::array<u8, 2>{0, 20}); // dBm
        addElement(all, OPERATING_CLASSES, std::array<u8, 3>{u8(high ? 115 : 81), 81, 115});
    }
    if (association && supplicant)
        add(all, supplicant->buildAssociationElements(*this));
    if (!behaviour.ht.empty())
        addElement(all, HT, behaviour.ht);
    if (high && !behaviour.vht.empty())
        addElement(all, VHT, behaviour.vht);
    if (association && behaviour.wmm)
        addElement(all, VENDOR, std::array<u8, 7>{0x00, 0x50, 0xF2, 2, 0, 1, behaviour.uapsd});
    if (association)
        add(all, behaviour.more_elements);
    else if (supplicant)
        add(all, supplicant->buildProbeElements(*this));
    return all;
}

Bytes Station::buildSharedKeyReply(std::span<const u8> text)
{
    Bytes body;
    add16(body, 1);
    add16(body, 3);
    add16(body, 0);
    addElement(body, CHALLENGE, text);
    const u64 iv = ++packet_number;
    return wepEncrypt(body, behaviour.wep_key, behaviour.wep_key_id, {u8(iv), u8(iv >> 8), u8(iv >> 16)});
}

void Station::handleAuthResponse(const Frame &frame)
{
    const auto body = frame.body();
    if (now != State::Authenticating || body.size() < 6)
        return;
    const u16 sequence = get16(body, 2), result = get16(body, 4);
    if (result)
        return failJoinAttempt(result);
    const auto text = element(body.subspan(6), CHALLENGE);
    if (sequence == 2 && !text.empty()) {
        challenge.assign(text.begin(), text.end());
        tries = 0;
        return sendJoinRequest();
    }
    if (sequence == (challenge.empty() ? 2 : 4))
        enterState(State::Associating);
}

// Handles a response with status 30: the access point still has keys for the station, and refuses the association until
// an SA query has shown whether the station uses them. Repeats the request after the time that the response contains.
// False: the response has another status, contains no time, or is the second one with status 30.
bool Station::scheduleDelayedRetry(u16 result, std::span<const u8> body)
{
    constexpr u16 later = 30;
    constexpr u8 interval_element = 56, until_asked_again = 3;
    const auto interval =
        result == later && body.size() > 6 ? element(body.subspan(6), interval_element) : body.first(0);
    if (interval.size() < 5 || interval[0] != until_asked_again || status == later)
        return false;
    status = later;
    tries = 0;
    medium.scheduleAction(this, 1024 * get16(interval, 1), [this, mine = ++step] {
        if (mine == step)
            sendJoinRequest();
    });
    return true;
}

void Station::handleAssocResponse(const Frame &frame)
{
    const auto body = frame.body();
    if (now != State::Associating || body.size() < 4)
        return;
    if (const u16 result = get16(body, 2); result && !scheduleDelayedRetry(result, body))
        return failJoinAttempt(result);
    else if (result || body.size() < 6)
        return;
    aid = get16(body, 4) & 0x3FFF;
    pairwise = {}; // the keys of the previous association or access point are no longer valid
    group = {};
    reassembler.resetReassembly();
    beacon_at = kern::now_us();
    enterState(State::Associated);
    if (behaviour.wep_key.size())
        pairwise =
            group[behaviour.wep_key_id] = {.cipher = behaviour.wep_key.size() > 5 ? Cipher::Wep104 : Cipher::Wep40,
                                           .id = behaviour.wep_key_id,
                                           .bytes = behaviour.wep_key};
    if (supplicant)
        supplicant->onAssociated(*this);
}

void Station::failJoinAttempt(u16 why)
{
    status = why;
    enterState(State::Away);
}

// Clears keys, block-ack sessions and power save state of the association. Sends no frame.
void Station::endAssociation()
{
    enterState(State::Away);
    aid = 0;
    asleep = checks_association = false;
    awaits = {};
    moving = false;
    pairwise = {};
    group = {};
    granted.clear();
    accepted.clear();
    reassembler.resetReassembly();
}

void Station::leave(u16 reason)
{
    sendManagement(DISASSOCIATION, {u8(reason), u8(reason >> 8)});
    endAssociation();
}

void Station::deauthenticate(u16 reason)
{
    sendManagement(DEAUTHENTICATION, {u8(reason), u8(reason >> 8)});
    endAssociation();
}

void Station::leaveSilently()
{
    endAssociation();
    tuned = 0;
}

void Station::changeMacAddress(const Address &address)
{
    leaveSilently();
    own = address;
}

void Station::tuneTo(u8 channel) { tuned = channel; }

bool Station::supportsRate(const Rate &rate, u8 on) const
{
    enum : u8 { CCK, OFDM, MIXED, GREENFIELD, VHT_MODE };
    constexpr u8 cck[] = {2, 4, 11, 22}, ofdm[] = {12, 18, 24, 36, 48, 72, 96, 108}; // in units of 500 kbit/s
    const auto knows = [&](u8 speed) {
        const auto in = [&](const Bytes &set) {
            return std::ranges::any_of(set, [&](u8 its) { return (its & 0x7F) == speed; });
        };
        return on5GHz(on) ? in(behaviour.rates_5g) : in(behaviour.rates) || in(behaviour.more_rates);
    };
    const Bytes &ht = behaviour.ht, &vht = behaviour.vht;
    const bool narrow = rate.bandwidth == 0 || (rate.bandwidth == 1 && !ht.empty() && ht[0] & 2);
    const u32 stream = (rate.stbc ? rate.streams / 2u : rate.streams) - 1u;
    switch (rate.mode) {
    case CCK:
        return !on5GHz(on) && knows(cck[rate.mcs & 3]);
    case OFDM:
        return knows(ofdm[rate.mcs & 7]);
    case MIXED:
    case GREENFIELD:
        return !ht.empty() && stream < 4 && ht[3 + stream] >> rate.mcs & 1 && narrow &&
               (!rate.short_gi || ht[0] & (rate.bandwidth ? 0x40 : 0x20)) && (!rate.ldpc || ht[0] & 1);
    case VHT_MODE:
        return on5GHz(on) && !vht.empty() && stream < 8 && (narrow || rate.bandwidth == 2) &&
               rate.mcs <= 7 + (get16(vht, 4) >> 2 * stream & 3) && (get16(vht, 4) >> 2 * stream & 3) != 3;
    default:
        return false;
    }
}

Link Station::linkTo(const Address &sender) const
{
    constexpr u64 lost = 150'000; // µs without a beacon after which the access point may be on another channel
    const bool waits = !behaviour.follows || (!moving && kern::now_us() - beacon_at < lost);
    if (now != State::Associated || sender != ap || !tuned || !waits)
        return {};
    return {.joined = true,
            .awake = !asleep || awaits.frame || awaits.period || kern::now_us() < awake_until,
            .dozes = asleep,
            .key = pairwise,
            .protects_management = pairwise && supplicant && supplicant->protectsManagement()};
}

// --- transmit path -----------------------------------------------------------------------------------------------
Frame Station::createFrame(u8 kind, const Address &to, const Address &third, u32 row)
{
    Frame frame;
    frame.bytes = {kind, u8(asleep ? POWER_MANAGEMENT : 0), 0, 0};
    add(frame.bytes, to);
    add(frame.bytes, own);
    add(frame.bytes, third);
    add16(frame.bytes, numbers[row] << 4);
    numbers[row] = (numbers[row] + 1) & 0xFFF;
    return frame;
}

bool Station::transmit(Frame frame)
{
    frame.channel = tuned;
    frame.rate = frame.isManagement() ? Rate{} : behaviour.rate;
    frame.dbm = behaviour.dbm;
    last = frame;
    if (asleep) {
        awaits.period |= frame.qos() && frame.bytes.size() > 24 && isUapsdTid(frame.bytes[24]);
        awake_until = kern::now_us() + medium.impairments.delay_us + medium.impairments.jitter_us + ANSWER_US;
    }
    return medium.send(*this, std::move(frame));
}

bool Station::sendRawFrame(Bytes frame) { return transmit({.bytes = std::move(frame)}); }

bool Station::retransmitLastFrame()
{
    if (last.bytes.size() > 1)
        last.bytes[1] |= RETRY;
    Frame repeated = last;
    repeated.channel = tuned;
    return medium.send(*this, std::move(repeated));
}

bool Station::sendManagement(u8 kind, Bytes body)
{
    Frame frame = createFrame(kind, ap, ap, OTHERS);
    add(frame.bytes, body);
    const bool robust = kind == DEAUTHENTICATION || kind == DISASSOCIATION || kind == ACTION;
    if (robust && linkTo(ap).protects_management) {
        frame.bytes[1] |= PROTECTED;
        frame.key = pairwise;
        frame.number = ++packet_number;
    }
    return transmit(std::move(frame));
}

bool Station::sendMessage(const Address &to, const std::string &text, u8 tid)
{
    return send(buildEthernetFrame(to, own, text), tid);
}

bool Station::send(std::span<const u8> frame, u8 tid)
{
    Address to, from;
    if (frame.size() < 14)
        return false;
    std::copy_n(frame.begin(), 6, to.begin());
    std::copy_n(frame.begin() + 6, 6, from.begin());
    return sendBody(to, from, toSnapBody(frame), tid, 0);
}

bool Station::sendAmsdu(const std::vector<Bytes> &frames, u8 tid)
{
    return sendBody(ap, own, buildAmsdu(frames), tid, QOS_AMSDU_PRESENT);
}

bool Station::sendBody(const Address &to, const Address &from, std::span<const u8> body, u8 tid, u8 qos_flags)
{
    const std::size_t most = behaviour.fragment_above && !qos_flags ? behaviour.fragment_above : body.size();
    Bytes proved(body.begin(), body.end());
    if (pairwise.cipher == Cipher::Tkip && body.size() > most) {
        const auto key = std::span<const u8>(pairwise.bytes).subspan(TKIP_MIC_KEY_FROM_STATION, 8);
        add(proved, computeTkipMic(key, to, from, behaviour.wmm ? tid & 0xF : u8{0}, body));
        body = proved;
    }
    Frame frame = createFrame(behaviour.wmm ? QOS_DATA : DATA, ap, to, behaviour.wmm ? tid & 0xF : OTHERS);
    const Bytes head = frame.bytes;
    bool all_acknowledged = true;
    std::size_t at = 0;
    u8 part = 0;
    do {
        const auto piece = body.subspan(at, std::min(most, body.size() - at));
        at += piece.size();
        frame = {.bytes = head};
        frame.bytes[1] |= TO_DS | (at < body.size() ? MORE_FRAGMENTS : 0) | (pairwise ? PROTECTED : 0);
        frame.bytes[22] |= part++ & 0xF;
        if (behaviour.wmm)
            add16(frame.bytes, (tid & 0xFu) | qos_flags);
        add(frame.bytes, piece);
        if (pairwise) {
            frame.key = pairwise;
            frame.number = ++packet_number;
        }
        all_acknowledged &= transmit(std::move(frame));
    } while (at < body.size());
    return all_acknowledged;
}

bool Station::sendAddbaRequest(u8 tid, u8 window, u8 token)
{
    Bytes body = {BLOCK_ACK, 0, token};
    add16(body, 1 | 2 | tid << 2 | window << 6);
    add16(body, 0);
    add16(body, numbers[tid & 0xF] << 4);
    return action(std::move(body));
}

bool Station::sendDelba(u8 tid, bool as_sender, u16 reason)
{
    Bytes body = {BLOCK_ACK, 2};
    add16(body, tid << 12 | as_sender << 11);
    add16(body, reason);
    return action(std::move(body));
}

bool Station::sendBlockAckRequest(u8 tid, u16 start)
{
    Bytes frame = {BLOCK_ACK_REQUEST, 0, 0, 0};
    add(frame, ap);
    add(frame, own);
    add16(frame, 4 | tid << 12);
    add16(frame, start << 4);
    return sendRawFrame(std::move(frame));
}

// --- receive path ------------------------------------------------------------------------------------------------
// True: the group frame's packet number was used before under its key. Numbers up to the one that setGroupKey()
// received count as used.
bool Station::detectGroupReplay(const Frame &frame)
{
    const Cipher cipher = frame.key.cipher;
    const bool counts = cipher == Cipher::Tkip || cipher == Cipher::Ccmp; // WEP has no replay protection
    if (!frame.isGroupFrame() || !counts)
        return false;
    u64 &newest = group_numbers[frame.key.id & 3];
    if (frame.number <= newest)
        return true;
    newest = frame.number;
    return false;
}

void Station::setGroupKey(Key key, u64 number)
{
    Key &mine = group[key.id & 7];
    if (mine.bytes != key.bytes) // only for a new key: with the same key, a lower number would permit replays
        group_numbers[key.id & 3] = number;
    mine = std::move(key);
}

void Station::receiveFrame(const Frame &frame)
{
    if (frame.broken || frame.bytes.size() < 24)
        return;
    if (onFrame)
        onFrame(frame);

    const bool mine = hasAddress(frame.address(1));
    if (frame.kind() == BEACON) {
        counted.beacons++;
        beacons[frame.address(2)] = frame;
        joinMatchingAp(frame);
        if (frame.address(2) == ap) {
            beacon_at = kern::now_us();
            respondToTim(frame);
            followChannelSwitch(frame);
        }
        return;
    }
    if (!mine && !frame.isGroupFrame())
        return;
    if (mine && frame.address(2) == ap)
        updatePollState(frame);
    if (frame.key && !(frame.isGroupFrame() ? group[frame.key.id & 7] : pairwise).isSameKeyAs(frame.key)) {
        counted.unreadable++;
        return;
    }
    if (frame.isData() && detectGroupReplay(frame))
        counted.repeated++;
    else if (frame.isData())
        handleData(frame);
    if (!frame.isManagement())
        return;

    if (mine)
        managementFrames.push_back(frame);
    const bool from_ap = frame.address(2) == ap;
    const bool believed = !linkTo(ap).protects_management || frame.key;
    switch (frame.kind()) {
    case PROBE_RESPONSE:
        return joinMatchingAp(frame);
    case AUTHENTICATION:
        return from_ap ? handleAuthResponse(frame) : void();
    case ASSOCIATION_RESPONSE:
    case REASSOCIATION_RESPONSE:
        return from_ap ? handleAssocResponse(frame) : void();
    case DISASSOCIATION:
    case DEAUTHENTICATION:
        if (from_ap && believed && now != State::Away && now != State::Seeking) {
            deauth = get16(frame.body(), 0);
            endAssociation();
        } else if (from_ap && !believed && hasNotAssociatedReason(frame) && !checks_association) {
            checks_association = true;
            sendSaQueryOrLeave(QUESTIONS);
        }
        return;
    case ACTION:
        return from_ap && believed ? handleActionFrame(frame) : void();
    }
}

// Sends up to five SA queries, and ends the association if the access point answers none. Called after an unencrypted
// frame which claims that the station is not associated. Anybody can send such a frame, but only the access point can
// answer under the station's key.
void Station::sendSaQueryOrLeave(u32 questions)
{
    if (!questions)
        return endAssociation();
    action({SA_QUERY, 0, u8(questions), 0});
    medium.scheduleAction(this, 1000 * SA_QUERY_INTERVAL_MS, [this, questions, mine = step] {
        if (checks_association && mine == step)
            sendSaQueryOrLeave(questions - 1);
    });
}

void Station::handleActionFrame(const Frame &frame)
{
    if (supplicant && supplicant->answerActionFrame(*this, frame))
        return;
    const auto body = frame.body();
    if (body.size() > 1 && body[0] == SA_QUERY && body[1] == 1)
        checks_association = false;
    if (body.size() < 6 || body[0] != BLOCK_ACK)
        return;
    if (body[1] == 2) { // DELBA
        const u8 tid = body[3] >> 4;
        (body[3] & 8 ? void(accepted.erase(tid)) : void(granted.erase(tid)));
        return;
    }
    if (body.size() < 9)
        return;
    if (body[1] == 1) {
        const u16 terms = get16(body, 5);
        granted[terms >> 2 & 0xF] = {.status = get16(body, 3), .window = u16(terms >> 6)};
        return;
    }
    if (body[1] != 0 || !behaviour.agreements.answers)
        return;
    const u16 terms = get16(body, 3), wanted = terms >> 6;
    const u16 window = wanted ? std::min<u16>(wanted, behaviour.agreements.window) : behaviour.agreements.window;
    if (!behaviour.agreements.status)
        accepted[terms >> 2 & 0xF] = window;
    Bytes answer = {BLOCK_ACK, 1, body[2]};
    add16(answer, behaviour.agreements.status);
    add16(answer, (terms & 0x3F) | window << 6);
    add16(answer, get16(body, 5));
    action(std::move(answer));
}

void Station::handleData(const Frame &frame)
{
    const bool from_ap = frame.flags() & FROM_DS && frame.address(2) == ap && now == State::Associated;
    if (from_ap)
        reassembler.deliverMsdus(frame, pairwise, counted,
                                 [this](auto &to, auto &from, auto body) { deliver(to, from, body); });
}

void Station::deliver(const Address &to, const Address &from, std::span<const u8> body)
{
    if (from == own) // the access point sends the station's own group frames back to it
        return;
    Bytes frame = toEthernetFrame(to, from, body);
    if (supplicant && getNet16(frame, 12) == EAPOL)
        return supplicant->handleEapol(*this, frame);
    mailbox.push_back(std::move(frame));
}

std::vector<Bytes> Station::takeReceivedFrames() { return std::exchange(mailbox, {}); }

std::vector<std::string> Station::receivedMessages()
{
    std::vector<std::string> texts;
    for (const Bytes &frame : mailbox)
        if (getNet16(frame, 12) == TEST_ETHERTYPE)
            texts.push_back(text(frame));
    std::erase_if(mailbox, [](const Bytes &frame) { return getNet16(frame, 12) == TEST_ETHERTYPE; });
    return texts;
}

// --- power save --------------------------------------------------------------------------------------------------
void Station::doze()
{
    asleep = true;
    sendNullData();
    awaits = {};
}

void Station::wake()
{
    asleep = false;
    awaits = {};
    sendNullData();
}

// True: U-APSD is enabled for this TID. While the station dozes, the access point then buffers frames of this TID until
// the station sends a frame with a U-APSD TID.
bool Station::isUapsdTid(u32 tid) const { return behaviour.wmm && behaviour.uapsd >> CATEGORY[tid & 7] & 1; }

// Sends a frame without data, which announces whether the station dozes. From a dozing station with U-APSD, the frame
// also requests the buffered frames.
void Station::sendNullData()
{
    Frame frame = createFrame(behaviour.wmm ? QOS_NULL : NULL_DATA, ap, ap, OTHERS);
    frame.bytes[1] |= TO_DS;
    if (behaviour.wmm)
        add16(frame.bytes, TRIGGERS[std::countr_zero(behaviour.uapsd | 8u)]);
    transmit(std::move(frame));
}

void Station::sendPsPoll()
{
    awaits.frame = true;
    Frame frame{.bytes = {PS_POLL, POWER_MANAGEMENT}};
    add16(frame.bytes, aid | 0xC000);
    add(frame.bytes, ap);
    add(frame.bytes, own);
    transmit(std::move(frame));
}

// Requests buffered frames after a beacon, if the TIM shows that the access point has any. The TIM has a bit for each
// station, with the number `aid`. Bit 0 of map[2] stands for group frames. If only some access categories use U-APSD,
// their frames are not in the TIM, and the station requests them after each beacon.
void Station::respondToTim(const Frame &beacon)
{
    const auto map = element(getBeaconElements(beacon), TIM);
    if (now != State::Associated || map.size() < 4)
        return;
    const u32 first = map[2] & 0xFE, byte = aid / 8;
    const bool called = byte >= first && byte - first + 3 < map.size() && map[byte - first + 3] >> aid % 8 & 1;
    // Another device may have announced power save mode with this station's address. A null frame corrects that.
    if (!asleep)
        return called ? sendNullData() : void();
    const u32 uapsd_categories = behaviour.wmm ? behaviour.uapsd & ALL_CATEGORIES : 0;
    if (uapsd_categories && (called || uapsd_categories != ALL_CATEGORIES))
        sendNullData();
    if (called && uapsd_categories != ALL_CATEGORIES)
        sendPsPoll();
}

// Called for each unicast frame from the access point. Clears `awaits` if the station requested the frame by PS-Poll,
// or if the frame ends a U-APSD service period. Sends another PS-Poll if there are more frames. Ignores
// retransmissions, since the first copy was counted.
void Station::updatePollState(const Frame &frame)
{
    const u8 qos = frame.qos() && frame.bytes.size() > 24 ? frame.bytes[24] : u8{0};
    if (frame.flags() & RETRY)
        return;
    if (qos & END_OF_SERVICE_PERIOD) {
        awaits.period = false;
    } else if (awaits.frame && !(frame.carriesData() && isUapsdTid(qos))) {
        awaits.frame = false;
        if (frame.flags() & MORE_DATA)
            sendPsPoll();
    }
}

// Switches the channel as the beacon announces, if `follows` is set. The Channel Switch Announcement element contains a
// mode, the new channel, and the number of beacons until the switch.
void Station::followChannelSwitch(const Frame &beacon)
{
    constexpr u64 beacon_us = 102'400;
    moving = false;
    const auto where = element(getBeaconElements(beacon), CHANNEL_SWITCH);
    if (!behaviour.follows || now != State::Associated || where.size() < 3)
        return;
    moving = true;
    medium.scheduleAction(this, beacon_us * where[2], [this, to = where[1], from = tuned, whose = ap] {
        if (now == State::Associated && ap == whose && tuned == from)
            tuned = to;
    });
}

} // namespace air
