// Weeks of logs in seconds: testing/weeks_main.cc tells the programs another time.
#include <algorithm>
#include <cmath>
#include <fstream>
#include <map>
#include <regex>
#include <set>
#include <sstream>

#include "tests/support/command.h"
#include "trelvik/logging/testing/log_files.h"

namespace Logging::Testing {
namespace {

using TestSupport::ReadFile;
using TestSupport::ShellQuote;

struct Case {
  const char* Kind;
  std::string Writers;
  int Lag;  // Of the times of files, in hours.
  bool KeepsAll;

  friend void PrintTo(const Case& self, std::ostream* out) { *out << self.Kind << self.Lag; }
};

class Weeks : public LogFilesTest, public testing::WithParamInterface<Case> {
 protected:
  using LineId = std::pair<std::string, int>;  // The writer, and the line's number.

  // Each writer is started eight times. Half of the times it kills itself.
  void Run() const {
    const auto& [kind, writers, lag, keeps_all] = GetParam();
    std::string script = "mkdir journal; echo other > log.txt; echo other > log.x.log; ";
    script += "start=$(date +%s.%N); for name in " + writers +
              "; do (for run in 1 2 3 4 5 6 7 8; do " +
              ShellQuote(TestSupport::ProgramPath("logging_weeks")) + ' ' + kind +
              " $name $start 0.4 " + std::to_string(lag) + " 2.3 $run; done) & done; wait";
    Shell(script + " 2>/dev/null");
  }

  // The day of each line in the logs. They hold whole lines only, and each once.
  std::map<LineId, double> ReadLogs() const {
    std::map<LineId, double> days;
    const std::string logs = TestSupport::RunCommand("cd " + ShellQuote(folder_.Path()) +
                                                     " && rm log.txt log.x.log && zcat -f log*")
                                 .output;
    std::istringstream lines(logs);
    for (std::string line; std::getline(lines, line);) {
      std::smatch parts;
      if (line.empty() || line.ends_with(" of restored log ------")) continue;
      if (!std::regex_match(line, parts, std::regex("(.) (\\d+) ([\\d.]+);"))) {
        ADD_FAILURE() << line;
        continue;
      }
      const LineId id{parts[1], std::stoi(parts[2])};
      EXPECT_TRUE(days.emplace(id, std::stod(parts[3])).second) << line << " is there twice";
    }
    return days;
  }

  // The lines that a process has seen written.
  std::set<LineId> ReadJournals() const {
    std::set<LineId> sure;
    for (const char writer : GetParam().Writers) {
      if (writer == ' ') continue;
      std::set<LineId> pending;
      std::ifstream journal(folder_ / "journal/" + writer);
      for (std::string line; std::getline(journal, line);) {
        if (line == "kept") sure.merge(pending);
        if (line == "kept" || line == "begun") {
          pending.clear();
        } else {
          pending.insert({std::string(1, writer), std::stoi(line)});
        }
      }
    }
    return sure;
  }
};

TEST_P(Weeks, EachLineThatTheRulesKeepIsThereOnceAndWhole) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "the sanitizer asks for the time by functions of its own";
#endif
  Run();
  EXPECT_EQ(Read("log.txt") + Read("log.x.log"), "other\nother\n");
  const std::map<LineId, double> found = ReadLogs();
  const std::set<LineId> sure = ReadJournals();
  ASSERT_GT(sure.size(), 100);

  // Of a log with one older generation, the last two days with lines are kept.
  const auto day_of = [&](double day) { return std::floor(day - GetParam().Lag / 24.0); };
  std::set<double> days;
  for (const auto& [id, day] : found) days.insert(day_of(day));
  EXPECT_GE(days.size(), 2);
  // What is gone is older than all that is left of its writer.
  std::map<std::string, int> oldest;
  for (const auto& [id, day] : found) oldest.try_emplace(id.first, id.second);
  for (const LineId& id : sure) {
    const auto first = oldest.find(id.first);
    const bool is_old = first == oldest.end() || id.second < first->second;
    EXPECT_TRUE(found.contains(id) || (is_old && !GetParam().KeepsAll))
        << id.first << ' ' << id.second;
  }
}

INSTANTIATE_TEST_SUITE_P(
    , Weeks,
    testing::Values(Case{"file", "a", 0, false}, Case{"file", "a", 1, false},
                    Case{"dated", "a", 0, true}, Case{"dated-size", "a", 0, true},
                    Case{"shared", "a b c", 1, false}, Case{"shared", "a b c", -1, false},
                    Case{"shared", "a b c", 0, false}, Case{"plain", "a", 1, true},
                    Case{"gzip", "a", 0, true}, Case{"gzip-size", "a", 0, true},
                    Case{"rotated", "a", -1, true}),
    [](const auto& test) {
      std::string name = testing::PrintToString(test.param);
      std::ranges::replace(name, '-', '_');
      return name;
    });

}  // namespace
}  // namespace Logging::Testing
