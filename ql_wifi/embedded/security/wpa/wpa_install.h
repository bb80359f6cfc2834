// Installs keys in the chip, and opens a peer's port when the chip has the peer's key.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct SEC_KEY_REQUEST;

// Returns the key length of a TKIP, CCMP or GCMP cipher in bytes, or 0 for other ciphers. With TKIP and another cipher,
// TKIP counts.
u8 cipher_key_length(u32 cipher);

// Completes the request and queues it. A TKIP key ends with two MIC keys: the authenticator sends with the first, and
// the supplicant with the second. False: the request could not be queued.
bool WPAInstallKey(VSMP_ADAPTER *, SEC_KEY_REQUEST *, u8 is_authenticator);

// Opens the port of an authenticated peer. If the chip does not have the peer's latest key yet, the port opens later,
// when handle_installed_key() reports this key.
void open_port_when_chip_has_key(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void handle_installed_key(VSMP_ADAPTER *, const SEC_KEY_REQUEST &); // called when the chip has accepted a pairwise key

// True: the peer's port is open, and its pairwise key is installed. This remains true while the peer authenticates
// again.
bool has_open_port_and_key(const VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

// Disconnects a peer whose key or station record the chip has refused.
void close_port_and_queue_disconnect(VSMP_ADAPTER *, u8 wcid, const u8 *addr);
