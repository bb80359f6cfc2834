#include "ql_wifi/embedded/common/wps/wsc_messages.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/common/wps/wsc_keys.h"
#include "ql_wifi/embedded/common/wps/wsc_pin.h"
#include "ql_wifi/embedded/common/wps/wsc_tlv.h"
#include "ql_wifi/embedded/security/crypto/crypt_aes.h"
#include "ql_wifi/embedded/security/crypto/crypt_hash.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <cstddef>

namespace {

// IV_LEN and MAC_LEN are lengths of values. AUTHENTICATOR_LEN is the length of a whole attribute, with 4 bytes for type
// and length.
constexpr u32 IV_LEN = AES_BLOCK_SIZE, MAC_LEN = 8, AUTHENTICATOR_LEN = 4 + MAC_LEN;

// --- contents of the messages ----------------------------------------------------------------------------------------
// A message type and its attributes. build_wps_message() writes the attributes in this order.
// parse_and_store_wps_message() reads them in any order. An authenticator is always written last, also behind
// attributes that are not in the list.
struct MESSAGE {
    u8 type;
    const char *name;
    bool by_enrollee;
    bool is_strict;   // true: the message is refused if an attribute of the list is missing, invalid or present twice
    u16 settings_max; // largest WSC_ID_ENCR_SETTINGS that is accepted, in bytes
    std::span<const u16> attributes;
};

constexpr u16 kM1[] = {
    WSC_ID_VERSION,       WSC_ID_MSG_TYPE,        WSC_ID_UUID_E,          WSC_ID_MAC_ADDR,        WSC_ID_ENROLLEE_NONCE,
    WSC_ID_PUBLIC_KEY,    WSC_ID_AUTH_TYPE_FLAGS, WSC_ID_ENCR_TYPE_FLAGS, WSC_ID_CONN_TYPE_FLAGS, WSC_ID_CONFIG_METHODS,
    WSC_ID_SC_STATE,      WSC_ID_MANUFACTURER,    WSC_ID_MODEL_NAME,      WSC_ID_MODEL_NUMBER,    WSC_ID_SERIAL_NUMBER,
    WSC_ID_PRIM_DEV_TYPE, WSC_ID_DEVICE_NAME,     WSC_ID_RF_BAND,         WSC_ID_ASSOC_STATE,     WSC_ID_DEVICE_PWD_ID,
    WSC_ID_CONFIG_ERROR,  WSC_ID_OS_VERSION,
};
constexpr u16 kM2[] = {
    WSC_ID_VERSION,      WSC_ID_MSG_TYPE,        WSC_ID_ENROLLEE_NONCE,  WSC_ID_REGISTRAR_NONCE, WSC_ID_UUID_R,
    WSC_ID_PUBLIC_KEY,   WSC_ID_AUTH_TYPE_FLAGS, WSC_ID_ENCR_TYPE_FLAGS, WSC_ID_CONN_TYPE_FLAGS, WSC_ID_CONFIG_METHODS,
    WSC_ID_MANUFACTURER, WSC_ID_MODEL_NAME,      WSC_ID_MODEL_NUMBER,    WSC_ID_SERIAL_NUMBER,   WSC_ID_PRIM_DEV_TYPE,
    WSC_ID_DEVICE_NAME,  WSC_ID_RF_BAND,         WSC_ID_ASSOC_STATE,     WSC_ID_CONFIG_ERROR,    WSC_ID_DEVICE_PWD_ID,
    WSC_ID_OS_VERSION,   WSC_ID_AUTHENTICATOR,
};
constexpr u16 kM2D[] = {
    WSC_ID_VERSION,         WSC_ID_MSG_TYPE,        WSC_ID_ENROLLEE_NONCE,  WSC_ID_REGISTRAR_NONCE, WSC_ID_UUID_R,
    WSC_ID_AUTH_TYPE_FLAGS, WSC_ID_ENCR_TYPE_FLAGS, WSC_ID_CONN_TYPE_FLAGS, WSC_ID_CONFIG_METHODS,  WSC_ID_MANUFACTURER,
    WSC_ID_MODEL_NAME,      WSC_ID_MODEL_NUMBER,    WSC_ID_SERIAL_NUMBER,   WSC_ID_PRIM_DEV_TYPE,   WSC_ID_DEVICE_NAME,
    WSC_ID_RF_BAND,         WSC_ID_ASSOC_STATE,     WSC_ID_CONFIG_ERROR,    WSC_ID_OS_VERSION,
};
constexpr u16 kM3[] = {WSC_ID_VERSION, WSC_ID_MSG_TYPE, WSC_ID_REGISTRAR_NONCE,
                       WSC_ID_E_HASH1, WSC_ID_E_HASH2,  WSC_ID_AUTHENTICATOR};
constexpr u16 kM4[] = {WSC_ID_VERSION, WSC_ID_MSG_TYPE,      WSC_ID_ENROLLEE_NONCE, WSC_ID_R_HASH1,
                       WSC_ID_R_HASH2, WSC_ID_ENCR_SETTINGS, WSC_ID_AUTHENTICATOR};
constexpr u16 kToRegistrar[] = {WSC_ID_VERSION, WSC_ID_MSG_TYPE, WSC_ID_REGISTRAR_NONCE, WSC_ID_ENCR_SETTINGS,
                                WSC_ID_AUTHENTICATOR};
constexpr u16 kToEnrollee[] = {WSC_ID_VERSION, WSC_ID_MSG_TYPE, WSC_ID_ENROLLEE_NONCE, WSC_ID_ENCR_SETTINGS,
                               WSC_ID_AUTHENTICATOR};
constexpr u16 kAckAttributes[] = {WSC_ID_VERSION, WSC_ID_MSG_TYPE, WSC_ID_ENROLLEE_NONCE, WSC_ID_REGISTRAR_NONCE};
constexpr u16 kNackAttributes[] = {WSC_ID_VERSION, WSC_ID_MSG_TYPE, WSC_ID_ENROLLEE_NONCE, WSC_ID_REGISTRAR_NONCE,
                                   WSC_ID_CONFIG_ERROR};

constexpr MESSAGE M1{WSC_MSG_M1, "M1", true, true, 0, kM1};
constexpr MESSAGE M2{WSC_MSG_M2, "M2", false, true, 0, kM2};
constexpr MESSAGE M2D{WSC_MSG_M2D, "M2D", false, false, 0, kM2D};
constexpr MESSAGE M3{WSC_MSG_M3, "M3", true, true, 0, kM3};
constexpr MESSAGE M4{WSC_MSG_M4, "M4", false, true, 512, kM4};
constexpr MESSAGE M5{WSC_MSG_M5, "M5", true, true, 512, kToRegistrar};
constexpr MESSAGE M6{WSC_MSG_M6, "M6", false, true, 512, kToEnrollee};
constexpr MESSAGE M7{WSC_MSG_M7, "M7", true, false, 1024, kToRegistrar};
constexpr MESSAGE M8{WSC_MSG_M8, "M8", false, false, 1024, kToEnrollee};
constexpr MESSAGE DONE{WSC_MSG_WSC_DONE, "DONE", true, false, 0, kAckAttributes};
constexpr MESSAGE ACK{WSC_MSG_WSC_ACK, "ACK", true, false, 0, kAckAttributes};
constexpr MESSAGE NACK{WSC_MSG_WSC_NACK, "NACK", true, false, 0, kNackAttributes};

// --- where RegData stores each attribute -----------------------------------------------------------------------------
struct FIELD {
    u16 id;
    u16 at, len;
    bool is_text;
};
constexpr FIELD kDeviceFields[] = {
    {WSC_ID_VERSION, offsetof(WSC_DEV_INFO, Version), 1},
    {WSC_ID_UUID_E, offsetof(WSC_DEV_INFO, Uuid), 16},
    {WSC_ID_UUID_R, offsetof(WSC_DEV_INFO, Uuid), 16},
    {WSC_ID_MAC_ADDR, offsetof(WSC_DEV_INFO, MacAddr), ADDR_LEN},
    {WSC_ID_DEVICE_NAME, offsetof(WSC_DEV_INFO, DeviceName), 32, true},
    {WSC_ID_PRIM_DEV_TYPE, offsetof(WSC_DEV_INFO, PriDeviceType), 8},
    {WSC_ID_AUTH_TYPE_FLAGS, offsetof(WSC_DEV_INFO, AuthTypeFlags), 2},
    {WSC_ID_ENCR_TYPE_FLAGS, offsetof(WSC_DEV_INFO, EncrTypeFlags), 2},
    {WSC_ID_CONN_TYPE_FLAGS, offsetof(WSC_DEV_INFO, ConnTypeFlags), 1},
    {WSC_ID_CONFIG_METHODS, offsetof(WSC_DEV_INFO, ConfigMethods), 2},
    {WSC_ID_SC_STATE, offsetof(WSC_DEV_INFO, ScState), 1},
    {WSC_ID_MANUFACTURER, offsetof(WSC_DEV_INFO, Manufacturer), 64, true},
    {WSC_ID_MODEL_NAME, offsetof(WSC_DEV_INFO, ModelName), 32, true},
    {WSC_ID_MODEL_NUMBER, offsetof(WSC_DEV_INFO, ModelNumber), 32, true},
    {WSC_ID_SERIAL_NUMBER, offsetof(WSC_DEV_INFO, SerialNumber), 32, true},
    {WSC_ID_RF_BAND, offsetof(WSC_DEV_INFO, RfBand), 1},
    {WSC_ID_OS_VERSION, offsetof(WSC_DEV_INFO, OsVersion), 4},
    {WSC_ID_ASSOC_STATE, offsetof(WSC_DEV_INFO, AssocState), 2},
    {WSC_ID_DEVICE_PWD_ID, offsetof(WSC_DEV_INFO, DevPwdId), 2},
    {WSC_ID_CONFIG_ERROR, offsetof(WSC_DEV_INFO, ConfigError), 2},
};
constexpr FIELD kExchangeFields[] = {
    {WSC_ID_ENROLLEE_NONCE, offsetof(WSC_REG_DATA, EnrolleeNonce), WSC_NONCE_LEN},
    {WSC_ID_REGISTRAR_NONCE, offsetof(WSC_REG_DATA, RegistrarNonce), WSC_NONCE_LEN},
    {WSC_ID_E_HASH1, offsetof(WSC_REG_DATA, EHash1), 32},
    {WSC_ID_E_HASH2, offsetof(WSC_REG_DATA, EHash2), 32},
    {WSC_ID_R_HASH1, offsetof(WSC_REG_DATA, RHash1), 32},
    {WSC_ID_R_HASH2, offsetof(WSC_REG_DATA, RHash2), 32},
};
constexpr FIELD kKeyOfEnrollee{WSC_ID_PUBLIC_KEY, offsetof(WSC_REG_DATA, Pke), WSC_PUBLIC_KEY_LEN};
constexpr FIELD kKeyOfRegistrar{WSC_ID_PUBLIC_KEY, offsetof(WSC_REG_DATA, Pkr), WSC_PUBLIC_KEY_LEN};

struct FIELD_STORAGE {
    const FIELD *field; // null: RegData has no field for the attribute
    u8 *bytes;
};
FIELD_STORAGE find_attribute_storage(WSC_REG_DATA *data, WSC_DEV_INFO *sender, const MESSAGE &message, u16 id)
{
    u8 *const exchange = reinterpret_cast<u8 *>(data);
    if (id == WSC_ID_PUBLIC_KEY) {
        const FIELD &key = message.by_enrollee ? kKeyOfEnrollee : kKeyOfRegistrar;
        return {&key, exchange + key.at};
    }
    for (const FIELD &field : kExchangeFields)
        if (field.id == id)
            return {&field, exchange + field.at};
    for (const FIELD &field : kDeviceFields)
        if (field.id == id)
            return {&field, reinterpret_cast<u8 *>(sender) + field.at};
    return {};
}

// --- authenticators and hashes ---------------------------------------------------------------------------------------
void compute_auth_key_hmac(const WSC_REG_DATA &data, std::initializer_list<std::span<const u8>> parts,
                           u8 (&code)[SHA256_DIGEST_SIZE])
{
    HMAC_KEY<SHA256_CTX> key;
    init_hmac(&key, data.AuthKey, sizeof data.AuthKey);
    SHA256_CTX message = key.inner;
    for (const std::span<const u8> part : parts)
        VS_SHA256_Append(&message, part.data(), u32(part.size()));
    finish_hmac(key, &message, code);
}

std::span<const u8> stored_message(const WSC_MSG_BUF &message) { return {message.Data, message.Length}; }

void store_wps_message(WSC_MSG_BUF *buffer, std::span<const u8> message)
{
    buffer->Length = u32(std::min(message.size(), sizeof buffer->Data));
    os_move_mem(buffer->Data, message.data(), buffer->Length);
}

// Computes the hash by which a peer proves that it knows one half of the PIN. The receiver can check the hash as soon
// as it has the secret nonce, which follows in a later message.
void hash_pin_half(const WSC_REG_DATA &data, const u8 (&nonce)[WSC_NONCE_LEN], const u8 (&psk)[16], u8 (&code)[32])
{
    compute_auth_key_hmac(data, {nonce, psk, data.Pke, data.Pkr}, code);
}

void fill_random(VSMP_ADAPTER *pAd, std::span<u8> bytes)
{
    for (u8 &byte : bytes)
        byte = RandomByte(pAd);
}

// Generates our nonce for this WPS exchange. The peer repeats the nonce in its messages, and WscCheckNonce() compares
// it.
void make_own_nonce(VSMP_ADAPTER *pAd, WSC_REG_DATA *data, u8 (&nonce)[WSC_NONCE_LEN])
{
    fill_random(pAd, nonce);
    os_move_mem(data->SelfNonce, nonce, sizeof nonce);
}

// --- building messages -----------------------------------------------------------------------------------------------
using SETTINGS = void (*)(VSMP_ADAPTER *, WSC_CTRL *, WSC_WRITER *);

void append_encrypted_settings(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, SETTINGS settings, WSC_WRITER *out)
{
    u8 plain[256], value[IV_LEN + sizeof plain + AES_BLOCK_SIZE], code[SHA256_DIGEST_SIZE];
    WSC_WRITER inner{plain};
    settings(pAd, wsc, &inner);
    compute_auth_key_hmac(wsc->RegData, {inner.written()}, code);
    AppendWSCTLV(&inner, WSC_ID_KEY_WRAP_AUTH, code, MAC_LEN);
    fill_random(pAd, {value, IV_LEN});
    u32 len = sizeof value - IV_LEN;
    AES_CBC_Encrypt(plain, inner.len, wsc->RegData.KeyWrapKey, sizeof wsc->RegData.KeyWrapKey, value, IV_LEN,
                    value + IV_LEN, &len);
    os_zero_mem(plain, sizeof plain);
    AppendWSCTLV(out, WSC_ID_ENCR_SETTINGS, value, IV_LEN + len);
}

void append_message_attribute(WSC_CTRL *wsc, const MESSAGE &message, u16 id, WSC_WRITER *out)
{
    WSC_DEV_INFO &self = wsc->RegData.SelfInfo;
    if (id == WSC_ID_MSG_TYPE) {
        append_number_attribute(out, id, message.type);
    } else if (id == WSC_ID_CONFIG_METHODS && message.type != WSC_MSG_M2D) {
        append_number_attribute(out, id, wsc->bEnableWpsV2 ? wsc->WscConfigMethods : u8(wsc->WscConfigMethods));
    } else if (id == WSC_ID_CONFIG_ERROR && message.type == WSC_MSG_M1) {
        append_number_attribute(out, id, 0);
    } else if (id == WSC_ID_CONFIG_ERROR && message.type == WSC_MSG_WSC_NACK) {
        // A NACK contains the error in network order. M2 and M2D contain it in host order, because peers expect that.
        append_number_attribute(out, id, self.ConfigError);
    } else {
        const auto [field, bytes] = find_attribute_storage(&wsc->RegData, &self, message, id);
        if (field->is_text)
            append_text_attribute(out, id, {reinterpret_cast<const char *>(bytes), field->len});
        else
            AppendWSCTLV(out, id, bytes, field->len);
    }
}

u32 build_wps_message(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, const MESSAGE &message, std::span<u8> room,
                      SETTINGS settings = nullptr)
{
    WSC_REG_DATA &data = wsc->RegData;
    WSC_WRITER out{room};
    bool is_sealed = false;
    for (const u16 id : message.attributes)
        if (id == WSC_ID_AUTHENTICATOR)
            is_sealed = true;
        else if (id == WSC_ID_ENCR_SETTINGS)
            append_encrypted_settings(pAd, wsc, settings, &out);
        else
            append_message_attribute(wsc, message, id, &out);
    if (wsc->bEnableWpsV2) {
        WscGenV2Msg(wsc, nullptr, &out);
        append_user_defined_attribute(wsc, &out);
        if (message.type == WSC_MSG_M1) // older registrars expect the user-defined attribute twice in M1
            append_user_defined_attribute(wsc, &out);
    }
    if (is_sealed) {
        u8 code[SHA256_DIGEST_SIZE];
        compute_auth_key_hmac(data, {stored_message(data.LastRx), out.written()}, code);
        AppendWSCTLV(&out, WSC_ID_AUTHENTICATOR, code, MAC_LEN);
    }
    wsc->EapolRetryCount = 0;
    return out.overflow ? 0 : out.len;
}

u32 build_and_store_wps_message(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, const MESSAGE &message, std::span<u8> room,
                                SETTINGS settings = nullptr)
{
    const u32 len = build_wps_message(pAd, wsc, message, room, settings);
    store_wps_message(&wsc->RegData.LastTx, room.first(len));
    return len;
}

template <u16 ID, auto Nonce>
void append_secret_nonce(VSMP_ADAPTER *, WSC_CTRL *wsc, WSC_WRITER *out)
{
    AppendWSCTLV(out, ID, wsc->RegData.*Nonce, WSC_NONCE_LEN);
}

// --- credentials -----------------------------------------------------------------------------------------------------
enum : u16 { WPA2PSK = 0x20, WPAPSK_WPA2PSK = 0x22, AES = 0x08, TKIP_AES = 0x0C };

// Replaces a mixed WPA/WPA2 mode by WPA2-PSK, and mixed TKIP/AES by AES, because some peers don't support mixed modes.
void replace_mixed_security_modes(WSC_CREDENTIAL *credential)
{
    if (credential->AuthType == WPAPSK_WPA2PSK)
        credential->AuthType = WPA2PSK;
    if (credential->EncrType == TKIP_AES)
        credential->EncrType = AES;
}

void append_credential_security(const WSC_CREDENTIAL &credential, WSC_WRITER *out)
{
    append_number_attribute(out, WSC_ID_AUTH_TYPE, credential.AuthType);
    append_number_attribute(out, WSC_ID_ENCR_TYPE, credential.EncrType);
    append_number_attribute(out, WSC_ID_NETWORK_KEY_INDEX, credential.KeyIndex);
    AppendWSCTLV(out, WSC_ID_NETWORK_KEY, credential.Key, credential.KeyLength);
}

// Appends the encrypted settings of M7: the enrollee's second secret nonce, and the network settings if the interface
// is a BSS.
void append_m7_settings(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, WSC_WRITER *out)
{
    append_secret_nonce<WSC_ID_E_SNONCE2, &WSC_REG_DATA::Es2>(pAd, wsc, out);
    if (is_link(*wsc))
        return;
    WscCreateProfileFromCfg(pAd, WSC_PROFILE_FOR_M7, wsc, &wsc->WscProfile);
    WSC_CREDENTIAL credential = wsc->WscProfile.Profile[0];
    if (wsc->RegData.PeerInfo.Version2 == 0)
        replace_mixed_security_modes(&credential);
    AppendWSCTLV(out, WSC_ID_SSID, credential.Ssid, credential.SsidLength);
    AppendWSCTLV(out, WSC_ID_MAC_ADDR, credential.MacAddr, ADDR_LEN);
    append_credential_security(credential, out);
}

void create_and_append_m8_credential(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, WSC_WRITER *out)
{
    u8 bytes[256];
    WSC_WRITER inner{bytes};
    WscCreateProfileFromCfg(pAd, WSC_PROFILE_FOR_M8, wsc, &wsc->WscProfile);
    WSC_CREDENTIAL credential = wsc->WscProfile.Profile[0];
    replace_mixed_security_modes(&credential);
    append_number_attribute(&inner, WSC_ID_NETWORK_INDEX, 1);
    AppendWSCTLV(&inner, WSC_ID_SSID, credential.Ssid, credential.SsidLength);
    append_credential_security(credential, &inner);
    AppendWSCTLV(&inner, WSC_ID_MAC_ADDR, credential.MacAddr, ADDR_LEN);
    AppendWSCTLV(out, WSC_ID_CREDENTIAL, bytes, inner.len);
    os_zero_mem(bytes, sizeof bytes);
}

// --- reading messages ------------------------------------------------------------------------------------------------
struct READ_RESULT {
    // Bit n: element n of MESSAGE::attributes is missing, invalid or present twice. Always 0 if MESSAGE::is_strict is
    // false: such a message is not refused for this reason.
    u32 missing;
    std::span<const u8> settings; // decrypted settings. data() is null: the message had none, or they were invalid
    u8 code[MAC_LEN];
};

std::span<const u8> decrypt_settings(WSC_REG_DATA *data, const MESSAGE &message, std::span<const u8> value)
{
    if (value.size() <= IV_LEN || value.size() > message.settings_max) {
        LOG(LOG_SEC, LOG_ERROR, "ApEncrSettings array size is not enough, require %d\n", u32(value.size()));
        return {};
    }
    constexpr u32 room = sizeof data->ApEncrSettings;
    u32 len = room; // AES_CBC_Decrypt() leaves this value unchanged if it fails
    AES_CBC_Decrypt(value.data() + IV_LEN, u32(value.size()) - IV_LEN, data->KeyWrapKey, sizeof data->KeyWrapKey,
                    value.data(), IV_LEN, data->ApEncrSettings, &len);
    return {len == room ? nullptr : data->ApEncrSettings, len == room ? 0 : len};
}

// Stores the value of an attribute in its field, and shortens a text that is too long. False: nothing was stored,
// because the value is not a text and has the wrong length.
bool store_attribute_value(const FIELD_STORAGE &place, std::span<const u8> value)
{
    const u32 len = std::min<u32>(u32(value.size()), place.field->len);
    if (!place.field->is_text && value.size() != place.field->len)
        return false;
    os_zero_mem(place.bytes, place.field->len);
    os_move_mem(place.bytes, value.data(), len);
    return true;
}

// Logs a message type, version or nonce that differs from the expected one. The message is not refused because of the
// difference.
void log_attribute_difference(const MESSAGE &message, const char *what, std::span<const u8> value,
                              std::span<const u8> own)
{
    if (value.size() != own.size() || !os_equal_mem(value.data(), own.data(), u32(own.size())))
        LOG(LOG_SEC, LOG_TRACE, "ProcessMessage%s --> another %s\n", message.name, what);
}

// Stores the value of an attribute in RegData or in "read". The message type and our own nonce are only compared, not
// stored. False: the attribute is invalid, and counts as missing.
bool read_message_attribute(WSC_REG_DATA *data, const MESSAGE &message, const ATTRIBUTE &attribute, READ_RESULT *read)
{
    const std::span<const u8> value = attribute.value;
    const u16 own_nonce = message.by_enrollee ? WSC_ID_REGISTRAR_NONCE : WSC_ID_ENROLLEE_NONCE;
    if (attribute.type == WSC_ID_MSG_TYPE) {
        log_attribute_difference(message, "type", value, {&message.type, 1});
        return value.size() == 1;
    }
    if (attribute.type == WSC_ID_VERSION)
        log_attribute_difference(message, "version", value, {&data->SelfInfo.Version, 1});
    if (attribute.type == own_nonce) {
        log_attribute_difference(message, "nonce", value, data->SelfNonce);
        return value.size() == WSC_NONCE_LEN;
    }
    if (attribute.type == WSC_ID_ENCR_SETTINGS) {
        read->settings = decrypt_settings(data, message, value);
        return read->settings.data();
    }
    if (attribute.type == WSC_ID_AUTHENTICATOR) {
        if (value.size() == sizeof read->code)
            os_move_mem(read->code, value.data(), sizeof read->code);
        return value.size() == sizeof read->code;
    }
    return store_attribute_value(find_attribute_storage(data, &data->PeerInfo, message, attribute.type), value);
}

void store_peer_wps_version2(WSC_CTRL *wsc, const MESSAGE &message, std::span<const u8> extension)
{
    if (!wsc->bEnableWpsV2 || (message.type != WSC_MSG_M1 && message.type != WSC_MSG_M2))
        return;
    const std::span<const u8> version = WscParseV2SubItem(WSC_V2_VERSION2, extension);
    if (version.empty())
        return;
    wsc->RegData.PeerInfo.Version2 = version[0];
    LOG(LOG_SEC, LOG_TRACE, "ProcessMessage%s --> Version2 = %x\n", message.name, version[0]);
}

READ_RESULT parse_and_store_wps_message(WSC_CTRL *wsc, const MESSAGE &message, std::span<const u8> bytes)
{
    WSC_REG_DATA &data = wsc->RegData;
    READ_RESULT read{.missing = (1u << message.attributes.size()) - 1};
    store_wps_message(&data.LastRx, bytes);
    for (ATTRIBUTE attribute; next_wsc_attribute(bytes, &attribute);) {
        const auto row = std::find(message.attributes.begin(), message.attributes.end(), attribute.type);
        if (row != message.attributes.end())
            read.missing ^= u32(read_message_attribute(&data, message, attribute, &read))
                            << (row - message.attributes.begin());
        else if (attribute.type == WSC_ID_VENDOR_EXT)
            store_peer_wps_version2(wsc, message, attribute.value);
        else if (attribute.type == WSC_ID_PUBLIC_KEY)
            LOG(LOG_SEC, LOG_TRACE, "ProcessMessage%s --> Receive WSC_ID_PUBLIC_KEY!! werid!\n", message.name);
        else
            LOG(LOG_SEC, LOG_TRACE, "ProcessMessage%s --> Unknown IE 0x%04x\n", message.name, attribute.type);
    }
    if (!message.is_strict)
        read.missing = 0;
    return read;
}

// Returns 0 if the authenticator is valid: the sender has the session's AuthKey, and the message is the response to our
// last message. Otherwise returns WSC_ERR_*.
u32 check_authenticator(const WSC_REG_DATA &data, const MESSAGE &message, std::span<const u8> bytes,
                        const READ_RESULT &read)
{
    if (read.missing)
        return WSC_ERR_MISSING_ATTR;
    u8 code[SHA256_DIGEST_SIZE];
    compute_auth_key_hmac(data,
                          {stored_message(data.LastTx),
                           bytes.first(bytes.size() - std::min<std::size_t>(bytes.size(), AUTHENTICATOR_LEN))},
                          code);
    if (os_equal_mem(code, read.code, sizeof read.code))
        return 0;
    char line[48];
    os_format(line, "ProcessMessage%s --> HMAC not match\n", message.name);
    log_mic_mismatch(line, read.code, code);
    return WSC_ERR_AUTHENTICATOR;
}

// The fields of RegData with which the driver checks whether the peer knows one half of the PIN.
struct PIN_HALF {
    u16 nonce; // type of the attribute with the peer's secret nonce
    u8 (WSC_REG_DATA::*psk)[16];
    u8 (WSC_REG_DATA::*hash)[32];
    const char *mismatch;
};

u32 process_message_with_pin_half(WSC_CTRL *wsc, const MESSAGE &message, std::span<const u8> bytes,
                                  const PIN_HALF &half)
{
    WSC_REG_DATA &data = wsc->RegData;
    const READ_RESULT read = parse_and_store_wps_message(wsc, message, bytes);
    u8 nonce[WSC_NONCE_LEN] = {};
    if (read.settings.data())
        WscParseEncrSettings(read.settings, data, half.nonce, nonce);
    else if (message.is_strict)
        return WSC_ERR_MISSING_ATTR;
    u8 hash[32];
    hash_pin_half(data, nonce, data.*half.psk, hash);
    if (os_equal_mem(hash, data.*half.hash, sizeof hash))
        return check_authenticator(data, message, bytes, read);
    LOG(LOG_SEC, LOG_ERROR, half.mismatch);
    if (!message.by_enrollee)
        return WSC_ERR_RHASH;
    data.SelfInfo.ConfigError = WSC_ERR_EHASH;
    return WSC_ERR_EHASH;
}

void store_peer_info(WSC_CTRL *wsc) // copies the peer's device information to WscPeerInfo, which an ioctl reads
{
    const WSC_DEV_INFO &peer = wsc->RegData.PeerInfo;
    WSC_PEER_INFO &info = wsc->WscPeerInfo;
    os_move_mem(info.DeviceName, peer.DeviceName, sizeof info.DeviceName);
    os_move_mem(info.Manufacturer, peer.Manufacturer, sizeof info.Manufacturer);
    os_move_mem(info.ModelName, peer.ModelName, sizeof info.ModelName);
    os_move_mem(info.ModelNumber, peer.ModelNumber, sizeof info.ModelNumber);
    os_move_mem(info.SerialNumber, peer.SerialNumber, sizeof info.SerialNumber);
    os_move_mem(info.MacAddr, peer.MacAddr, sizeof info.MacAddr);
}

// Copies the device password ID from the peer's M1 to SelfInfo, so that M2 contains the same ID. IDs other than those
// of PIN and push button are ignored.
void adopt_peer_password_id(WSC_REG_DATA *data)
{
    const be16 own = std::bit_cast<be16>(data->SelfInfo.DevPwdId), asked = std::bit_cast<be16>(data->PeerInfo.DevPwdId);
    LOG(LOG_SEC, LOG_TRACE, "   WPS Registrar DPID %04x\n", u16(own));
    const bool is_known = asked == WSC_DPID_PIN || asked == WSC_DPID_PBC;
    LOG(LOG_SEC, LOG_TRACE, "Rx WPS           DPID %s\n",
        asked == WSC_DPID_PIN ? "PIN"
        : is_known            ? "PBC"
                              : "unsupport");
    if (is_known)
        os_move_mem(data->SelfInfo.DevPwdId, data->PeerInfo.DevPwdId, sizeof data->SelfInfo.DevPwdId);
}

} // namespace

