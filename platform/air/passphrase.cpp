#include "platform/air/passphrase.h"

#include "platform/air/wep.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace air {

namespace {

enum Info : u16 { // of an EAPOL-Key frame
    PAIRWISE = 0x8,
    INSTALL = 0x40,
    ACK = 0x80,
    WITH_MIC = 0x100,
    SECURE = 0x200,
    ERROR = 0x400,
    REQUEST = 0x800,
};
// Places in the packet, from its EAPOL header on.
enum At : std::size_t {
    TYPE = 1,
    BODY_LENGTH = 2,
    DESCRIPTOR = 4,
    INFO = 5,
    KEY_LENGTH = 7,
    COUNTER = 9,
    NONCE = 17,
    IV = 49,
    MIC = 81,
    DATA_LENGTH = 97,
    DATA_BEGIN = 99
};
constexpr u8 RSN = 48, VENDOR = 221;
constexpr std::array<u8, 3> RSN_OUI{0x00, 0x0F, 0xAC}, WPA_OUI{0x00, 0x50, 0xF2};
constexpr u16 GUARDS = 0x80; // of the RSN capabilities

Bytes hmac(const EVP_MD *hash, std::span<const u8> key, std::span<const u8> data)
{
    Bytes out(EVP_MAX_MD_SIZE);
    unsigned length = 0;
    HMAC(hash, key.data(), int(key.size()), data.data(), data.size(), out.data(), &length);
    out.resize(length);
    return out;
}

Bytes cmac(std::span<const u8> key, std::span<const u8> data)
{
    Bytes out(16);
    std::size_t length = out.size();
    EVP_Q_mac(nullptr, "CMAC", nullptr, "AES-128-CBC", nullptr, key.data(), key.size(), data.data(), data.size(),
              out.data(), out.size(), &length);
    return out;
}

Bytes micOf(u8 version, std::span<const u8> ptk, std::span<const u8> packet)
{
    const auto kck = ptk.first(16);
    Bytes mic = version == 1   ? hmac(EVP_md5(), kck, packet)
                : version == 2 ? hmac(EVP_sha1(), kck, packet)
                               : cmac(kck, packet);
    mic.resize(16);
    return mic;
}

Bytes aesUnwrap(std::span<const u8> kek, std::span<const u8> wrapped)
{
    Bytes out(wrapped.size() + 16);
    int length = 0;
    EVP_CIPHER_CTX *context = EVP_CIPHER_CTX_new();
    EVP_CIPHER_CTX_set_flags(context, EVP_CIPHER_CTX_FLAG_WRAP_ALLOW);
    const bool good = EVP_DecryptInit_ex(context, EVP_aes_128_wrap(), nullptr, kek.data(), nullptr) == 1 &&
                      EVP_DecryptUpdate(context, out.data(), &length, wrapped.data(), int(wrapped.size())) == 1;
    EVP_CIPHER_CTX_free(context);
    out.resize(good ? std::size_t(length) : 0);
    return out;
}

Bytes rc4Unwrap(std::span<const u8> kek, std::span<const u8> iv, std::span<const u8> wrapped)
{
    Bytes key(iv.begin(), iv.end()), stream(256); // whose beginning is thrown away
    add(key, kek);
    add(stream, wrapped);
    const Bytes plain = arc4(key, stream);
    return {plain.begin() + 256, plain.end()};
}

// A list of suites: how many, and four bytes each. Cuts it off.
std::span<const u8> takeSuites(std::span<const u8> &rest)
{
    const std::size_t length = std::min<std::size_t>(4u * get16(rest, 0), rest.size() < 2 ? 0 : rest.size() - 2);
    const auto list = rest.subspan(std::min<std::size_t>(2, rest.size()), length);
    rest = rest.subspan(std::min(rest.size(), 2 + length));
    return list;
}

bool has(std::span<const u8> suites, u8 type)
{
    for (std::size_t i = 3; i < suites.size(); i += 4)
        if (suites[i] == type)
            return true;
    return false;
}

// The whole element; empty when there is none. WPA's is a vendor's.
std::span<const u8> securityElement(std::span<const u8> all, bool rsn)
{
    while (all.size() >= 2 && all.size() >= 2u + all[1]) {
        const auto element = all.first(2u + all[1]);
        const bool wpa = element[0] == VENDOR && element.size() >= 8 &&
                         std::equal(WPA_OUI.begin(), WPA_OUI.end(), &element[2]) && element[5] == 1;
        if (rsn ? element[0] == RSN : wpa)
            return element;
        all = all.subspan(element.size());
    }
    return {};
}

} // namespace

Bytes Passphrase::pmkidOf(const Station &station) const
{
    const std::string label = "PMK Name";
    Bytes seed(label.begin(), label.end());
    add(seed, station.accessPoint());
    add(seed, station.address());
    Bytes id = hmac(sha256 ? EVP_sha256() : EVP_sha1(), pmk, seed);
    id.resize(16);
    return id;
}

