#include "ql_wifi/mcu/fw_download.h"

#include "ql_wifi/hw_ctrl/access/cmm_chip_ql.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic_ql_host.h"
#include "ql_wifi/mcu/fw_hif.h"
#include "ql_wifi/os/linux/file.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/time.h"

// --- state of the two processors --------------------------------------------------------------------------------

enum : u32 { // bits of the value that QlAsicGetFwSyncValue() returns
    SYNC_ROM_READY = 0x1,
    SYNC_BOTH_RUN = 0x6,
    SYNC_MASK = 0x7,
};

// Reads the sync value until its bits in `mask` equal `value`, for up to 30 s. Returns the last value read. Stores the
// number of sleeps in `sleeps`. While a network interface is being opened, a failed wait marks the firmware as silent,
// and the next wait takes only 5 s: the router's network configuration is locked until the open has ended.
static u32 poll_fw_sync(VSMP_ADAPTER *pAd, u32 mask, u32 value, u32 *sleeps = nullptr)
{
    FW_OPEN &open = pAd->FwOpen;
    u32 sync, polls = 0;
    const bool done = poll_until(open.IsSilent ? 5000 : 30000, [&] {
        sync = QlAsicGetFwSyncValue(pAd);
        polls++;
        return (sync & mask) == value;
    });
    open.IsSilent = !done && open.Depth;
    if (sleeps)
        *sleeps = polls - 1;
    return sync;
}

static Status stop_firmware(VSMP_ADAPTER *pAd)
{
    const Status ret = QlCmdRestartDLReq(pAd);
    if (ret != STATUS_OK) {
        LOG(LOG_FW, LOG_ERROR, "%s: QlCmdRestartDLReq fail(ret = %d)", "DuvozRestartCheck", ret);
        return STATUS_FAIL;
    }
    LOG(LOG_FW, LOG_TRACE, "%s: 2. power on WiFi SYS", "DuvozRestartCheck");
    ignore_failure(QlCmdPowerOnWiFiSys(pAd)); // can't fail: the chip always has power
    const u32 sync = poll_fw_sync(pAd, SYNC_MASK, SYNC_ROM_READY);
    if ((sync & SYNC_MASK) != SYNC_ROM_READY) {
        LOG(LOG_FW, LOG_ERROR, "%s: TOP_MISC2 is not at init. state (TOP_MISC2 = %d)", "DuvozRestartCheck", sync);
        return STATUS_FAIL;
    }
    LOG(LOG_FW, LOG_ERROR, "%s:  TOP_MISC2(%d)", "DuvozRestartCheck", sync);
    return STATUS_OK;
}

static Status power_on_mcu(VSMP_ADAPTER *pAd)
{
    LOG(LOG_FW, LOG_TRACE, "%s: 1. power on WiFi SYS", "DuvozRestartCheck");
    if (QlCmdPowerOnWiFiSys(pAd) != STATUS_OK) {
        LOG(LOG_FW, LOG_ERROR, "%s: failed to power on WiFi SYS", "DuvozRestartCheck");
        return STATUS_FAIL;
    }
    const u32 sync = poll_fw_sync(pAd, SYNC_ROM_READY, SYNC_ROM_READY);
    if (sync & SYNC_ROM_READY)
        return STATUS_OK;
    LOG(LOG_FW, LOG_ERROR, "%s: 1. TOP_MISC2 is not at init. state (TOP_MISC2 = %d)", "DuvozRestartCheck", sync);
    return STATUS_FAIL;
}

// Stops the firmware if it is running, and waits until the ROM code is ready for a download. Fails if the ROM code
// doesn't get ready.
static Status DuvozRestartCheck(VSMP_ADAPTER *pAd)
{
    const u32 sync = QlAsicGetFwSyncValue(pAd);
    LOG(LOG_FW, LOG_ERROR, "%s: Current TOP_MISC2(0x%x)", __func__, sync);
    if ((sync & SYNC_MASK) == SYNC_MASK)
        return stop_firmware(pAd);
    if (!(sync & SYNC_ROM_READY))
        return power_on_mcu(pAd);
    LOG(LOG_FW, LOG_OFF, "%s: (TOP_MISC2 = %d), ready to continue...RET(%d)", __func__, sync, STATUS_OK);
    return STATUS_OK;
}

