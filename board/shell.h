// The commands that a router's shell has for a driver like this one.
#pragma once

#include "platform/kernel/world.h"

#include <iosfwd>

class Shell {
  public:
    Shell(kern::Kernel &, const kern::Module &, std::ostream &answers, std::ostream &errors);

    void run(const std::string &line); // one command; "#" starts a comment
    void run(std::istream &, bool prompt);
    bool failed() const { return any_failed; } // any command so far

  private:
    using Words = std::vector<std::string>; // the first one is the command
    struct Command;
    static const Command commands[];

    void ifconfig(const Words &);
    void iwpriv(const Words &);
    void insmod(const Words &);
    void rmmod(const Words &);
    void dmesg(const Words &);
    void wait(const Words &);
    void help(const Words &);
    void exit(const Words &);

    void listDevices();
    void listPrivate(const std::string &device);
    void check(int result, const std::string &what);
    void fail(const std::string &why);

    kern::Kernel &kernel;
    const kern::Module &module;
    std::ostream &out, &err;
    bool any_failed = false, over = false;
};
