// Handlers that several command sets of the factory tool use.
#pragma once

#include "ql_wifi/records/adapter.h"
#include "ql_wifi/test_mode/ate_radio.h"
#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

// Stores a parameter in a byte field of band 0.
template <u8 ATE_BAND_INFO::*FIELD>
int set_band0_field(VSMP_ADAPTER *pAd, QaCall &qa)
{
    pAd->ATECtrl.Band[0].*FIELD = qa.read_word_as_u8();
    return PQT_STATUS_OK;
}

// Switches a feature on or off. The tool calls the second parameter "band", but it selects an antenna path: 0, 1, or 2
// for both.
template <Status (*Switch)(VSMP_ADAPTER *, u8 band, u8 on)>
int set_feature_enabled_on_paths(VSMP_ADAPTER *pAd, QaCall &qa)
{
    constexpr u32 both = HDEV_BAND_NUM;
    const u8 on = qa.read_word_as_u8();
    const u32 band = qa.read_word();
    return band <= both ? Switch(pAd, u8(band), on) : PQT_STATUS_BAD_PARAM;
}
constexpr auto PQT_SetTssiOnOff = set_feature_enabled_on_paths<QL_ATESetTSSI>;