static void DuvozResetMcuViaWdt(VSMP_ADAPTER *pAd)
{
    reset_mcu_by_watchdog(pAd);
    constexpr u32 all_bits = 0xFFFFFFFF;
    u32 sleeps;
    const u32 sync = poll_fw_sync(pAd, all_bits, SYNC_ROM_READY, &sleeps);
    if (sync == SYNC_ROM_READY)
        LOG(LOG_HW, LOG_OFF, "%s: polling count = %d, QlAsicGetFwSyncValue = %d", __func__, sleeps, sync);
    else
        LOG(LOG_HW, LOG_OFF, "%s: Reach polling Max count, QlAsicGetFwSyncValue = %d", __func__, sync);
}

// --- images of the ROM patch and the firmware -------------------------------------------------------------------

struct ROM_PATCH_HEADER {
    char build_date[16], platform[4];
    u8 hw_sw_version[4], patch_version[4];
    le16 checksum;
};
WIRE_SIZE(ROM_PATCH_HEADER, 30);

struct FW_IMAGE_TRAILER { // describes a section; the trailers of all sections are at the end of the image
    le32 address;
    u8 chip_info, feature_set;
    u8 reserved6[10];
    char build_date[13];
    u8 reserved29[3];
    le32 length; // length of the section without its last 4 bytes
};
WIRE_SIZE(FW_IMAGE_TRAILER, 36);

struct FW_SECTION {
    const FW_IMAGE_TRAILER *trailer;
    std::span<const u8> data;
};

// The fields of CHIP_CAP and FirmwareChannel, and the log lines, for one image: the ROM patch or the N9's firmware.
struct IMAGE_PLACE {
    const u8 *CHIP_CAP::*image;
    u32 CHIP_CAP::*len;
    const char *CHIP_CAP::*file;
    u8 *FirmwareChannel::*loaded;
    const char *loading, *length_text;
};
static constexpr IMAGE_PLACE kRomPatch{&CHIP_CAP::rom_patch_image,
                                       &CHIP_CAP::rom_patch_len,
                                       &CHIP_CAP::rom_patch_bin_file_name,
                                       &FirmwareChannel::RomPatchFile,
                                       "load rom patch image from /lib/firmware/%s",
                                       "%s(%d), cap->rom_patch_len(%d)"};
static constexpr IMAGE_PLACE kN9{&CHIP_CAP::fw_image,
                                 &CHIP_CAP::fw_len,
                                 &CHIP_CAP::fw_bin_file_name,
                                 &FirmwareChannel::FwFile,
                                 "load fw image from /lib/firmware/%s",
                                 "%s(%d), cap->fw_len(%d)"};

// Returns the image of the firmware or the ROM patch. The image is built into the module, or is loaded from a file.
// Returns an empty span if there is no image. An image from a file stays in memory until free_image_from_file().
static std::span<const u8> load_fw_or_patch_image(VSMP_ADAPTER *pAd, const IMAGE_PLACE &place, const char *name)
{
    CHIP_CAP &cap = pAd->chipCap;
    if (cap.fw_from_file) {
        LOG(LOG_FW, LOG_OFF, place.loading, cap.*place.file);
        os_load_code_from_bin(pAd, &(pAd->*place.loaded), cap.*place.file, &(cap.*place.len));
        cap.*place.image = pAd->*place.loaded;
    }
    LOG(LOG_FW, LOG_OFF, place.length_text, name, __LINE__, cap.*place.len);
    if (cap.*place.image)
        return {cap.*place.image, cap.*place.len};

    if (cap.fw_from_file)
        LOG(LOG_FW, LOG_ERROR, "%s:Please assign a fw image(/lib/firmware/%s), load_method(%d)", name, cap.*place.file,
            cap.fw_from_file);
    else
        LOG(LOG_FW, LOG_ERROR, "%s:Please assign a fw image, load_method(%d)", name, cap.fw_from_file);
    return {};
}

// Frees an image that was loaded from a file. An image that is built into the module stays for the next download.
static void free_image_from_file(VSMP_ADAPTER *pAd, const IMAGE_PLACE &place)
{
    u8 *&loaded = pAd->*place.loaded;
    if (!loaded)
        return;
    VsmpOsVfree(loaded);
    loaded = nullptr;
    pAd->chipCap.*place.image = nullptr;
}

