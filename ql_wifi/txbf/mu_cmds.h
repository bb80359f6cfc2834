// Commands that hand their numbers on to the firmware: a row says where these stand in the text and how wide they are
// on the way.
#pragma once

#include "ql_wifi/embedded/common/commands/priv_cmd.h"
#include "ql_wifi/mcu/cmd_mu.h"

#include <span>

int SetMuEnableProc(VSMP_ADAPTER *, char *value); // "0" or "1". TRUE: it is on its way

struct MD_SET_TRIGGER_MU_TX_FRAME { // frames to up to four stations at once
    u8 ucAcIndex, fgIsRandomPattern, reserved2[2];
    le32 u4NumOfSTAs, u4Round, au4PayloadLength[4];
    u8 aucWlanIndexArray[4];
};
WIRE_SIZE(MD_SET_TRIGGER_MU_TX_FRAME, 32);

// --- numbers ------------------------------------------------------------------------------------------------------

// False: one is missing. More than asked for are no error. Bit n of "hex": number n has hexadecimal digits.
bool parse_mu_numbers(const char *text, char separator, std::span<u32> numbers, u32 hex = 0);

constexpr u8 MU_ZERO = 0x80; // with a width: bits that no number of the text fills
constexpr u32 MU_VALUE_NUM = 22;

struct MU_NUMBERS {
    u8 widths[MU_VALUE_NUM] = {}; // in bits, from the lowest on; the text has the numbers in the same order
    char separator = '_';
    u32 hex = 0;
    bool (*adjust)(u32 *values) = nullptr; // a last look at the values, cut to their widths. False: refused
};

struct MU_PAYLOAD {
    u8 bytes[32];
    u32 length;
};
bool parse_mu_payload(const MU_NUMBERS &, const char *text, MU_PAYLOAD *);

// --- commands -----------------------------------------------------------------------------------------------------

struct MU_COMMAND {
    const char *keyword, *name;
    MU_REQUEST request = {};
    MU_NUMBERS numbers = {};
    PRIV_CMD_PROC handler = nullptr; // for a text that no row describes
};
int run_command_row(VSMP_ADAPTER *, const MU_COMMAND &, char *text);
