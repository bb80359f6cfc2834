// Commands of the factory tool for implicit beamforming: they set up the tested card, measure the phases of its
// antennas and store them in the EEPROM.
#pragma once

#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

int pqt_iBFAction_ext(VSMP_ADAPTER *, QaCall &);
// Reports the result of a calibration. The tool repeats this command until there is a result.
int pqt_iBFResult_ext(VSMP_ADAPTER *, QaCall &);
int pqt_iBFChanProfSet_ext(VSMP_ADAPTER *, QaCall &);
int pqt_iBFProfileRead_ext(VSMP_ADAPTER *, QaCall &);
int pqt_iBFChanProfUpdateAll_ext(VSMP_ADAPTER *, QaCall &);
