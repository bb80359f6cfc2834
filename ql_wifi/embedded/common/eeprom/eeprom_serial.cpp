#include "ql_wifi/embedded/common/eeprom/eeprom_serial.h"

#include "ql_wifi/embedded/common/eeprom/eeprom_image.h"
#include "ql_wifi/hw_ctrl/access/registers.h"
#include "ql_wifi/os/linux/time.h"

// --- signal lines of the device ----------------------------------------------------------------------------------
static constexpr u32 E2P_CSR = 0x0004;
static constexpr u32 CLOCK = 0x1, SELECT = 0x2, TO_DEVICE = 0x4, FROM_DEVICE = 0x8, WIDE_ADDRESS = 0x30;

static u32 raise_eeprom_clock(VSMP_ADAPTER *pAd)
{
    reg_update(pAd, E2P_CSR, CLOCK, CLOCK);
    os_usec_delay(1);
    return reg_read(pAd, E2P_CSR);
}
static void lower_eeprom_clock(VSMP_ADAPTER *pAd, u32 lines)
{
    reg_write(pAd, E2P_CSR, lines & ~CLOCK);
    os_usec_delay(1);
}
static void pulse_eeprom_clock(VSMP_ADAPTER *pAd) { lower_eeprom_clock(pAd, raise_eeprom_clock(pAd)); }

static void assert_eeprom_chip_select(VSMP_ADAPTER *pAd)
{
    reg_update(pAd, E2P_CSR, CLOCK | SELECT | TO_DEVICE | FROM_DEVICE, SELECT);
}
static void deassert_eeprom_chip_select(VSMP_ADAPTER *pAd)
{
    reg_update(pAd, E2P_CSR, SELECT | TO_DEVICE, 0);
    pulse_eeprom_clock(pAd);
}

// send_eeprom_bits() and receive_eeprom_word() transfer the most significant bit first.
static void send_eeprom_bits(VSMP_ADAPTER *pAd, u32 bits, u32 count)
{
    while (count--) {
        reg_update(pAd, E2P_CSR, TO_DEVICE, bits >> count & 1 ? TO_DEVICE : 0);
        pulse_eeprom_clock(pAd);
    }
}
static u16 receive_eeprom_word(VSMP_ADAPTER *pAd)
{
    u16 value = 0;
    for (u32 bit = 0; bit < 16; bit++) {
        const u32 lines = raise_eeprom_clock(pAd);
        lower_eeprom_clock(pAd, lines);
        value = u16(value << 1 | (lines & FROM_DEVICE ? 1 : 0));
    }
    return value;
}

// --- commands of the device: a start bit and two bits of opcode. Opcode 00 has two further bits -------------------
enum : u32 { READ = 0b110, WRITE = 0b101, ENABLE_WRITES = 0b10011, DISABLE_WRITES = 0b10000 };

static void send_eeprom_write_control(VSMP_ADAPTER *pAd, u32 command)
{
    assert_eeprom_chip_select(pAd);
    pulse_eeprom_clock(pAd);
    send_eeprom_bits(pAd, command, 5);
    send_eeprom_bits(pAd, 0, 6);
    deassert_eeprom_chip_select(pAd);
}

static u32 serial_eeprom_word_count(const VSMP_ADAPTER *pAd) { return 1u << pAd->e2p_addr_width; }
static bool is_offset_in_serial_eeprom(const VSMP_ADAPTER *pAd, u32 offset)
{
    return offset / 2 < serial_eeprom_word_count(pAd);
}

static u16 read_serial_eeprom_word(VSMP_ADAPTER *pAd, u32 word)
{
    assert_eeprom_chip_select(pAd);
    send_eeprom_bits(pAd, READ, 3);
    send_eeprom_bits(pAd, word, pAd->e2p_addr_width);
    const u16 value = receive_eeprom_word(pAd);
    deassert_eeprom_chip_select(pAd);
    return value;
}

// Writes a word and reads it back. False: the EEPROM is missing or broken, and has not stored the word.
static bool write_serial_eeprom_word(VSMP_ADAPTER *pAd, u32 word, u16 value)
{
    constexpr u32 WRITE_CYCLE_MS = 10;
    send_eeprom_write_control(pAd, ENABLE_WRITES);
    assert_eeprom_chip_select(pAd);
    send_eeprom_bits(pAd, WRITE, 3);
    send_eeprom_bits(pAd, word, pAd->e2p_addr_width);
    send_eeprom_bits(pAd, value, 16);
    deassert_eeprom_chip_select(pAd);
    os_msec_delay(WRITE_CYCLE_MS);
    send_eeprom_write_control(pAd, DISABLE_WRITES);
    deassert_eeprom_chip_select(pAd);
    return read_serial_eeprom_word(pAd, word) == value;
}

void detect_eeprom_address_width(VSMP_ADAPTER *pAd)
{
    pAd->e2p_addr_width = reg_read(pAd, E2P_CSR) & WIDE_ADDRESS ? 8 : 6;
}

// Reads a word from the device. If the device ends before the word, reads the word from the image in memory. At an odd
// offset, the word consists of bytes from two words of the device.
void vsmp_ee_prom_read16(VSMP_ADAPTER *pAd, u16 offset, u16 *value)
{
    if (!is_offset_in_serial_eeprom(pAd, offset + 1u)) {
        get_e2p_image_word(pAd, offset, value);
        return;
    }
    *value = read_serial_eeprom_word(pAd, offset / 2);
    if (offset % 2)
        *value = u16(*value >> 8 | read_serial_eeprom_word(pAd, offset / 2 + 1) << 8);
}

Status vsmp_ee_prom_write16(VSMP_ADAPTER *pAd, u16 offset, u16 value)
{
    if (!is_offset_in_serial_eeprom(pAd, offset + 1u) || set_e2p_image_word(pAd, offset, value) != STATUS_OK)
        return STATUS_FAIL;
    const u32 word = offset / 2;
    const bool written =
        offset % 2 == 0
            ? write_serial_eeprom_word(pAd, word, value)
            : write_serial_eeprom_word(pAd, word, u16((read_serial_eeprom_word(pAd, word) & 0xFF) | value << 8)) &&
                  write_serial_eeprom_word(pAd, word + 1,
                                           u16((read_serial_eeprom_word(pAd, word + 1) & 0xFF00) | value >> 8));
    return written ? STATUS_OK : STATUS_FAIL;
}

// --- whole image -------------------------------------------------------------------------------------------------
void vsmp_ee_prom_init(VSMP_ADAPTER *pAd)
{
    load_default_eeprom_image(pAd);
    for (u16 offset = 0; is_offset_in_serial_eeprom(pAd, offset); offset += 2) {
        u16 word;
        vsmp_ee_prom_read16(pAd, offset, &word);
        // This call can't fail: the device has at most 512 bytes, and the image has EEPROM_SIZE (1024).
        ignore_failure(set_e2p_image_word(pAd, offset, word));
    }
    set_e2p_source(pAd, E2P_SRC_EEPROM, nullptr);
}

bool vsmp_ee_write_to_prom(VSMP_ADAPTER *pAd)
{
    if (!pAd->e2p_source)
        return false;
    detect_eeprom_address_width(pAd);
    for (u16 offset = 0; is_offset_in_serial_eeprom(pAd, offset); offset += 2) {
        u16 word;
        get_e2p_image_word(pAd, offset, &word);
        if (vsmp_ee_prom_write16(pAd, offset, word) != STATUS_OK)
            return false;
    }
    return true;
}
