#include "ql_wifi/embedded/common/wps/wsc_xml.h"

#include "ql_wifi/embedded/common/profile/profile_file.h"
#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_config.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace {

constexpr std::string_view kTemplate = R"(<?xml version="1.0"?>
<wirelessProfile>
	<config>
		<configId>CFG_GUID</configId>
		<configAuthorId>CFG_AP_GUID</configAuthorId>
		<configAuthor>Vesnor WPS AP</configAuthor>
	</config>
	<ssid xml:space="preserve">CFG_SSID</ssid>
	<connectionType>ESS</connectionType>
	<channel2Dot4>0</channel2Dot4>
	<channel5Dot0>0</channel5Dot0>
	<primaryProfile>
		<authentication>CFG_AUTH</authentication>
		<encryption>CFG_ENCR</encryption>
		<networkKey xml:space="preserve">CFG_KEY</networkKey>
		<keyProvidedAutomatically>0</keyProvidedAutomatically>
		<ieee802Dot1xEnabled>0</ieee802Dot1xEnabled>
	</primaryProfile>
</wirelessProfile>
)";
constexpr std::string_view kKeyLine = "\t\t<networkKey xml:space=\"preserve\">CFG_KEY</networkKey>\n";
constexpr u32 FILE_MAX = PROFILE_TEXT_SIZE; // bytes; a file is only read if it is smaller

struct TYPE_TEXT {
    std::string_view text;
    u16 type;
};
constexpr TYPE_TEXT kAuth[] = {
    {"open", 0x01}, {"shared", 0x04}, {"WPA", 0x08}, {"WPA2", 0x10}, {"WPAPSK", 0x02}, {"WPA2PSK", 0x20},
};
constexpr u16 NO_ENCRYPTION = 1;
constexpr TYPE_TEXT kEncr[] = {{"none", NO_ENCRYPTION}, {"WEP", 2}, {"TKIP", 4}, {"AES", 8}};

