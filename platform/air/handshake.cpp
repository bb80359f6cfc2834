#include "platform/air/handshake.h"

#include "platform/air/wep.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

namespace air {

namespace {

Bytes cmac(std::span<const u8> key, std::span<const u8> data)
{
    Bytes out(16);
    std::size_t length = out.size();
    EVP_Q_mac(nullptr, "CMAC", nullptr, "AES-128-CBC", nullptr, key.data(), key.size(), data.data(), data.size(),
              out.data(), out.size(), &length);
    return out;
}

// Wraps (seals) or unwraps key data by AES key wrap. Returns nothing if the integrity check of an unwrap fails.
Bytes aesWrapOrUnwrap(std::span<const u8> kek, std::span<const u8> text, bool seals)
{
    Bytes out(text.size() + 16);
    int length = 0;
    EVP_CIPHER_CTX *context = EVP_CIPHER_CTX_new();
    EVP_CIPHER_CTX_set_flags(context, EVP_CIPHER_CTX_FLAG_WRAP_ALLOW);
    const bool good = EVP_CipherInit_ex(context, EVP_aes_128_wrap(), nullptr, kek.data(), nullptr, seals) == 1 &&
                      EVP_CipherUpdate(context, out.data(), &length, text.data(), int(text.size())) == 1;
    EVP_CIPHER_CTX_free(context);
    out.resize(good ? std::size_t(length) : 0);
    return out;
}

Bytes applyRc4ToKeyData(std::span<const u8> kek, std::span<const u8> iv, std::span<const u8> text)
{
    Bytes key(iv.begin(), iv.end()), stream(256); // the first 256 bytes of the ARC4 key stream are discarded
    add(key, kek);
    add(stream, text);
    const Bytes other = arc4(key, stream);
    return {other.begin() + 256, other.end()};
}

// Reads a list of suites: a count, then four bytes for each suite. Returns the suite types, and removes the list from
// `rest`.
std::vector<u8> readSuites(std::span<const u8> &rest)
{
    std::vector<u8> list;
    const std::size_t length = std::min<std::size_t>(4u * get16(rest, 0), rest.size() < 2 ? 0 : rest.size() - 2);
    for (std::size_t at = 5; at < 2 + length; at += 4)
        list.push_back(rest[at]);
    rest = rest.subspan(std::min(rest.size(), 2 + length));
    return list;
}

bool containsSuite(const std::vector<u8> &suites, u8 type)
{
    return std::find(suites.begin(), suites.end(), type) != suites.end();
}

// Returns the first complete element for which fits() is true, or an empty span.
template <class Fits>
std::span<const u8> findElement(std::span<const u8> all, Fits fits)
{
    while (all.size() >= 2 && all.size() >= 2u + all[1]) {
        const auto element = all.first(2u + all[1]);
        if (fits(element))
            return element;
        all = all.subspan(element.size());
    }
    return {};
}

} // namespace

u16 requiredKeyInfo(u8 number, bool rsn)
{
    const u16 secure = rsn ? SECURE : 0, sealed = rsn ? KEY_DATA_ENCRYPTED : 0;
    switch (number) {
    case 1:
        return PAIRWISE | ACK;
    case 2:
        return PAIRWISE | WITH_MIC;
    case 3:
        return PAIRWISE | INSTALL | ACK | WITH_MIC | secure | sealed;
    case 4:
        return PAIRWISE | WITH_MIC | secure;
    case 5:
        return ACK | WITH_MIC | SECURE | sealed;
    default:
        return WITH_MIC | SECURE;
    }
}

Bytes hmac(Hash hash, std::span<const u8> key, std::span<const u8> data)
{
    const EVP_MD *const how = hash == Hash::Md5 ? EVP_md5() : hash == Hash::Sha1 ? EVP_sha1() : EVP_sha256();
    Bytes out(EVP_MAX_MD_SIZE);
    unsigned length = 0;
    HMAC(how, key.data(), int(key.size()), data.data(), data.size(), out.data(), &length);
    out.resize(length);
    return out;
}

Bytes derivePmk(const std::string &text, const std::string &ssid)
{
    Bytes pmk(32);
    if (text.size() == 64 && text.find_first_not_of("0123456789abcdefABCDEF") == std::string::npos) {
        for (std::size_t i = 0; i < pmk.size(); i++)
            pmk[i] = u8(std::stoul(text.substr(2 * i, 2), nullptr, 16));
        return pmk;
    }
    PKCS5_PBKDF2_HMAC_SHA1(text.data(), int(text.size()), reinterpret_cast<const u8 *>(ssid.data()), int(ssid.size()),
                           4096, int(pmk.size()), pmk.data());
    return pmk;
}

Bytes derivePtk(std::span<const u8> pmk, const HandshakeInput &ends, bool sha256)
{
    const std::string label = "Pairwise key expansion";
    const auto both = [](std::span<const u8> a, std::span<const u8> b) {
        const bool in_order = std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end());
        Bytes all((in_order ? a : b).begin(), (in_order ? a : b).end());
        add(all, in_order ? b : a);
        return all;
    };
    Bytes ptk;
    for (u16 round = sha256; ptk.size() < 64; round++) {
        Bytes block;
        if (sha256)
            add16(block, round);
        block.insert(block.end(), label.begin(), label.end());
        if (!sha256)
            block.push_back(0);
        add(block, both(ends.access_point, ends.station));
        add(block, both(ends.anonce, ends.snonce));
        if (sha256)
            add16(block, 384);
        else
            block.push_back(u8(round));
        add(ptk, hmac(sha256 ? Hash::Sha256 : Hash::Sha1, pmk, block));
    }
    ptk.resize(sha256 ? 48 : 64);
    return ptk;
}

