#pragma once

struct SEC_CONFIG;

void sec_defaults(SEC_CONFIG *); // no keys, no servers: the values of an interface that was never configured
