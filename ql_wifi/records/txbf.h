// Beamforming: the firmware's record of each station that receives beamformed frames, and the profiles in the chip's
// PFMU memory.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u16 PFMU_ID_NONE = 0xFFFF;
struct TXBF_STAREC { // beamforming record of a station, in the firmware's format
    le16 u2PfmuId;   // index of the station's profile, or PFMU_ID_NONE
    u8 fgSU_MU, fgETxBfCap, ucSoundingPhy, ucNdpaRate, ucNdpRate, ucReptPollRate, ucTxMode;
    u8 ucNc, ucNr, ucCBW, ucTotMemRequire, ucMemRequire20M;
    u8 ucMemRow0, ucMemCol0, ucMemRow1, ucMemCol1, ucMemRow2, ucMemCol2, ucMemRow3, ucMemCol3;
    le16 u2SmartAnt;
    u8 ucSEIdx, reserved25;
    u8 uciBfTimeOut, uciBfDBW, uciBfNcol, uciBfNrow;
};
WIRE_SIZE(TXBF_STAREC, 30);

// Beamforming settings of a station. The driver sets them when the station associates, and by private commands. No code
// reads them.
struct TXBF_STATE {
    u8 explicit_condition, implicit_en;
    u8 sounding_streams;
    u8 no_sounding_threshold;
    u32 sounding_count, no_sounding_count, feedback_count;
};

// The PFMU_PROFILE_* records consist of bit fields, which are packed from the lowest bit on, also across words.
// txbf/pfmu.h defines the widths of the fields.
struct PFMU_PROFILE_TAG1 {
    le32 dw[4];
};
struct PFMU_PROFILE_TAG2 {
    le32 dw[3];
};
struct PFMU_PROFILE_DATA { // angles and SNRs of one subcarrier
    le32 dw[5];
};
struct PFMU_PROFILE_PN { // phase noise for one channel width. For 160 MHz, only two words are used
    le32 dw[5];
};
WIRE_SIZE(PFMU_PROFILE_TAG1, 16);
WIRE_SIZE(PFMU_PROFILE_TAG2, 12);
WIRE_SIZE(PFMU_PROFILE_DATA, 20);
WIRE_SIZE(PFMU_PROFILE_PN, 20);

struct Beamforming {
    TXBF_STAREC rStaRecBf; // the record that the firmware last reported
    // The tags that the firmware last reported. Commands edit them, then TxBfProfileTagWrite sends them.
    PFMU_PROFILE_TAG1 rPfmuTag1;
    PFMU_PROFILE_TAG2 rPfmuTag2;
    PFMU_PROFILE_DATA rPfmuData;
    // ApClientClusterEn 1: all client links share one beamforming profile in the PFMU memory, with the index
    // ApClientClusterPfmuIdx. No code sets ApClientClusterEn yet.
    u8 ApClientClusterEn, ApClientClusterPfmuIdx;
};
