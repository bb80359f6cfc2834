// The security settings of an interface that was never configured: no keys, no servers.
#pragma once

struct SEC_CONFIG;

void set_default_security(SEC_CONFIG *);
