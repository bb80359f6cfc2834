// Keys on their way to the hardware, and what a peer may do once it has them.
#pragma once

#include "ql_wifi/os/linux/types.h"

struct VSMP_ADAPTER;
struct MAC_TABLE_ENTRY;
struct SEC_KEY_REQUEST;

u8 cipher_key_length(u32 cipher); // of the first one that has a fixed length; 0: none

// Completes the request and queues it. The key of TKIP is a TK with both MIC keys: each side sends with another one.
// False: there is no room for the request.
bool WPAInstallKey(VSMP_ADAPTER *, SEC_KEY_REQUEST *, u8 is_authenticator);

// The peer has logged in: its data may pass, as soon as the chip has the key that was sent there last.
void open_port_unless_key_pending(VSMP_ADAPTER *, MAC_TABLE_ENTRY *);
void handle_installed_key(VSMP_ADAPTER *, const SEC_KEY_REQUEST &); // the chip has taken this key

// True: the peer's port is open, and it has a pairwise key. That stays so while it logs in anew.
bool has_open_port_and_key(const VSMP_ADAPTER *, const MAC_TABLE_ENTRY *);

void close_port_and_queue_disconnect(VSMP_ADAPTER *, u8 wcid,
                                     const u8 *addr); // disconnects a peer whose key or record the chip refused
