#include "trelvik/tool/options.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iostream>
#include <span>
#include <string_view>

#include "trelvik/core/command_line/parser.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/network/rest/service_addresses.h"

namespace Tool {
namespace {

constexpr char16_t kUser[] = u"u";
constexpr char16_t kToken[] = u"t";
constexpr char16_t kHost[] = u"h";
constexpr char16_t kCertificate[] = u"c";
constexpr char16_t kProxy[] = u"x";
constexpr char16_t kPassword[] = u"p";
constexpr char16_t kVerbose[] = u"v";
constexpr char16_t kV2Storage[] = u"v2";
constexpr char16_t kHelp[] = u"-help";
constexpr char16_t kAllStorage[] = u"-all";

constexpr size_t kNowhere = std::string_view::npos;

bool RemovePrefix(std::string_view& text, std::string_view prefix) {
  if (!text.starts_with(prefix)) return false;
  text.remove_prefix(prefix.size());
  return true;
}

bool NamesProtocol(std::string_view entry) {
  const std::string label = Common::ToLowerAscii(entry.substr(0, entry.find('=') + 1));
  return label == "http=" || label == "https=" || label == "ftp=" || label == "socks=";
}

// Whether a ';' stands between a ':' and an '@' whose entry does not begin with a protocol, as in
// "me:Sec;ret@proxy". Read as a list, the password's pieces would be logged as user, host or port.
bool MayCutPassword(std::string_view list) {
  for (size_t cut = list.find(';', list.find(':')); cut != kNowhere;) {
    const size_t start = cut + 1;
    cut = list.find(';', start);
    const std::string_view entry = list.substr(start, cut - start);
    if (entry.find('@') != kNowhere && !NamesProtocol(entry)) return true;
  }
  return false;
}

// The entry for https, else the last one for http, else the last one without a '='.
std::string_view ChooseProxyEntry(std::string_view list) {
  if (MayCutPassword(list)) return {};
  std::string_view plain;
  std::string_view http;
  for (size_t start = 0; start <= list.size();) {
    std::string_view entry = list.substr(start, list.find(';', start) - start);
    start += entry.size() + 1;
    if (RemovePrefix(entry, "https=")) return entry;
    if (RemovePrefix(entry, "http=")) {
      http = entry;
    } else if (entry.find('=') == kNowhere) {
      plain = entry;
    }
  }
  return http.empty() ? plain : http;
}

// An empty one, as a script with an unset variable gives it, means nothing.
bool IsStrayWord(std::string_view token) {
  return !token.empty() && !token.starts_with('-') && !token.starts_with('/');
}

void ReadProxyServer(std::string_view server, Network::HttpProxySettings& settings) {
  const size_t colon = server.find_last_of(":]");
  const bool has_port = colon != kNowhere && server[colon] == ':';
  settings.Host = has_port ? server.substr(0, colon) : server;
  if (!has_port) return;
  const std::string digits(server.substr(colon + 1));
  settings.Port = static_cast<uint16_t>(std::strtol(digits.c_str(), nullptr, 10));
}

// Whether a path follows the host, as in that of a configuration script: "host/proxy.pac".
bool HasPath(std::string_view server) {
  const size_t scheme = server.find("://");
  return server.find('/', scheme == kNowhere ? 0 : scheme + 3) != kNowhere;
}

// An empty one, as a script with an unset variable gives it, counts as none.
Common::String HostOrDefault(const Common::CommandLine& line) {
  const Common::String host = line.GetNamedArgValue(kHost, {});
  return host.empty() ? Common::Widen(Sorn::kDefaultHost) : host;
}

// "https://host" for "https://user:password@host". The login is -u alone, and a password in the
// address would be shown with it.
std::string WithoutUser(const std::string& url) {
  const size_t at = url.rfind('@');
  if (at == kNowhere) return url;
  const size_t scheme = url.find("://");
  return (scheme < at ? url.substr(0, scheme + 3) : "") + url.substr(at + 1);
}

}  // namespace

Options ParseOptions(int argc, const char* const* argv) {
  const Common::CommandLineParser parser = Common::ParametrizedParser::Create(
      {u"-", u"/"}, {u"=", u":"},
      {.Options = {kVerbose, kV2Storage, kHelp, kAllStorage},
       .NamedArguments = {kHost, kUser, kCertificate, kToken, kProxy, kPassword}});
  const Common::CommandLine line = Common::ParseCommandLine(
      Common::CreateTokenEnumerator(argv + std::min(argc, 1), argv + argc), parser);

  Options options{
      .User = line.GetNamedArgValue(kUser, {}),
      .Token = line.GetNamedArgValue(kToken, {}),
      .Host = WithoutUser(Common::ConvertToUtf8(HostOrDefault(line))),
      .CertificateMode = line.GetNamedArgValue(kCertificate, {}),
      .PasswordGiven = !line.GetNamedArgValue(kPassword).empty(),
      .Verbose = line.IsOptionSpecified(kVerbose),
      .V2Storage = line.IsOptionSpecified(kV2Storage),
      .Help = line.IsOptionSpecified(kHelp),
      .AllStorage = line.IsOptionSpecified(kAllStorage),
  };
  options.HasStrayWord = std::any_of(argv + std::min(argc, 1), argv + argc, IsStrayWord);
  const Common::String proxy = line.GetNamedArgValue(kProxy, {});
  GetProxySettings(proxy, options.Proxy);
  options.ProxyIgnored = options.Proxy.Host.empty() && !proxy.empty();
  options.ProxyLoginExposed =
      !options.Proxy.Password.empty() && proxy.find(u"https://") != Common::String::npos;
  return options;
}

void HideSecrets(int argc, char** argv) {
  constexpr size_t kValueStart = 3;  // as in "-x=value"
  constexpr std::string_view kSecretArguments = "xtp";
  const auto hide = [](char* text) { std::memset(text, '*', std::strlen(text)); };
  for (char* argument : std::span(argv, argc).subspan(std::min(argc, 1))) {
    const std::string_view text = argument;
    if (IsStrayWord(text)) {
      hide(argument);
      continue;
    }
    if (text.size() <= kValueStart || (text[2] != '=' && text[2] != ':')) continue;
    const bool is_secret = kSecretArguments.find(text[1]) != kNowhere ||
                           (text[1] == 'h' && text.find('@') != kNowhere);
    if (is_secret) hide(argument + kValueStart);
  }
}

void PrintHelp() {
  std::cout
      << "\n"
         "Usage: -u=<login> [ -h=<url> -c=<auto|local|path_to_certificate_file> "
         "-x=[user:password@]proxyhost[:port]> -v ] \n"
         "\n"
         "Optional parameters \n"
         "\n"
         "\t -h=<url> \n"
         "\t\t Url to rest api service (default: "
      << Sorn::kDefaultHost
      << ") \n"
         "\n"
         "\t -c=<auto|local|none|path_to_certificate_file> \n"
         "\t\t auto - generate certificate (not available if 2FA enabled), \n"
         "\t\t local - certificate from default folder, \n"
         "\t\t none - skip certificate checks, \n"
         "\t\t otherwise path to certificate file on filesystem. e.g. C:\\mycertificate.pem \n"
         "\n"
         "\t --all \n"
         "\t\t Test speed for all nodes \n"
         "\n"
         "\t -x=<[protocol://][user:password@]proxyhost[:port]> \n"
         "\t\t Use the specified HTTP proxy. If the port number is not specified, it is "
         "assumed at port 80 \n"
         "\n"
         "\t -v2 \n"
         "\t\t Use v2 storage protocol if possible \n"
         "\t -v \n"
         "\t\t verbose mode with additional logging"
      << std::endl;
}

void GetProxySettings(Common::StringView text, Network::HttpProxySettings& settings) {
  const std::string list = Common::ConvertToUtf8(text);
  std::string_view entry = ChooseProxyEntry(list);
  if (!RemovePrefix(entry, "http://")) RemovePrefix(entry, "https://");
  if (entry.ends_with('/')) entry.remove_suffix(1);

  const size_t at = entry.rfind('@');
  const std::string_view server = at == kNowhere ? entry : entry.substr(at + 1);
  if (server.empty() || HasPath(server)) return;
  ReadProxyServer(server, settings);

  const std::string_view login = at == kNowhere ? "" : entry.substr(0, at);
  const size_t colon = login.find(':');
  settings.User = login.substr(0, colon);
  if (colon != kNowhere) settings.Password = login.substr(colon + 1);
}

}  // namespace Tool