// The best of what the network offers.
void Passphrase::choose(const Station &station)
{
    const Bytes &offer = station.offered();
    rsn = manners.wpa2 && !securityElement(offer, true).empty();
    const auto element = securityElement(offer, rsn);
    network_element.assign(element.begin(), element.end());
    auto rest = element.subspan(std::min<std::size_t>(element.size(), rsn ? 4 : 8));
    if (rest.size() < 4)
        return;
    group = Cipher{rest[3]};
    rest = rest.subspan(4);
    const auto ciphers = takeSuites(rest), logins = takeSuites(rest);
    pairwise = manners.ccmp && has(ciphers, 4) ? Cipher::Ccmp : Cipher::Tkip;
    guards = rsn && manners.guards_management && get16(rest, 0) & GUARDS;
    login = text.empty();
    sha256 = guards && has(logins, login ? 5 : 6);

    const auto &oui = rsn ? RSN_OUI : WPA_OUI;
    const u8 how = u8((login ? 1 : 2) + 4 * sha256);
    Bytes body;
    if (!rsn) {
        add(body, WPA_OUI);
        body.push_back(1);
    }
    add16(body, 1);
    add(body, oui);
    body.push_back(u8(group));
    for (const u8 suite : {u8(pairwise), how}) {
        add16(body, 1);
        add(body, oui);
        body.push_back(suite);
    }
    if (rsn)
        add16(body, guards ? GUARDS : 0);
    if (rsn && login && logged_in_at == station.accessPoint()) { // both still know the key
        add16(body, 1);
        add(body, pmkidOf(station));
    }
    own_element.clear();
    addElement(own_element, rsn ? RSN : VENDOR, body);
}

Bytes Passphrase::elements(const Station &station)
{
    choose(station);
    return manners.element.empty() ? own_element : manners.element;
}

void Passphrase::associated(Station &station)
{
    has_keys = false;
    counter.assign(8, 0);
    anonce.clear();
    ptk.clear();
    pmkid.clear();
    if (text.empty() || pmk_of == station.network())
        return;
    pmk_of = station.network();
    pmk.resize(32);
    PKCS5_PBKDF2_HMAC_SHA1(text.data(), int(text.size()), reinterpret_cast<const u8 *>(pmk_of.data()),
                           int(pmk_of.size()), 4096, 32, pmk.data());
}

void Passphrase::derive(const Station &station, std::span<const u8> its_nonce)
{
    anonce.assign(its_nonce.begin(), its_nonce.end());
    Bytes seed(station.address().begin(), station.address().end());
    add16(seed, ++nonces);
    snonce = hmac(EVP_sha256(), pmk, seed); // nobody else has had it

    const std::string label = "Pairwise key expansion";
    const auto both = [](std::span<const u8> a, std::span<const u8> b) {
        const bool in_order = std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end());
        Bytes all((in_order ? a : b).begin(), (in_order ? a : b).end());
        add(all, in_order ? b : a);
        return all;
    };
    const Bytes addresses = both(station.accessPoint(), station.address()), nonces_of_both = both(anonce, snonce);
    ptk.clear();
    for (u16 round = sha256; ptk.size() < 64; round++) {
        Bytes block;
        if (sha256)
            add16(block, round);
        block.insert(block.end(), label.begin(), label.end());
        if (!sha256)
            block.push_back(0);
        add(block, addresses);
        add(block, nonces_of_both);
        if (sha256)
            add16(block, 384);
        else
            block.push_back(u8(round));
        add(ptk, hmac(sha256 ? EVP_sha256() : EVP_sha1(), pmk, block));
    }
    ptk.resize(sha256 ? 48 : 64);
}

Bytes Passphrase::message(u8 number, u16 info, std::span<const u8> data) const
{
    Bytes packet(DATA_BEGIN);
    const auto put = [&](std::size_t at, u32 value) { packet[at] = u8(value >> 8), packet[at + 1] = u8(value); };
    packet[0] = 1;
    packet[TYPE] = 3;
    put(BODY_LENGTH, u32(DATA_BEGIN - 4 + data.size()));
    packet[DESCRIPTOR] = rsn ? 2 : 254;
    put(INFO, info | version);
    std::copy(counter.begin(), counter.end(), &packet[COUNTER]);
    if (number == 2)
        std::copy(snonce.begin(), snonce.end(), &packet[NONCE]);
    put(DATA_LENGTH, u32(data.size()));
    add(packet, data);
    if (info & WITH_MIC && ptk.size() >= 16) {
        const Bytes mic = micOf(version, ptk, packet);
        std::copy(mic.begin(), mic.end(), &packet[MIC]);
        packet[MIC] ^= number && number == manners.wrong_mic_in;
    }
    return packet;
}

// Under its key, once it has one.
static void sendPacket(Station &station, std::span<const u8> packet)
{
    station.send(ethernet(station.accessPoint(), station.address(), EAPOL, packet));
}

void Passphrase::answer(Station &station, u8 number, std::span<const u8> data)
{
    const u16 info = number == 6   ? WITH_MIC | SECURE
                     : number == 4 ? u16(PAIRWISE | WITH_MIC | (rsn ? SECURE : 0))
                                   : u16(PAIRWISE | WITH_MIC);
    for (u8 i = 0; i < manners.repeats; i++)
        sendPacket(station, message(number, info, data));
}

