#include "platform/air/cipher.h"

#include "platform/air/wep.h"

#include <bit>
#include <openssl/evp.h>

namespace air {

namespace {

// Extended IV bit, in the byte with the key ID: four more bytes of the packet number follow.
constexpr u8 EXTENDED_IV = 0x20;

bool hasFourAddresses(const Frame &frame) { return frame.isData() && (frame.flags() & 3) == 3; }

u8 tidOf(const Frame &frame)
{
    const std::size_t at = 24 + 6 * hasFourAddresses(frame);
    return frame.qos() && frame.bytes.size() > at ? frame.bytes[at] & 0xF : u8{0};
}

// --- CCMP, GCMP and BIP ------------------------------------------------------------------------------------------
// Returns the additional authenticated data: the header fields that the MIC covers. The Duration field, the sequence
// number, and all bits that a retransmission may change, are left out.
Bytes buildAad(const Frame &frame)
{
    constexpr u8 changing = RETRY | POWER_MANAGEMENT | MORE_DATA;
    Bytes proven = {u8(frame.kind() & (frame.isData() ? 0x8F : 0xFF)),
                    u8(frame.flags() & ~(changing | (frame.qos() ? ORDER : 0)))};
    add(proven, std::span(frame.bytes).subspan(4, 18));
    add16(proven, frame.sequenceControl() & 0xF); // the fragment number; the sequence number is not covered
    if (hasFourAddresses(frame))
        add(proven, std::span(frame.bytes).subspan(24, 6));
    if (frame.qos())
        add16(proven, tidOf(frame));
    return proven;
}

Bytes encryptWithAead(const EVP_CIPHER *cipher, bool counts_first, std::span<const u8> key, std::span<const u8> nonce,
                      std::span<const u8> proven, std::span<const u8> body, std::size_t proof)
{
    Bytes out(body.size() + proof);
    int length = 0;
    EVP_CIPHER_CTX *context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(context, cipher, nullptr, nullptr, nullptr);
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_IVLEN, int(nonce.size()), nullptr);
    if (counts_first)
        EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_SET_TAG, int(proof), nullptr);
    EVP_EncryptInit_ex(context, nullptr, nullptr, key.data(), nonce.data());
    if (counts_first)
        EVP_EncryptUpdate(context, nullptr, &length, nullptr, int(body.size()));
    EVP_EncryptUpdate(context, nullptr, &length, proven.data(), int(proven.size()));
    EVP_EncryptUpdate(context, out.data(), &length, body.data(), int(body.size()));
    EVP_EncryptFinal_ex(context, out.data() + length, &length);
    EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_AEAD_GET_TAG, int(proof), &out[body.size()]);
    EVP_CIPHER_CTX_free(context);
    return out;
}

Bytes encryptCcmpOrGcmp(const Frame &frame, std::span<const u8> key)
{
    const bool ccmp = frame.key.cipher == Cipher::Ccmp || frame.key.cipher == Cipher::Ccmp256;
    const bool wide = key.size() == 32;
    std::array<u8, 6> number; // packet number, most significant byte first
    for (std::size_t i = 0; i < 6; i++)
        number[i] = u8(frame.number >> (40 - 8 * i));

    Bytes nonce;
    if (ccmp)
        nonce.push_back(u8(tidOf(frame) | (frame.isManagement() ? 0x10 : 0)));
    add(nonce, frame.address(2));
    add(nonce, number);

    Bytes sealed = {number[5], number[4], 0,         u8(EXTENDED_IV | frame.key.id << 6),
                    number[3], number[2], number[1], number[0]};
    const EVP_CIPHER *cipher = ccmp   ? wide ? EVP_aes_256_ccm() : EVP_aes_128_ccm()
                                 : wide ? EVP_aes_256_gcm()
                                      : EVP_aes_128_gcm();
    add(sealed, encryptWithAead(cipher, ccmp, key, nonce, buildAad(frame), frame.body(), ccmp && !wide ? 8 : 16));
    return sealed;
}

// Writes the MIC of a frame that is protected by BIP. Such a group management frame is not encrypted. Its last element
// ends with 8 bytes for the MIC, which the sender has reserved.
void writeBipMic(Bytes &bytes, const Frame &frame, std::span<const u8> key)
{
    constexpr std::size_t room = 8;
    if (frame.body().size() < room)
        return;
    std::fill(bytes.end() - room, bytes.end(), u8{0});
    Bytes covered = buildAad(frame);
    covered.resize(20); // ends after address 3: BIP does not cover the sequence control field
    add(covered, std::span<const u8>(bytes).subspan(frame.headerLength()));
    std::array<u8, 16> proof{};
    std::size_t length = 0;
    EVP_Q_mac(nullptr, "CMAC", nullptr, "AES-128-CBC", nullptr, key.data(), key.size(), covered.data(), covered.size(),
              proof.data(), proof.size(), &length);
    std::copy_n(proof.begin(), room, bytes.end() - room);
}

// --- TKIP --------------------------------------------------------------------------------------------------------
u32 word(std::span<const u8> bytes, std::size_t at) { return get16(bytes, at) | u32(get16(bytes, at + 2)) << 16; }

constexpr u8 twice(u8 value) { return u8(value << 1 ^ (value & 0x80 ? 0x1B : 0)); }

// The S-box of AES: the multiplicative inverse in GF(2^8), followed by an affine transformation.
constexpr std::array<u8, 256> kSubstitutes = [] {
    std::array<u8, 256> box{};
    box[0] = 0x63;
    u8 value = 1, inverse = 1;
    do {
        value ^= twice(value); // multiplies `value` by 3, and divides `inverse` by 3
        inverse ^= u8(inverse << 1);
        inverse ^= u8(inverse << 2);
        inverse ^= u8(inverse << 4);
        inverse ^= inverse & 0x80 ? 0x09 : 0;
        box[value] = u8(0x63 ^ inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^ std::rotl(inverse, 3) ^
                        std::rotl(inverse, 4));
    } while (value != 1);
    return box;
}();

