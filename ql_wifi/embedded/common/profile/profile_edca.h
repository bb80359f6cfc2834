// Keys of the profile: WMM and its access parameters, in the order in which they overrule each other.
#pragma once

struct PROFILE;

void load_wmm_settings(const PROFILE &);
void load_edca_sets_and_ack_policies(const PROFILE &); // APEdca0 to 3, then APAckPolicy<n>
void load_shared_edca_lists(const PROFILE &);
void load_bss_edca(const PROFILE &);
void load_shared_ack_policy(const PROFILE &);