void Passphrase::start(Station &station) { sendPacket(station, std::array<u8, 4>{1, 1, 0, 0}); }

void Passphrase::reportMicFailure(Station &station)
{
    sendPacket(station, message(0, WITH_MIC | SECURE | ERROR | REQUEST, {}));
}

// The keys of all: elements of their own in WPA2, the bare key in WPA. False: there is none.
bool Passphrase::takeKeys(Station &station, std::span<const u8> data, u8 key_id)
{
    if (!rsn) {
        station.group[key_id & 3] = {.cipher = group, .id = key_id, .bytes = {data.begin(), data.end()}};
        return !data.empty();
    }
    bool found = false;
    while (data.size() >= 2 && data.size() >= 2u + data[1]) {
        const auto element = data.first(2u + data[1]);
        data = data.subspan(element.size());
        if (element[0] != VENDOR || element.size() < 8 || !std::equal(RSN_OUI.begin(), RSN_OUI.end(), &element[2]))
            continue;
        if (element[5] == 1) {
            const u8 id = element[6] & 3;
            station.group[id] = {.cipher = group, .id = id, .bytes = {element.begin() + 8, element.end()}};
            found = true;
        } else if (element[5] == 9 && element.size() == 30) {
            const u8 id = element[6];
            station.group[id & 7] = {.cipher = Cipher::Bip, .id = id, .bytes = {element.begin() + 14, element.end()}};
        }
    }
    return found;
}

void Passphrase::eapol(Station &station, std::span<const u8> ethernet)
{
    Bytes packet(ethernet.begin() + 14, ethernet.end());
    if (login && packet.size() >= 9 && packet[TYPE] == 0 && packet[4] == 1) // who is it?
        return sendPacket(station, std::array<u8, 10>{1, 0, 0, 6, 2, packet[5], 0, 6, 1, 'i'});
    if (packet.size() < DATA_BEGIN || packet[TYPE] != 3)
        return;
    packet.resize(std::min<std::size_t>(packet.size(), 4u + getNet16(packet, BODY_LENGTH)));
    const u16 info = getNet16(packet, INFO);
    const u8 number = !(info & PAIRWISE) ? 5 : info & WITH_MIC ? 3 : 1;
    heard.push_back(number);
    if (number >= manners.silent_from)
        return;
    const auto refuse = [&](const char *why) { refused.push_back("message " + std::to_string(number) + ": " + why); };

    const Bytes its_counter(packet.begin() + COUNTER, packet.begin() + COUNTER + 8);
    if (its_counter <= counter)
        return refuse("its counter was used before");
    const std::span<const u8> nonce = std::span(packet).subspan(NONCE, 32);
    std::span<const u8> data = std::span(packet).subspan(DATA_BEGIN);
    if (data.size() != getNet16(packet, DATA_LENGTH))
        return refuse("its lengths differ");

    if (number == 1) {
        version = info & 7;
        counter = its_counter;
        if (data.size() == 22)
            pmkid.assign(data.begin() + 6, data.end());
        derive(station, nonce);
        return answer(station, 2, manners.element_later.empty() ? own_element : manners.element_later);
    }

    const Bytes mic(packet.begin() + MIC, packet.begin() + MIC + 16);
    std::fill_n(packet.begin() + MIC, 16, u8{0});
    if (ptk.empty() || micOf(version, ptk, packet) != mic)
        return refuse("its MIC is wrong");
    counter = its_counter;

    Bytes plain(data.begin(), data.end());
    if (rsn || number == 5) {
        const auto kek = std::span<const u8>(ptk).subspan(16, 16);
        plain = version == 1 ? rc4Unwrap(kek, std::span(packet).subspan(IV, 16), data) : aesUnwrap(kek, data);
        if (plain.empty())
            return refuse("its keys can't be read");
    }
    if (number == 3) {
        if (!std::equal(nonce.begin(), nonce.end(), anonce.begin(), anonce.end()))
            return refuse("its nonce is another one");
        if (plain.size() < network_element.size() ||
            !std::equal(network_element.begin(), network_element.end(), plain.begin()))
            return refuse("its element is not the one of the beacon");
    }
    if ((rsn || number == 5) && !takeKeys(station, plain, info >> 4 & 3))
        return refuse("there is no group key in it");

    answer(station, number == 3 ? 4 : 6, {});
    if (number == 3)
        station.pairwise = {.cipher = pairwise, .id = 0, .bytes = {ptk.begin() + 32, ptk.end()}};
    has_keys |= rsn || number == 5;
    if (login)
        logged_in_at = station.accessPoint();
}

bool Passphrase::action(Station &station, const Frame &frame)
{
    const auto body = frame.body();
    if (body.size() < 4 || body[0] != 8 || body[1] != 0)
        return false;
    if (answers_queries)
        station.action({8, 1, body[2], body[3]});
    return true;
}

} // namespace air
