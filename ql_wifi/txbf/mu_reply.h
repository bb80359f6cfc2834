// Prints the firmware's replies to MU-MIMO commands.
#pragma once

#include "ql_wifi/records/fw_cmd.h"
#include "ql_wifi/txbf/bit_fields.h"

// Describes "num" values of a reply, each of them "width" bits wide, packed from the lowest bit on. "text" is the
// format in which they are printed. If there are several values, the first argument of the format is the index of the
// value.
struct MU_FIELDS {
    u8 width, num;
    const char *text; // null: the values are not printed
};
void show_mu_fields(std::span<const MU_FIELDS>, const u8 *values);

inline constexpr MU_FIELDS kInitMcs[] = {{32, 4, "user%uInitMCS = %u"}};
inline constexpr MU_FIELDS kLqReport[] = {{32, 5, "lq_report[0][%u] = 0x%x"},
                                          {32, 5, "lq_report[1][%u] = 0x%x"},
                                          {32, 5, "lq_report[2][%u] = 0x%x"},
                                          {32, 5, "lq_report[3][%u] = 0x%x"}};
inline constexpr MU_FIELDS kSuLqReport[] = {{32, 5, "lq_report[%u] = 0x%x"}};
inline constexpr MU_FIELDS kQdReport[] = {{32, 14, "qd_report[%u] = 0x%x"}};

bool eventDispatcher(CMD_MSG *, std::span<const u8> reply); // handles the reply to each query of EXT_CMD_ID_MU_CTRL