// --- M1, M2 and M2D: device information and public keys --------------------------------------------------------------
u32 BuildMessageM1(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    WSC_REG_DATA &data = wsc->RegData;
    const WDEV &own = is_link(*wsc) ? pAd->ApCfg.ApCliTab[wsc_interface_index(*wsc)].wdev
                                    : pAd->ApCfg.MBSSID[wsc_interface_index(*wsc)].wdev;
    os_move_mem(data.SelfInfo.MacAddr, own.if_addr, ADDR_LEN);
    os_move_mem(data.SelfInfo.Uuid, wsc->Wsc_Uuid_E, sizeof data.SelfInfo.Uuid);
    data.SelfInfo.ScState = wsc->WscConfStatus;
    const be16 password_id = accepts_pbc_registrar(*wsc) ? WSC_DPID_PBC : WSC_DPID_PIN;
    os_move_mem(data.SelfInfo.DevPwdId, password_id.byte, sizeof data.SelfInfo.DevPwdId);
    fill_random(pAd, data.Es1);
    fill_random(pAd, data.Es2);
    make_own_nonce(pAd, &data, data.EnrolleeNonce);
    return build_and_store_wps_message(pAd, wsc, M1, room);
}

u32 ProcessMessageM1(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<const u8> message)
{
    WSC_REG_DATA &data = wsc->RegData;
    data.PeerInfo.Version2 = 0;
    data.ReComputePke = TRUE; // Pke contains the peer's public key from now on. Our next M1 needs a new key pair
    if (parse_and_store_wps_message(wsc, M1, message).missing)
        return WSC_ERR_MISSING_ATTR;
    store_peer_info(wsc);
    adopt_peer_password_id(&data);
    return make_dh_key_pair(pAd, &data, data.Pkr) ? 0u : WSC_ERR_AUTHENTICATOR;
}

