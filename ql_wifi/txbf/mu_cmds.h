// Private commands for MU-MIMO that pass their numbers on to the firmware. Each command has a table row, which
// describes the numbers in the command's text and their widths in the firmware command.
#pragma once

#include "ql_wifi/mcu/cmd_mu.h"
#include "ql_wifi/records/private_commands.h"

#include <span>

bool SetMuEnableProc(VSMP_ADAPTER *, char *value); // value: "0" or "1". Returns true if the command was sent

// command that makes the firmware send test frames by MU-MIMO to up to four stations
struct MD_SET_TRIGGER_MU_TX_FRAME {
    u8 ucAcIndex, fgIsRandomPattern, reserved2[2];
    le32 u4NumOfSTAs, u4Round, au4PayloadLength[4];
    u8 aucWlanIndexArray[4];
};
WIRE_SIZE(MD_SET_TRIGGER_MU_TX_FRAME, 32);

// --- numbers of a command -----------------------------------------------------------------------------------------

// Parses the numbers of a text. Bit n of "hex" is set if number n is hexadecimal. Returns false if a number is missing.
// Ignores any further numbers in the text.
bool parse_mu_numbers(const char *text, char separator, std::span<u32> numbers, u32 hex = 0);

// Flag in MU_NUMBERS::widths: the private command's text has no number for this field of the firmware command. The
// field is 0 unless `adjust` sets it.
constexpr u8 MU_ZERO = 0x80;
constexpr u32 MU_VALUE_NUM = 22;

struct MU_NUMBERS { // how the numbers in a private command's text become the fields of a firmware command
    // Width in bits of each field of the firmware command. The fields have the same order as the numbers in the text,
    // and are packed from the lowest bit on. 0 marks the end of the list.
    u8 widths[MU_VALUE_NUM] = {};
    char separator = '_';
    u32 hex = 0;
    // Checks or changes the values, after each was cut to its width. Returns false for invalid values.
    bool (*adjust)(u32 *values) = nullptr;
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
    PRIV_CMD_PROC handler = nullptr; // if not null, runs the command instead of `request` and `numbers`
};
bool run_command_row(VSMP_ADAPTER *, const MU_COMMAND &, char *text);
