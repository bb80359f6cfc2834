// A rate as tools show it.
#pragma once

#include "ql_wifi/records/rates.h"

struct VSMP_ADAPTER;
class ReplyText;

// A line. The legacy MCS of a received frame is the code that went through the air.
void StatRateToString(VSMP_ADAPTER *, ReplyText &, u8 is_received, TX_RATE_WORD);
