#include "ql_wifi/hw_ctrl/radio/led.h"

#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/hw_ctrl/asic/cmm_asic.h"
#include "ql_wifi/hw_ctrl/resources/hdev.h"
#include "ql_wifi/mcu/cmd_offload.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/records/ate.h"

#include <iterator>

static constexpr u32 INF_TYPE_WITH_LED = 4; // infType of a card on an on-chip bus, which may have an LED

struct LED_STATUS_ROW { // one row for each LED_STATUS_* value, and for unused values up to 7
    u32 command;        // LED command; the firmware receives its low byte
    u8 link_status;     // link state, which is only logged
};
static constexpr u8 LINK_UP_2G = 0x60, LINK_UP_5G = 0xA0;
static constexpr LED_STATUS_ROW kStatus[] = {
    {0, 0x20}, {2, LINK_UP_2G}, {1, 0}, {0, 0x20}, {1, 0}, {0xFFFFFFFF, 0x10}, {0, 0x08}, {0xFFFFFFFF, 0x04},
};

void VSMPSetLED(VSMP_ADAPTER *pAd, u8 status)
{
    if (pAd->infType == INF_TYPE_PCI || pAd->infType == INF_TYPE_WITH_LED || pAd->infType == INF_TYPE_PCIE)
        VSMPSetLEDStatus(pAd, status);
}

void VSMPSetLEDStatus(VSMP_ADAPTER *pAd, u8 status)
{
    if (ate_running(pAd) || status >= std::size(kStatus))
        return;
    const u32 command = kStatus[status].command;
    u8 link_status = kStatus[status].link_status;
    if (status == LED_STATUS_LINK_UP && HcGetRadioChannel(pAd) >= 15)
        link_status = LINK_UP_5G;
    if (status == LED_STATUS_LINK_DOWN)
        pAd->LedCtrl.SignalLevel = 0;

    log_args<log_line>(LOG_ANY, LOG_OFF, "%s: before DuvozLedEnhanceOP , status=%d, LED_CMD=%d!", __func__, status,
                       s32(command));
    // if this fails, which is logged, the LED keeps its old state
    ignore_failure(DuvozLedEnhanceOP(pAd, 0, 0, 0, 0, 2, 0, 0, u8(command)));
    LOG(LOG_ANY, LOG_TRACE, "%s: LED_CMD:0x%x, LED Mode:0x%x, LinkStatus:0x%x", __func__, command,
        status != LED_STATUS_HALT, link_status);
    if (status < 6)
        pAd->LedCtrl.Status = status;
}

// --- signal LED, only for other chips: AsicSendCommandToMcu() has no effect on this one --------------------------
// MCU_LED_CONFIG is the command for the first word of LED_CONTROL::Config. The next two numbers are the commands for
// the other two words.
enum : u8 { MCU_LED_SIGNAL = 0x51, MCU_LED_CONFIG = 0x52 };
static constexpr u8 NO_TOKEN = 255;

static void send_led_signal_level(VSMP_ADAPTER *pAd, u8 level)
{
    AsicSendCommandToMcu(pAd, MCU_LED_SIGNAL, NO_TOKEN, level, (pAd->LedCtrl.Mode & LED_POLARITY) != 0);
}

static u8 rssi_to_led_signal_level(s32 rssi)
{
    constexpr s32 below[] = {-89, -80, -70, -66, -56};
    u8 level = 0; // one bit for each limit that the RSSI reaches
    for (s32 limit : below)
        if (rssi >= limit)
            level = u8(level << 1 | 1);
    return level;
}

void VSMPSetSignalLED(VSMP_ADAPTER *pAd, s32 rssi)
{
    LED_CONTROL &led = pAd->LedCtrl;
    if ((led.Mode & ~LED_POLARITY) != LED_MODE_SIGNAL)
        return;
    const u8 level = rssi_to_led_signal_level(rssi);
    if (level == led.SignalLevel)
        return;
    send_led_signal_level(pAd, level);
    led.SignalLevel = level;
}

// --- start and stop ----------------------------------------------------------------------------------------------
void vsmp_read_led_setting_from_eeprom(VSMP_ADAPTER *pAd)
{
    constexpr u16 mode_at = 0x3A, config_at = 0x3C;
    LED_CONTROL &led = pAd->LedCtrl;
    u16 word = 0xFFFF;
    vs54xx_eeprom_read16(pAd, mode_at, &word);
    led.Mode = u8(word >> 8);
    for (u32 i = 0; i < std::size(led.Config); i++)
        vs54xx_eeprom_read16(pAd, u16(config_at + 2 * i), &led.Config[i]);
}

void VSMPInitLEDMode(VSMP_ADAPTER *pAd)
{
    LED_CONTROL &led = pAd->LedCtrl;
    if (led.Mode == LED_MODE_NOT_SET)
        led = {.Mode = 1, .Config = {0x5555, 0x2221, 0xA9F8}, .Status = led.Status};
    for (u32 i = 0; i < std::size(led.Config); i++)
        AsicSendCommandToMcu(pAd, u8(MCU_LED_CONFIG + i), NO_TOKEN, u8(led.Config[i]), u8(led.Config[i] >> 8));
    send_led_signal_level(pAd, 0);
    led.SignalLevel = LED_SIGNAL_NONE;
    VSMPSetSignalLED(pAd, -100);
}

void VSMPExitLEDMode(VSMP_ADAPTER *pAd) { VSMPSetLED(pAd, LED_STATUS_EXIT); }
