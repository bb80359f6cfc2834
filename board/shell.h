// The commands that a router's shell has for a driver like this one, and some for the stations and access points
// around it.
#pragma once

#include "board/keywords.h"
#include "platform/air/station.h"
#include "platform/air/wire.h"
#include "platform/kernel/world.h"

#include <iosfwd>

class Shell {
  public:
    Shell(kern::Kernel &, const kern::Module &, air::Medium &, std::ostream &answers, std::ostream &errors);

    void run(const std::string &line); // one command; "#" starts a comment
    void run(std::istream &, bool prompt);
    bool failed() const { return any_failed; } // any command so far
    bool prints_driver_log = false; // the log is elsewhere: what the driver answers to iwpriv there is told here, too
    std::function<Keywords(const std::string &command)> keywords; // of the module's private commands; empty: not known

  private:
    using Words = std::vector<std::string>; // the first one is the command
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
    void tellOfJoin(const air::Station &, const std::string &ssid, bool joined);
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
    std::map<std::string, std::unique_ptr<air::Station>> stations; // by name
    struct RootApWithHosts {
        RootApWithHosts(air::Medium &, u8 number, u8 channel, air::Network);
        air::RootAp ap;
        air::Wire wire;
    };
    std::map<std::string, std::unique_ptr<RootApWithHosts>> neighbours; // by SSID
    u8 last_neighbour = 0;
    std::ostream &out, &err;
    bool any_failed = false, over = false;
};