bool peer_uses_pin(const WSC_CTRL &wsc) { return std::bit_cast<be16>(wsc.RegData.PeerInfo.DevPwdId) != WSC_DPID_PBC; }

u32 BuildMessageM2(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    WSC_REG_DATA &data = wsc->RegData;
    if (!make_shared_secret(pAd, &data, data.Pke))
        return 0;
    fill_random(pAd, data.Es1);
    fill_random(pAd, data.Es2);
    make_own_nonce(pAd, &data, data.RegistrarNonce);
    derive_session_keys(&data, data.PeerInfo.MacAddr);
    return build_and_store_wps_message(pAd, wsc, M2, room);
}

u32 ProcessMessageM2(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<const u8> message)
{
    WSC_REG_DATA &data = wsc->RegData;
    data.PeerInfo.Version2 = 0;
    const READ_RESULT read = parse_and_store_wps_message(wsc, M2, message);
    if (read.missing)
        return WSC_ERR_MISSING_ATTR;
    store_peer_info(wsc);
    if (!make_shared_secret(pAd, &data, data.Pkr))
        return WSC_ERR_AUTHENTICATOR;
    derive_session_keys(&data, data.SelfInfo.MacAddr);
    return check_authenticator(data, M2, message, read);
}

u32 BuildMessageM2D(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    make_own_nonce(pAd, &wsc->RegData, wsc->RegData.RegistrarNonce);
    return build_wps_message(pAd, wsc, M2D, room);
}