static void DuvozQLEraseFw(VSMP_ADAPTER *pAd) { free_image_from_file(pAd, kN9); }
static void DuvozQLEraseRomPatch(VSMP_ADAPTER *pAd)
{
    LOG(LOG_FW, LOG_OFF, "%s", __func__);
    free_image_from_file(pAd, kRomPatch);
}

// Makes the driver accept received buffers again. After a reset of the DMA rings, the driver drops the first buffers,
// but the next buffers contain answers of the ROM code.
static void stop_dropping_rx_buffers(VSMP_ADAPTER *pAd)
{
    pAd->bPdmaReset = 0;
    pAd->RxDropCount = 10;
}

// --- download of the ROM patch ----------------------------------------------------------------------------------

static constexpr u32 DATA_MODE = 0x80000000;

static void log_rom_patch(const ROM_PATCH_HEADER &head, u32 len)
{
    const u8 *hw = head.hw_sw_version, *patch = head.patch_version;
    LOG(LOG_FW, LOG_OFF, "Build Date:%.16s", head.build_date);
    LOG(LOG_FW, LOG_OFF, "platform = %.4s", head.platform);
    LOG(LOG_FW, LOG_OFF, "hw/sw version = %02x%02x%02x%02x", hw[0], hw[1], hw[2], hw[3]);
    LOG(LOG_FW, LOG_OFF, "patch version = %02x%02x%02x%02x", patch[0], patch[1], patch[2], patch[3]);
    LOG(LOG_FW, LOG_INFO, "download len = %d", len);
}

// Compares the checksum in the patch's header with the checksum that the chip computes over the received patch. Also
// succeeds if the chip can't compute checksums.
static Status verify_patch_checksum(VSMP_ADAPTER *pAd, const ROM_PATCH_HEADER &head, u32 len)
{
    const CHIP_OPS &ops = pAd->chipOps;
    if (!ops.PatchChecksumCalc || !ops.PatchChecksumGet)
        return STATUS_OK;
    ops.PatchChecksumCalc(pAd, len);
    msleep(20);
    const u16 checksum = ops.PatchChecksumGet(pAd);
    const bool same = checksum == head.checksum;
    if (!same)
        LOG(LOG_FW, LOG_OFF, "checksum fail!, local(0x%x) <> fw(0x%x)", u16(head.checksum), checksum);
    LOG(LOG_FW, LOG_OFF, "checksum=0x%x", checksum);
    return same ? STATUS_OK : STATUS_FAIL;
}

static Status send_rom_patch(VSMP_ADAPTER *pAd, const ROM_PATCH_HEADER &head, std::span<const u8> data)
{
    if (QlCmdAddressLenReq(pAd, pAd->chipCap.rom_patch_addr, u32(data.size()), DATA_MODE) != STATUS_OK)
        return STATUS_FAIL;
    pAd->ctl.fw_state = FW_STATE_PATCH_DL_SCATTER;
    const Status status = QlCmdFwScatters(pAd, data);
    pAd->ctl.fw_state = FW_STATE_PATCH_DL_CMD;
    if (status != STATUS_OK)
        return STATUS_FAIL;

    const Status finished = QlCmdPatchFinishReq(pAd);
    LOG(LOG_FW, LOG_OFF, "Send checksum req..");
    return finished != STATUS_OK ? STATUS_FAIL : verify_patch_checksum(pAd, head, u32(data.size()));
}

// Sends the patch if the chip does not have it yet. While this driver holds the patch semaphore, no other driver of the
// chip can send a patch.
static Status send_rom_patch_if_missing(VSMP_ADAPTER *pAd, const ROM_PATCH_HEADER &head, std::span<const u8> data)
{
    DUVOZ_CTRL &ctl = pAd->ctl;
    if (QlCmdPatchSemGet(pAd, 1) != STATUS_OK)
        return STATUS_FAIL;

    const u8 answer = ctl.patch_sem_status;
    switch (answer) {
    case PATCH_SEM_GET_FAIL:
        LOG(LOG_FW, LOG_OFF, "Patch is not ready && get semaphore fail, SemStatus(%d)", answer);
        ctl.fw_state = FW_STATE_IDLE;
        return STATUS_FAIL;
    case PATCH_IS_READY:
        LOG(LOG_FW, LOG_OFF, "Patch is ready, continue to ILM/DLM DL, SemStatus(%d)", answer);
        ctl.fw_state = FW_STATE_IDLE;
        return STATUS_OK;
    case PATCH_NOT_READY_SEM_GET:
        LOG(LOG_FW, LOG_OFF, "Patch is not ready && get semaphore success, SemStatus(%d)", answer);
        return send_rom_patch(pAd, head, data);
    case PATCH_SEM_RELEASED:
        LOG(LOG_FW, LOG_OFF, "Release patch semaphore, SemStatus(%d), Error", answer);
        return STATUS_FAIL;
    }
    LOG(LOG_FW, LOG_OFF, "Unknown SemStatus(%d), Error", answer);
    return STATUS_FAIL;
}

