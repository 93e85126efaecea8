#include "libkiv_stats/text.h"

#include <gmock/gmock.h>

#include <cfloat>
#include <cmath>
#include <cstdlib>
#include <set>
#include <sstream>

#include "libkiv_stats/metric.h"
#include "libkiv_stats/testing/text_of.h"

namespace {

using Metric = kiv_stats_metric_ptr;

TEST(Text, ShowsEachKindOfMetric) {
  kiv_stats_registry registry;
  const Metric requests(kiv_stats_new_counter(&registry, "requests", "Requests."));
  const Metric errors(kiv_stats_new_counter_v(&registry, "errors", "Errors.", {"op", "code"}));
  const Metric unused(kiv_stats_new_gauge_v(&registry, "unused", "No child.", {"x"}));
  const Metric load(kiv_stats_new_gauge(&registry, "load", "Load."));
  const Metric queue(kiv_stats_new_gauge_v(&registry, "queue", "Queued.", {"pool"}));
  const Metric lat(kiv_stats_new_hist(&registry, "lat", "Latency.", {1e-6, 1, 2.5}));
  const Metric size(kiv_stats_new_hist_v(&registry, "size", "Size.", {1e5, 1e6}, {"req"}));
  const kiv_stats_collector_ptr collector(
      kiv_stats_add_collector(&registry, [&] { kiv_stats_add(requests.get(), 3); }));
  kiv_stats_addv(errors.get(), {"read", "404"}, 1e20);
  kiv_stats_set(load.get(), 1.0 / 3);
  // "k" lies in chain 0; "a" and "q" in chain 6; "b" in chain 7.
  for (const char* pool : {"b", "a", "k", "q"}) kiv_stats_setv(queue.get(), {pool}, 2);
  for (const double value : {0.5, 2.0, 7.0}) kiv_stats_observe(lat.get(), value);
  kiv_stats_hist_setv(size.get(), std::vector<uint64_t>{1, 0, 5'000'000'000}, {"put"}, 0.25);

  EXPECT_EQ(TextOf(registry), R"(# HELP requests Requests.
# TYPE requests counter
requests_total 3
# HELP errors Errors.
# TYPE errors counter
errors_total{op="read",code="404"} 1e+20
# HELP load Load.
# TYPE load gauge
load 0.3333333333333333
# HELP queue Queued.
# TYPE queue gauge
queue{pool="k"} 2
queue{pool="q"} 2
queue{pool="a"} 2
queue{pool="b"} 2
# HELP lat Latency.
# TYPE lat histogram
lat_bucket{le="1e-06"} 0
lat_bucket{le="1.0"} 1
lat_bucket{le="2.5"} 2
lat_bucket{le="+Inf"} 3
lat_sum 9.5
lat_count 3
# HELP size Size.
# TYPE size histogram
size_bucket{le="100000.0",req="put"} 1
size_bucket{le="1e+06",req="put"} 1
size_bucket{le="+Inf",req="put"} 5000000001
size_sum{req="put"} 0.25
size_count{req="put"} 5000000001
# EOF
)");
}

TEST(Text, NoTextOrNumberCanSpoilIt) {
  kiv_stats_registry registry;
  const Metric gauge(kiv_stats_new_gauge_v(&registry, "g", "a\"b\\c\nd\xFF", {"l"}));
  kiv_stats_setv(gauge.get(), {"\"\n\\é😀\xED\xA0\x80|\xC0\xAF|\xE2\x82"}, -NAN);
  const Metric histogram(kiv_stats_new_hist(&registry, "h", "", {INFINITY}));
  kiv_stats_observe(histogram.get(), -INFINITY);
  EXPECT_EQ(TextOf(registry),
            "# HELP g a\"b\\\\c\\nd\uFFFDFF\n# TYPE g gauge\n"
            "g{l=\"\\\"\\n\\\\é😀\uFFFDED\uFFFDA0\uFFFD80|\uFFFDC0\uFFFDAF|\uFFFDE2\uFFFD82\"} NaN\n"
            "# HELP h \n# TYPE h histogram\nh_bucket{le=\"+Inf\"} 1\nh_sum -Inf\nh_count 1\n"
            "# EOF\n");
}

TEST(Text, ReadersTellAllValuesApartAndCanHoldTheLargest) {
  kiv_stats_registry registry;
  const Metric gauge(kiv_stats_new_gauge_v(&registry, "g", "", {"l"}));
  const std::string_view values[] = {"\xFE", "\xFF", {"\0", 1}, "\uFFFD", "\uFFFDFE"};
  for (const std::string_view value : values) kiv_stats_setv(gauge.get(), {value}, DBL_MAX);
  std::set<std::string> samples;
  std::istringstream text(TextOf(registry));
  for (std::string line; std::getline(text, line);) {
    if (!line.starts_with("g{")) continue;
    samples.insert(line);
    EXPECT_EQ(std::strtod(&line[line.find(' ')], nullptr), DBL_MAX);
  }
  EXPECT_EQ(samples.size(), std::size(values));
}

TEST(Text, ALogDescribesAMetricWhenItFirstAppears) {
  kiv_stats_registry registry;
  const Metric family(kiv_stats_new_gauge_v(&registry, "g", "G.", {"l"}));
  EXPECT_EQ(TextOf(registry, true), "");
  kiv_stats_incv(family.get(), {"a"});
  const std::string description = "# HELP g G.\n# TYPE g gauge\n", sample = "g{l=\"a\"} 1\n";
  EXPECT_EQ(TextOf(registry, true), description + sample);
  EXPECT_EQ(TextOf(registry), description + sample + "# EOF\n");
  EXPECT_EQ(TextOf(registry, true), sample);
}

TEST(Text, EverySampleOfAPassCanCarryItsTime) {
  kiv_stats_registry registry;
  const Metric histogram(kiv_stats_new_hist(&registry, "h", "H.", {1}));
  bufqueue output;
  kiv_stats_serialize_all_timestamp(&registry, output);
  std::string text(bufqueue_get_size(output), 0);
  bufqueue_get_copy(output, text.data(), text.size());
  EXPECT_THAT(text, testing::MatchesRegex("# HELP h H.\n# TYPE h histogram\n"
                                          "(h_[^ ]+ 0 [0-9]{10}\\.[0-9]{3}\n){4}# EOF\n"));
}

}  // namespace