u32 ProcessMessageM2D(VSMP_ADAPTER *, WSC_CTRL *wsc, std::span<const u8> message)
{
    parse_and_store_wps_message(wsc, M2D, message);
    return 0;
}

// --- M3 to M6: hashes and secret nonces, by which both peers prove that they know the PIN ----------------------------
u32 BuildMessageM3(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    WSC_REG_DATA &data = wsc->RegData;
    WscGenPSK1(data, data.Psk1);
    WscGenPSK2(data, data.Psk2);
    hash_pin_half(data, data.Es1, data.Psk1, data.EHash1);
    hash_pin_half(data, data.Es2, data.Psk2, data.EHash2);
    return build_and_store_wps_message(pAd, wsc, M3, room);
}

u32 ProcessMessageM3(VSMP_ADAPTER *, WSC_CTRL *wsc, std::span<const u8> message)
{
    return check_authenticator(wsc->RegData, M3, message, parse_and_store_wps_message(wsc, M3, message));
}

u32 BuildMessageM4(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    WSC_REG_DATA &data = wsc->RegData;
    WscGenPSK1(data, data.Psk1);
    WscGenPSK2(data, data.Psk2);
    hash_pin_half(data, data.Es1, data.Psk1, data.RHash1);
    hash_pin_half(data, data.Es2, data.Psk2, data.RHash2);
    return build_and_store_wps_message(pAd, wsc, M4, room, append_secret_nonce<WSC_ID_R_SNONCE1, &WSC_REG_DATA::Es1>);
}

