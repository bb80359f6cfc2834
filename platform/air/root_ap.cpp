#include "platform/air/root_ap.h"

#include "platform/air/cipher.h"
#include "platform/air/wep.h"

#include <utility>

namespace air {

namespace {

enum Element : u8 {
    SSID = 0,
    RATES = 1,
    CHANNEL = 3,
    TIM = 5,
    CHALLENGE = 16,
    CHANNEL_SWITCH = 37,
    HT = 45,
    MORE_RATES = 50,
    TIMEOUT_INTERVAL = 56,
    HT_OPERATION = 61,
    MMIE = 76,
    VHT = 191,
    VHT_OPERATION = 192,
};
enum Status : u16 {
    WRONG_CAPABILITIES = 10,
    WRONG_ALGORITHM = 13,
    WRONG_CHALLENGE = 15,
    NO_BASIC_RATES = 18,
    LATER = 30,
    PMF_NEEDED = 31,
    WRONG_ELEMENT = 40,
    WRONG_GROUP_CIPHER = 41,
    WRONG_CIPHER = 42,
    WRONG_AKM = 43,
};
enum Reason : u16 { CLASS_3_FROM_UNASSOCIATED = 7, HANDSHAKE_TIMEOUT = 15, GROUP_TIMEOUT = 16 };
enum Category : u8 { BLOCK_ACK = 3, SA_QUERY = 8 };
constexpr u8 WPS = 4; // type of the vendor-specific element for WPS
constexpr u8 PASSPHRASE = 2, PASSPHRASE_SHA256 = 6;
constexpr u16 ESS = 0x01, PRIVACY = 0x10; // bits of the capability information
constexpr u64 ANSWER_US = 1'000'000, SA_QUERY_INTERVAL_US = 200'000;
constexpr u32 TRIES = 4, QUESTIONS = 5;

bool isRobust(u8 kind) { return kind == DEAUTHENTICATION || kind == DISASSOCIATION || kind == ACTION; }

} // namespace

RootAp::RootAp(Medium &air, const Address &own, u8 on, Network network, s8 strength)
    : AccessPoint(air, on, makeBeacon(own, network.ssid, on), 100, strength), net(std::move(network))
{
    changeNetwork(net);
}

const RootAp::Client *RootAp::client(const Address &who) const
{
    const auto found = clients.find(who);
    return found == clients.end() || !found->second.aid ? nullptr : &found->second;
}

void RootAp::changeNetwork(Network wanted)
{
    net = std::move(wanted);
    group = !net.wep_key.empty() ? wepKey() : isOpen() ? Key{} : generateGroupKey(1);
    next_group = {};
    integrity = {};
    if (net.pmf_mode != Network::Pmf::Never) {
        integrity = generateGroupKey(4);
        integrity.cipher = Cipher::Bip;
        integrity.bytes.resize(16);
    }
    buildBeacon();
}

Key RootAp::wepKey() const
{
    return {
        .cipher = net.wep_key.size() > 5 ? Cipher::Wep104 : Cipher::Wep40, .id = net.wep_key_id, .bytes = net.wep_key};
}

Key RootAp::generateGroupKey(u8 id)
{
    Key key{.cipher = net.group, .id = id};
    key.bytes.resize(net.group == Cipher::Tkip ? 32 : key.length());
    for (u8 &byte : key.bytes)
        byte = u8(medium.random());
    return key;
}

// --- beacons -----------------------------------------------------------------------------------------------------
Width RootAp::calculateWidth() const
{
    const bool high = channel > 14;
    const u8 lowest = channel >= 149 ? 149 : 36; // lowest channel of the block in which channels are bonded
    const bool above = high ? (channel - lowest) / 4 % 2 == 0 : channel <= 7;
    if (net.bandwidth == 0 || !net.ht)
        return {channel};
    if (net.bandwidth == 1 || !high || !net.vht)
        return {u8(above ? channel + 2 : channel - 2), 0, 1};
    return {u8(lowest + (channel - lowest) / 16 * 16 + 6), 0, 2};
}

// Returns the elements of a beacon or of an association response. has_qos: false for a client that doesn't use the
// network's WMM. Such a client gets no WMM, HT and VHT elements, since HT requires QoS.
Bytes RootAp::buildElements(bool of_beacon, bool has_qos) const
{
    const bool high = channel > 14;
    const Width wide = calculateWidth();
    Bytes all;
    if (of_beacon)
        addElement(all, SSID, {reinterpret_cast<const u8 *>(net.ssid.data()), net.ssid.size()});
    addElement(all, RATES,
               high ? std::array<u8, 8>{0x8C, 0x12, 0x98, 0x24, 0xB0, 0x48, 0x60, 0x6C}
                    : std::array<u8, 8>{0x82, 0x84, 0x8B, 0x96, 0x0C, 0x12, 0x18, 0x24});
    if (of_beacon) {
        addElement(all, CHANNEL, {&channel, 1});
        addElement(all, TIM, std::array<u8, 4>{0, 1, 0, 0});
        if (moves.to && moves.announced)
            addElement(all, CHANNEL_SWITCH, std::array<u8, 3>{1, moves.to, moves.beacons});
    }
    if (!high)
        addElement(all, MORE_RATES, std::array<u8, 4>{0x30, 0x48, 0x60, 0x6C});
    if (of_beacon && !net.passphrase.empty()) {
        Suites suites{.group = net.group, .akms = {PASSPHRASE}};
        for (const Cipher cipher : net.ciphers)
            suites.ciphers.push_back(u8(cipher));
        if (net.wpa)
            add(all, buildSecurityElement(suites, false));
        if (net.sha256)
            suites.akms.push_back(PASSPHRASE_SHA256);
        if (net.pmf_mode == Network::Pmf::Demanded)
            suites.akms = {PASSPHRASE_SHA256};
        suites.capabilities = net.pmf_mode == Network::Pmf::Never     ? 0
                              : net.pmf_mode == Network::Pmf::Offered ? PMF_CAPABLE
                                                                      : PMF_CAPABLE | PMF_REQUIRED;
        if (net.wpa2)
            add(all, buildSecurityElement(suites, true));
    }
    if (net.ht && has_qos) {
        const bool wider = wide.bandwidth > 0, above = wide.bandwidth == 1 ? wide.centre > channel : channel / 4 % 2;
        Bytes able = {u8(wider ? 0xEF : 0xAD), 0x09, 0x17, 0xFF, 0xFF}, operation = {channel, u8(!wider  ? 0
                                                                                                 : above ? 5
                                                                                                         : 7)};
        able.resize(26);
        operation.resize(22);
        addElement(all, HT, able);
        addElement(all, HT_OPERATION, operation);
    }
    if (net.ht && net.vht && high && has_qos) {
        const bool wide_80 = wide.bandwidth == 2;
        addElement(all, VHT, std::array<u8, 12>{0x32, 0x00, 0x80, 0x0F, 0xFA, 0xFF, 0, 0, 0xFA, 0xFF, 0, 0});
        addElement(all, VHT_OPERATION, std::array<u8, 5>{wide_80, wide_80 ? wide.centre : u8{0}, 0, 0xFC, 0xFF});
    }
    if (net.wmm && has_qos)
        addElement(all, VENDOR_ELEMENT,
                   std::array<u8, 24>{0x00, 0x50, 0xF2, 2, 1,    1,    0,    0, 0x03, 0xA4, 0,    0,
                                      0x27, 0xA4, 0,    0, 0x42, 0x43, 0x5E, 0, 0x62, 0x32, 0x2F, 0});
    if (of_beacon)
        add(all, net.more_elements);
    return all;
}

void RootAp::buildBeacon()
{
    constexpr std::size_t capabilities = 34, fixed = 36;
    beacon.resize(fixed);
    beacon[capabilities] = u8(0x21 | (isOpen() ? 0 : PRIVACY));
    add(beacon, buildElements(true));
}

void RootAp::scheduleChannelSwitch(u8 to, u8 beacons, bool announced)
{
    moves = {.to = to, .beacons = beacons, .announced = announced};
    if (!beacons)
        beforeBeacon();
}

void RootAp::beforeBeacon()
{
    if (!moves.to)
        return;
    if (moves.beacons) {
        buildBeacon();
        moves.beacons--;
        return;
    }
    channel = moves.to;
    moves = {};
    for (auto &[who, it] : clients)
        it.here = false;
    buildBeacon();
}

// --- transmit path -----------------------------------------------------------------------------------------------
Frame RootAp::createFrame(u8 kind, u8 flags, const Address &to, const Address &third, u16 number)
{
    Frame frame{.bytes = {kind, flags, 0, 0}};
    for (const Address &each : {to, address(), third})
        add(frame.bytes, each);
    add16(frame.bytes, (number & 0xFFFu) << 4);
    return frame;
}

bool RootAp::transmit(Frame frame)
{
    if (silent)
        return false;
    frame.channel = channel;
    frame.tuned = calculateWidth();
    frame.dbm.fill(dbm);
    return medium.send(*this, std::move(frame));
}

bool RootAp::sendManagement(const Address &to, u8 kind, std::span<const u8> body)
{
    Frame frame = createFrame(kind, 0, to, address(), sequence++);
    add(frame.bytes, body);
    const auto found = clients.find(to);
    if (isRobust(kind) && to == BROADCAST_ADDRESS && integrity) {
        frame.key = integrity;
        frame.number = ++group_number;
        Bytes proof{integrity.id, 0};
        for (u32 byte = 0; byte < 6; byte++)
            proof.push_back(u8(frame.number >> 8 * byte));
        proof.resize(proof.size() + 8);
        addElement(frame.bytes, MMIE, proof);
        frame.bytes = FrameEncryptor().protectFrame(frame);
    } else if (isRobust(kind) && found != clients.end() && found->second.guards && found->second.pairwise) {
        frame.bytes[1] |= PROTECTED;
        frame.key = found->second.pairwise;
        frame.number = ++found->second.number;
    }
    return transmit(std::move(frame));
}

bool RootAp::sendToClient(const Address &to, Client &its, std::span<const u8> ethernet)
{
    Address from;
    std::copy_n(ethernet.begin() + 6, 6, from.begin());
    Frame frame = createFrame(its.wmm ? QOS_DATA : DATA, FROM_DS, to, from, its.sequence++);
    if (its.wmm)
        add16(frame.bytes, 0);
    add(frame.bytes, toSnapBody(ethernet));
    if (its.pairwise) {
        frame.bytes[1] |= PROTECTED;
        frame.key = its.pairwise;
        frame.number = ++its.number;
    }
    return transmit(std::move(frame));
}

bool RootAp::sendGroupFrame(std::span<const u8> ethernet)
{
    activateConfirmedGroupKey();
    Address to, from;
    std::copy_n(ethernet.begin(), 6, to.begin());
    std::copy_n(ethernet.begin() + 6, 6, from.begin());
    if (std::none_of(clients.begin(), clients.end(), [](auto &each) { return each.second.talks; }))
        return false;
    Frame frame = createFrame(DATA, FROM_DS, to, from, sequence++);
    add(frame.bytes, toSnapBody(ethernet));
    if (group) {
        frame.bytes[1] |= PROTECTED;
        frame.key = group;
        frame.number = ++group_number;
    }
    return transmit(std::move(frame));
}

bool RootAp::send(std::span<const u8> ethernet)
{
    if (ethernet.size() < 14)
        return false;
    if (ethernet[0] & 1)
        return sendGroupFrame(ethernet);
    Address to;
    std::copy_n(ethernet.begin(), 6, to.begin());
    const auto found = clients.find(to);
    return found != clients.end() && found->second.talks && sendToClient(to, found->second, ethernet);
}

bool RootAp::sendMessage(const Address &to, const std::string &text)
{
    return send(buildEthernetFrame(to, address(), text));
}

std::vector<std::string> RootAp::receivedMessages() { return std::exchange(mailbox, {}); }

void RootAp::deauth(const Address &to, u8 kind, u16 reason)
{
    sendManagement(to, kind, std::array{u8(reason), u8(reason >> 8)});
    if (to == BROADCAST_ADDRESS)
        clients.clear();
    else
        clients.erase(to);
}

bool RootAp::sendAddbaRequest(const Address &to, u8 tid, u8 window)
{
    Bytes body = {BLOCK_ACK, 0, 1};
    add16(body, 1 | 2 | tid << 2 | window << 6);
    add16(body, 0);
    add16(body, (clients[to].sequence & 0xFFF) << 4);
    return sendManagement(to, ACTION, body);
}

// --- receive path ------------------------------------------------------------------------------------------------
Link RootAp::linkTo(const Address &who) const
{
    const Client *its = client(who);
    if (!its || !its->here || silent)
        return {};
    return {.joined = true, .key = its->pairwise, .protects_management = its->guards && its->pairwise};
}

void RootAp::receiveFrame(const Frame &frame)
{
    AccessPoint::receiveFrame(frame);
    if (frame.broken || frame.bytes.size() < 24 || !hasAddress(frame.address(1)) || frame.kind() == PROBE_REQUEST)
        return;
    const Address from = frame.address(2);
    const auto found = clients.find(from);
    Client *const its = found == clients.end() ? nullptr : &found->second;
    if (its)
        its->here = true;
    if (frame.isData())
        return handleData(from, its, frame);
    if (!frame.isManagement())
        return;
    if (its && frame.flags() & RETRY && its->last_managed == frame.sequenceControl())
        return;
    managementFrames.push_back(frame);
    if (its)
        its->last_managed = frame.sequenceControl();

    const bool robust = isRobust(frame.kind()), guarded = its && its->guards && its->pairwise;
    if (robust && guarded && !(frame.key && its->pairwise.isSameKeyAs(frame.key))) {
        refused.push_back("a management frame in clear");
        return;
    }
    switch (frame.kind()) {
    case AUTHENTICATION:
        return handleAuthentication(from, frame);
    case ASSOCIATION_REQUEST:
    case REASSOCIATION_REQUEST:
        return handleAssociation(from, frame);
    case DISASSOCIATION:
    case DEAUTHENTICATION:
        clients.erase(from);
        return;
    case ACTION:
        return its ? handleAction(from, *its, frame) : void();
    }
}

void RootAp::handleAuthentication(const Address &from, const Frame &frame)
{
    Bytes text(frame.body().begin(), frame.body().end());
    if (frame.flags() & PROTECTED) {
        text = wepDecrypt(text, net.wep_key);
        // If the client has another key, the decrypted text is empty. Only message 3 of a shared-key authentication is
        // encrypted, so the frame is handled as a message 3 without a challenge.
        if (text.empty())
            text = {1, 0, 3, 0, 0, 0};
    }
    const u16 algorithm = get16(text, 0), number = get16(text, 2);
    // Message 1 is the only unencrypted authentication frame that a client sends. Other unencrypted messages are
    // ignored.
    if (!(frame.flags() & PROTECTED) && number != 1)
        return;
    Client &its = clients[from];
    u16 status = quirks.refuses_authentication;
    if (!status && algorithm != (net.wep_shared ? 1 : 0))
        status = WRONG_ALGORITHM;
    const auto challenge = element(std::span(text).subspan(std::min<std::size_t>(text.size(), 6)), CHALLENGE);
    if (!status && algorithm && number != 1 &&
        (its.challenge.empty() ||
         !std::equal(challenge.begin(), challenge.end(), its.challenge.begin(), its.challenge.end())))
        status = WRONG_CHALLENGE;

    Bytes body;
    add16(body, algorithm);
    add16(body, number == 1 ? 2 : 4);
    add16(body, status);
    // A client with protected management frames keeps its entry, since anybody can send an authentication frame with
    // its address.
    const bool guarded = its.guards && its.pairwise;
    if (!guarded)
        its = {};
    its.here = true;
    its.last_managed = frame.sequenceControl();
    if (!status && algorithm && number == 1) {
        for (u32 i = 0; i < 128; i++)
            its.challenge.push_back(u8(medium.random()));
        addElement(body, CHALLENGE, its.challenge);
    }
    sendManagement(from, AUTHENTICATION, body);
    if (status && !guarded)
        clients.erase(from);
}

// Checks the capabilities of an association request. Reads cipher, key management and PMF from its elements, and stores
// them in the client. Returns 0, or the status code with which the access point refuses the request.
u16 RootAp::negotiateAssociation(Client &its, u16 capabilities, std::span<const u8> wanted) const
{
    if (!(capabilities & ESS) || (!isOpen() && !(capabilities & PRIVACY)))
        return WRONG_CAPABILITIES;
    if (air::element(wanted, RATES).empty())
        return NO_BASIC_RATES;
    const auto element = findSecurityElement(wanted, true), wpa = findSecurityElement(wanted, false);
    its.uses_wps = element.empty() && wpa.empty() && !findVendorElement(wanted, WPS).empty();
    if (net.passphrase.empty() || its.uses_wps)
        return 0;
    its.wpa2 = net.wpa2 && !element.empty();
    if (!its.wpa2 && (!net.wpa || wpa.empty()))
        return WRONG_ELEMENT;
    const Suites suites = parseSecurityElement(its.wpa2 ? element : wpa, its.wpa2);
    if (suites.group != net.group)
        return WRONG_GROUP_CIPHER;
    if (suites.ciphers.size() != 1 ||
        std::find(net.ciphers.begin(), net.ciphers.end(), Cipher{suites.ciphers[0]}) == net.ciphers.end())
        return WRONG_CIPHER;
    its.cipher = Cipher{suites.ciphers[0]};
    const bool demanded = net.pmf_mode == Network::Pmf::Demanded;
    its.guards = its.wpa2 && net.pmf_mode != Network::Pmf::Never && suites.capabilities & PMF_CAPABLE;
    its.sha256 = suites.offersAkm(PASSPHRASE_SHA256);
    if (suites.akms.size() != 1 ||
        (its.sha256 ? !(its.wpa2 && (net.sha256 || demanded)) : demanded || !suites.offersAkm(PASSPHRASE)))
        return WRONG_AKM;
    return demanded && !its.guards ? PMF_NEEDED : 0;
}

void RootAp::handleAssociation(const Address &from, const Frame &frame)
{
    const bool again = frame.kind() == REASSOCIATION_REQUEST;
    const auto found = clients.find(from);
    if (found == clients.end())
        return void(sendManagement(from, DEAUTHENTICATION, std::array<u8, 2>{6, 0}));
    const auto wanted = frame.body().subspan(std::min<std::size_t>(frame.body().size(), again ? 10 : 4));

    // This client has keys for protected management frames, and anybody can send a request with its address. So the
    // request is refused for now, and an SA query checks whether the client still uses its keys.
    const bool doubtful = found->second.guards && found->second.pairwise;
    Client its;
    u16 status = quirks.refuses_association ? quirks.refuses_association
                                            : negotiateAssociation(its, get16(frame.body(), 0), wanted);
    if (doubtful)
        status = LATER;
    its.wmm = net.wmm && !findVendorElement(wanted, 2).empty();
    Bytes body = {beacon[34], beacon[35]};
    add16(body, status);
    if (!status)
        its.aid = ++last_aid;
    if (!status || status == LATER) {
        add16(body, its.aid | 0xC000);
        add(body, buildElements(false, its.wmm || !net.wmm));
    }
    if (status == LATER)
        addElement(body, TIMEOUT_INTERVAL,
                   std::array<u8, 5>{3, u8(QUESTIONS * SA_QUERY_INTERVAL_US / 1024),
                                     u8(QUESTIONS * SA_QUERY_INTERVAL_US / 1024 >> 8)});
    if (doubtful) {
        sendManagement(from, again ? REASSOCIATION_RESPONSE : ASSOCIATION_RESPONSE, body);
        return startSaQuery(from);
    }
    its.here = true;
    its.last_managed = frame.sequenceControl();
    its.elements.assign(wanted.begin(), wanted.end());
    its.talks = net.passphrase.empty();
    found->second = std::move(its);
    sendManagement(from, again ? REASSOCIATION_RESPONSE : ASSOCIATION_RESPONSE, body);
    if (status)
        return void(clients.erase(from));
    Client &now = clients[from];
    if (!net.wep_key.empty())
        now.pairwise = wepKey();
    if (!now.talks && !now.uses_wps)
        sendKeyMessage(from, 1);
}

void RootAp::startSaQuery(const Address &who) { startSaQuery(who, QUESTIONS); }

void RootAp::startSaQuery(const Address &who, u32 questions)
{
    const auto found = clients.find(who);
    if (found == clients.end() || (questions < QUESTIONS && !found->second.sa_query_pending))
        return;
    if (!questions)
        return void(clients.erase(found));
    found->second.sa_query_pending = true;
    sendManagement(who, ACTION, std::array<u8, 4>{SA_QUERY, 0, u8(questions), 0});
    medium.scheduleAction(this, SA_QUERY_INTERVAL_US, [this, who, questions] { startSaQuery(who, questions - 1); });
}

void RootAp::handleAction(const Address &from, Client &its, const Frame &frame)
{
    const auto body = frame.body();
    if (body.size() >= 4 && body[0] == SA_QUERY) {
        if (body[1] == 1)
            its.sa_query_pending = false;
        else if (quirks.answers_sa_queries)
            sendManagement(from, ACTION, std::array<u8, 4>{SA_QUERY, 1, body[2], body[3]});
    }
    if (body.size() < 6 || body[0] != BLOCK_ACK)
        return;
    if (body[1] == 2) {
        its.agreements.erase(body[3] >> 4);
    } else if (body[1] == 0 && body.size() >= 9) {
        const u16 terms = get16(body, 3), window = std::min<u16>(terms >> 6 ? terms >> 6 : 64, 64);
        if (!quirks.addba_status)
            its.agreements[terms >> 2 & 0xF] = window;
        Bytes reply = {BLOCK_ACK, 1, body[2]};
        add16(reply, quirks.addba_status);
        add16(reply, (terms & 0x3Fu) | window << 6);
        add16(reply, get16(body, 5));
        sendManagement(from, ACTION, reply);
    }
}

// Handles a data frame of a client. All its MSDUs are extracted before the first is handled, because the handler of an
// MSDU may remove the client together with its reassembler.
void RootAp::handleData(const Address &from, Client *its, const Frame &frame)
{
    if (!its || !its->aid) {
        counted.unassociated_senders++;
        return void(sendManagement(from, DEAUTHENTICATION, std::array<u8, 2>{CLASS_3_FROM_UNASSOCIATED, 0}));
    }
    if (frame.key && !its->pairwise.isSameKeyAs(frame.key)) {
        counted.unreadable++;
        return;
    }
    constexpr std::size_t type = 6; // offset of the EtherType in the body
    if (its->pairwise && !frame.key && frame.carriesData() && getNet16(frame.body(), type) != EAPOL) {
        refused.push_back("data in clear"); // refused before the frame changes the state of the reassembler
        return;
    }
    std::vector<Bytes> frames;
    its->reassembler.deliverMsdus(frame, its->pairwise, counted, [&](auto &to, auto &sender, auto body) {
        frames.push_back(toEthernetFrame(to, sender, body));
    });
    const bool talks = its->talks;
    for (const Bytes &each : frames) {
        const auto still = clients.find(from);
        if (still == clients.end())
            return;
        if (getNet16(each, 12) == EAPOL)
            handleEapol(from, still->second, std::span(each).subspan(14));
        else if (talks)
            bridgeFrame(each);
        else
            refused.push_back("data before its port is open");
    }
}

void RootAp::bridgeFrame(std::span<const u8> frame)
{
    Address to;
    std::copy_n(frame.begin(), 6, to.begin());
    const bool to_all = to[0] & 1;
    if ((to_all || to == address()) && getNet16(frame, 12) == TEST_ETHERTYPE)
        mailbox.push_back(text(frame));
    if (to == address())
        return;
    if (to_all ? quirks.echoes : clients.contains(to))
        send(frame);
    if (wired && (to_all || !clients.contains(to)))
        wired(frame);
}

// --- handshakes --------------------------------------------------------------------------------------------------
void RootAp::restartFourWayHandshake(const Address &who) { sendKeyMessage(who, 1); }

void RootAp::changeGroupKey()
{
    if (net.passphrase.empty())
        return;
    next_group = generateGroupKey(group.id == 1 ? 2 : 1);
    std::vector<Address> asked;
    for (const auto &[who, its] : clients)
        if (its.talks && its.pairwise)
            asked.push_back(who);
    for (const Address &who : asked)
        sendKeyMessage(who, 5);
    activateConfirmedGroupKey();
}

// Starts to use the new group key once all clients have confirmed it.
void RootAp::activateConfirmedGroupKey()
{
    if (next_group && std::none_of(clients.begin(), clients.end(), [](auto &each) { return each.second.awaits == 6; }))
        group = std::exchange(next_group, {});
}

void RootAp::sendKeyMessage(const Address &who, u8 number)
{
    const auto found = clients.find(who);
    if (found == clients.end())
        return;
    Client &its = found->second;
    if (number == 1) {
        its.anonce.resize(32);
        for (u8 &byte : its.anonce)
            byte = u8(medium.random());
    }
    its.awaits = number + 1;
    its.tries = 0;
    its.step = ++steps;
    sendKeyMessageOrDeauth(who, its.step);
}

void RootAp::sendKeyMessageOrDeauth(const Address &who, u32 step)
{
    const auto found = clients.find(who);
    if (found == clients.end() || found->second.step != step)
        return;
    Client &its = found->second;
    const u8 number = its.awaits - 1;
    if (its.tries++ == TRIES) {
        deauth(who, DEAUTHENTICATION, number == 5 ? GROUP_TIMEOUT : HANDSHAKE_TIMEOUT);
        return activateConfirmedGroupKey();
    }
    medium.scheduleAction(this, ANSWER_US, [this, who, step] { sendKeyMessageOrDeauth(who, step); });
    if (number < quirks.silent_from)
        sendToClient(who, its, buildEthernetFrame(who, address(), EAPOL, buildKeyMessage(its, number)));
}

// Returns the key data, not encrypted yet, for message 3 of the four-way handshake, or for message 5 (group key). In
// WPA2, the group key is in an element of its own. In WPA, the data is the group key alone.
Bytes RootAp::buildKeyData(const Client &its, u8 number) const
{
    const Key &key = next_group ? next_group : group;
    if (!its.wpa2)
        return key.bytes;
    Bytes all;
    if (number == 3) {
        const auto own = findSecurityElement(std::span(beacon).subspan(36), true);
        all.assign(own.begin(), own.end());
    }
    Bytes body(RSN_OUI.begin(), RSN_OUI.end());
    add(body, std::array<u8, 3>{1, key.id, 0});
    add(body, key.bytes);
    addElement(all, VENDOR_ELEMENT, body);
    if (its.guards) {
        body.assign(RSN_OUI.begin(), RSN_OUI.end());
        add(body, std::array<u8, 3>{9, integrity.id, 0});
        body.resize(body.size() + 6); // last packet number under this key: 0
        add(body, integrity.bytes);
        addElement(all, VENDOR_ELEMENT, body);
    }
    return all;
}

Bytes RootAp::buildKeyMessage(Client &its, u8 number)
{
    const u8 version = its.sha256 ? 3 : its.cipher == Cipher::Tkip ? 1 : 2;
    const Key &key = next_group ? next_group : group;
    Bytes iv(16), data;
    for (u8 &byte : iv)
        byte = u8(medium.random());
    u16 info = ACK | version;
    if (number != 5)
        info |= PAIRWISE;
    if (number != 1)
        info |= WITH_MIC;
    if (number == 3)
        info |= INSTALL;
    if (number == 5 || (number == 3 && its.wpa2))
        info |= SECURE;
    if (number == 5 && !its.wpa2)
        info |= u16(key.id << 4);
    if (number == 3 && !its.wpa2) {
        const auto own = findSecurityElement(std::span(beacon).subspan(36), false);
        data.assign(own.begin(), own.end());
    } else if (number != 1) {
        info |= its.wpa2 ? KEY_DATA_ENCRYPTED : 0;
        data = encryptKeyData(version, its.ptk, iv, buildKeyData(its, number));
    }

    Bytes packet = buildKeyFrame(its, info, iv, data,
                                 number == 5                  ? u32(key.bytes.size())
                                 : its.cipher == Cipher::Tkip ? 32
                                                              : u32(Key{.cipher = its.cipher}.length()));
    packet[MIC] ^= info & WITH_MIC && number == quirks.wrong_mic_in;
    return packet;
}

// Returns an EAPOL-Key frame with the client's next replay counter. If `info` contains WITH_MIC, the frame has a valid
// MIC.
Bytes RootAp::buildKeyFrame(Client &its, u16 info, std::span<const u8> iv, std::span<const u8> data,
                            u32 key_length) const
{
    Bytes packet(DATA_BEGIN);
    const auto put = [&](std::size_t at, u32 value) { packet[at] = u8(value >> 8), packet[at + 1] = u8(value); };
    packet[0] = its.wpa2 ? 2 : 1;
    packet[TYPE] = 3;
    put(BODY_LENGTH, u32(DATA_BEGIN - 4 + data.size()));
    packet[DESCRIPTOR] = descriptorOf(its.wpa2);
    put(INFO, info);
    put(KEY_LENGTH, key_length);
    its.replay++;
    for (u32 i = 0; i < 8; i++)
        packet[COUNTER + i] = u8(its.replay >> 8 * (7 - i));
    if (info & PAIRWISE)
        std::copy(its.anonce.begin(), its.anonce.end(), &packet[NONCE]);
    if (!data.empty())
        std::copy(iv.begin(), iv.end(), &packet[IV]);
    put(DATA_LENGTH, u32(data.size()));
    add(packet, data);
    if (info & WITH_MIC) {
        const Bytes mic = computeEapolMic(info & 7, its.ptk, packet);
        std::copy(mic.begin(), mic.end(), &packet[MIC]);
    }
    return packet;
}

bool RootAp::sendCraftedFrame(const Address &to, Frame frame)
{
    const auto found = clients.find(to);
    if (found != clients.end() && found->second.pairwise && (frame.isData() || isRobust(frame.kind()))) {
        frame.bytes[1] |= PROTECTED;
        frame.key = found->second.pairwise;
        frame.number = ++found->second.number;
    }
    return transmit(std::move(frame));
}

bool RootAp::sendCraftedKeyFrame(const Address &to, u16 info, Bytes data)
{
    const auto found = clients.find(to);
    if (found == clients.end() || found->second.ptk.empty())
        return false;
    Client &its = found->second;
    const u8 version = its.sha256 ? 3 : its.cipher == Cipher::Tkip ? 1 : 2;
    const Bytes iv(16, 1);
    if (info & KEY_DATA_ENCRYPTED)
        data = encryptKeyData(version, its.ptk, iv, std::move(data));
    const Bytes packet = buildKeyFrame(its, u16((info & ~7) | version), iv, data, 16);
    return sendToClient(to, its, buildEthernetFrame(to, address(), EAPOL, packet));
}

void RootAp::handleEapol(const Address &from, Client &its, std::span<const u8> packet)
{
    if (packet.size() >= DATA_BEGIN && packet[TYPE] == 3)
        return handleKeyFrame(from, its, {packet.begin(), packet.end()});
    const Bytes reply = its.uses_wps && answer ? answer(packet) : Bytes{};
    const auto still = clients.find(from);
    if (!reply.empty() && still != clients.end())
        sendToClient(from, still->second, buildEthernetFrame(from, address(), EAPOL, reply));
}

void RootAp::handleKeyFrame(const Address &from, Client &its, Bytes packet)
{
    packet.resize(std::min<std::size_t>(packet.size(), 4u + getNet16(packet, BODY_LENGTH)));
    const u16 info = getNet16(packet, INFO);
    const auto refuse = [&](const char *why) {
        refused.push_back("message " + std::to_string(its.awaits) + ": " + why);
    };
    const u8 version = its.sha256 ? 3 : its.cipher == Cipher::Tkip ? 1 : 2;
    if (packet.size() < DATA_BEGIN || packet.size() != DATA_BEGIN + getNet16(packet, DATA_LENGTH))
        return refuse("its lengths differ");
    Bytes ptk = its.ptk;
    if (its.awaits == 2) {
        const Bytes snonce(packet.begin() + NONCE, packet.begin() + NONCE + 32);
        ptk = derivePtk(derivePmk(net.passphrase, net.ssid), {address(), from, its.anonce, snonce}, its.sha256);
    }
    const Bytes mic(packet.begin() + MIC, packet.begin() + MIC + 16);
    std::fill_n(packet.begin() + MIC, 16, u8{0});
    if (ptk.empty() || (info & 7) != version || computeEapolMic(version, ptk, packet) != mic)
        return refuse("its MIC is wrong");
    if (info & REQUEST) {
        counted.mic_reports += bool(info & ERROR);
        return;
    }
    u64 replay = 0;
    for (u32 i = 0; i < 8; i++)
        replay = replay << 8 | packet[COUNTER + i];
    if (!its.awaits || replay != its.replay)
        return; // a duplicate, or the response to an earlier message
    if (packet[DESCRIPTOR] != descriptorOf(its.wpa2) || keyInfoFlags(info) != requiredKeyInfo(its.awaits, its.wpa2))
        return refuse("its descriptor type or its flags are wrong");

    const auto said = std::span(packet).subspan(DATA_BEGIN);
    const auto asked = findSecurityElement(its.elements, its.wpa2);
    if (its.awaits == 2 && !std::equal(said.begin(), said.end(), asked.begin(), asked.end()))
        return refuse("its element is not the one of its association request");
    const u8 number = std::exchange(its.awaits, u8{0});
    its.step = ++steps;
    if (number == 2) {
        its.ptk = std::move(ptk);
        return sendKeyMessage(from, 3);
    }
    if (number == 4) {
        its.pairwise = {.cipher = its.cipher, .bytes = {its.ptk.begin() + 32, its.ptk.end()}};
        its.number = 0;
        its.talks = true;
        if (!its.wpa2)
            sendKeyMessage(from, 5);
    }
    activateConfirmedGroupKey();
}

} // namespace air