Bytes derivePmkid(std::span<const u8> pmk, const Address &access_point, const Address &station, bool sha256)
{
    const std::string label = "PMK Name";
    Bytes seed(label.begin(), label.end());
    add(seed, access_point);
    add(seed, station);
    Bytes id = hmac(sha256 ? Hash::Sha256 : Hash::Sha1, pmk, seed);
    id.resize(16);
    return id;
}

Bytes computeEapolMic(u8 version, std::span<const u8> ptk, std::span<const u8> packet)
{
    const auto kck = ptk.first(16);
    Bytes mic = version == 3 ? cmac(kck, packet) : hmac(version == 1 ? Hash::Md5 : Hash::Sha1, kck, packet);
    mic.resize(16);
    return mic;
}

// Encrypts key data with the KEK. AES key wrap needs a multiple of 8 bytes, and at least 16. Data of any other length
// is padded with the id of a vendor-specific element and zeros.
Bytes encryptKeyData(u8 version, std::span<const u8> ptk, std::span<const u8> iv, Bytes keys)
{
    const auto kek = ptk.subspan(16, 16);
    if (version == 1)
        return applyRc4ToKeyData(kek, iv, keys);
    if (keys.size() % 8 || keys.size() < 16)
        keys.push_back(VENDOR_ELEMENT);
    keys.resize(std::max<std::size_t>((keys.size() + 7) / 8 * 8, 16));
    return aesWrapOrUnwrap(kek, keys, true);
}

Bytes decryptKeyData(u8 version, std::span<const u8> ptk, std::span<const u8> iv, std::span<const u8> sealed)
{
    const auto kek = ptk.subspan(16, 16);
    return version == 1 ? applyRc4ToKeyData(kek, iv, sealed) : aesWrapOrUnwrap(kek, sealed, false);
}

// --- RSN and WPA elements ----------------------------------------------------------------------------------------
bool Suites::offersCipher(Cipher cipher) const { return containsSuite(ciphers, u8(cipher)); }

bool Suites::offersAkm(u8 login) const { return containsSuite(akms, login); }

Bytes buildSecurityElement(const Suites &suites, bool rsn, std::span<const u8> pmkid)
{
    const auto &oui = rsn ? RSN_OUI : WPA_OUI;
    Bytes body;
    if (!rsn) {
        add(body, WPA_OUI);
        body.push_back(1);
    }
    add16(body, 1);
    add(body, oui);
    body.push_back(u8(suites.group));
    for (const std::vector<u8> *list : {&suites.ciphers, &suites.akms}) {
        add16(body, u32(list->size()));
        for (const u8 suite : *list) {
            add(body, oui);
            body.push_back(suite);
        }
    }
    if (rsn)
        add16(body, suites.capabilities);
    if (rsn && !pmkid.empty()) {
        add16(body, 1);
        add(body, pmkid);
    }
    Bytes element;
    addElement(element, rsn ? RSN_ELEMENT : VENDOR_ELEMENT, body);
    return element;
}

Suites parseSecurityElement(std::span<const u8> element, bool rsn)
{
    Suites suites;
    auto rest = element.subspan(std::min<std::size_t>(element.size(), rsn ? 4 : 8));
    if (rest.size() < 4)
        return suites;
    suites.group = Cipher{rest[3]};
    rest = rest.subspan(4);
    suites.ciphers = readSuites(rest);
    suites.akms = readSuites(rest);
    suites.capabilities = get16(rest, 0);
    return suites;
}

std::span<const u8> findVendorElement(std::span<const u8> all, u8 type)
{
    return findElement(all, [type](std::span<const u8> element) {
        return element[0] == VENDOR_ELEMENT && element.size() >= 6 &&
               std::equal(WPA_OUI.begin(), WPA_OUI.end(), &element[2]) && element[5] == type;
    });
}

std::span<const u8> findSecurityElement(std::span<const u8> all, bool rsn)
{
    constexpr u8 WPA = 1;
    return rsn ? findElement(all, [](std::span<const u8> element) { return element[0] == RSN_ELEMENT; })
               : findVendorElement(all, WPA);
}

} // namespace air