static Status release_patch_semaphore(VSMP_ADAPTER *pAd)
{
    ignore_failure(QlCmdPatchSemGet(pAd, 0)); // patch_sem_status shows whether this succeeds
    const u8 answer = pAd->ctl.patch_sem_status;
    const bool released = answer == PATCH_SEM_RELEASED;
    LOG(LOG_FW, LOG_OFF,
        released ? "Release patch semaphore, SemStatus(%d)" : "Release patch semaphore, SemStatus(%d), Error", answer);
    return released ? STATUS_OK : STATUS_FAIL;
}

static Status patch_rom(VSMP_ADAPTER *pAd, std::span<const u8> image)
{
    // The ROM code accepts a patch only while it waits for a download. In any other state, the patch is skipped without
    // an error.
    if (QlAsicGetFwSyncValue(pAd) != SYNC_ROM_READY)
        return STATUS_OK;
    if (DuvozRestartCheck(pAd) != STATUS_OK)
        return STATUS_FAIL;

    const auto &head = *reinterpret_cast<const ROM_PATCH_HEADER *>(image.data());
    const std::span<const u8> data = image.subspan(sizeof head);
    log_rom_patch(head, u32(data.size()));
    const Status patched = send_rom_patch_if_missing(pAd, head, data);
    const Status released = release_patch_semaphore(pAd);
    return patched != STATUS_OK || released != STATUS_OK ? STATUS_FAIL : STATUS_OK;
}

static Status DuvozQLLoadRomMethodFwDlRing(VSMP_ADAPTER *pAd)
{
    const std::span<const u8> image = load_fw_or_patch_image(pAd, kRomPatch, __func__);
    Status status = STATUS_FAIL;
    if (image.size() >= sizeof(ROM_PATCH_HEADER)) {
        pAd->chipOps.KickOutCmdMsg = DuvozQLPciKickOutCmdMsgFwDlRing;
        pAd->ctl.fw_state = FW_STATE_PATCH_DL_CMD;
        stop_dropping_rx_buffers(pAd);
        status = patch_rom(pAd, image);
    } else if (!image.empty()) {
        LOG(LOG_FW, LOG_ERROR, "%s: the patch is shorter than its header", __func__);
    }
    NICEraseRomPatch(pAd);
    return status;
}

static Status log_unknown_download_type(VSMP_ADAPTER *pAd, const char *name)
{
    LOG(LOG_FW, LOG_ERROR, "%s: unknown download type(%d)", name, pAd->chipCap.fw_dl_type);
    return STATUS_INVALID;
}

static Status DuvozQLLoadRomPatch(VSMP_ADAPTER *pAd)
{
    return pAd->chipCap.fw_dl_type == FW_DL_BY_DOWNLOAD_RING ? DuvozQLLoadRomMethodFwDlRing(pAd)
                                                             : log_unknown_download_type(pAd, __func__);
}

// --- download of the firmware -----------------------------------------------------------------------------------

enum : u32 { N9_ILM, N9_DLM, N9_SECTIONS }; // sections of the N9's image: instructions and data

struct FIRMWARE {
    FW_SECTION n9[N9_SECTIONS], cr4[1];
};

// Finds the sections of an image. The sections follow each other from the start of the image, and the trailers of all
// sections are at the end of the image. Returns false if the image is too short for its sections.
static bool split_image_sections(std::span<const u8> image, std::span<FW_SECTION> sections)
{
    const std::size_t trailers = sections.size() * sizeof(FW_IMAGE_TRAILER);
    if (image.size() < trailers)
        return false;
    std::span<const u8> data = image.first(image.size() - trailers);
    const auto *trailer = reinterpret_cast<const FW_IMAGE_TRAILER *>(data.data() + data.size());
    for (FW_SECTION &section : sections) {
        const u64 len = u64(u32(trailer->length)) + 4;
        if (len > data.size())
            return false;
        section = {trailer++, data.first(len)};
        data = data.subspan(len);
    }
    return true;
}

