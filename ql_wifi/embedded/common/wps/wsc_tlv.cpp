#include "ql_wifi/embedded/common/wps/wsc_tlv.h"

#include "ql_wifi/embedded/common/modes/phy_mode.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/mac_address.h"
#include "ql_wifi/os/linux/memory.h"

#include <algorithm>
#include <array>

namespace {

constexpr u8 WFA_VENDOR_ID[] = {0x00, 0x37, 0x2A};
constexpr u32 HEAD_LEN = 4;

struct FIXED_LENGTH {
    u8 id; // low byte of the attribute type
    u16 len;
};
constexpr FIXED_LENGTH kFixedLengths[] = {
    {0x01, 2},   {0x02, 2},   {0x03, 2},   {0x04, 2},  {0x05, 8},   {0x08, 2},  {0x09, 2},  {0x0A, 64},   {0x0B, 76},
    {0x0C, 1},   {0x0D, 1},   {0x0E, 255}, {0x0F, 2},  {0x10, 2},   {0x11, 32}, {0x12, 2},  {0x14, 32},   {0x15, 32},
    {0x16, 16},  {0x17, 16},  {0x18, 255}, {0x1A, 16}, {0x1B, 4},   {0x1C, 80}, {0x1E, 8},  {0x1F, 16},   {0x20, 6},
    {0x21, 64},  {0x22, 1},   {0x23, 32},  {0x24, 32}, {0x26, 1},   {0x28, 1},  {0x29, 32}, {0x2A, 64},   {0x2C, 58},
    {0x2D, 4},   {0x2F, 1},   {0x30, 1},   {0x31, 1},  {0x32, 192}, {0x33, 1},  {0x34, 1},  {0x35, 1},    {0x36, 1},
    {0x38, 1},   {0x39, 16},  {0x3A, 1},   {0x3B, 1},  {0x3C, 1},   {0x3D, 32}, {0x3E, 32}, {0x3F, 16},   {0x40, 16},
    {0x41, 1},   {0x42, 32},  {0x44, 1},   {0x45, 32}, {0x46, 1},   {0x47, 16}, {0x48, 16}, {0x49, 1024}, {0x4A, 1},
    {0x4B, 255}, {0x4C, 255}, {0x4D, 64},  {0x4E, 8},  {0x4F, 20},  {0x50, 32}, {0x51, 4},  {0x52, 2},    {0x53, 2},
    {0x54, 8},   {0x56, 1},   {0x57, 1},   {0x59, 8},  {0x60, 32},  {0x61, 1},  {0x62, 1},
};
constexpr u32 FIXED_LENGTH_NUM = 0x63;
constexpr std::array<u16, FIXED_LENGTH_NUM> kLengths = [] {
    std::array<u16, FIXED_LENGTH_NUM> lengths{};
    for (const FIXED_LENGTH &row : kFixedLengths)
        lengths[row.id] = row.len;
    return lengths;
}();

u32 fixed_attribute_length(u16 type) { return u8(type) < FIXED_LENGTH_NUM ? kLengths[u8(type)] : 0; }

} // namespace

// --- reading attributes ----------------------------------------------------------------------------------------------
u32 ATTRIBUTE::number() const
{
    u32 number = 0;
    for (const u8 byte : value.first(std::min<std::size_t>(value.size(), sizeof number)))
        number = number << 8 | byte;
    return number;
}

bool next_wsc_attribute(std::span<const u8> &message, ATTRIBUTE *attribute)
{
    if (message.size() <= HEAD_LEN)
        return false;
    const u32 len = u32(message[2] << 8 | message[3]);
    if (message.size() - HEAD_LEN < len)
        return false;
    *attribute = {u16(message[0] << 8 | message[1]), message.subspan(HEAD_LEN, len)};
    message = message.subspan(HEAD_LEN + len);
    return true;
}

std::span<const u8> WscParseV2SubItem(u8 id, std::span<const u8> extension)
{
    constexpr u32 item_head = 2;
    std::span<const u8> rest = extension.subspan(std::min(extension.size(), sizeof WFA_VENDOR_ID));
    hex_dump("WscParseV2SubItem - pData", rest.data(), u32(rest.size()));
    while (rest.size() >= item_head && rest.size() - item_head >= rest[1]) {
        if (rest[0] == id)
            return rest.subspan(item_head, rest[1]);
        rest = rest.subspan(item_head + rest[1]);
    }
    return {};
}

