// Private commands of the factory test mode. Most commands apply to the band of the interface that received the
// command, some only to band 0 or to a band that the text names. The functions of the commands don't change the text
// that they parse. They return true on success.
#pragma once

#include "ql_wifi/os/linux/text.h"
#include "ql_wifi/records/ate.h"

#include <span>

struct VSMP_ADAPTER;

// Runs private commands from one text, as if a user had entered them: "ATETXMODE=4,ATETXGI=0". Returns false if a
// command fails. The commands after it still run, unless the failed command has an unknown keyword.
bool ate_run_command_text(VSMP_ADAPTER *, char *commands); // writes into the text while it parses
template <class... Args>
bool ate_run_commands(VSMP_ADAPTER *pAd, const char *format, const Args &...args)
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
// "TXFRAME", ... Returns true without doing anything if the mode is unknown or not allowed at present.
bool SetATE(VSMP_ADAPTER *, char *mode);
bool SetATEChannel(VSMP_ADAPTER *, char *text);
bool SetATETxPower0(VSMP_ADAPTER *, char *text);
bool SetATETxAntenna(VSMP_ADAPTER *, char *text);
bool SetATERxAntenna(VSMP_ADAPTER *, char *text);
bool SetATETxMcs(VSMP_ADAPTER *, char *text);
void EEReadAll(VSMP_ADAPTER *, std::span<u16, 512> words); // reads the EEPROM image

bool SetATETxBfDutInitProc(VSMP_ADAPTER *, char *text);
bool SetATETxBfLnaGain(VSMP_ADAPTER *, char *text);
bool SetATEIBfInstCal(VSMP_ADAPTER *, char *text);
bool SetATEIBfPhaseComp(VSMP_ADAPTER *, char *text);
bool SetATETxBfPhaseE2pUpdate(VSMP_ADAPTER *, char *text);
bool SetATETxBfChanProfileUpdate(VSMP_ADAPTER *, char *text);
bool SetATETxBfProfileRead(VSMP_ADAPTER *, char *text);
bool SetATEIBfProfileUpdate(VSMP_ADAPTER *, char *text);
bool SetATEEBfProfileConfig(VSMP_ADAPTER *, char *text);
bool SetATETxPacketWithBf(VSMP_ADAPTER *, char *text);

// --- a peer without an association: pAd->ManualPeer -----------------------------------------------------------------
// Parses a description of the peer, and enters the peer in the station tables.
bool SetATEAssocProc(VSMP_ADAPTER *, char *text);
bool ate_apply_manual_peer(VSMP_ADAPTER *, u32 log_level);
bool SetATEApplyStaToMacTblEntry(VSMP_ADAPTER *);
bool SetATEApplyStaToAsic(VSMP_ADAPTER *);
constexpr u8 ATE_TEST_PEER = 1; // WCID of the peer in beamforming tests
// True: the access point runs, and its station table has an entry with this WCID.
bool ate_is_ap_station(const VSMP_ADAPTER *, u8 wcid);
