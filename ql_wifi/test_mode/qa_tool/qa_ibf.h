// Implicit beamforming, step by step: the tool sets up a pair of cards, has the phases measured, and stores them.
#pragma once

#include "ql_wifi/test_mode/qa_tool/qa_frame.h"

int pqt_iBFAction_ext(VSMP_ADAPTER *, QaCall &);
int pqt_iBFResult_ext(VSMP_ADAPTER *, QaCall &); // of a calibration. None yet: the tool asks again
int pqt_iBFChanProfSet_ext(VSMP_ADAPTER *, QaCall &);
int pqt_iBFProfileRead_ext(VSMP_ADAPTER *, QaCall &);
int pqt_iBFChanProfUpdateAll_ext(VSMP_ADAPTER *, QaCall &);