// --- writing attributes ----------------------------------------------------------------------------------------------
u32 AppendWSCTLV(WSC_WRITER *out, u16 type, const void *value, u32 len)
{
    if (len == 0)
        len = fixed_attribute_length(type);
    if (out->room.size() - out->len < HEAD_LEN + len) {
        out->overflow = true;
        return 0;
    }
    u8 *const to = out->room.data() + out->len;
    const u8 head[HEAD_LEN] = {u8(type >> 8), u8(type), u8(len >> 8), u8(len)};
    os_move_mem(to, head, sizeof head);
    os_move_mem(to + HEAD_LEN, value, len);
    out->len += HEAD_LEN + len;
    return HEAD_LEN + len;
}

u32 append_number_attribute(WSC_WRITER *out, u16 type, u32 value)
{
    const be32 bytes{value};
    const u32 len = std::min<u32>(fixed_attribute_length(type), sizeof bytes);
    return AppendWSCTLV(out, type, bytes.byte + sizeof bytes - len, len);
}

u32 append_text_attribute(WSC_WRITER *out, u16 type, std::span<const char> text)
{
    return AppendWSCTLV(out, type, text.data(), u32(std::find(text.begin(), text.end(), 0) - text.begin()));
}

u32 append_bytes(WSC_WRITER *out, std::span<const u8> bytes)
{
    if (out->room.size() - out->len < bytes.size()) {
        out->overflow = true;
        return 0;
    }
    os_move_mem(out->room.data() + out->len, bytes.data(), u32(bytes.size()));
    out->len += u32(bytes.size());
    return u32(bytes.size());
}

// --- vendor extension of version 2 -----------------------------------------------------------------------------------
static u32 WscAppendV2SubItem(u8 id, const void *value, u32 len, u8 *out)
{
    out[0] = id;
    out[1] = u8(len);
    os_move_mem(out + 2, value, len);
    return 2 + len;
}

void WscGenV2Msg(const WSC_CTRL *wsc, const WSC_SELECTED *selected, WSC_WRITER *out)
{
    u8 extension[sizeof WFA_VENDOR_ID + 3 + 2 + sizeof selected->Addr];
    os_move_mem(extension, WFA_VENDOR_ID, sizeof WFA_VENDOR_ID);
    u32 len = sizeof WFA_VENDOR_ID;
    len += WscAppendV2SubItem(WSC_V2_VERSION2, &wsc->RegData.SelfInfo.Version2, 1, extension + len);
    if (selected && selected->AddrNum)
        len +=
            WscAppendV2SubItem(WSC_V2_AUTHORIZED_MACS, selected->Addr, selected->AddrNum * ADDR_LEN, extension + len);
    else if (selected)
        len += WscAppendV2SubItem(WSC_V2_AUTHORIZED_MACS, BROADCAST_ADDR, sizeof BROADCAST_ADDR, extension + len);
    AppendWSCTLV(out, WSC_ID_VENDOR_EXT, extension, len);
}

void append_user_defined_attribute(const WSC_CTRL *wsc, WSC_WRITER *out)
{
    if (wsc->ExtraLen)
        AppendWSCTLV(out, wsc->ExtraTag, wsc->ExtraData, wsc->ExtraLen);
}

// --- encrypted settings ----------------------------------------------------------------------------------------------
void log_mic_mismatch(const char *line, const u8 *received, const u8 *calculated)
{
    const auto word = [](const u8 *bytes) { return u32(bytes[0] << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3]); };
    LOG(LOG_SEC, LOG_ERROR, line);
    LOG(LOG_SEC, LOG_ERROR, "MD --> 0x%08x-%08x\n", word(received), word(received + 4));
    LOG(LOG_SEC, LOG_ERROR, "calculated --> 0x%08x-%08x\n", word(calculated), word(calculated + 4));
}

void WscParseEncrSettings(std::span<const u8> plain, const WSC_REG_DATA &data, u16 type, u8 (&nonce)[WSC_NONCE_LEN])
{
    constexpr u32 code_len = 8, code_attribute_len = HEAD_LEN + code_len;
    u8 received[code_len] = {}, calculated[code_len];
    std::span<const u8> rest = plain;
    for (ATTRIBUTE attribute; next_wsc_attribute(rest, &attribute);) {
        const u32 len = u32(attribute.value.size());
        if (attribute.type == type && len == sizeof nonce)
            os_move_mem(nonce, attribute.value.data(), len);
        else if (attribute.type == WSC_ID_KEY_WRAP_AUTH && len == code_len)
            os_move_mem(received, attribute.value.data(), len);
        else
            LOG(LOG_SEC, LOG_TRACE, "WscParseEncrSettings --> Unknown IE 0x%04x\n", attribute.type);
    }
    VS_HMAC_SHA256(data.AuthKey, sizeof data.AuthKey, plain.data(),
                   u32(plain.size()) - std::min<u32>(u32(plain.size()), code_attribute_len), calculated, code_len);
    // Only logs the mismatch: the authenticator of the whole message decides whether the message is accepted.
    if (!os_equal_mem(received, calculated, code_len))
        log_mic_mismatch("WscParseEncrSettings --> HMAC not match\n", received, calculated);
}