u16 tkipSbox(u32 value)
{
    const u8 low = kSubstitutes[value & 0xFF], high = kSubstitutes[value >> 8 & 0xFF];
    return u16((twice(low) << 8 | (twice(low) ^ low)) ^ ((twice(high) ^ high) << 8 | twice(high)));
}

// Returns the ARC4 key of one packet. It is mixed from the temporal key, the transmitter's address and the packet
// number.
Bytes deriveTkipPacketKey(std::span<const u8> key, const Address &sender, u64 number)
{
    std::array<u16, 6> mix{u16(number >> 16), u16(number >> 32), get16(sender, 0), get16(sender, 2), get16(sender, 4)};
    for (u32 round = 0; round < 8; round++) {
        for (u32 i = 0; i < 5; i++)
            mix[i] += tkipSbox(mix[(i + 4) % 5] ^ get16(key, 4 * (i % 4) + 2 * (round & 1)));
        mix[4] += u16(round);
    }
    mix[5] = u16(mix[4] + number);
    for (u32 i = 0; i < 6; i++)
        mix[i] += tkipSbox(mix[(i + 5) % 6] ^ get16(key, 2 * i));
    for (u32 i = 0; i < 6; i++)
        mix[i] += std::rotr(u16(mix[(i + 5) % 6] ^ (i < 2 ? get16(key, 12 + 2 * i) : 0)), 1);

    const u8 high = u8(number >> 8);
    Bytes result = {high, u8((high | 0x20) & 0x7F), u8(number), u8((mix[5] ^ get16(key, 0)) >> 1)};
    for (const u16 value : mix)
        add16(result, value);
    return result;
}

Bytes computeMichaelMic(std::span<const u8> key, Bytes text)
{
    u32 left = word(key, 0), right = word(key, 4);
    text.push_back(0x5A);
    text.resize((text.size() + 4 + 3) / 4 * 4);
    for (std::size_t at = 0; at < text.size(); at += 4) {
        left ^= word(text, at);
        right ^= std::rotl(left, 17);
        left += right;
        right ^= (left & 0xFF00FF00) >> 8 | (left & 0x00FF00FF) << 8;
        left += right;
        right ^= std::rotl(left, 3);
        left += right;
        right ^= std::rotr(left, 2);
        left += right;
    }
    Bytes proof;
    for (const u32 half : {left, right}) {
        add16(proof, half);
        add16(proof, half >> 16);
    }
    return proof;
}

} // namespace

Bytes computeTkipMic(std::span<const u8> key, const Address &to, const Address &from, u8 tid, std::span<const u8> body)
{
    Bytes covered(to.begin(), to.end());
    add(covered, from);
    add(covered, std::array<u8, 4>{tid});
    add(covered, body);
    return computeMichaelMic(key, std::move(covered));
}

// Returns the encrypted body with IV, MIC and ICV. key: the temporal key (16 bytes), the MIC key for frames from the
// access point (8), and the MIC key for frames from the station (8). Only unfragmented data frames get a MIC here. For
// fragments, see computeTkipMic().
Bytes FrameEncryptor::encryptTkip(const Frame &frame, std::span<const u8> key)
{
    const bool down = frame.flags() & FROM_DS, up = frame.flags() & TO_DS;
    const bool part = frame.sequenceControl() & 0xF || frame.flags() & MORE_FRAGMENTS;
    Bytes text(frame.body().begin(), frame.body().end());
    if (frame.carriesData() && !part) {
        Address from = frame.address(down ? 3 : 2);
        if (hasFourAddresses(frame))
            std::copy_n(frame.bytes.begin() + 24, from.size(), from.begin());
        add(text, computeTkipMic(key.subspan(down ? TKIP_MIC_KEY_FROM_AP : TKIP_MIC_KEY_FROM_STATION, 8),
                                 frame.address(up ? 3 : 1), from, tidOf(frame), text));
    }
    const u32 sum = computeCrc32(text);
    add16(text, sum);
    add16(text, sum >> 16);

    const Bytes packet_key = deriveTkipPacketKey(key, frame.address(2), frame.number);
    Bytes sealed(packet_key.begin(), packet_key.begin() + 3);
    sealed.push_back(u8(EXTENDED_IV | frame.key.id << 6));
    add16(sealed, u32(frame.number >> 16));
    add16(sealed, u32(frame.number >> 32));
    add(sealed, arc4(packet_key, text));
    return sealed;
}

Bytes FrameEncryptor::protectFrame(const Frame &frame)
{
    if (!frame.key || frame.bytes.size() < 24u + 6 * hasFourAddresses(frame) || frame.headerLength() < 24)
        return frame.bytes;
    Bytes key = frame.key.bytes;
    key.resize(frame.key.cipher == Cipher::Tkip ? 32 : frame.key.length());

    Bytes bytes = frame.bytes;
    if (frame.key.cipher == Cipher::Bip) {
        writeBipMic(bytes, frame, key);
        return bytes;
    }
    bytes.resize(frame.headerLength());
    switch (frame.key.cipher) {
    case Cipher::Wep40:
    case Cipher::Wep104:
    case Cipher::Wep128:
        add(bytes, wepEncrypt(frame.body(), key, frame.key.id,
                              {u8(frame.number), u8(frame.number >> 8), u8(frame.number >> 16)}));
        break;
    case Cipher::Tkip:
        add(bytes, encryptTkip(frame, key));
        break;
    default:
        add(bytes, encryptCcmpOrGcmp(frame, key));
    }
    return bytes;
}

} // namespace air
