// What the driver's commands "set" and "show" know: for whoever looks for a setting, or mistyped one.
#pragma once

#include "platform/kernel/world.h"

#include <string>
#include <vector>

struct Keyword {
    std::string name;
    bool for_networks, for_links;
};
using Keywords = std::vector<Keyword>; // in alphabetical order

Keywords driver_keywords(const std::string &command); // none for another command than "set" and "show"

// Does a line for "set" only ask? Then what the driver logs is its answer, not an account of its steps.
bool is_query_command(const std::string &line);

bool is_configuration_log(const kern::LogLine &); // not of a station that one sent away, say

// In columns, as wide as a terminal is at least.
std::string format_columns(const std::vector<std::string> &names);

// Up to three that somebody may have meant, the likeliest first.
std::vector<std::string> closest_names(const std::vector<std::string> &names, const std::string &mistyped);