struct ENTITY {
    char character;
    std::string_view text;
};
constexpr ENTITY kEntities[] = {{'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}, {'"', "&quot;"}, {'\'', "&apos;"}};

// --- writing the file ------------------------------------------------------------------------------------------------
constexpr u32 XML_ENTITY_LEN_MAX = 6; // length of the longest XML entity, such as "&quot;" for one character
constexpr u32 WRITTEN_MAX = u32(kTemplate.size()) + XML_ENTITY_LEN_MAX * (SSID_LEN_MAX + 64) + 2 * 36 + 2 * 8;

char *append_xml_text(char *to, std::string_view text) { return std::copy(text.begin(), text.end(), to); }

char *append_xml_escaped(char *to, std::string_view text)
{
    for (const char c : text) {
        const ENTITY *entity =
            std::find_if(std::begin(kEntities), std::end(kEntities), [c](const ENTITY &e) { return e.character == c; });
        to = entity == std::end(kEntities) ? append_xml_text(to, {&c, 1}) : append_xml_text(to, entity->text);
    }
    return to;
}

std::string_view find_type_text(std::span<const TYPE_TEXT> texts, u16 type, const char *line)
{
    for (const TYPE_TEXT &row : texts)
        if (row.type == type)
            return row.text;
    LOG(LOG_CFG, LOG_ERROR, line, "WscWriteProfileToUfdFile", type);
    return {};
}

bool write_xml_file(const char *path, const char *text, u32 len)
{
    OS_FILE file;
    if (os_file_open(&file, path, OS_FILE_DUMP, FILE_MODE_OWNER_ONLY) != 0) {
        LOG(LOG_CFG, LOG_ERROR, "--> %s: Error opening file %s\n", "WscWriteProfileToUfdFile", path);
        return false;
    }
    const s32 written = os_file_write(&file, text, len);
    return os_file_close(&file) == 0 && written == s32(len);
}

// --- reading the file ------------------------------------------------------------------------------------------------
// Returns the text between an opening and a closing tag. The opening tag may have attributes. If one of the tags is
// missing, logs this and returns an empty text.
std::string_view find_xml_element_text(const char *who, const char *text, const char *open, const char *close)
{
    const char *begin = std::strstr(text, open);
    begin = begin ? std::strchr(begin + std::strlen(open) - 1, '>') : nullptr;
    const char *end = begin ? std::strstr(begin, close) : nullptr;
    if (!end) {
        LOG(LOG_CFG, LOG_ERROR, "%s: missing %s\n", who, begin ? close : open);
        return {};
    }
    return {begin + 1, std::size_t(end - begin - 1)};
}

// Replaces the XML entities in a text by their characters. Returns the length of the result, or 0 if it does not fit.
template <class Char, std::size_t Room>
u32 unescape_xml(std::string_view text, Char (&out)[Room])
{
    u32 len = 0;
    os_zero_mem(out, Room);
    while (!text.empty()) {
        if (len == Room)
            return 0;
        const ENTITY *entity = std::find_if(std::begin(kEntities), std::end(kEntities),
                                            [text](const ENTITY &e) { return text.starts_with(e.text); });
        const bool is_entity = entity != std::end(kEntities);
        out[len++] = Char(is_entity ? entity->character : text[0]);
        text.remove_prefix(is_entity ? entity->text.size() : 1);
    }
    return len;
}

bool read_xml_security_type(const char *who, const char *text, std::span<const TYPE_TEXT> texts, const char *open,
                            const char *close, u16 *type)
{
    const std::string_view name = find_xml_element_text(who, text, open, close);
    for (const TYPE_TEXT &row : texts)
        if (row.text == name) {
            *type = row.type;
            return true;
        }
    if (!name.empty())
        LOG(LOG_CFG, LOG_ERROR, "%s: missing %s\n", who, open);
    return false;
}

bool read_xml_credential(const char *text, WSC_CREDENTIAL *credential)
{
    if (!WscPassXmlDeclare(&text) || !WscGetXmlSSID(text, credential) || !WscGetXmlAuth(text, &credential->AuthType) ||
        !WscGetXmlEncr(text, &credential->EncrType) || !WscGetXmlKey(text, credential->Key, &credential->KeyLength))
        return false;
    WscGetXmlKeyIndex(text, &credential->KeyIndex); // the key index is optional
    return true;
}

bool read_credential_file(VSMP_ADAPTER *pAd, const char *path, WSC_CREDENTIAL *credential)
{
    constexpr const char *who = "WscReadProfileFromUfdFile";
    OS_FILE file;
    if (os_file_open(&file, path, OS_FILE_RDONLY, 0) != 0) {
        LOG(LOG_CFG, LOG_ERROR, "--> %s: Error opening file %s\n", who, path);
        return false;
    }
    const u32 len = u32(std::min<u64>(file.size, FILE_MAX));
    const SecretText text(pAd, len + 1);
    if (!text)
        LOG(LOG_CFG, LOG_ERROR, "pXmlData mem alloc fail. (fileLen = %d)\n", len);
    const bool is_whole = text && file.size < FILE_MAX && os_file_read(&file, text, len) == s32(len);
    os_file_close(&file);
    if (text && !is_whole)
        LOG(LOG_CFG, LOG_ERROR, "VsmpOSFileRead fail, fileLen = %d\n", len);
    return is_whole && read_xml_credential(text, credential);
}

} // namespace

bool WscWriteProfileToUfdFile(VSMP_ADAPTER *pAd, u32 apidx, const char *path)
{
    if (!path) {
        LOG(LOG_CFG, LOG_ERROR, "--> %s: pUfdFileName is NULL\n", __func__);
        return false;
    }
    WSC_CTRL &wsc = pAd->ApCfg.MBSSID[apidx].WscControl;
    WscApplyPendingSettings(pAd, &wsc);
    WscCreateProfileFromCfg(pAd, WSC_PROFILE_FOR_FILE, &wsc, &wsc.WscProfile);
    const WSC_CREDENTIAL &network = wsc.WscProfile.Profile[0];
    const std::string_view auth = find_type_text(kAuth, network.AuthType, "--> %s: Unknow Auth Type(=%x)\n");
    const std::string_view encr = find_type_text(kEncr, network.EncrType, "--> %s: Unknow Encr Type(=%x)\n");
    const SecretText text(pAd, WRITTEN_MAX);
    if (auth.empty() || encr.empty() || !text)
        return false;

    u8 uuid[16];
    char uuid_text[37];
    WscGenerateUUID(pAd, uuid, uuid_text, apidx, TRUE, FALSE);
    const std::string_view key{reinterpret_cast<const char *>(network.Key), network.KeyLength};
    const struct {
        std::string_view name, value;
    } fields[] = {
        {"CFG_GUID", uuid_text},
        {"CFG_AP_GUID", {wsc.Wsc_Uuid_Str, strnlen(wsc.Wsc_Uuid_Str, 36)}},
        {"CFG_SSID", {network.Ssid, network.SsidLength}},
        {"CFG_AUTH", auth},
        {"CFG_ENCR", encr},
        {"CFG_KEY", key},
    };
    char *to = text;
    std::string_view rest = kTemplate;
    for (const auto &field : fields) {
        if (field.name == "CFG_KEY" && network.EncrType == NO_ENCRYPTION) {
            const std::size_t line = rest.find(kKeyLine);
            to = append_xml_text(to, rest.substr(0, line));
            rest.remove_prefix(line + kKeyLine.size());
            break;
        }
        const std::size_t at = rest.find(field.name);
        to = append_xml_escaped(append_xml_text(to, rest.substr(0, at)), field.value);
        rest.remove_prefix(at + field.name.size());
    }
    to = append_xml_text(to, rest);
    return write_xml_file(path, text, u32(to - text));
}

bool WscReadProfileFromUfdFile(VSMP_ADAPTER *pAd, u32 apidx, const char *path)
{
    if (!path) {
        LOG(LOG_CFG, LOG_ERROR, "--> %s: pUfdFileName is NULL\n", __func__);
        return false;
    }
    WSC_CREDENTIAL network;
    os_zero_mem(&network, sizeof network);
    const bool good = read_credential_file(pAd, path, &network) && has_required_wpa_key(network);
    if (good) {
        WSC_CTRL &wsc = pAd->ApCfg.MBSSID[apidx].WscControl;
        wsc.WscProfile.Profile[0] = network;
        LOG(LOG_CFG, LOG_TRACE, "WscReadProfileFromUfdFile OK\n");
        WscWriteConfToPortCfg(pAd, &wsc, &network);
        WscQueueProfileWrite(pAd, apidx);
    }
    os_zero_mem(&network, sizeof network);
    return good;
}

bool WscPassXmlDeclare(const char **text)
{
    if (!std::strstr(*text, "<?xml")) {
        LOG(LOG_CFG, LOG_ERROR, "WscPassXmlDeclare: missing XML Declare <?xml\n");
        return false;
    }
    const char *end = std::strstr(*text, "?>");
    if (!end) {
        LOG(LOG_CFG, LOG_ERROR, "XML syntax error: missing XML Declare ?>\n");
        return false;
    }
    *text = end + 2;
    return true;
}

bool WscGetXmlSSID(const char *text, WSC_CREDENTIAL *credential)
{
    credential->SsidLength = unescape_xml(find_xml_element_text(__func__, text, "<ssid", "</ssid>"), credential->Ssid);
    if (credential->SsidLength)
        LOG(LOG_CFG, LOG_TRACE, "SSID = %.*s(%d)\n", credential->SsidLength, credential->Ssid, credential->SsidLength);
    return credential->SsidLength != 0;
}

bool WscGetXmlAuth(const char *text, u16 *auth_type)
{
    const bool found =
        read_xml_security_type(__func__, text, kAuth, "<authentication>", "</authentication>", auth_type);
    if (found)
        LOG(LOG_CFG, LOG_TRACE, "Credential.AuthType = 0x%04x\n", *auth_type);
    return found;
}

bool WscGetXmlEncr(const char *text, u16 *encry_type)
{
    const bool found = read_xml_security_type(__func__, text, kEncr, "<encryption>", "</encryption>", encry_type);
    if (found)
        LOG(LOG_CFG, LOG_TRACE, "Credential.EncrType = 0x%04x\n", *encry_type);
    return found;
}

bool WscGetXmlKey(const char *text, u8 (&key)[64], u16 *len) // the key is never logged
{
    *len = u16(unescape_xml(find_xml_element_text(__func__, text, "<networkKey", "</networkKey>"), key));
    return *len >= PASSPHRASE_LEN_MIN;
}

bool WscGetXmlKeyIndex(const char *text, u8 *index)
{
    *index = 1;
    const std::string_view number = find_xml_element_text(__func__, text, "<keyIndex>", "</keyIndex>");
    if (number.empty())
        return false;
    *index = u8(number.back() - '0');
    LOG(LOG_CFG, LOG_TRACE, "pCredential->KeyIndex = %d\n", *index);
    return true;
}