u32 ProcessMessageM4(VSMP_ADAPTER *, WSC_CTRL *wsc, std::span<const u8> message)
{
    static constexpr PIN_HALF first{WSC_ID_R_SNONCE1, &WSC_REG_DATA::Psk1, &WSC_REG_DATA::RHash1,
                                    "ProcessMessageM4 --> RHash1 not matched\n"};
    return process_message_with_pin_half(wsc, M4, message, first);
}

u32 BuildMessageM5(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    return build_and_store_wps_message(pAd, wsc, M5, room, append_secret_nonce<WSC_ID_E_SNONCE1, &WSC_REG_DATA::Es1>);
}

u32 ProcessMessageM5(VSMP_ADAPTER *, WSC_CTRL *wsc, std::span<const u8> message)
{
    static constexpr PIN_HALF first{WSC_ID_E_SNONCE1, &WSC_REG_DATA::Psk1, &WSC_REG_DATA::EHash1,
                                    "ProcessMessageM5 --> EHash1 not matched\n"};
    return process_message_with_pin_half(wsc, M5, message, first);
}

u32 BuildMessageM6(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    return build_and_store_wps_message(pAd, wsc, M6, room, append_secret_nonce<WSC_ID_R_SNONCE2, &WSC_REG_DATA::Es2>);
}