namespace {

bool is_allowed_wsc_text(const WSC_CTRL &wsc, std::span<const u8> text)
{
    return !wsc.bCheckMultiByte || VSMPCheckStrPrintAble(reinterpret_cast<const char *>(text.data()), u32(text.size()));
}

template <class Field>
void store_number_attribute(const ATTRIBUTE &attribute, Field *field)
{
    if (attribute.value.size() == sizeof *field)
        *field = Field(attribute.number());
}

bool store_text_attribute(const WSC_CTRL &wsc, std::span<const u8> text, std::span<u8> field)
{
    if (text.size() > field.size() || !is_allowed_wsc_text(wsc, text))
        return false;
    os_move_mem(field.data(), text.data(), u32(text.size()));
    return true;
}

// Stores one attribute of a credential. False: the SSID or the key is too long, or contains characters that are not
// allowed.
bool store_credential_setting(const WSC_CTRL &wsc, const ATTRIBUTE &attribute, WSC_CREDENTIAL *credential)
{
    const std::span<const u8> value = attribute.value;
    switch (attribute.type) {
    case WSC_ID_MAC_ADDR:
        if (value.size() == ADDR_LEN)
            os_move_mem(credential->MacAddr, value.data(), ADDR_LEN);
        return true;
    case WSC_ID_SSID:
        credential->SsidLength = u32(std::find(value.begin(), value.end(), 0) - value.begin());
        return store_text_attribute(wsc, value.first(credential->SsidLength),
                                    {reinterpret_cast<u8 *>(credential->Ssid), sizeof credential->Ssid});
    case WSC_ID_NETWORK_KEY: { // some peers send the key with a terminating 0
        const std::span<const u8> key = value.first(value.size() - (!value.empty() && value.back() == 0));
        if (!key.empty())
            credential->KeyLength = u16(key.size());
        return store_text_attribute(wsc, key, credential->Key);
    }
    case WSC_ID_NETWORK_KEY_INDEX:
        store_number_attribute(attribute, &credential->KeyIndex);
        return true;
    case WSC_ID_AUTH_TYPE:
        store_number_attribute(attribute, &credential->AuthType);
        return true;
    case WSC_ID_ENCR_TYPE:
        store_number_attribute(attribute, &credential->EncrType);
        return true;
    case WSC_ID_KEY_WRAP_AUTH:
        return true;
    }
    LOG(LOG_SEC, LOG_TRACE, "WscProcessCredential --> Unknown IE 0x%04x\n", attribute.type);
    return true;
}

bool read_credentials(const WSC_CTRL &wsc, std::span<const u8> plain, WSC_PROFILE *profile)
{
    u32 current = 0;
    for (ATTRIBUTE attribute; next_wsc_attribute(plain, &attribute);) {
        // Reads the attributes inside a credential next, and then those behind the credential.
        if (attribute.type == WSC_ID_CREDENTIAL) {
            plain = {attribute.value.data(), plain.data() + plain.size()};
        } else if (attribute.type == WSC_ID_NETWORK_INDEX) {
            if (profile->ProfileCnt == std::size(profile->Profile))
                break;
            current = profile->ProfileCnt++;
        } else if (!store_credential_setting(wsc, attribute, &profile->Profile[current])) {
            return false;
        }
    }
    constexpr u16 wep = 2;
    const bool has_wep = std::any_of(std::begin(profile->Profile), std::end(profile->Profile),
                                     [](const WSC_CREDENTIAL &credential) { return credential.EncrType == wep; });
    return profile->Profile[0].SsidLength && !(wsc.bEnableWpsV2 && has_wep) &&
           has_required_wpa_key(profile->Profile[0]);
}

} // namespace

bool WscProcessCredential(VSMP_ADAPTER *, std::span<const u8> plain, WSC_CTRL *wsc)
{
    WSC_PROFILE &profile = wsc->WscProfile;
    os_zero_mem(&profile, sizeof profile);
    if (!read_credentials(*wsc, plain, &profile)) {
        os_zero_mem(&profile, sizeof profile);
        return false;
    }
    LOG(LOG_SEC, LOG_TRACE, "WscProcessCredential --> %d profile retrieved from credential\n", profile.ProfileCnt);
    return true;
}
