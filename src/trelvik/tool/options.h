#pragma once

#include <string>

#include "trelvik/core/text/string.h"
#include "trelvik/network/sockets/proxy_settings.h"

namespace Tool {

// What the command line asks for. Of a repeated argument the last one counts.
struct Options {
  Common::String User;               // -u, as typed
  Common::String Token;              // -t: a registration token, in place of the password
  std::string Host;                  // -h: the REST API, as typed, but without a user
  Common::String CertificateMode;    // -c: "auto", "local", "none", a path, or empty
  Network::HttpProxySettings Proxy;  // -x
  bool ProxyIgnored = false;         // -x has a value, which names no proxy
  bool ProxyLoginExposed = false;    // -x has a password and https://, which does not protect it
  bool HasStrayWord = false;         // one without a '-' or '/' in front, which is never used
  bool PasswordGiven = false;        // -p, whose value is never used
  bool Verbose = false;              // -v
  bool V2Storage = false;            // -v2
  bool Help = false;                 // --help
  bool AllStorage = false;           // --all
};

// Throws Common::kCommandLineDoesNotParse.
Options ParseOptions(int argc, const char* const* argv);

// Overwrites the password of -x, the token of -t and whatever else is secret in the command line:
// any user of the machine can read it in the list of processes. A stray word may be a secret too,
// which a blank has cut off its argument.
void HideSecrets(int argc, char** argv);

// The usage text, on standard output.
void PrintHelp();

// Reads "[protocol://][user:password@]proxyhost[:port]", or a list of such entries like
// "http=a:81;https=b:82", into `settings`. What the text does not name stays as it was. A text
// whose ';' may be part of a password names nothing, nor does the address of a script.
void GetProxySettings(Common::StringView text, Network::HttpProxySettings& settings);

}  // namespace Tool
