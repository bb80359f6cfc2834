#include "ql_wifi/embedded/common/commands/priv_cmd.h"

#include <gtest/gtest.h>

using Calls = std::vector<std::string>;
static Calls calls;

template <char Name, int Answer = 1>
static bool record_command(VSMP_ADAPTER *, char *value)
{
    calls.push_back(Name + std::string(value ? value : "(null)"));
    return Answer;
}
static const PRIV_CMD_ENTRY first[] = {{"One", record_command<'1'>}, {"Refuses", record_command<'r', 0>}};
static const PRIV_CMD_ENTRY second[] = {
    {"Two", record_command<'2'>}, {"One", record_command<'x'>}, {"WscStop", record_command<'w'>}};
static const COMMAND_FILE files[] = {{.set = first, .show = first}, {.set = second, .show = second}};
static const COMMAND_FILE *const both[] = {&files[0], &files[1]};

TEST(PrivateCommands, CommaSeparatedCommandsRunInOrder)
{
    const COMMAND_FILES list = both;
    const struct {
        int (*run)(VSMP_ADAPTER *, COMMAND_FILES, char *);
        const char *text;
        int result;
        Calls calls;
    } cases[] = {
        {run_set_commands, "One=a,Two=b", 0, {"1a", "2b"}},
        {run_set_commands, "One=,,Two=a=b,", 0, {"1", "2a=b"}},
        {run_set_commands, "One=a,None=1,Two=b", -T_EINVAL, {"1a"}},
        {run_set_commands, "Refuses=1,Two=b", -T_EINVAL, {"r1", "2b"}},
        {run_set_commands, "One,WscStop", 0, {"w(null)"}},
        {run_set_commands, "one=a", -T_EINVAL, {}},
        // The passphrase "open, sesame" contains a comma. No command runs: otherwise half of the passphrase would be
        // set.
        {run_set_commands, "Two=b,One=open, sesame", -T_EINVAL, {}},
        {run_set_commands, "none,One=a, \n", 0, {"1a"}},
        {run_set_commands, ",,", 0, {}},
        {run_show_commands, "One,Two=7", 0, {"1(null)", "27"}},
        // "One=" counts as the whole keyword, which does not exist
        {run_show_commands, "One=", -T_EINVAL, {}},
    };
    for (auto &c : cases) {
        calls.clear();
        std::string text = c.text;
        EXPECT_EQ(c.result, c.run(nullptr, list, text.data())) << c.text;
        EXPECT_EQ(c.calls, calls) << c.text;
    }
}
