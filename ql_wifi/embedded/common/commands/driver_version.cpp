#include "ql_wifi/embedded/common/commands/driver_version.h"

#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/adapter.h"
#include "ql_wifi/records/private_commands.h"

#include <span>

// The firmware image for the N9 processor ends with two N9_DESCRIPTION records. The first of them contains the version
// and the build time.
struct N9_DESCRIPTION {
    u8 reserved0[8];
    le16 build;
    u8 version_low, version_high;
    u8 reserved12[4];
    char time[16];
    u8 reserved32[4];
};
WIRE_SIZE(N9_DESCRIPTION, 36);

struct PATCH_DESCRIPTION { // header of a ROM patch
    char time[16];
    u8 reserved16[8];
    char version[4];
};
WIRE_SIZE(PATCH_DESCRIPTION, 28);

static void log_printable(std::span<const char> text)
{
    for (const char c : text)
        if (c >= 0x20 && c <= 0x7E)
            LOG_PIECE(LOG_CFG, LOG_OFF, "%c", c);
    LOG_PIECE(LOG_CFG, LOG_OFF, "\n");
}

static void log_n9_version(const N9_DESCRIPTION &n9)
{
    LOG_PIECE(LOG_CFG, LOG_OFF, "fw version:%d.%d.%02d ", n9.version_high & 0xF0, n9.version_high & 0x0F,
              n9.version_low);
    LOG_PIECE(LOG_CFG, LOG_OFF, "build:%x\n", u16(n9.build));
    LOG_PIECE(LOG_CFG, LOG_OFF, "build time:");
    log_printable(n9.time);
}

static void log_patch_version(const PATCH_DESCRIPTION &patch)
{
    LOG(LOG_CFG, LOG_OFF, "rom patch version = \n");
    log_printable(patch.version);
    LOG(LOG_CFG, LOG_OFF, "build time = \n");
    log_printable(patch.time);
}

void log_firmware_versions(VSMP_ADAPTER *pAd)
{
    constexpr u32 descriptions = 2 * sizeof(N9_DESCRIPTION);
    const CHIP_CAP &cap = pAd->chipCap;
    if (!(cap.mcu_kind_flags & MCU_KIND_DOWNLOAD))
        return;
    if (cap.need_load_fw && cap.fw_image && cap.fw_len >= descriptions)
        log_n9_version(*reinterpret_cast<const N9_DESCRIPTION *>(cap.fw_image + cap.fw_len - descriptions));
    if (cap.need_load_rom_patch && cap.rom_patch_image && cap.rom_patch_len >= sizeof(PATCH_DESCRIPTION))
        log_patch_version(*reinterpret_cast<const PATCH_DESCRIPTION *>(cap.rom_patch_image));
}

static bool Set_DriverVersion_Proc(VSMP_ADAPTER *pAd, char *)
{
    LOG(LOG_CFG, LOG_OFF, "Driver version-%s\n", DRIVER_VERSION);
    log_firmware_versions(pAd);
    return true;
}

static constexpr PRIV_CMD_ENTRY kSet[] = {{"DriverVersion", Set_DriverVersion_Proc}};
const COMMAND_FILE driver_version_cmds{.set = kSet};
