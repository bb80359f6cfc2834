// Resets the security settings of an interface: no keys, no passphrase, no RADIUS servers.
#pragma once

struct SEC_CONFIG;

void clear_security_except_timers(SEC_CONFIG *);
