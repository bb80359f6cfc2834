// Protected management frames (PMF) on a client link: commands that configure PMF, and the function that applies the
// configuration as far as the link's security allows.
#pragma once

#include "ql_wifi/records/netdev.h"

struct SEC_CONFIG;

// Sets which PMF capabilities the link announces, from its configured PMF settings and its present security. False: PMF
// is configured, but works only with WPA2 and AES.
bool apply_pmf_settings(SEC_CONFIG &);

// Private commands. Each sets a PMF option of the client link that it was sent to. The link uses the new value when it
// joins next. False: the text is empty, or the command was sent to another interface. The SHA256 option has no effect
// on a link: the root access point's offer decides.
bool Set_ApCliPMFMFPC_Proc(VSMP_ADAPTER *, char *text); // management frame protection capable
bool Set_ApCliPMFMFPR_Proc(VSMP_ADAPTER *, char *text); // management frame protection required
bool Set_ApCliPMFSHA256_Proc(VSMP_ADAPTER *, char *text);
