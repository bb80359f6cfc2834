// Reads and writes attributes, the building blocks of all WPS messages and elements. An attribute consists of type and
// length in network order, and the value.
#pragma once

#include "ql_wifi/records/wsc.h"

#include <span>

struct VSMP_ADAPTER;

enum : u16 {
    WSC_ID_AP_CHANNEL = 0x1001,
    WSC_ID_ASSOC_STATE = 0x1002,
    WSC_ID_AUTH_TYPE = 0x1003,
    WSC_ID_AUTH_TYPE_FLAGS = 0x1004,
    WSC_ID_AUTHENTICATOR = 0x1005,
    WSC_ID_CONFIG_METHODS = 0x1008,
    WSC_ID_CONFIG_ERROR = 0x1009,
    WSC_ID_CONN_TYPE_FLAGS = 0x100D,
    WSC_ID_CREDENTIAL = 0x100E,
    WSC_ID_ENCR_TYPE = 0x100F,
    WSC_ID_ENCR_TYPE_FLAGS = 0x1010,
    WSC_ID_DEVICE_NAME = 0x1011,
    WSC_ID_DEVICE_PWD_ID = 0x1012,
    WSC_ID_E_HASH1 = 0x1014,
    WSC_ID_E_HASH2 = 0x1015,
    WSC_ID_E_SNONCE1 = 0x1016,
    WSC_ID_E_SNONCE2 = 0x1017,
    WSC_ID_ENCR_SETTINGS = 0x1018,
    WSC_ID_ENROLLEE_NONCE = 0x101A,
    WSC_ID_KEY_WRAP_AUTH = 0x101E,
    WSC_ID_MAC_ADDR = 0x1020,
    WSC_ID_MANUFACTURER = 0x1021,
    WSC_ID_MSG_TYPE = 0x1022,
    WSC_ID_MODEL_NAME = 0x1023,
    WSC_ID_MODEL_NUMBER = 0x1024,
    WSC_ID_NETWORK_INDEX = 0x1026,
    WSC_ID_NETWORK_KEY = 0x1027,
    WSC_ID_NETWORK_KEY_INDEX = 0x1028,
    WSC_ID_OS_VERSION = 0x102D,
    WSC_ID_PUBLIC_KEY = 0x1032,
    WSC_ID_REGISTRAR_NONCE = 0x1039,
    WSC_ID_REQ_TYPE = 0x103A,
    WSC_ID_RESP_TYPE = 0x103B,
    WSC_ID_RF_BAND = 0x103C,
    WSC_ID_R_HASH1 = 0x103D,
    WSC_ID_R_HASH2 = 0x103E,
    WSC_ID_R_SNONCE1 = 0x103F,
    WSC_ID_R_SNONCE2 = 0x1040,
    WSC_ID_SEL_REGISTRAR = 0x1041,
    WSC_ID_SERIAL_NUMBER = 0x1042,
    WSC_ID_SC_STATE = 0x1044,
    WSC_ID_SSID = 0x1045,
    WSC_ID_UUID_E = 0x1047,
    WSC_ID_UUID_R = 0x1048,
    WSC_ID_VENDOR_EXT = 0x1049,
    WSC_ID_VERSION = 0x104A,
    WSC_ID_SEL_REG_CFG_METHODS = 0x1053,
    WSC_ID_PRIM_DEV_TYPE = 0x1054,
    WSC_ID_AP_SETUP_LOCKED = 0x1057,
};

struct ATTRIBUTE {
    u16 type;
    std::span<const u8> value;
    u32 number() const; // returns the value as a number; only the first 4 bytes count, in network order
};
// Removes the first attribute from "message", and returns it in the second parameter. False: no complete attribute is
// left. An attribute without a value at the end of the message is ignored.
bool next_wsc_attribute(std::span<const u8> &message, ATTRIBUTE *);

// Writes attributes one after the other into the caller's buffer.
struct WSC_WRITER {
    std::span<u8> room;
    u32 len;
    bool overflow; // true: at least one attribute did not fit, and was left out completely
    std::span<const u8> written() const { return room.first(len); }
};
// Appends an attribute. A len of 0 stands for the fixed length of the attribute type. Returns the number of bytes
// written, or 0 if they don't fit.
u32 AppendWSCTLV(WSC_WRITER *, u16 type, const void *value, u32 len);
// Writes the number in network order, with the fixed length of the attribute.
u32 append_number_attribute(WSC_WRITER *, u16 type, u32 value);
u32 append_bytes(WSC_WRITER *, std::span<const u8> attributes); // appends complete attributes unchanged
// Appends the text up to its first 0. If the text is empty, appends zeros in the fixed length of the attribute type.
// These zeros are copied from "text", which must be at least that long.
u32 append_text_attribute(WSC_WRITER *, u16 type, std::span<const char> text);

// --- version 2 -------------------------------------------------------------------------------------------------------
// Appends the vendor extension of WPS version 2. With "selected", the extension lists the stations that the registrar
// waits for, or the broadcast address if the registrar accepts any station.
void WscGenV2Msg(const WSC_CTRL *, const WSC_SELECTED *selected, WSC_WRITER *);
// Appends the attribute that the user has defined (ExtraTag), if any.
void append_user_defined_attribute(const WSC_CTRL *, WSC_WRITER *);
enum : u8 { WSC_V2_VERSION2 = 0, WSC_V2_AUTHORIZED_MACS = 1 };
// Returns the value of the item "id", or an empty span if the extension has no such item. "extension" begins with the
// vendor ID.
std::span<const u8> WscParseV2SubItem(u8 id, std::span<const u8> extension);

// --- encrypted settings ----------------------------------------------------------------------------------------------
// Logs "line" and both MICs, of 8 bytes each.
void log_mic_mismatch(const char *line, const u8 *received, const u8 *calculated);
// Reads the secret nonce with this attribute type. The nonce stays unchanged if the settings have none.
void WscParseEncrSettings(std::span<const u8> plain, const WSC_REG_DATA &, u16 type, u8 (&nonce)[WSC_NONCE_LEN]);
// Stores the credentials in WscProfile. False: the credentials are invalid, and WscProfile is empty.
bool WscProcessCredential(VSMP_ADAPTER *, std::span<const u8> plain, WSC_CTRL *);
