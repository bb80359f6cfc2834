#pragma once

struct SEC_CONFIG;

void sec_defaults(SEC_CONFIG *); // no keys, no servers: as if nobody had ever configured it
