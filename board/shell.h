// Shell: the commands of the program behind ./run. Some are those of a router, such as ifconfig, iwpriv and dmesg.
// Others control simulated stations and access points around the router.
#pragma once

#include "board/keywords.h"
#include "platform/air/station.h"
#include "platform/air/wire.h"
#include "platform/kernel/world.h"

#include <iosfwd>

void write_log_time(std::ostream &, u64 us); // writes the time before a line of the kernel log: "[    1.020304] "

class Shell {
  public:
    Shell(kern::Kernel &, const kern::Module &, air::Medium &, std::ostream &answers, std::ostream &errors);

    void run(const std::string &line); // runs one command; "#" starts a comment
    void run(std::istream &, bool prompt);
    bool failed() const { return any_failed; } // True: a command has failed since the start
    // True: after iwpriv, prints the driver's log lines that belong to the answer. main() sets this, unless the whole
    // log is printed on the standard output anyway.
    bool prints_driver_log = false;
    // Returns the keywords of the private command "set" or "show". If this function is null, the keywords are unknown.
    std::function<Keywords(const std::string &command)> keywords;

  private:
    using Words = std::vector<std::string>; // words of a command line, beginning with the command
    struct Command;
    static const Command commands[];

    void ifconfig(const Words &);
    void iwpriv(const Words &);
    void insmod(const Words &);
    void rmmod(const Words &);
    void dmesg(const Words &);
    void station(const Words &);
    void neighbour(const Words &);
    void wait(const Words &);
    void help(const Words &);
    void exit(const Words &);

    void join(air::Station &, const std::string &ssid, const std::string &passphrase);
    void setUp(air::Station &, const std::string &ssid, const std::string &pin);
    void reportJoin(const air::Station &, const std::string &ssid, bool joined);
    void ping(air::Station &);
    void ping(air::Station &, const std::string &host);
    void bridge();
    void listDevices();
    void listPrivate(const std::string &device);
    void listKeywords(const std::string &device, const std::string &command);
    std::string misspelling(const std::string &device, const std::string &command, const std::string &text);
    void check(int result, const std::string &what);
    void wrongUse(const std::string &name);
    void fail(const std::string &why);

    kern::Kernel &kernel;
    const kern::Module &module;
    air::Medium &air;
    std::map<std::string, std::unique_ptr<air::Station>> stations; // key: the station's name
    struct RootApWithHosts {
        RootApWithHosts(air::Medium &, u8 number, u8 channel, air::Network);
        air::RootAp ap;
        air::Wire wire;
    };
    std::map<std::string, std::unique_ptr<RootApWithHosts>> neighbours; // key: the access point's SSID
    u8 last_neighbour = 0;
    std::ostream &out, &err;
    bool any_failed = false, over = false;
};