static void log_image_section(const char *title, const FW_SECTION &section)
{
    const FW_IMAGE_TRAILER &trailer = *section.trailer;
    LOG(LOG_FW, LOG_TRACE, title);
    LOG(LOG_FW, LOG_TRACE, "target address = %x", u32(trailer.address));
    LOG(LOG_FW, LOG_TRACE, "chip information = %x", trailer.chip_info);
    LOG(LOG_FW, LOG_TRACE, "feature set = %x", trailer.feature_set);
    LOG(LOG_FW, LOG_OFF, "Build Date:%.13s", trailer.build_date);
    LOG(LOG_FW, LOG_TRACE, "download len = %d", section.data.size());
}

// download_data_mode() returns the mode of a section for QlCmdAddressLenReq(). protection: the section whose trailer
// says whether the data is protected. For the CR4, this is the N9's instruction section (ILM).
static constexpr u32 CR4_MODE = 1 << 4;
static u32 download_data_mode(const FW_SECTION &section, const FW_SECTION &protection)
{
    return DATA_MODE | (section.trailer->feature_set & 7) | (protection.trailer->feature_set & 1) << 3;
}

static Status send_section_address(VSMP_ADAPTER *pAd, const FW_SECTION &section, u32 mode)
{
    return QlCmdAddressLenReq(pAd, section.trailer->address, u32(section.data.size()), mode);
}

// Returns whether a step has succeeded. Logs its status if not.
static bool check_download_step(Status status, const char *text)
{
    if (status != STATUS_OK)
        LOG(LOG_FW, LOG_ERROR, text, "DuvozQLLoadFwMethodFwDlRing", status);
    return status == STATUS_OK;
}

static bool load_and_start_n9(VSMP_ADAPTER *pAd, const FW_SECTION &ilm, const FW_SECTION &dlm)
{
    return check_download_step(send_section_address(pAd, ilm, download_data_mode(ilm, ilm)),
                               "%s: 1. N9 iLm CmdAddressLenReq Command fail (Ret = %d)") &&
           check_download_step(QlCmdFwScatters(pAd, ilm.data),
                               "%s: 2. N9 iLm QlCmdFwScatters Command fail (Ret = %d)") &&
           check_download_step(send_section_address(pAd, dlm, download_data_mode(dlm, dlm)),
                               "%s: 3. N9 dLm CmdAddressLenReq Command fail (Ret = %d)") &&
           check_download_step(QlCmdFwScatters(pAd, dlm.data),
                               "%s: 4. N9 dLm QlCmdFwScatters Command fail (Ret = %d)") &&
           check_download_step(QlCmdFwStartReq(pAd, 1, ilm.trailer->address),
                               "%s: 5. N9 dLm CmdFwStartReq Fail (Ret = %d)");
}

static bool load_and_start_cr4(VSMP_ADAPTER *pAd, const FW_SECTION &cr4, const FW_SECTION &ilm)
{
    log_image_section("CR4:", cr4);
    return check_download_step(send_section_address(pAd, cr4, download_data_mode(cr4, ilm) | CR4_MODE),
                               "%s: 6. CR4 CmdAddressLenReq Command fail (Ret = %d)") &&
           check_download_step(QlCmdFwScatters(pAd, cr4.data), "%s: 7. CR4 QlCmdFwScatters Command fail (Ret = %d)") &&
           check_download_step(QlCmdFwStartReq(pAd, 4, 0), "%s: 8. CR4 start Fail (Ret = %d)");
}

static bool finish_firmware_start(VSMP_ADAPTER *pAd)
{
    const u32 sync = poll_fw_sync(pAd, SYNC_BOTH_RUN, SYNC_BOTH_RUN);
    if ((sync & SYNC_BOTH_RUN) != SYNC_BOTH_RUN) {
        LOG(LOG_FW, LOG_OFF, "check firmware running fail (0x%x\n)", sync);
        pAd->ctl.fw_state = FW_STATE_IDLE;
        return false;
    }
    pAd->ctl.fw_state = FW_STATE_RUNNING;
    pAd->chipOps.KickOutCmdMsg = DuvozQLPciKickOutCmdMsg;
    return true;
}

