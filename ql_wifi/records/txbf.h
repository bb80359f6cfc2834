// Beamforming: what the firmware knows of a beamformee, and the profiles in its PFMU memory.
#pragma once

#include "ql_wifi/os/linux/types.h"

constexpr u16 PFMU_ID_NONE = 0xFFFF;
struct TXBF_STAREC { // a beamformee, as the firmware has it
    le16 u2PfmuId;   // 0xFFFF: none
    u8 fgSU_MU, fgETxBfCap, ucSoundingPhy, ucNdpaRate, ucNdpRate, ucReptPollRate, ucTxMode;
    u8 ucNc, ucNr, ucCBW, ucTotMemRequire, ucMemRequire20M;
    u8 ucMemRow0, ucMemCol0, ucMemRow1, ucMemCol1, ucMemRow2, ucMemCol2, ucMemRow3, ucMemCol3;
    le16 u2SmartAnt;
    u8 ucSEIdx, reserved25;
    u8 uciBfTimeOut, uciBfDBW, uciBfNcol, uciBfNrow;
};
WIRE_SIZE(TXBF_STAREC, 30);

struct TXBF_STATE { // of a station, made when it joins
    u8 explicit_condition, implicit_en;
    u8 sounding_streams;
    u8 no_sounding_threshold;
    u32 sounding_count, no_sounding_count, feedback_count;
};

// Fields by bits, lowest first, across the words: txbf/pfmu.cpp has the lists of widths.
struct PFMU_PROFILE_TAG1 {
    le32 dw[4];
};
struct PFMU_PROFILE_TAG2 {
    le32 dw[3];
};
struct PFMU_PROFILE_DATA { // one subcarrier
    le32 dw[5];
};
struct PFMU_PROFILE_PN { // one bandwidth; type 3 uses two words
    le32 dw[5];
};
WIRE_SIZE(PFMU_PROFILE_TAG1, 16);
WIRE_SIZE(PFMU_PROFILE_TAG2, 12);
WIRE_SIZE(PFMU_PROFILE_DATA, 20);
WIRE_SIZE(PFMU_PROFILE_PN, 20);

struct Beamforming {
    TXBF_STAREC rStaRecBf;       // the last one that the firmware reported
    PFMU_PROFILE_TAG1 rPfmuTag1; // edited by commands, and the last ones that the firmware reported
    PFMU_PROFILE_TAG2 rPfmuTag2;
    PFMU_PROFILE_DATA rPfmuData;
    u8 ApClientClusterEn, ApClientClusterPfmuIdx; // links of one cluster share a profile
};
