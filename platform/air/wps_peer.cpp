#include "platform/air/wps_peer.h"

#include "platform/air/handshake.h"
#include "platform/air/passphrase.h"
#include "platform/kernel/world.h"

#include <openssl/bn.h>
#include <openssl/evp.h>
#include <utility>

namespace air {

namespace {

enum Attribute : u16 {
    ASSOCIATION_STATE = 0x1002,
    AUTHENTICATION = 0x1003,
    AUTHENTICATION_FLAGS = 0x1004,
    AUTHENTICATOR = 0x1005,
    METHODS = 0x1008,
    ERROR_CODE = 0x1009,
    CONNECTION_FLAGS = 0x100D,
    CREDENTIAL = 0x100E,
    ENCRYPTION = 0x100F,
    ENCRYPTION_FLAGS = 0x1010,
    DEVICE_NAME = 0x1011,
    PASSWORD_ID = 0x1012,
    E_HASH1 = 0x1014,
    E_HASH2 = 0x1015,
    E_NONCE1 = 0x1016,
    E_NONCE2 = 0x1017,
    SETTINGS = 0x1018,
    ENROLLEE_NONCE = 0x101A,
    KEY_WRAP_AUTHENTICATOR = 0x101E,
    MAC = 0x1020,
    MAKER = 0x1021,
    MESSAGE_TYPE = 0x1022,
    MODEL = 0x1023,
    MODEL_NUMBER = 0x1024,
    NETWORK_INDEX = 0x1026,
    NETWORK_KEY = 0x1027,
    KEY_INDEX = 0x1028,
    OS_VERSION = 0x102D,
    PUBLIC_KEY = 0x1032,
    REGISTRAR_NONCE = 0x1039,
    REQUEST_TYPE = 0x103A,
    BANDS = 0x103C,
    R_HASH1 = 0x103D,
    R_HASH2 = 0x103E,
    R_NONCE1 = 0x103F,
    R_NONCE2 = 0x1040,
    SELECTED = 0x1041,
    SERIAL_NUMBER = 0x1042,
    STATE = 0x1044,
    NAME = 0x1045,
    UUID_E = 0x1047,
    UUID_R = 0x1048,
    EXTENSION = 0x1049,
    VERSION = 0x104A,
    DEVICE_TYPE = 0x1054,
};
enum Type : u8 { M1 = 4, M2, M2D, M3, M4, M5, M6, M7, M8, WSC_ACK, WSC_NACK, WSC_DONE };
enum Op : u8 { START = 1, OP_ACK, OP_NACK, MESSAGE, OP_DONE, PART_ACK, FAILURE = 0xFF };
enum Eap : u8 { ASKS = 1, ANSWERS = 2, FAILS = 4 };
constexpr u8 IDENTITY = 1, EXPANDED = 254;
constexpr u8 MORE = 1, WITH_LENGTH = 2;
constexpr std::array<u8, 7> SIMPLE_SETUP{0x00, 0x37, 0x2A, 0, 0, 0, 1};
constexpr u16 WRONG_CHECK = 2, WRONG_PASSWORD = 18;
constexpr std::size_t AUTHENTICATOR_SIZE = 12; // bytes of the whole attribute, with its type and length

u8 wpsMessageNumber(u8 type) { return type == M2D ? u8{2} : type < M3 ? u8(type - 3) : u8(type - 4); }

void addAttribute(Bytes &to, u16 type, std::span<const u8> value)
{
    addNet16(to, type);
    addNet16(to, u32(value.size()));
    add(to, value);
}
void addAttribute(Bytes &to, u16 type, const std::string &text)
{
    addAttribute(to, type, std::span(reinterpret_cast<const u8 *>(text.data()), text.size()));
}
void addAttribute8(Bytes &to, u16 type, u8 value) { addAttribute(to, type, std::span(&value, 1)); }
void addAttribute16(Bytes &to, u16 type, u16 value) { addAttribute(to, type, std::array{u8(value >> 8), u8(value)}); }

// Returns the value of the first attribute with this type, or nothing.
Bytes findAttribute(std::span<const u8> all, u16 type)
{
    while (all.size() >= 4 && all.size() >= 4u + getNet16(all, 2)) {
        const auto value = all.subspan(4, getNet16(all, 2));
        if (getNet16(all, 0) == type)
            return {value.begin(), value.end()};
        all = all.subspan(4 + value.size());
    }
    return {};
}

Bytes concatenate(std::initializer_list<std::span<const u8>> pieces)
{
    Bytes all;
    for (const auto piece : pieces)
        add(all, piece);
    return all;
}

// Returns base ^ exponent modulo the 1536-bit prime of RFC 3526, for Diffie-Hellman.
Bytes modularPower(std::span<const u8> base, std::span<const u8> exponent)
{
    BN_CTX *const context = BN_CTX_new();
    BIGNUM *const prime = BN_get_rfc3526_prime_1536(nullptr), *const result = BN_new();
    BIGNUM *const x = BN_bin2bn(base.data(), int(base.size()), nullptr);
    BIGNUM *const y = BN_bin2bn(exponent.data(), int(exponent.size()), nullptr);
    BN_mod_exp(result, x, y, prime, context);
    Bytes bytes(192);
    BN_bn2binpad(result, bytes.data(), int(bytes.size()));
    for (BIGNUM *number : {prime, result, x, y})
        BN_free(number);
    BN_CTX_free(context);
    return bytes;
}

// Encrypts (seals) or decrypts by AES-CBC. Returns nothing if the padding of the decrypted text is wrong.
Bytes applyAesCbc(bool seals, std::span<const u8> key, std::span<const u8> iv, std::span<const u8> text)
{
    Bytes out(text.size() + 16);
    int length = 0, rest = 0;
    EVP_CIPHER_CTX *const context = EVP_CIPHER_CTX_new();
    const bool good = EVP_CipherInit_ex(context, EVP_aes_128_cbc(), nullptr, key.data(), iv.data(), seals) == 1 &&
                      EVP_CipherUpdate(context, out.data(), &length, text.data(), int(text.size())) == 1 &&
                      EVP_CipherFinal_ex(context, out.data() + length, &rest) == 1;
    EVP_CIPHER_CTX_free(context);
    out.resize(good ? std::size_t(length + rest) : 0);
    return out;
}

// True: the settings contain the attributes that describe a network. The key may be missing: an open network has none.
bool hasCredential(std::span<const u8> settings)
{
    return !findAttribute(settings, NAME).empty() && findAttribute(settings, AUTHENTICATION).size() == 2 &&
           findAttribute(settings, ENCRYPTION).size() == 2 && findAttribute(settings, MAC).size() == 6;
}

Credential parseCredential(std::span<const u8> all)
{
    const Bytes name = findAttribute(all, NAME), key = findAttribute(all, NETWORK_KEY),
                address = findAttribute(all, MAC);
    Credential found{.ssid = {name.begin(), name.end()},
                     .key = {key.begin(), key.end()},
                     .authentication = getNet16(findAttribute(all, AUTHENTICATION), 0),
                     .encryption = getNet16(findAttribute(all, ENCRYPTION), 0)};
    std::copy_n(address.begin(), std::min<std::size_t>(address.size(), 6), found.address.begin());
    return found;
}

void addCredential(Bytes &to, const Credential &it)
{
    addAttribute(to, NAME, it.ssid);
    addAttribute16(to, AUTHENTICATION, it.authentication);
    addAttribute16(to, ENCRYPTION, it.encryption);
    addAttribute8(to, KEY_INDEX, 1);
    addAttribute(to, NETWORK_KEY, it.key);
    addAttribute(to, MAC, it.address);
}

} // namespace

WpsPeer::WpsPeer(Role its_role, Place its_place, std::string its_pin, Credential its_credential)
    : role(its_role), place(its_place), pin(std::move(its_pin)), gives(std::move(its_credential))
{
    static u32 born = 0; // random numbers differ between peers, but not between runs of the program
    dice.seed(++born);
}

Bytes WpsPeer::randomBytes(std::size_t length)
{
    Bytes bytes(length);
    for (u8 &byte : bytes)
        byte = u8(dice());
    return bytes;
}

// --- EAP frames --------------------------------------------------------------------------------------------------
Bytes WpsPeer::buildEapPacket(u8 code, std::span<const u8> body) const
{
    Bytes packet = {1, 0};
    addNet16(packet, u32(4 + body.size()));
    add(packet, std::array{code, id});
    addNet16(packet, u32(4 + body.size()));
    add(packet, body);
    return packet;
}

Bytes WpsPeer::startExchange()
{
    finished = false;
    incoming.clear();
    outgoing.clear();
    last_heard.clear();
    last_sent.clear();
    has_received_request = false;
    return {1, 1, 0, 0};
}

Bytes WpsPeer::buildWscPacket(Answer answer)
{
    if (!answer.op)
        return {};
    if (place == Place::AccessPoint)
        id++;
    if (answer.op == FAILURE)
        return buildEapPacket(FAILS, {});
    u8 flags = 0;
    const std::size_t most = quirks.fragment_above;
    if (answer.op != PART_ACK && most && answer.data.size() > most) {
        flags = sent_parts ? MORE : MORE | WITH_LENGTH;
        outgoing.assign(answer.data.begin() + std::ptrdiff_t(most), answer.data.end());
    }
    Bytes body = {EXPANDED};
    add(body, SIMPLE_SETUP);
    add(body, std::array{answer.op, flags});
    if (flags & WITH_LENGTH)
        addNet16(body, u32(answer.data.size()));
    if (flags & MORE)
        answer.data.resize(most);
    sent_parts = flags & MORE ? sent_parts + 1 : 0;
    add(body, answer.data);
    return buildEapPacket(place == Place::AccessPoint ? ASKS : ANSWERS, body);
}

Bytes WpsPeer::answer(std::span<const u8> eapol)
{
    const bool asks = place == Place::AccessPoint;
    if (eapol.size() >= 2 && eapol[1] == 1 && asks && quirks.silent_from) {
        startExchange();
        id++;
        return buildEapPacket(ASKS, std::array{IDENTITY});
    }
    if (eapol.size() < 8 || eapol[1] != 0 || eapol.size() < 4u + getNet16(eapol, 2) || getNet16(eapol, 6) < 4 ||
        getNet16(eapol, 6) > getNet16(eapol, 2))
        return {};
    const auto eap = eapol.subspan(4, getNet16(eapol, 6)), body = eap.subspan(4);
    if (!asks && eap[0] == FAILS) {
        finished = !last_sent.empty() && last_answer.op == (role == Role::Enrollee ? OP_DONE : OP_ACK);
        return {};
    }
    if (eap[0] != (asks ? ANSWERS : ASKS) || body.empty())
        return {};
    // The access point repeats a request if it has not received the response. The station then sends the same response
    // again.
    if (!asks && std::exchange(has_received_request, true) && eap[1] == id)
        return last_packet;
    if (!asks)
        id = eap[1];
    if (body[0] == IDENTITY) {
        if (!quirks.silent_from)
            return {};
        if (asks)
            return buildWscPacket(role == Role::Enrollee ? buildAnswer(M1) : Answer{.op = START, .data = {}});
        const std::string name =
            role == Role::Enrollee ? "WFA-SimpleConfig-Enrollee-1-0" : "WFA-SimpleConfig-Registrar-1-0";
        Bytes identity = {IDENTITY};
        identity.insert(identity.end(), name.begin(), name.end());
        return last_packet = buildEapPacket(ANSWERS, identity);
    }
    if (body.size() < 10 || body[0] != EXPANDED ||
        !std::equal(SIMPLE_SETUP.begin(), SIMPLE_SETUP.end(), body.begin() + 1))
        return {};
    const std::size_t head = body[9] & WITH_LENGTH ? 12 : 10;
    return last_packet =
               body.size() < head ? Bytes{} : buildWscPacket(handleFragment(body[8], body[9], body.subspan(head)));
}

WpsPeer::Answer WpsPeer::handleFragment(u8 op, u8 flags, std::span<const u8> data)
{
    if (op == PART_ACK)
        return outgoing.empty() ? Answer{} : Answer{last_answer.op, std::exchange(outgoing, {})};
    if (flags & WITH_LENGTH)
        incoming.clear();
    add(incoming, data);
    if (flags & MORE)
        return {.op = PART_ACK, .data = {}};
    const Bytes whole = std::exchange(incoming, {});
    outgoing.clear();
    sent_parts = 0;
    if (op == START)
        return role == Role::Enrollee ? buildAnswer(M1) : Answer{};
    if (!last_heard.empty() && whole == last_heard)
        return place == Place::AccessPoint ? last_answer
                                           : answerWithNack(WRONG_CHECK, "a new request with an old message");
    return handleWpsMessage(whole);
}

WpsPeer::Answer WpsPeer::buildAnswer(u8 type)
{
    if (wpsMessageNumber(type) >= quirks.silent_from)
        return {};
    Bytes message = buildWpsMessage(type);
    const u8 number = wpsMessageNumber(type);
    if (number == quirks.wrong_in && quirks.wrong_at && quirks.wrong_at <= message.size())
        message[message.size() - quirks.wrong_at] ^= 0xFF;
    if (type < WSC_ACK) // the next authenticator covers the last message, but never a WSC_ACK, WSC_NACK or WSC_Done
        last_sent = message;
    last_answer = {.op = type == WSC_ACK    ? OP_ACK
                         : type == WSC_NACK ? OP_NACK
                         : type == WSC_DONE ? OP_DONE
                                            : MESSAGE,
                   .data = std::move(message)};
    return last_answer;
}

Bytes WpsPeer::forgeMessage(u8 type, const Bytes &heard)
{
    last_heard = heard;
    for (Bytes *key : {&pke, &pkr})
        key->resize(192);
    for (Bytes *nonce : {&enrollee_nonce, &registrar_nonce, &own_nonces[0], &own_nonces[1], &wrap_key})
        nonce->resize(16);
    auth_key.resize(32);
    return buildWscPacket(buildAnswer(type));
}

WpsPeer::Answer WpsPeer::answerWithNack(u16 why, const std::string &text)
{
    error = why;
    refused.push_back(text);
    return buildAnswer(WSC_NACK);
}

// --- WPS messages ------------------------------------------------------------------------------------------------
// Checks a message from the other peer, stores its contents, and returns the answer.
WpsPeer::Answer WpsPeer::handleWpsMessage(const Bytes &message)
{
    const Bytes kind = findAttribute(message, MESSAGE_TYPE);
    const u8 type = kind.size() == 1 ? kind[0] : u8{0};
    if (type < M1 || type > WSC_DONE)
        return {};
    receivedMessages.push_back(wpsMessageNumber(type));
    const std::string which = "message " + std::to_string(wpsMessageNumber(type)) + ": ";
    const bool from_enrollee = type == M1 || type == M3 || type == M5 || type == M7 || type == WSC_DONE;
    if (type < WSC_ACK && from_enrollee == (role == Role::Enrollee))
        return answerWithNack(WRONG_CHECK, which + "it plays our own part");

    if (type == M1) {
        pke = findAttribute(message, PUBLIC_KEY);
        enrollee_nonce = findAttribute(message, ENROLLEE_NONCE);
        const Bytes address = findAttribute(message, MAC);
        std::copy_n(address.begin(), std::min<std::size_t>(address.size(), 6), enrollee.begin());
        registrar_nonce = randomBytes(16);
        secret = randomBytes(192);
        pkr = modularPower(std::array<u8, 1>{2}, secret);
        deriveKeys();
    } else if (type == M2) {
        pkr = findAttribute(message, PUBLIC_KEY);
        registrar_nonce = findAttribute(message, REGISTRAR_NONCE);
        deriveKeys();
    }
    if (type != M1 && type != M2D && type < WSC_ACK) {
        const std::size_t covered = std::max(message.size(), AUTHENTICATOR_SIZE) - AUTHENTICATOR_SIZE;
        Bytes proved = hmac(Hash::Sha256, auth_key, concatenate({last_sent, std::span(message).first(covered)}));
        proved.resize(8);
        if (findAttribute(std::span(message).subspan(covered), AUTHENTICATOR) != proved)
            return answerWithNack(WRONG_CHECK, which + "its authenticator is wrong");
        const Bytes nonce = findAttribute(message, role == Role::Enrollee ? ENROLLEE_NONCE : REGISTRAR_NONCE);
        if (nonce != (role == Role::Enrollee ? enrollee_nonce : registrar_nonce))
            return answerWithNack(WRONG_CHECK, which + "its nonce is another one");
    }
    last_heard = message;

    // M3 and M4 contain a hash of each half of the PIN. The nonces in M4 to M7 then show that the sender had the PIN
    // when it sent the hashes.
    if (type == M3 || type == M4)
        peer_pin_hashes = {findAttribute(message, type == M3 ? E_HASH1 : R_HASH1),
                           findAttribute(message, type == M3 ? E_HASH2 : R_HASH2)};
    Bytes plain;
    if (type >= M4 && type <= M8) {
        plain = decryptSettings(message);
        if (plain.empty())
            return answerWithNack(WRONG_CHECK, which + "its settings can't be read");
    }
    if (type >= M4 && type <= M7) {
        const u16 nonces[] = {R_NONCE1, E_NONCE1, R_NONCE2, E_NONCE2};
        const u32 half = type >= M6;
        if (computePinHash(findAttribute(plain, nonces[type - M4]), half) != peer_pin_hashes[half])
            return answerWithNack(WRONG_PASSWORD, which + "it does not know the PIN");
    }

    switch (type) {
    case M1:
        return buildAnswer(M2);
    case M2:
        return buildAnswer(M3);
    case M2D:
        return buildAnswer(WSC_ACK);
    case M7:
        if (!findAttribute(plain, NAME).empty()) { // an access point sends its settings in M7, a station has none
            if (!hasCredential(plain))
                return answerWithNack(WRONG_CHECK, which + "an attribute of its network is missing");
            learned = parseCredential(plain);
        }
        return buildAnswer(gives.ssid.empty() ? WSC_NACK : M8);
    case M8: {
        const Bytes credential = findAttribute(plain, CREDENTIAL), &network = credential.empty() ? plain : credential;
        if (!hasCredential(network))
            return answerWithNack(WRONG_CHECK, which + "an attribute of the network is missing");
        learned = parseCredential(network);
        return buildAnswer(WSC_DONE);
    }
    case WSC_DONE:
        if (place == Place::Station)
            return buildAnswer(WSC_ACK);
        finished = true;
        return last_answer = {.op = FAILURE, .data = {}};
    case WSC_ACK:
        if (place == Place::Station || last_answer.op != OP_DONE)
            return {};
        finished = true;
        return last_answer = {.op = FAILURE, .data = {}};
    case WSC_NACK:
        error = getNet16(findAttribute(message, ERROR_CODE), 0);
        return place == Place::Station ? buildAnswer(WSC_NACK) : last_answer = {.op = FAILURE, .data = {}};
    default: // M3 to M6
        return buildAnswer(type + 1);
    }
}

void WpsPeer::deriveKeys()
{
    const Bytes shared = modularPower(role == Role::Enrollee ? pkr : pke, secret);
    Bytes key(32);
    unsigned length = 0;
    EVP_Digest(shared.data(), shared.size(), key.data(), &length, EVP_sha256(), nullptr);
    key = hmac(Hash::Sha256, key, concatenate({enrollee_nonce, enrollee, registrar_nonce}));
    const std::string label = "Wi-Fi Easy and Secure Key Derivation";
    Bytes keys;
    for (u8 round = 1; round <= 3; round++) {
        Bytes block = {0, 0, 0, round};
        block.insert(block.end(), label.begin(), label.end());
        add(block, std::array<u8, 4>{0, 0, 640 >> 8, 640 & 0xFF});
        add(keys, hmac(Hash::Sha256, key, block));
    }
    auth_key.assign(keys.begin(), keys.begin() + 32);
    wrap_key.assign(keys.begin() + 32, keys.begin() + 48);
    own_nonces = {randomBytes(16), randomBytes(16)};
}

// Returns the hash by which a peer proves that it has one half of the PIN. The proof is complete when the peer sends
// the nonce. With push button, eight zeros replace the PIN.
Bytes WpsPeer::computePinHash(std::span<const u8> nonce, u32 half) const
{
    const std::string whole = pin.empty() ? "00000000" : pin,
                      digits = whole.substr(half * whole.size() / 2, whole.size() / 2);
    Bytes known = hmac(Hash::Sha256, auth_key, std::span(reinterpret_cast<const u8 *>(digits.data()), digits.size()));
    known.resize(16);
    return hmac(Hash::Sha256, auth_key, concatenate({nonce, known, pke, pkr}));
}

Bytes WpsPeer::decryptSettings(std::span<const u8> message)
{
    const Bytes sealed = findAttribute(message, SETTINGS);
    if (sealed.size() < 32)
        return {};
    Bytes plain = applyAesCbc(false, wrap_key, std::span(sealed).first(16), std::span(sealed).subspan(16));
    const std::size_t covered = std::max(plain.size(), AUTHENTICATOR_SIZE) - AUTHENTICATOR_SIZE;
    Bytes proved = hmac(Hash::Sha256, auth_key, std::span(plain).first(covered));
    proved.resize(8);
    return findAttribute(std::span(plain).subspan(covered), KEY_WRAP_AUTHENTICATOR) == proved ? plain : Bytes{};
}

// Returns the encrypted settings of M4 to M8. In M8, an access point gets the credential as single attributes, and a
// station gets it as one Credential attribute.
Bytes WpsPeer::buildEncryptedSettings(u8 type)
{
    Bytes plain;
    if (type == M8 && place == Place::Station) {
        addCredential(plain, gives);
    } else if (type == M8) {
        Bytes credential;
        addAttribute8(credential, NETWORK_INDEX, 1);
        addCredential(credential, gives);
        addAttribute(plain, CREDENTIAL, credential);
    } else {
        const u16 nonces[] = {R_NONCE1, E_NONCE1, R_NONCE2, E_NONCE2};
        addAttribute(plain, nonces[type - M4], own_nonces[type >= M6]);
        if (type == M7 && place == Place::AccessPoint)
            addCredential(plain, gives);
    }
    Bytes proved = hmac(Hash::Sha256, auth_key, plain);
    proved.resize(8);
    addAttribute(plain, KEY_WRAP_AUTHENTICATOR, proved);
    const Bytes iv = randomBytes(16);
    return concatenate({iv, applyAesCbc(true, wrap_key, iv, plain)});
}

void WpsPeer::addDeviceAttributes(Bytes &to, bool is_enrollee) const
{
    constexpr u16 open_to_wpa2 = 0x0023, none_to_aes = 0x000D, any_method = 0x2388;
    addAttribute16(to, AUTHENTICATION_FLAGS, open_to_wpa2);
    addAttribute16(to, ENCRYPTION_FLAGS, none_to_aes);
    addAttribute8(to, CONNECTION_FLAGS, 1);
    addAttribute16(to, METHODS, any_method);
    if (is_enrollee)
        addAttribute8(to, STATE, 1);
    addAttribute(to, MAKER, std::string("Air"));
    addAttribute(to, MODEL, std::string("Station"));
    addAttribute(to, MODEL_NUMBER, std::string("1"));
    addAttribute(to, SERIAL_NUMBER, std::string("1"));
    addAttribute(to, DEVICE_TYPE, std::array<u8, 8>{0, 1, 0x00, 0x50, 0xF2, 4, 0, 1});
    addAttribute(to, DEVICE_NAME, std::string("a partner"));
    addAttribute8(to, BANDS, 3);
    addAttribute16(to, ASSOCIATION_STATE, 0);
    addAttribute16(to, PASSWORD_ID, pin.empty() ? u16(4) : quirks.pin_device_password_id);
    addAttribute16(to, ERROR_CODE, 0);
    addAttribute(to, OS_VERSION, std::array<u8, 4>{0x80, 0, 0, 0});
}

Bytes WpsPeer::buildWpsMessage(u8 type)
{
    const bool enrollee_speaks = role == Role::Enrollee;
    if (type == M1) {
        enrollee = own;
        enrollee_nonce = randomBytes(16);
        registrar_nonce.assign(16, 0);
        secret = randomBytes(192);
        pke = modularPower(std::array<u8, 1>{2}, secret);
    }
    Bytes message;
    addAttribute8(message, VERSION, 0x10);
    addAttribute8(message, MESSAGE_TYPE, type);
    if (type == M1) {
        addAttribute(message, UUID_E, uuid);
        addAttribute(message, MAC, own);
    }
    if (type == M1 || type == M2 || !enrollee_speaks || type >= WSC_ACK)
        addAttribute(message, ENROLLEE_NONCE, enrollee_nonce);
    if (type == M2 || (enrollee_speaks && type != M1) || type >= WSC_ACK)
        addAttribute(message, REGISTRAR_NONCE, registrar_nonce);
    if (type == M2)
        addAttribute(message, UUID_R, uuid);
    if (type == M1 || type == M2) {
        addAttribute(message, PUBLIC_KEY, type == M1 ? pke : pkr);
        addDeviceAttributes(message, type == M1);
    }
    if (type == M3 || type == M4)
        for (const u32 half : {0u, 1u})
            addAttribute(message, (type == M3 ? E_HASH1 : R_HASH1) + half, computePinHash(own_nonces[half], half));
    if (type >= M4 && type <= M8)
        addAttribute(message, SETTINGS, buildEncryptedSettings(type));
    if (type == WSC_NACK)
        addAttribute16(message, ERROR_CODE, error);
    addAttribute(message, EXTENSION, std::array<u8, 6>{0x00, 0x37, 0x2A, 0, 1, 0x20}); // WPS version 2
    if (type != M1 && type < WSC_ACK) {
        Bytes proved = hmac(Hash::Sha256, auth_key, concatenate({last_heard, message}));
        proved.resize(8);
        addAttribute(message, AUTHENTICATOR, proved);
    }
    return message;
}

// --- WPS elements ------------------------------------------------------------------------------------------------
static Bytes buildWpsElement(const Bytes &attributes)
{
    Bytes body = {0x00, 0x50, 0xF2, 4}, element;
    add(body, attributes);
    addElement(element, VENDOR_ELEMENT, body);
    return element;
}

Bytes buildWpsBeaconElement(const WpsPeer &partner)
{
    Bytes body;
    addAttribute8(body, VERSION, 0x10);
    addAttribute8(body, SELECTED, 1);
    addAttribute16(body, PASSWORD_ID, partner.pin.empty() ? 4 : 0);
    addAttribute(body, UUID_E, partner.uuid);
    return buildWpsElement(body);
}

Bytes WpsSupplicant::buildAssociationElements(const Station &)
{
    Bytes body;
    addAttribute8(body, VERSION, 0x10);
    addAttribute8(body, REQUEST_TYPE, partner.role == WpsPeer::Role::Enrollee ? 1 : 2);
    return buildWpsElement(body);
}

// Returns the WPS element of a probe request, which announces that the station's button was pushed. A station with a
// PIN sends no such element.
Bytes WpsSupplicant::buildProbeElements(const Station &)
{
    if (!partner.pin.empty())
        return {};
    Bytes body;
    addAttribute8(body, VERSION, 0x10);
    addAttribute8(body, REQUEST_TYPE, 1);
    addAttribute16(body, PASSWORD_ID, 4);
    return buildWpsElement(body);
}

void WpsSupplicant::onAssociated(Station &station)
{
    partner.own = station.address();
    station.send(buildEthernetFrame(station.accessPoint(), station.address(), EAPOL, partner.startExchange()));
}

void WpsSupplicant::handleEapol(Station &station, std::span<const u8> frame)
{
    const Bytes answer = partner.answer(frame.subspan(14));
    if (!answer.empty())
        station.send(buildEthernetFrame(station.accessPoint(), station.address(), EAPOL, answer));
}

std::optional<Credential> joinByWps(Station &station, const std::string &ssid, const std::string &pin)
{
    auto setup = std::make_unique<WpsSupplicant>(pin);
    const WpsPeer &partner = setup->partner;
    station.supplicant = std::move(setup);
    station.join(ssid, 30'000);
    if (!partner.learned)
        return {};
    const Credential got = *partner.learned;
    if (station.joined())
        station.leave();
    station.supplicant = got.key.empty() ? nullptr : std::make_unique<Passphrase>(got.key);

    // An access point without a key creates one during WPS, and then restarts. So the station tries several times.
    constexpr u32 attempts = 10, pause_us = 1'000'000;
    for (u32 i = 0; i < attempts && !station.join(got.ssid); i++)
        kern::kernel().run(pause_us);
    return got;
}

} // namespace air
