// Commands 0x1300 to 0x1314 of the factory tool: registers, the EEPROM image, power, and carriers and tones on either
// band.
#include "ql_wifi/embedded/common/eeprom/eeprom_efuse.h"
#include "ql_wifi/embedded/common/eeprom/eeprom_flash.h"
#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/mcu/cmd_register.h"
#include "ql_wifi/mcu/cmd_test.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/ate_tx.h"
#include "ql_wifi/test_mode/commands/ate_cmds.h"
#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

namespace {

// --- registers -----------------------------------------------------------------------------------------------------
constexpr u32 align_down_to_word(u32 address) { return address & ~3u; }

int PQT_MacBbpRegRead(VSMP_ADAPTER *pAd, QaCall &qa)
{
    qa.put_word(chip_read(pAd, align_down_to_word(qa.read_word())));
    return PQT_STATUS_OK;
}

int PQT_MacBbpRegWrite(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 address = align_down_to_word(qa.read_word()), value = qa.read_word();
    chip_write(pAd, address, value);
    LOG(LOG_BF, LOG_TRACE, "%s: Offset = %x, Value = %x\n", __func__, address, value);
    return PQT_STATUS_OK;
}

REG_ACCESS RegPair[128]; // used by one command at a time: ioctls hold the RTNL lock

Status VSMP_IO_MCU_READ_BULK(VSMP_ADAPTER *pAd, be32 *to, u32 address, u32 length)
{
    for (u32 left = length / 4; left;) {
        const u32 num = std::min<u32>(left, std::size(RegPair));
        for (u32 i = 0; i < num; i++)
            RegPair[i] = {.Address = address + 4 * i, .Value = 0};
        if (const Status status = QlCmdMultipleMacRegAccessRead(pAd, RegPair, num); status != STATUS_OK)
            return status;
        for (u32 i = 0; i < num; i++) {
            LOG(LOG_BF, LOG_INFO, "%s: Offset = %x, Value = %x\n", __func__, RegPair[i].Address, RegPair[i].Value);
            *to++ = RegPair[i].Value;
        }
        address += 4 * num;
        left -= num;
    }
    return STATUS_OK;
}

// Reads consecutive words of the chip. The firmware reads them if there are two words or more, the address is outside
// the register window, and the firmware's RF test is not in mode 3. Otherwise, the driver reads them itself.
Status VSMP_IO_READ_BULK(VSMP_ADAPTER *pAd, be32 *to, u32 address, u32 length)
{
    u32 offset = address;
    if (length >= 8 && address && !ql_mac_cr_range_mapping(pAd, &offset) &&
        !(pAd->ATECtrl.Band[0].Mode & ATE_MODE_BIT_RFTEST3))
        return VSMP_IO_MCU_READ_BULK(pAd, to, address, length);
    for (u32 i = 0; i < length / 4; i++, address += 4) {
        const u32 value = chip_read(pAd, address);
        LOG(LOG_BF, LOG_TRACE, "%s: Offset = %x, Value = %x\n", __func__, address, value);
        to[i] = value;
    }
    return STATUS_OK;
}

int PQT_MacBbpRegBulkRead(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 most = 371;
    const QuietLog quiet;
    const u32 address = align_down_to_word(qa.read_word()), length = 4 * qa.read_halfword();
    if (length > 4 * most)
        return PQT_STATUS_FAIL;
    const Status status = VSMP_IO_READ_BULK(pAd, reinterpret_cast<be32 *>(qa.reply_space().data()), address, length);
    qa.extend_reply(length);
    return status;
}

int PQT_RfRegBulkRead(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 most = 511;
    const u32 path = qa.read_word(), first = qa.read_word(), count = qa.read_word();
    if (count > most)
        return PQT_STATUS_BAD_PARAM;
    Status status = STATUS_OK;
    for (u32 i = 0; i < count && status == STATUS_OK; i++) {
        const u32 offset = first + 4 * i;
        u32 value = 0;
        status = QlCmdRFRegAccessRead(pAd, path, offset, &value);
        LOG(LOG_BF, LOG_TRACE, "%s: Wfsel = %d, Offset = %x, Value = %x\n", __func__, path, offset, value);
        if (status == STATUS_OK) {
            qa.put_word(value);
            continue;
        }
        LOG(LOG_BF, LOG_ERROR, "Wfsel = %d, Offset = %x, Value = %x fail\n", path, offset, value);
        qa.extend_reply(4 * (count - i));
    }
    return status;
}

int PQT_RfRegBulkWrite(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 most = 509;
    const u32 path = qa.read_word(), first = qa.read_word(), count = qa.read_word();
    if (count > most)
        return PQT_STATUS_BAD_PARAM;
    Status status = STATUS_OK;
    for (u32 i = 0; i < count && status == STATUS_OK; i++) {
        const u32 offset = first + 4 * i, value = qa.read_word();
        LOG(LOG_BF, LOG_TRACE, "%s: Wfsel = %d, Offset = %x, Value = %x\n", __func__, path, offset, value);
        status = QlCmdRFRegAccessWrite(pAd, path, offset, value);
        if (status != STATUS_OK)
            LOG(LOG_BF, LOG_ERROR, "Wfsel = %d, Offset = %x, Value = %x fail\n", path, offset, value);
    }
    return status;
}

// --- the EEPROM image ----------------------------------------------------------------------------------------------
Status write_eeprom_word(VSMP_ADAPTER *pAd, u16 offset, u16 value)
{
    return pAd->chipOps.eewrite ? pAd->chipOps.eewrite(pAd, offset, value) : STATUS_FAIL;
}

int PQT_ReadEEPROM(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u16 offset = qa.read_halfword();
    u16 word = 0;
    vs54xx_eeprom_read16(pAd, offset, &word); // the return value only says whether the word is blank
    LOG(LOG_BF, LOG_WARN, "e2p r %02Xh = 0x%02X\n", offset, word & 0xFF);
    LOG(LOG_BF, LOG_WARN, "e2p r %02Xh = 0x%02X\n", offset + 1, word >> 8);
    qa.put_halfword(word);
    return PQT_STATUS_OK;
}

int PQT_WriteEEPROM(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u16 offset = qa.read_halfword(), word = qa.read_halfword();
    LOG(LOG_BF, LOG_WARN, "e2p w 0x%04X = 0x%04X\n", offset, word);
    return write_eeprom_word(pAd, offset, word);
}

struct IMAGE {
    u16 word[EEPROM_SIZE / 2];
    u8 *bytes(u32 offset) { return reinterpret_cast<u8 *>(word) + offset; }
};
IMAGE *allocate_eeprom_image(VSMP_ADAPTER *pAd, const char *caller)
{
    auto *image = os_alloc_zeroed<IMAGE>(pAd);
    if (!image)
        LOG(LOG_BF, LOG_ERROR, "%s : allocate memory for read EEPROM fail\n", caller);
    return image;
}

// Swaps the bytes of each 16-bit word: a frame is big-endian, and the image little-endian. A single last byte is copied
// unchanged.
void swap_word_bytes(u8 *to, const u8 *from, u32 length)
{
    for (u32 i = 0; i < length; i++)
        to[i] = from[(i ^ 1) < length ? i ^ 1 : i];
}

int PQT_ReadBulkEEPROM(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u16 offset = qa.read_halfword(), length = qa.read_halfword();
    LOG(LOG_BF, LOG_TRACE, "%s: Offset = %x, Length = %x\n", __func__, offset, length);
    if (offset + length > s32(EEPROM_SIZE)) {
        LOG(LOG_BF, LOG_ERROR, "%s : exceed EEPROM size\n", __func__);
        return PQT_STATUS_REFUSED;
    }
    IMAGE *image = allocate_eeprom_image(pAd, __func__);
    if (!image)
        return PQT_STATUS_FAIL;
    EEReadAll(pAd, image->word);
    swap_word_bytes(qa.reply_space().data(), image->bytes(offset), length);
    qa.extend_reply(length);
    os_free_mem(image);
    return PQT_STATUS_OK;
}

Status write_eeprom_words(VSMP_ADAPTER *pAd, u16 offset, std::span<const u8> bytes)
{
    if (pAd->chipOps.eewrite_with_range) // one write for all words, because each write logs a line
        return pAd->chipOps.eewrite_with_range(pAd, offset, u16(bytes.size()), bytes.data());
    Status status = STATUS_OK;
    for (u32 i = 0; i < bytes.size() && status == STATUS_OK; i += 2)
        status = write_eeprom_word(pAd, u16(offset + i), u16(bytes[i] | bytes[i + 1] << 8));
    return status;
}

// Changes a part of the EEPROM image in memory. Tools write the whole image in blocks of 16 bytes, and then call
// PQT_WriteBufferDone() to store it. A part of any other length is also written to a serial EEPROM at once.
int PQT_WriteBulkEEPROM(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 block = 16;
    const u16 offset = qa.read_halfword(), length = qa.read_halfword();
    const u32 end = offset + length;
    LOG(LOG_BF, LOG_OFF, "%s\n", __func__);
    if (end > EEPROM_SIZE) {
        LOG(LOG_BF, LOG_ERROR, "%s : exceed EEPROM size(%d)\n", __func__, EEPROM_SIZE);
        LOG(LOG_BF, LOG_ERROR, "Offset = %u\n", offset);
        LOG(LOG_BF, LOG_ERROR, "Length = %u\n", length);
        LOG(LOG_BF, LOG_ERROR, "Offset + Length=%u\n", end);
        return PQT_STATUS_REFUSED;
    }
    if (length % 2)
        return PQT_STATUS_BAD_PARAM;
    qa.extend_reply(length);
    IMAGE *image = allocate_eeprom_image(pAd, __func__);
    if (!image)
        return PQT_STATUS_FAIL;

    swap_word_bytes(image->bytes(0), qa.unread_parameters().data(), length);
    if (length == block)
        os_move_mem(pAd->e2p_buffer + offset, image->bytes(0), block);
    if (end == EEPROM_SIZE) // if the image comes from flash, this logs that the test-mode daemon has to write the flash
        vsmp_ee_flash_write_all(pAd, pAd->e2p_buffer);
    const Status status = length == block ? STATUS_OK : write_eeprom_words(pAd, offset, {image->bytes(0), length});
    os_free_mem(image);
    return status;
}

int PQT_CheckEfuseMode(VSMP_ADAPTER *pAd, QaCall &qa)
{
    qa.put_word(pAd->efuse_present != 0);
    return PQT_STATUS_OK;
}

int PQT_GetFreeEfuseBlock(VSMP_ADAPTER *pAd, QaCall &qa)
{
    u32 count = 0;
    const Status status = eFuseGetFreeBlockCount(pAd, &count);
    qa.put_word(count);
    return status;
}

// --- power, and other settings of the firmware ---------------------------------------------------------------------
int PQT_GetTxPower(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 channel = qa.read_word(), band = qa.read_word(), channel_band = qa.read_word();
    if (!has_band(pAd, band))
        return PQT_STATUS_BAD_PARAM;
    ATE_EFUSE_POWER found{};
    const Status status = QL_ATEGetTxPower(pAd, channel, u8(band), channel_band, &found);
    qa.put_word(found.EfuseAddr);
    qa.put_word(found.Power);
    return status;
}

int PQT_SetCfgOnOff(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 type = qa.read_word(), on = qa.read_word(), band = qa.read_word();
    return has_band(pAd, band) ? QL_ATESetCfgOnOff(pAd, type, on, u8(band)) : PQT_STATUS_BAD_PARAM;
}

int PQT_GetCfgOnOff(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 always_off = 2;
    const u32 type = qa.read_word(), band = qa.read_word();
    LOG(LOG_BF, LOG_TRACE, "%s Type:%d Band:%d\n", __func__, type, band);
    if (!has_band(pAd, band))
        return PQT_STATUS_BAD_PARAM;
    u32 on = 0;
    const Status status =
        is_ql5290(pAd) && type != always_off ? QL_ATEGetCfgOnOff(pAd, type, u8(band), &on) : STATUS_OK;
    qa.put_word(on);
    return status;
}

int PQT_GetFreqOffset(VSMP_ADAPTER *pAd, QaCall &qa)
{
    u32 offset = 0;
    const Status status = QL_ATEGetTxFreqOffset(pAd, &offset);
    qa.put_word(offset);
    return status;
}

int PQT_SetRXFilterPktLen(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word();
    const u8 on = qa.read_word_as_u8();
    return has_band(pAd, band) ? QL_ATESetRXFilterPktLen(pAd, on, u8(band), qa.read_word()) : PQT_STATUS_BAD_PARAM;
}

int PQT_GetTXInfo(VSMP_ADAPTER *pAd, QaCall &qa)
{
    for (const ATE_BAND_INFO &band : pAd->ATECtrl.Band)
        qa.put_word(band.TxDoneCount);
    return PQT_STATUS_OK;
}

// --- carriers and tones --------------------------------------------------------------------------------------------
int PQT_DBDCTXTone(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band = qa.read_word();
    const TX_TONE_CFG tone{.Start = qa.read_word_as_u8(),
                           .BandIdx = u8(band),
                           .AntIndex = qa.read_word_as_u8(),
                           .ToneType = qa.read_word_as_u8(),
                           .ToneFreq = qa.read_word_as_u8(),
                           .DcOffset_I = qa.read_word(),
                           .DcOffset_Q = qa.read_word(),
                           .Band = qa.read_word()};
    const s32 power1 = s32(qa.read_word()), power2 = s32(qa.read_word());
    if (!has_band(pAd, band) || !has_band(pAd, tone.Band))
        return PQT_STATUS_BAD_PARAM;
    if (tone.Start && ate_check_start_allowed(pAd, s32(tone.Band), ATE_START_CARRIER) != STATUS_OK)
        return PQT_STATUS_FAIL;
    const Status status = QL_ATESetDBDCTxTonePower(pAd, power1, power2, tone.AntIndex, u8(band));
    const Status sent = QL_ATEDBDCTxTone(pAd, tone); // sent even after a failure, since the command may stop a tone
    return status != STATUS_OK ? status : sent;
}

int PQT_DBDCContinuousTX(VSMP_ADAPTER *pAd, QaCall &qa)
{
    const u32 band_idx = qa.read_word(), control = qa.read_word(), antenna = qa.read_word();
    const u8 phy_mode = qa.read_word_as_u8(), bw = qa.read_word_as_u8(), control_channel = qa.read_word_as_u8(),
             rate = qa.read_word_as_u8(), channel = qa.read_word_as_u8();
    const u32 tx_mode = qa.read_word();
    LOG(LOG_BF, LOG_TRACE,
        "%s : Band = %d, Control = %d, AntIndex = %d, Phymode = %d, BW = %d, CH = %d, Rate = %d, Central_Ch = %d, "
        "TxfdMode = %d\n",
        __func__, band_idx, control, antenna, phy_mode, bw, control_channel, rate, channel, tx_mode);
    if (!has_band(pAd, band_idx))
        return PQT_STATUS_BAD_PARAM;
    if (!control)
        return QL_ATEStopContinousTx(pAd, tx_mode, u8(band_idx));
    if (const Status refused = ate_check_start_allowed(pAd, s32(band_idx), ATE_START_CARRIER); refused != STATUS_OK)
        return refused;
    ATE_BAND_INFO &band = pAd->ATECtrl.Band[band_idx];
    band.TxMode = phy_mode;
    band.BW = bw;
    band.ControlChannel = control_channel;
    band.Channel = channel;
    band.Mcs = rate;
    band.TxAntennaSel = s32(antenna);
    return QL_ATEStartContinousTx(pAd, tx_mode, u8(band_idx));
}

constexpr QA_COMMAND kAccess[] = {
    {0x1300, PQT_MacBbpRegRead},
    {0x1301, PQT_MacBbpRegWrite},
    {0x1302, PQT_MacBbpRegBulkRead},
    {0x1303, PQT_RfRegBulkRead, QA_KEEPS_VALUES},
    {0x1304, PQT_RfRegBulkWrite},
    {0x1305, PQT_ReadEEPROM},
    {0x1306, PQT_WriteEEPROM},
    {0x1307, PQT_ReadBulkEEPROM},
    {0x1308, PQT_WriteBulkEEPROM, QA_KEEPS_VALUES},
    {0x1309, PQT_CheckEfuseMode},
    {0x130A, PQT_GetFreeEfuseBlock},
    ignored_command(0x130B, "PQT_GetEfuseBlockNr"),
    ignored_command(0x130C, "PQT_WriteEFuseFromBuffer"),
    {0x130D, PQT_GetTxPower},
    {0x130E, PQT_SetCfgOnOff},
    {0x130F, PQT_GetFreqOffset},
    {0x1310, PQT_DBDCTXTone, QA_IN_TEST},
    {0x1311, PQT_DBDCContinuousTX, QA_IN_TEST},
    {0x1312, PQT_SetRXFilterPktLen, QA_IN_TEST},
    {0x1313, PQT_GetTXInfo},
    {0x1314, PQT_GetCfgOnOff},
};

} // namespace

constinit const QA_COMMANDS qa_access = kAccess;
