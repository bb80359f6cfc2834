// Commands of the factory's test mode. They are for the band of the interface that was commanded, and none of them
// writes into its text. TRUE: done.
#pragma once

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/ate.h"

#include <span>

struct VSMP_ADAPTER;

// Private commands in a row, as a person gives them: "ATETXMODE=%d,ATETXGI=0". FALSE: one was refused, and the others
// ran all the same.
int ate_run_command_text(VSMP_ADAPTER *, char *commands); // writes into them
template <class... Args>
int ate_run_commands(VSMP_ADAPTER *pAd, const char *format, const Args &...args)
{
    char text[384];
    return os_format(text, format, args...) < sizeof text && ate_run_command_text(pAd, text);
}

struct ADDRESS_TEXT {
    char text[3 * ADDR_LEN];
};
ADDRESS_TEXT format_address(const u8 *addr); // "00:11:22:aa:bb:cc"

// --- those that the factory's tool gives, too -----------------------------------------------------------------------
int SetATE(VSMP_ADAPTER *, char *mode); // "ATESTART", "TXFRAME", ...: what begins and ends
int SetATEChannel(VSMP_ADAPTER *, char *text);
int SetATETxPower0(VSMP_ADAPTER *, char *text);
int SetATETxAntenna(VSMP_ADAPTER *, char *text);
int SetATERxAntenna(VSMP_ADAPTER *, char *text);
int SetATETxMcs(VSMP_ADAPTER *, char *text);
void EEReadAll(VSMP_ADAPTER *, std::span<u16, 512> words); // the EEPROM image

int SetATETxBfDutInitProc(VSMP_ADAPTER *, char *text);
int SetATETxBfLnaGain(VSMP_ADAPTER *, char *text);
int SetATEIBfInstCal(VSMP_ADAPTER *, char *text);
int SetATEIBfPhaseComp(VSMP_ADAPTER *, char *text);
int SetATETxBfPhaseE2pUpdate(VSMP_ADAPTER *, char *text);
int SetATETxBfChanProfileUpdate(VSMP_ADAPTER *, char *text);
int SetATETxBfProfileRead(VSMP_ADAPTER *, char *text);
int SetATEIBfProfileUpdate(VSMP_ADAPTER *, char *text);
int SetATEEBfProfileConfig(VSMP_ADAPTER *, char *text);
int SetATETxPacketWithBf(VSMP_ADAPTER *, char *text);

// --- a peer without an association: pAd->ManualPeer -----------------------------------------------------------------
int SetATEAssocProc(VSMP_ADAPTER *, char *text); // describes it and applies the record
int ate_apply_manual_peer(VSMP_ADAPTER *, u32 log_level);
int SetATEApplyStaToMacTblEntry(VSMP_ADAPTER *);
int SetATEApplyStaToAsic(VSMP_ADAPTER *);
constexpr u8 ATE_TEST_PEER = 1;                        // its WCID in beamforming tests
bool ate_is_ap_station(const VSMP_ADAPTER *, u8 wcid); // it belongs to a station of the access point
