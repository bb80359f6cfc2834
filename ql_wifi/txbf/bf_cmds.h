// Private commands that read and change the chip's beamforming settings. Test mode calls most of the handlers below as
// well.
#pragma once

struct VSMP_ADAPTER;

// These handlers return true if the command was sent, or the value stored.
bool Set_TxBfTxApply(VSMP_ADAPTER *, char *text);
bool Set_Trigger_Sounding_Proc(VSMP_ADAPTER *, char *text);
bool Set_Stop_Sounding_Proc(VSMP_ADAPTER *, char *text);
bool Set_StaRecBfUpdate(VSMP_ADAPTER *, char *text);
bool Set_StaRecBfRead(VSMP_ADAPTER *, char *text);
bool Set_StaRecCmmUpdate(VSMP_ADAPTER *, char *text);
bool Set_BssInfoUpdate(VSMP_ADAPTER *, char *text);
bool Set_DevInfoUpdate(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_PfmuIdx(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_BfType(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_DBW(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_SuMu(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_InValid(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_Mem(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_Matrix(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_SNR(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_SmartAnt(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_SeIdx(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_RmsdThrd(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_McsThrd(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_TimeOut(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_DesiredBW(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_DesiredNc(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTag_DesiredNr(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTagRead(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileTagWrite(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileDataRead(VSMP_ADAPTER *, char *text);
bool Set_TxBfProfileDataWrite(VSMP_ADAPTER *, char *text);