u32 ProcessMessageM6(VSMP_ADAPTER *, WSC_CTRL *wsc, std::span<const u8> message)
{
    static constexpr PIN_HALF second{WSC_ID_R_SNONCE2, &WSC_REG_DATA::Psk2, &WSC_REG_DATA::RHash2,
                                     "ProcessMessageM6 --> RHash2 not matched\n"};
    return process_message_with_pin_half(wsc, M6, message, second);
}

// --- M7 and M8: the network settings ---------------------------------------------------------------------------------
u32 BuildMessageM7(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    return build_and_store_wps_message(pAd, wsc, M7, room, append_m7_settings);
}

u32 ProcessMessageM7(VSMP_ADAPTER *, WSC_CTRL *wsc, std::span<const u8> message)
{
    static constexpr PIN_HALF second{WSC_ID_E_SNONCE2, &WSC_REG_DATA::Psk2, &WSC_REG_DATA::EHash2,
                                     "ProcessMessageM7 --> EHash2 not matched\n"};
    return process_message_with_pin_half(wsc, M7, message, second);
}

u32 BuildMessageM8(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    return build_and_store_wps_message(pAd, wsc, M8, room, create_and_append_m8_credential);
}

// Checks the authenticator before it stores the credentials. Otherwise a forged M8 could replace the credentials that a
// client link is trying.
u32 ProcessMessageM8(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<const u8> message)
{
    const READ_RESULT read = parse_and_store_wps_message(wsc, M8, message);
    if (!read.settings.data())
        return WSC_ERR_MISSING_ATTR;
    if (const u32 error = check_authenticator(wsc->RegData, M8, message, read))
        return error;
    return WscProcessCredential(pAd, read.settings, wsc) ? 0u : WSC_ERR_NO_CREDENTIAL;
}

// --- acknowledgements ------------------------------------------------------------------------------------------------
u32 BuildMessageDONE(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    return build_wps_message(pAd, wsc, DONE, room);
}
u32 BuildMessageACK(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    return build_wps_message(pAd, wsc, ACK, room);
}
u32 BuildMessageNACK(VSMP_ADAPTER *pAd, WSC_CTRL *wsc, std::span<u8> room)
{
    return build_wps_message(pAd, wsc, NACK, room);
}
