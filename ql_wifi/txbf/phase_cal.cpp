#include "ql_wifi/txbf/phase_cal.h"

#include "ql_wifi/hw_ctrl/access/chip_setup.h"
#include "ql_wifi/os/linux/log.h"
#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/adapter.h"

#define PRINT(...) LOG(LOG_HW, LOG_OFF, __VA_ARGS__)

// --- phases of a channel group ------------------------------------------------------------------------------------

enum : u8 { PART_L = 0, PART_M = 1, PART_H = 2 }; // low, middle and high part of a channel group

struct PHASE { // one of the phases that the firmware measures for each channel group
    const char *line;
    u8 part;  // PART_*: part of the channel group in which the phase is measured
    bool sx2; // true: the phase is measured with the second synthesiser. Group 0 has no such phases
};
static constexpr PHASE kPhases[] = {
    // Same order as in IBF_PHASES::Groups and in the firmware's report.
    {"G%d_R0_H = %d", PART_M},           {"G%d_R0_M = %d", PART_M},
    {"G%d_R0_L = %d", PART_M},           {"G%d_R1_H = %d", PART_M},
    {"G%d_R1_M = %d", PART_M},           {"G%d_R1_L = %d", PART_M},
    {"G%d_R2_H = %d", PART_M},           {"G%d_R2_M = %d", PART_M},
    {"G%d_R2_L = %d", PART_M},           {"G%d_R3_H = %d", PART_M},
    {"G%d_R3_M = %d", PART_M},           {"G%d_R3_L = %d", PART_M},
    {"G%d_R2_H_SX2 = %d", PART_M, true}, {"G%d_R2_M_SX2 = %d", PART_M, true},
    {"G%d_R2_L_SX2 = %d", PART_M, true}, {"G%d_R3_H_SX2 = %d", PART_M, true},
    {"G%d_R3_M_SX2 = %d", PART_M, true}, {"G%d_R3_L_SX2 = %d", PART_M, true},
    {"G%d_M_T0_H = %d", PART_M},         {"G%d_M_T1_H = %d", PART_M},
    {"G%d_M_T2_H = %d", PART_M},         {"G%d_M_T2_H_SX2 = %d", PART_M, true},
    {"G%d_L_T0_H = %d", PART_L},         {"G%d_L_T1_H = %d", PART_L},
    {"G%d_L_T2_H = %d", PART_L},         {"G%d_L_T2_H_SX2 = %d", PART_L, true},
    {"G%d_H_T0_H = %d", PART_H},         {"G%d_H_T1_H = %d", PART_H},
    {"G%d_H_T2_H = %d", PART_H},         {"G%d_H_T2_H_SX2 = %d", PART_H, true},
};
static constexpr u32 GROUP_NUM = std::size(IBF_PHASES{}.Failed);
static_assert(std::size(kPhases) == sizeof IBF_PHASES{}.Groups[0]);

// Calls visit(phase, index in the report, value in IBF_PHASES) for each phase of the group.
template <class Visit>
static void for_each_phase(IBF_PHASES &phases, u8 group, const Visit &visit)
{
    u8 *place = group == 0 ? phases.Group0 : phases.Groups[group - 1];
    for (u32 i = 0; i < std::size(kPhases); i++)
        if (group != 0 || !kPhases[i].sx2)
            visit(kPhases[i], i, *place++);
}

// --- the firmware's report ----------------------------------------------------------------------------------------

struct PhaseReport {
    // The driver only logs these values of the channel group's low, middle and high part.
    u8 low[4], middle[4], high[3], reserved11;
    u8 phase[std::size(kPhases)];
};
WIRE_SIZE(PhaseReport, 42);

static void store_verification_result(IBF_PHASES &phases, u8 group, u8 status)
{
    constexpr u8 passed = 1;
    phases.Failed[group] = status != passed;
    phases.AnyFailed |= phases.Failed[group];
}

static void store_measured_phases(IBF_PHASES &phases, u8 part, u8 group, bool sx2, const PhaseReport &report)
{
    for_each_phase(phases, group, [&](const PHASE &phase, u32 i, u8 &kept) {
        if (phase.part != part || (group != 0 && phase.sx2 != sx2))
            return;
        kept = report.phase[i];
        PRINT(phase.line, group, kept);
    });
}

void iBFPhaseCalReport(VSMP_ADAPTER *pAd, u8 group_l_m_h, u8 group, u8 sx2, u8 status, u8 kind, const u8 *record)
{
    enum : u8 { NONE = 0, MEASURED = 1, CHECKED = 2, MEASURED_AGAIN = 3, CHECKED_AGAIN = 4 };
    const auto &report = *reinterpret_cast<const PhaseReport *>(record);
    PRINT("%s :: Calibrated iBF phases", __func__);
    if (kind == NONE || kind > CHECKED_AGAIN || group >= GROUP_NUM)
        return;

    if (kind == CHECKED || kind == CHECKED_AGAIN)
        store_verification_result(pAd->IBfPhases, group, status);
    else
        store_measured_phases(pAd->IBfPhases, group_l_m_h, group, sx2, report);

    PRINT("Group : %d", group);
    PRINT("Calibration == 1? or Verification == 2? : %d", kind);
    PRINT("Calibrated result = %d", status);
    PRINT("0 : Means failed");
    PRINT("1: means pass");
    PRINT("2: means on-going");
    PRINT("C0_H : %d, C1_H : %d, C2_H : %d", report.high[0], report.high[1], report.high[2]);
    PRINT("C0_M : %d, C1_M : %d, C2_M : %d, C3_M : %d", report.middle[0], report.middle[1], report.middle[2],
          report.middle[3]);
    PRINT("C0_L : %d, C1_L : %d, C2_L : %d, C3_L : %d", report.low[0], report.low[1], report.low[2], report.low[3]);
}

