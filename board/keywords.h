// Keywords of the driver's private commands "set" and "show". The shell lists them, and suggests the right one for a
// mistyped keyword.
#pragma once

#include "platform/kernel/world.h"

#include <string>
#include <vector>

struct Keyword {
    std::string name;
    bool for_networks, for_links;
};
using Keywords = std::vector<Keyword>; // sorted by name

Keywords driver_keywords(const std::string &command); // returns nothing for commands other than "set" and "show"

// True: the text after "iwpriv vn0 set" seems to request information, which the driver writes to its log. The keyword
// is only searched for words such as "check", so some settings also count as requests, for example ACSCheckTime.
bool is_query_command(const std::string &line);

// True: the log line is about the driver's configuration, not about an event such as a station's deauthentication.
bool is_configuration_log(const kern::LogLine &);

// Returns the names in columns, for a terminal with 80 characters in a line.
std::string format_columns(const std::vector<std::string> &names);

// Returns up to three names that resemble the mistyped one, the most similar first.
std::vector<std::string> closest_names(const std::vector<std::string> &names, const std::string &mistyped);
