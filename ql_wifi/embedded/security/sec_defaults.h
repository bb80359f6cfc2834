// The security settings of an interface that was never configured: no keys, no servers.
#pragma once

struct SEC_CONFIG;

void clear_security_except_timers(SEC_CONFIG *);