static Status load_and_start_firmware(VSMP_ADAPTER *pAd, const FIRMWARE &fw)
{
    pAd->ctl.fw_state = FW_STATE_DL_CMD;
    log_image_section("iLM:", fw.n9[N9_ILM]);
    log_image_section("dLM:", fw.n9[N9_DLM]);
    pAd->chipOps.KickOutCmdMsg = DuvozQLPciKickOutCmdMsgFwDlRing;
    stop_dropping_rx_buffers(pAd);
    const bool started = DuvozRestartCheck(pAd) == STATUS_OK && load_and_start_n9(pAd, fw.n9[N9_ILM], fw.n9[N9_DLM]) &&
                         load_and_start_cr4(pAd, fw.cr4[0], fw.n9[N9_ILM]) && finish_firmware_start(pAd);
    return started ? STATUS_OK : STATUS_FAIL;
}

static Status DuvozQLLoadFwMethodFwDlRing(VSMP_ADAPTER *pAd)
{
    const std::span<const u8> n9 = load_fw_or_patch_image(pAd, kN9, __func__);
    const std::span<const u8> cr4{pAd->chipCap.cr4_fw_image, pAd->chipCap.cr4_fw_len};
    FIRMWARE fw;
    Status status = STATUS_FAIL;
    if (split_image_sections(n9, fw.n9) && split_image_sections(cr4, fw.cr4))
        status = load_and_start_firmware(pAd, fw);
    else if (!n9.empty())
        LOG(LOG_FW, LOG_ERROR, "%s: an image is shorter than its sections", __func__);
    NICEraseFirmware(pAd);
    return status;
}

static Status DuvozQLLoadFw(VSMP_ADAPTER *pAd)
{
    return pAd->chipCap.fw_dl_type == FW_DL_BY_DOWNLOAD_RING ? DuvozQLLoadFwMethodFwDlRing(pAd)
                                                             : log_unknown_download_type(pAd, __func__);
}

// --- functions of CHIP_OPS, and their callers -------------------------------------------------------------------

static void DuvozQlFwdlHookInit(VSMP_ADAPTER *pAd)
{
    CHIP_OPS &ops = pAd->chipOps;
    if (pAd->chipCap.need_load_fw) {
        ops.LoadFw = DuvozQLLoadFw;
        ops.EraseFw = DuvozQLEraseFw;
        ops.FwRestartCheck = DuvozRestartCheck;
        ops.ResetMcuViaWdt = DuvozResetMcuViaWdt;
    }
    if (pAd->chipCap.need_load_rom_patch) {
        ops.LoadRomPatch = DuvozQLLoadRomPatch;
        ops.EraseRomPatch = DuvozQLEraseRomPatch;
    }
}

void FwdlHookInit(VSMP_ADAPTER *pAd)
{
    if (pAd->chipCap.hif_type == HIF_QL)
        DuvozQlFwdlHookInit(pAd);
}

Status NICLoadRomPatch(VSMP_ADAPTER *pAd)
{
    const Status status = pAd->chipOps.LoadRomPatch ? pAd->chipOps.LoadRomPatch(pAd) : STATUS_OK;
    LOG(LOG_ANY, LOG_TRACE, "%s::load Rom Patch %s", __func__, status != STATUS_OK ? "FAIL" : "SUCCESS");
    return status;
}

Status NICLoadFirmware(VSMP_ADAPTER *pAd)
{
    const Status status = pAd->chipOps.LoadFw ? pAd->chipOps.LoadFw(pAd) : STATUS_OK;
    LOG(LOG_ANY, LOG_TRACE, "%s::load fw %s", __func__, status != STATUS_OK ? "FAIL" : "SUCCESS");
    return status;
}

void NICEraseRomPatch(VSMP_ADAPTER *pAd)
{
    if (pAd->chipOps.EraseRomPatch)
        pAd->chipOps.EraseRomPatch(pAd);
    LOG(LOG_FW, LOG_TRACE, "%s", __func__);
}

void NICEraseFirmware(VSMP_ADAPTER *pAd)
{
    if (pAd->chipOps.EraseFw)
        pAd->chipOps.EraseFw(pAd);
    LOG(LOG_FW, LOG_TRACE, "%s", __func__);
}

void NICRestartFirmware(VSMP_ADAPTER *pAd)
{
    if (pAd->chipOps.FwRestartCheck)
        // if the firmware doesn't stop, the next download tries again
        ignore_failure(pAd->chipOps.FwRestartCheck(pAd));
}
