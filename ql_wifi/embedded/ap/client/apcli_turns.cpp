#include "ql_wifi/embedded/ap/client/apcli_turns.h"

#include "ql_wifi/os/linux/memory.h"

#include <iterator>

u32 turn_of(const APCLI_ENTRY &link, const u8 *bssid)
{
    const FAILED_ROOTS &failed = link.Failed;
    for (u32 i = 0; i < failed.Nr; i++)
        if (os_equal_mem(failed.Bssid[i], bssid, ADDR_LEN))
            return i + 1;
    return 0;
}

void note_failure(APCLI_ENTRY &link)
{
    constexpr u8 nobody[ADDR_LEN] = {};
    FAILED_ROOTS &failed = link.Failed;
    const u8 *bssid = link.MlmeAux.Bssid;
    if (os_equal_mem(bssid, nobody, ADDR_LEN))
        return;
    u32 place = turn_of(link, bssid);
    if (!place && failed.Nr == std::size(failed.Bssid))
        place = 1; // who failed longest ago is forgotten
    if (place) {   // it moves to the end
        os_move_mem(failed.Bssid[place - 1], failed.Bssid + place, ADDR_LEN * (failed.Nr - place));
        failed.Nr--;
    }
    os_move_mem(failed.Bssid[failed.Nr++], bssid, ADDR_LEN);
}

void forget_failures(APCLI_ENTRY &link) { link.Failed.Nr = 0; }
