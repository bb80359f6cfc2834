// Keys of the profile: WMM and its access parameters, in the order in which they overrule each other.
#pragma once

struct PROFILE;

void read_wmm_key(const PROFILE &);
void read_edca_sets(const PROFILE &); // APEdca0 to 3, then APAckPolicy<n>
void read_shared_edca_lists(const PROFILE &);
void read_bss_edca(const PROFILE &);
void read_ack_policy(const PROFILE &);
