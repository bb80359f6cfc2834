// Private commands of the factory test mode. Most commands apply to the band of the interface that received the
// command, some only to band 0 or to a band that the text names. The functions of the commands don't change the text
// that they parse. They return TRUE on success, and otherwise FALSE.
#pragma once

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/ate.h"

#include <span>

struct VSMP_ADAPTER;

// Runs private commands from one text, as if a user had entered them: "ATETXMODE=4,ATETXGI=0". Returns FALSE if a
// command fails. The commands behind it still run, unless the failed command has an unknown keyword.
int ate_run_command_text(VSMP_ADAPTER *, char *commands); // writes into the text while it parses
template <class... Args>
int ate_run_commands(VSMP_ADAPTER *pAd, const char *format, const Args &...args)
{
    char text[384];
    return os_format(text, format, args...) < sizeof text && ate_run_command_text(pAd, text);
}

struct ADDRESS_TEXT {
    char text[3 * ADDR_LEN];
};
ADDRESS_TEXT format_address(const u8 *addr); // returns "00:11:22:aa:bb:cc"

// --- commands that the factory tool uses, too -----------------------------------------------------------------------
// Starts or stops test mode, or a single action such as test frames, a carrier or a calibration. mode: "ATESTART",
// "TXFRAME", ... Returns TRUE without doing anything if the mode is unknown or not allowed at present.
int SetATE(VSMP_ADAPTER *, char *mode);
int SetATEChannel(VSMP_ADAPTER *, char *text);
int SetATETxPower0(VSMP_ADAPTER *, char *text);
int SetATETxAntenna(VSMP_ADAPTER *, char *text);
int SetATERxAntenna(VSMP_ADAPTER *, char *text);
int SetATETxMcs(VSMP_ADAPTER *, char *text);
void EEReadAll(VSMP_ADAPTER *, std::span<u16, 512> words); // reads the EEPROM image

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
// Parses a description of the peer, and enters the peer in the station tables.
int SetATEAssocProc(VSMP_ADAPTER *, char *text);
int ate_apply_manual_peer(VSMP_ADAPTER *, u32 log_level);
int SetATEApplyStaToMacTblEntry(VSMP_ADAPTER *);
int SetATEApplyStaToAsic(VSMP_ADAPTER *);
constexpr u8 ATE_TEST_PEER = 1; // WCID of the peer in beamforming tests
// True: the access point runs, and its station table has an entry with this WCID.
bool ate_is_ap_station(const VSMP_ADAPTER *, u8 wcid);
