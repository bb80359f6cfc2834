// VSMP_ADAPTER contains the driver's data of one card. It inherits one base class for each topic, so code reads every
// field directly, for example pAd->TxRing. Code that passes pAd as "void *" must convert pAd itself, never a pointer to
// a base class.
#pragma once

#include "ql_wifi/records/adapter_flags.h"
#include "ql_wifi/records/ap.h"
#include "ql_wifi/records/ate.h"
#include "ql_wifi/records/auto_channel.h"
#include "ql_wifi/records/bgnd_scan.h"
#include "ql_wifi/records/block_ack.h"
#include "ql_wifi/records/capture.h"
#include "ql_wifi/records/channel.h"
#include "ql_wifi/records/chip.h"
#include "ql_wifi/records/common_cfg.h"
#include "ql_wifi/records/cut_through.h"
#include "ql_wifi/records/dfs.h"
#include "ql_wifi/records/dot11h.h"
#include "ql_wifi/records/eeprom.h"
#include "ql_wifi/records/frame.h"
#include "ql_wifi/records/fw_cmd.h"
#include "ql_wifi/records/fw_settings.h"
#include "ql_wifi/records/hdev.h"
#include "ql_wifi/records/host_interface.h"
#include "ql_wifi/records/hw_ctrl.h"
#include "ql_wifi/records/mac_ctrl.h"
#include "ql_wifi/records/mac_table.h"
#include "ql_wifi/records/mat.h"
#include "ql_wifi/records/measurements.h"
#include "ql_wifi/records/mib.h"
#include "ql_wifi/records/mlme.h"
#include "ql_wifi/records/power_limits.h"
#include "ql_wifi/records/profile.h"
#include "ql_wifi/records/repeater.h"
#include "ql_wifi/records/scan.h"
#include "ql_wifi/records/smart_carrier_sense.h"
#include "ql_wifi/records/tmr.h"
#include "ql_wifi/records/tx_burst.h"
#include "ql_wifi/records/tx_status.h"
#include "ql_wifi/records/txbf.h"
#include "ql_wifi/records/vow.h"
#include "ql_wifi/records/wlan.h"
#include "ql_wifi/records/wsc.h"

struct Stations {
    MAC_TABLE MacTab;
    // Guards the table's hash chains, the station counts and each entry's EntryType. Taken with the guard class BhLock,
    // but not for table lookups.
    SpinLock MacTabLock;
    u16 StaCount; // number of station entries of all BSSs, also of stations that are not associated yet
};

// Calls "act" for each station in the card's BSSs, also for stations that are not associated yet. "act" may delete the
// station.
template <class Action>
void each_station(Stations *card, const Action &act)
{
    for (MAC_TABLE_ENTRY &entry : card->MacTab.Content)
        if (entry.EntryType == ENTRY_TYPE_STA_CLIENT)
            act(entry);
}

struct InterfaceSlots {
    WPF_CTRL wpf_ctrl;
    WIFISYS_INFO WifiSysInfo;
};

struct VSMP_ADAPTER : AdapterFrame,
                      HostInterface,
                      FastPath,
                      FirmwareChannel,
                      FirmwareSettings,
                      ChipTables,
                      HardwareResources,
                      HardwareControl,
                      InterfaceSlots,
                      CommonConfiguration,
                      Channels,
                      ProfileFiles,
                      SpectrumManagement,
                      RadarDetection,
                      BackgroundScan,
                      Airtime,
                      Beamforming,
                      SpectrumCapture,
                      EepromState,
                      MacControl,
                      MacCounters,
                      ReceiveVectors,
                      TxStatusTables,
                      BurstTuning,
                      TimingMeasurement,
                      Measurements,
                      ManagementCore,
                      PowerLimits,
                      CarrierSense,
                      RateAdaptation,
                      Stations,
                      Scanning,
                      BlockAck,
                      AccessPoint,
                      Repeater,
                      ChannelChoice,
                      WSC_CARD_STATE,
                      AddressTranslation,
                      TestMode {};

static_assert(std::is_trivially_copyable_v<VSMP_ADAPTER> && std::is_trivially_default_constructible_v<VSMP_ADAPTER>,
              "zeroed memory is a valid adapter");
