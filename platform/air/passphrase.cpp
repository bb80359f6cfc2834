#include "platform/air/passphrase.h"

#include "platform/air/handshake.h"

namespace air {

// Chooses the best protection that the network offers and `quirks` allows, and builds the station's RSN or WPA element.
void Passphrase::negotiateSecurity(const Station &station)
{
    const Bytes &offer = station.apElements();
    rsn = quirks.wpa2 && !findSecurityElement(offer, true).empty();
    const auto element = findSecurityElement(offer, rsn);
    network_element.assign(element.begin(), element.end());
    const Suites offered = parseSecurityElement(element, rsn);
    if (offered.group == Cipher::None)
        return;
    group = offered.group;
    pairwise = quirks.ccmp && offered.offersCipher(Cipher::Ccmp) ? Cipher::Ccmp : Cipher::Tkip;
    guards = rsn && quirks.protects_management && offered.capabilities & PMF_CAPABLE;
    login = text.empty();
    sha256 = guards && offered.offersAkm(login ? 5 : 6);

    // True: the access point has the PMK in its cache.
    const bool still_knows = login && pmk_caching_ap == station.accessPoint();
    own_element = buildSecurityElement(
        {.group = group,
         .ciphers = {u8(pairwise)},
         .akms = {u8((login ? 1 : 2) + 4 * sha256)},
         .capabilities = guards ? PMF_CAPABLE : u16{0}},
        rsn, still_knows ? derivePmkid(pmk, station.accessPoint(), station.address(), sha256) : Bytes{});
}

Bytes Passphrase::buildAssociationElements(const Station &station)
{
    negotiateSecurity(station);
    return quirks.element.empty() ? own_element : quirks.element;
}

void Passphrase::onAssociated(Station &station)
{
    has_keys = false;
    counter.assign(8, 0);
    anonce.clear();
    ptk.clear();
    fresh.clear();
    pmkid.clear();
    if (text.empty() || pmk_of == station.network())
        return;
    pmk_of = station.network();
    pmk = derivePmk(text, pmk_of);
}

void Passphrase::derivePairwiseKeys(const Station &station, std::span<const u8> its_nonce)
{
    anonce.assign(its_nonce.begin(), its_nonce.end());
    Bytes seed(station.address().begin(), station.address().end());
    add16(seed, ++nonces);
    snonce = hmac(Hash::Sha256, pmk, seed); // the nonce is unique, because `nonces` is incremented for each nonce

    fresh = derivePtk(pmk, {station.accessPoint(), station.address(), anonce, snonce}, sha256);
}

Bytes Passphrase::message(u8 number, u16 info, std::span<const u8> data) const
{
    Bytes packet(DATA_BEGIN);
    const auto put = [&](std::size_t at, u32 value) { packet[at] = u8(value >> 8), packet[at + 1] = u8(value); };
    packet[0] = 1;
    packet[TYPE] = 3;
    put(BODY_LENGTH, u32(DATA_BEGIN - 4 + data.size()));
    packet[DESCRIPTOR] = descriptorOf(rsn);
    put(INFO, info | version);
    std::copy(counter.begin(), counter.end(), &packet[COUNTER]);
    packet[COUNTER] ^= number && number == quirks.wrong_counter_in;
    if (number == 2)
        std::copy(snonce.begin(), snonce.end(), &packet[NONCE]);
    put(DATA_LENGTH, u32(data.size()));
    add(packet, data);
    const Bytes &proof = number == 2 ? fresh : ptk;
    if (info & WITH_MIC && proof.size() >= 16) {
        const Bytes mic = computeEapolMic(version, proof, packet);
        std::copy(mic.begin(), mic.end(), &packet[MIC]);
        packet[MIC] ^= number && number == quirks.wrong_mic_in;
    }
    return packet;
}

// Sends an EAPOL frame to the access point. The frame is encrypted if the station has a pairwise key.
static void sendEapolPacket(Station &station, std::span<const u8> packet)
{
    station.send(buildEthernetFrame(station.accessPoint(), station.address(), EAPOL, packet));
}

void Passphrase::sendEapolKeyReply(Station &station, u8 number, std::span<const u8> data)
{
    const u16 info = number == 6   ? WITH_MIC | SECURE
                     : number == 4 ? u16(PAIRWISE | WITH_MIC | (rsn ? SECURE : 0))
                                   : u16(PAIRWISE | WITH_MIC | (rsn && has_keys && quirks.secure_in_2 ? SECURE : 0));
    for (u8 i = 0; i < quirks.repeats; i++)
        sendEapolPacket(station, message(number, info, data));
}

void Passphrase::sendEapolStart(Station &station) { sendEapolPacket(station, std::array<u8, 4>{1, 1, 0, 0}); }

void Passphrase::reportMicFailure(Station &station)
{
    sendEapolPacket(station, message(0, WITH_MIC | SECURE | ERROR | REQUEST, {}));
}

// Installs the group keys from the key data of a message. In WPA2, each key is in an element of its own. In WPA, the
// data is the group key alone. False: the data contains no group key.
bool Passphrase::installGroupKeys(Station &station, std::span<const u8> data, u8 key_id, u64 number)
{
    if (!rsn) {
        station.setGroupKey({.cipher = group, .id = key_id, .bytes = {data.begin(), data.end()}}, number);
        return !data.empty();
    }
    bool found = false;
    while (data.size() >= 2 && data.size() >= 2u + data[1]) {
        const auto element = data.first(2u + data[1]);
        data = data.subspan(element.size());
        if (element[0] != VENDOR_ELEMENT || element.size() < 8 ||
            !std::equal(RSN_OUI.begin(), RSN_OUI.end(), &element[2]))
            continue;
        if (element[5] == 1) {
            const u8 id = element[6] & 3;
            station.setGroupKey({.cipher = group, .id = id, .bytes = {element.begin() + 8, element.end()}}, number);
            found = true;
        } else if (element[5] == 9 && element.size() == 30) {
            const u8 id = element[6];
            station.group[id & 7] = {.cipher = Cipher::Bip, .id = id, .bytes = {element.begin() + 14, element.end()}};
        }
    }
    return found;
}

void Passphrase::handleEapol(Station &station, std::span<const u8> ethernet)
{
    Bytes packet(ethernet.begin() + 14, ethernet.end());
    // Each EAP request is answered like an identity request, whatever its type.
    if (login && packet.size() >= 9 && packet[TYPE] == 0 && packet[4] == 1)
        return sendEapolPacket(station, std::array<u8, 10>{1, 0, 0, 6, 2, packet[5], 0, 6, 1, 'i'});
    packet.resize(std::min<std::size_t>(packet.size(), 4u + getNet16(packet, BODY_LENGTH)));
    if (packet.size() < DATA_BEGIN || packet[TYPE] != 3)
        return;
    const u16 info = getNet16(packet, INFO);
    const u8 number = !(info & PAIRWISE) ? 5 : info & WITH_MIC ? 3 : 1;
    receivedMessages.push_back(number);
    if (number >= quirks.silent_from)
        return;
    const auto refuse = [&](const char *why) { refused.push_back("message " + std::to_string(number) + ": " + why); };

    const Bytes its_counter(packet.begin() + COUNTER, packet.begin() + COUNTER + 8);
    if (its_counter <= counter)
        return refuse("its counter was used before");
    const std::span<const u8> nonce = std::span(packet).subspan(NONCE, 32);
    std::span<const u8> data = std::span(packet).subspan(DATA_BEGIN);
    if (data.size() != getNet16(packet, DATA_LENGTH))
        return refuse("its lengths differ");
    if (packet[DESCRIPTOR] != descriptorOf(rsn) || keyInfoFlags(info) != requiredKeyInfo(number, rsn))
        return refuse("its descriptor type or its flags are wrong");

    // Message 1 has no MIC, so anybody can send it. It changes neither the replay counter nor the PTK in use.
    if (number == 1) {
        version = info & 7;
        const Bytes proved = std::exchange(counter, its_counter);
        if (data.size() == 22)
            pmkid.assign(data.begin() + 6, data.end());
        derivePairwiseKeys(station, nonce);
        sendEapolKeyReply(station, 2, quirks.element_later.empty() ? own_element : quirks.element_later);
        counter = proved;
        return;
    }

    const Bytes mic(packet.begin() + MIC, packet.begin() + MIC + 16);
    std::fill_n(packet.begin() + MIC, 16, u8{0});
    const Bytes &proof = number == 3 ? fresh : ptk;
    if (proof.empty() || computeEapolMic(version, proof, packet) != mic)
        return refuse("its MIC is wrong");
    counter = its_counter;

    Bytes plain(data.begin(), data.end());
    if (rsn || number == 5) {
        plain = decryptKeyData(version, proof, std::span(packet).subspan(IV, 16), data);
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
    u64 group_packet_number = 0;
    for (u32 i = 6; i-- > 0;)
        group_packet_number = group_packet_number << 8 | packet[GROUP_NUMBER + i];
    if ((rsn || number == 5) && !installGroupKeys(station, plain, info >> 4 & 3, group_packet_number))
        return refuse("there is no group key in it");

    if (number == 3)
        ptk = fresh;
    sendEapolKeyReply(station, number == 3 ? 4 : 6, {});
    if (number == 3)
        station.pairwise = {.cipher = pairwise, .id = 0, .bytes = {ptk.begin() + 32, ptk.end()}};
    has_keys |= rsn || number == 5;
    if (login)
        pmk_caching_ap = station.accessPoint();
}

bool Passphrase::answerActionFrame(Station &station, const Frame &frame)
{
    const auto body = frame.body();
    if (body.size() < 4 || body[0] != 8 || body[1] != 0)
        return false;
    if (answers_sa_queries)
        station.action({8, 1, body[2], body[3]});
    return true;
}

} // namespace air