// --- the EEPROM image ---------------------------------------------------------------------------------------------

// Phases that follow each other both in the EEPROM image and in IBF_PHASES.
struct EEPROM_RANGE {
    u16 offset, length, at; // offset: position in the EEPROM image; at: position in IBF_PHASES
};
constexpr u16 offset_of_group_phases(u32 group)
{
    return u16(offsetof(IBF_PHASES, Groups) + (group - 1) * std::size(kPhases));
}
static constexpr EEPROM_RANGE kGroupRanges[] = {
    // The image has only 26 bytes for group 2, so the last four phases of this group are not stored.
    {0x220, 21, 0},
    {0x235, 30, offset_of_group_phases(1)},
    {0x253, 26, offset_of_group_phases(2)},
    {0x26D, 30, offset_of_group_phases(3)},
    {0x28B, 30, offset_of_group_phases(4)},
    {0x2A9, 30, offset_of_group_phases(5)},
    {0x2C7, 30, offset_of_group_phases(6)},
    {0x2E5, 30, offset_of_group_phases(7)},
    {0x340, 30, offset_of_group_phases(8)},
};
static_assert(std::size(kGroupRanges) == GROUP_NUM);
static constexpr EEPROM_RANGE kAllRanges[] = {{0x220, 51, 0},
                                              {0x253, 26, offset_of_group_phases(2)},
                                              {0x26D, 150, offset_of_group_phases(3)},
                                              {0x340, 30, offset_of_group_phases(8)}};
static constexpr EEPROM_RANGE kClearedRanges[] = {
    {0x220, 21, 0}, {0x235, 206, offset_of_group_phases(1)}, {0x340, 30, offset_of_group_phases(8)}};

static u8 *phases_in_range(VSMP_ADAPTER *pAd, const EEPROM_RANGE &run)
{
    return reinterpret_cast<u8 *>(&pAd->IBfPhases) + run.at;
}

static bool write_phase_ranges_to_eeprom(VSMP_ADAPTER *pAd, std::span<const EEPROM_RANGE> runs)
{
    const auto write = pAd->chipOps.eewrite_with_range;
    bool done = write != nullptr; // only an EEPROM image in flash can store the phases
    for (const EEPROM_RANGE &run : runs)
        if (write && write(pAd, run.offset, run.length, phases_in_range(pAd, run)) != STATUS_OK)
            done = false;
    return done;
}

static bool write_phase_group_to_eeprom(VSMP_ADAPTER *pAd, u8 group)
{
    if (group >= GROUP_NUM)
        return false;
    const bool done = write_phase_ranges_to_eeprom(pAd, {&kGroupRanges[group], 1});
    for_each_phase(pAd->IBfPhases, group,
                   [group](const PHASE &phase, u32, u8 kept) { PRINT(phase.line, group, kept); });
    return done;
}

static bool write_phases_if_all_passed(VSMP_ADAPTER *pAd)
{
    const IBF_PHASES &phases = pAd->IBfPhases;
    if (!phases.AnyFailed) {
        PRINT("All of groups can pass criterion and calibrated phases can be written into EEPROM");
        return write_phase_ranges_to_eeprom(pAd, kAllRanges);
    }
    PRINT("Calibrated phases can't be written into EEPROM because some groups can't pass criterion!!!");
    for (u32 group = 0; group < GROUP_NUM; group++)
        PRINT("Group%d = %s", group, phases.Failed[group] ? "FAIL" : "PASS");
    return false;
}

static bool clear_phases_in_ram_and_eeprom(VSMP_ADAPTER *pAd)
{
    os_zero_mem(pAd->IBfPhases.Group0, sizeof pAd->IBfPhases.Group0);
    os_zero_mem(pAd->IBfPhases.Groups, sizeof pAd->IBfPhases.Groups);
    return write_phase_ranges_to_eeprom(pAd, kClearedRanges);
}

bool iBFPhaseCalE2PInit(VSMP_ADAPTER *pAd)
{
    IBF_PHASES &phases = pAd->IBfPhases;
    for (const EEPROM_RANGE &run : kAllRanges)
        vs54xx_eeprom_read_with_range(pAd, run.offset, run.length, phases_in_range(pAd, run));
    phases.AnyFailed = FALSE;
    os_zero_mem(phases.Failed, sizeof phases.Failed);
    return pAd->chipOps.eeread_with_range != nullptr;
}

bool iBFPhaseCalE2PUpdate(VSMP_ADAPTER *pAd, u8 group, u8, u8 type)
{
    switch (type) {
    case IBF_STORE_GROUP:
        return write_phase_group_to_eeprom(pAd, group);
    case IBF_STORE_ALL:
        return write_phases_if_all_passed(pAd);
    case IBF_CLEAR:
        return clear_phases_in_ram_and_eeprom(pAd);
    case IBF_RELOAD:
        return iBFPhaseCalE2PInit(pAd);
    default:
        return false;
    }
}
