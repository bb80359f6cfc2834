#include "ql_wifi/embedded/common/wps/wsc_pin.h"

#include "ql_wifi/embedded/common/wps/wsc.h"
#include "ql_wifi/embedded/common/wps/wsc_peers.h"
#include "ql_wifi/embedded/security/random_byte.h"
#include "ql_wifi/embedded/security/sec_cmm.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/adapter.h"

#include <algorithm>

constexpr u32 SEVEN_DIGITS = 10'000'000, FOUR_DIGITS = 10'000;

// Returns the sum of the digits, with the weights 1 and 3 in turn from the last digit to the first.
static u32 sum_weighted_pin_digits(u32 pin)
{
    u32 sum = 0;
    for (u32 weight = 1; pin; pin /= 10, weight ^= 2)
        sum += weight * (pin % 10);
    return sum;
}

bool ValidateChecksum(u32 pin) { return sum_weighted_pin_digits(pin) % 10 == 0; }
u32 ComputeChecksum(u32 digits) { return (10 - sum_weighted_pin_digits(digits * 10) % 10) % 10; }

static u32 make_8_digit_pin(u32 number)
{
    const u32 seven = number % SEVEN_DIGITS;
    return seven * 10 + ComputeChecksum(seven);
}

u32 GenerateWpsPinCode(VSMP_ADAPTER *pAd, u8 is_apcli, u8 idx)
{
    const u8 *const mac = is_apcli ? pAd->ApCfg.ApCliTab[idx].wdev.if_addr : pAd->ApCfg.MBSSID[idx].wdev.if_addr;
    return make_8_digit_pin(u32(mac[0] << 16 | mac[4] << 8 | mac[5]));
}

static u32 random_24_bits(VSMP_ADAPTER *pAd)
{
    u32 number = 0;
    for (u32 i = 0; i < 3; i++)
        number = number << 8 | RandomByte(pAd);
    return number;
}

u32 WscRandomGeneratePinCode(VSMP_ADAPTER *pAd) { return make_8_digit_pin(random_24_bits(pAd)); }
u32 WscRandomGen4digitPinCode(VSMP_ADAPTER *pAd) { return random_24_bits(pAd) % FOUR_DIGITS; }

void generate_own_pin(VSMP_ADAPTER *pAd, WSC_CTRL *wsc)
{
    const bool is_short = wsc->Wsc4digitPinCode;
    wsc->WscEnrolleePinCodeLen = is_short ? 4 : 8;
    do
        wsc->WscEnrolleePinCode = is_short ? WscRandomGen4digitPinCode(pAd) : WscRandomGeneratePinCode(pAd);
    while (!wsc->WscEnrolleePinCode); // PIN 0 stands for the push button
}

static void set_pin_digits(WSC_REG_DATA &data, u32 pin, u8 len)
{
    constexpr u8 short_len = 4, full_len = 8;
    const bool is_short = pin && len == short_len;
    char digits[full_len + 1];
    os_format(digits, is_short ? "%04u" : "%08u", pin);
    os_zero_mem(data.PIN, sizeof data.PIN);
    data.PinLen = is_short ? short_len : full_len;
    os_move_mem(data.PIN, digits, data.PinLen);
}

void WscGetRegDataPIN(WSC_CTRL *wsc, u32 pin, u8 len)
{
    set_pin_digits(wsc->RegData, wsc->WscMode == WSC_PIN_MODE ? pin : 0, len);
}

bool accepts_pbc_registrar(const WSC_CTRL &wsc)
{
    if (!is_pbc_window_open(wsc))
        return false;
    const bool is_for_station = has_pbc_station(wsc.pAd);
    return is_link(wsc) || (is_enrollee_of_external_registrar(wsc) && !is_for_station &&
                            wsc.WscConfStatus == WSC_CONF_STATUS_UNCONFIGURED);
}

void set_required_registrar_pin(WSC_CTRL *wsc)
{
    set_pin_digits(wsc->RegData, accepts_pbc_registrar(*wsc) ? 0 : wsc->WscEnrolleePinCode, wsc->WscEnrolleePinCodeLen);
}

bool is_pin_disclosed(u32 pin)
{
    bool is_told = false;
    for_each_wsc_bss([&](VSMP_ADAPTER *card, const WSC_CTRL *wsc) {
        is_told |= (wsc->WscPinFailed && wsc->WscLastPinCode == pin) ||
                   std::ranges::find(card->DisclosedPins, pin) != std::end(card->DisclosedPins);
    });
    return is_told;
}

void remember_disclosed_pin(VSMP_ADAPTER *pAd, u32 pin)
{
    std::shift_right(std::begin(pAd->DisclosedPins), std::end(pAd->DisclosedPins), 1);
    pAd->DisclosedPins[0] = pin;
}

// --- passphrase of a new network -------------------------------------------------------------------------------------
static u8 random_passphrase_length(VSMP_ADAPTER *pAd)
{
    constexpr u32 draws = 21;
    constexpr u8 below_64 = 0x3F;
    for (u32 i = 0; i < draws; i++)
        if (const u8 len = RandomByte(pAd) & below_64; len >= PASSPHRASE_LEN_MIN)
            return len;
    return PASSPHRASE_LEN_MIN;
}

// Returns a random character from "!" to "~", but not ";", which separates values in a profile.
static u8 random_passphrase_character(VSMP_ADAPTER *pAd)
{
    const u8 character = u8('!' + RandomByte(pAd) % ('~' - '!'));
    return character < ';' ? character : u8(character + 1);
}

void WscGenRandomKey(VSMP_ADAPTER *pAd, const WSC_CTRL *wsc, u8 (&key)[64], u16 *len)
{
    static constexpr char digits[] = "0123456789abcdef";
    const bool is_hex = wsc->WscKeyASCII == 0, is_text = wsc->WscKeyASCII >= 8 && wsc->WscKeyASCII < sizeof key;
    *len = is_hex ? sizeof key : is_text ? u16(wsc->WscKeyASCII) : random_passphrase_length(pAd);
    os_zero_mem(key, sizeof key);
    for (u32 i = 0; i < *len; i++)
        key[i] = is_hex ? u8(digits[RandomByte(pAd) & 0xF]) : random_passphrase_character(pAd);
}
