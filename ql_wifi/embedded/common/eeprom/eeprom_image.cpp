#include "ql_wifi/embedded/common/eeprom/eeprom_image.h"

#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

bool get_e2p_image_word(const EepromState *store, u16 offset, u16 *value)
{
    *value = 0xFFFF;
    if (is_inside_e2p_image(offset, 2))
        *value = u16(store->e2p_buffer[offset] | store->e2p_buffer[offset + 1] << 8);
    return *value == 0x0000 || *value == 0xFFFF;
}

Status set_e2p_image_word(EepromState *store, u16 offset, u16 value)
{
    if (!is_inside_e2p_image(offset, 2))
        return STATUS_FAIL;
    store->e2p_buffer[offset] = u8(value);
    store->e2p_buffer[offset + 1] = u8(value >> 8);
    return STATUS_OK;
}

bool is_e2p_image_empty(const u8 *image, s32 len)
{
    return len < 1 || std::all_of(image, image + len, [](u8 byte) { return byte == 0; });
}

void set_e2p_source(EepromState *store, u8 source, const char *name)
{
    store->e2p_source = source;
    store->e2p_source_name = name;
}

bool load_default_eeprom_image(VSMP_ADAPTER *pAd)
{
    const CHIP_CAP &cap = pAd->chipCap;
    if (!cap.default_bin_image)
        return false;
    os_move_mem(pAd->e2p_buffer, cap.default_bin_image, std::min<u32>(cap.eeprom_size, EEPROM_SIZE));
    set_e2p_source(pAd, E2P_SRC_BIN, "Default bin");
    return true;
}

u8 previous_or_random_mac_byte(VSMP_ADAPTER *pAd, const u8 *addr, u32 at)
{
    constexpr u32 first = 1, num = 4; // compares bytes 1 to 4: callers may have replaced byte 0 or 5 by a random value
    const u8 *had = pAd->PermanentAddress;
    const bool is_known = std::any_of(had, had + ADDR_LEN, [](u8 byte) { return byte != 0; });
    return is_known && os_equal_mem(had + first, addr + first, num) ? had[at] : RandomByte(pAd) & 0xF8;
}

void merge_factory_calibration(VSMP_ADAPTER *pAd)
{
    const CHIP_OPS &ops = pAd->chipOps;
    if (!ops.CheckIsCalFreeIC || !ops.CheckIsCalFreeIC(pAd)) {
        LOG(LOG_HW, LOG_TRACE, "Non Cal Free IC!!\n");
        return;
    }
    LOG(LOG_ANY, LOG_ERROR, "Cal Free IC!!\n");
    if (ops.CalFreeDataGet(pAd))
        pAd->e2p_source |= E2P_SRC_EFUSE;
}

// --- stored calibration ------------------------------------------------------------------------------------------

// Reads CAL_BUFFER_SIZE bytes of stored calibration into a buffer, and allocates the buffer if necessary. results:
// number of bytes that the calibration needs, at most CAL_BUFFER_SIZE. True: all bytes of the calibration were read.
static bool load_calibration_buffer(VSMP_ADAPTER *pAd, CAL_READER read, u8 **buffer, u32 offset, u32 results)
{
    if (!*buffer && os_alloc_mem(pAd, buffer, CAL_BUFFER_SIZE) != STATUS_OK)
        return false;
    os_zero_mem(*buffer, CAL_BUFFER_SIZE);
    return read(pAd, *buffer, offset, CAL_BUFFER_SIZE) >= results;
}

void load_calibration_buffers(VSMP_ADAPTER *pAd, const char *caller, CAL_READER read)
{
    pAd->bDCOCReloaded = load_calibration_buffer(pAd, read, &pAd->CalDcocBuffer, CAL_DCOC_OFFSET, CAL_DCOC_SIZE);
    if (!pAd->bDCOCReloaded)
        LOG(LOG_HW, LOG_OFF, "%s(): bDCOCReloaded = false.\n", caller);

    constexpr u32 second = CAL_DPD_1_SIZE;
    const bool first_complete = load_calibration_buffer(pAd, read, &pAd->CalDpdBuffer1, CAL_DPD_OFFSET, CAL_DPD_1_SIZE);
    const bool second_complete =
        load_calibration_buffer(pAd, read, &pAd->CalDpdBuffer2, CAL_DPD_OFFSET + second, CAL_DPD_SIZE - second);
    pAd->bDPDReloaded = first_complete && second_complete;
    if (!pAd->bDPDReloaded)
        LOG(LOG_HW, LOG_OFF, "%s(): bDPDReloaded = false.\n", caller);
}
