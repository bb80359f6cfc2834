#include "ql_wifi/embedded/security/sec_defaults.h"

#include "ql_wifi/os/linux/memory.h"
#include "ql_wifi/records/security.h"

// Clears all security settings except the timers, because the code that has initialized a timer also has to release it.
void clear_security_except_timers(SEC_CONFIG *sec)
{
    VSMP_TIMER *const timers[] = {&sec->Start4WayTimer,      &sec->Start2WayTimer,
                                  &sec->GroupRekeyTimer,     &sec->Handshake.MsgRetryTimer,
                                  &sec->PmfCfg.SAQueryTimer, &sec->PmfCfg.SAQueryConfirmTimer};
    VSMP_TIMER kept[std::size(timers)];
    for (u32 i = 0; i < std::size(timers); i++)
        kept[i] = *timers[i];
    os_zero_mem(sec, sizeof *sec);
    for (u32 i = 0; i < std::size(timers); i++)
        *timers[i] = kept[i];
}
