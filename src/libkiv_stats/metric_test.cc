#include "libkiv_stats/metric.h"

#include <gmock/gmock.h>

#include <ctime>

#include "libkiv_stats/testing/text_of.h"

namespace {

using Metric = kiv_stats_metric_ptr;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;

TEST(Metric, AnObservationGoesToTheFirstBucketThatItDoesNotExceed) {
  kiv_stats_registry registry;
  EXPECT_THAT(kiv_stats_exponential_buckets(4, 1, 2), ElementsAre(1, 2, 4, 8));
  const Metric histogram(
      kiv_stats_new_hist(&registry, "h", "", kiv_stats_linear_buckets(3, 0.5, 0.25)));
  for (const double value : {-1.0, 0.5, 0.625, 1.0, 1.0, 1.0, 1.125})
    kiv_stats_observe(histogram.get(), value);
  uint64_t counts[4];
  EXPECT_EQ(kiv_stats_hist_getv(histogram.get(), counts, {}), 4.25);
  EXPECT_THAT(counts, ElementsAre(2, 1, 3, 1));
}

TEST(Metric, LabelValuesWithOneHashChooseDifferentChildren) {
  kiv_stats_registry registry;
  const Metric family(kiv_stats_new_gauge_v(&registry, "g", "", {"x", "y"}));
  kiv_stats_addv(family.get(), {"ab", "c"}, 5);
  kiv_stats_addv(family.get(), {"a", "bc"}, 7);
  kiv_stats_addv(family.get(), {"a", "bs"}, 9);
  kiv_stats_add(kiv_stats_get_with_lvs(family.get(), {"ab", "c"}), -5);
  EXPECT_EQ(kiv_stats_getv(family.get(), {"ab", "c"}), 0);
  EXPECT_EQ(kiv_stats_getv(family.get(), {"a", "bc"}), 7);
  kiv_stats_reset(family.get());
  EXPECT_EQ(kiv_stats_getv(family.get(), {"a", "bs"}), 0);
}

TEST(Metric, AGaugeThatRoundingTakesBelowZeroIsZero) {
  kiv_stats_registry registry;
  const Metric gauge(kiv_stats_new_gauge(&registry, "g", ""));
  for (const double scale : {1.0, 1e9, 1e-9}) {
    kiv_stats_set(gauge.get(), 0.3 * scale);
    for (int i = 0; i < 3; ++i) kiv_stats_add(gauge.get(), -0.1 * scale);
    EXPECT_EQ(kiv_stats_getv(gauge.get(), {}), 0);
  }
  kiv_stats_set(gauge.get(), 1000.1);
  for (int i = 0; i < 10'001; ++i) kiv_stats_add(gauge.get(), -0.1);
  EXPECT_NEAR(kiv_stats_getv(gauge.get(), {}), 0, 1e-9);
}

TEST(Metric, ManyLabelValuesAreFoundQuickly) {
  kiv_stats_registry registry;
  const Metric family(kiv_stats_new_counter_v(&registry, "c", "", {"n"}));
  const std::clock_t start = std::clock();
  for (int round = 1; round <= 2; ++round) {
    for (int n = 0; n < 100'000; ++n) kiv_stats_incv(family.get(), {std::to_string(n)});
  }
  EXPECT_LT((std::clock() - start) / CLOCKS_PER_SEC, 2);  // 12 seconds, when all are compared.
  EXPECT_EQ(kiv_stats_getv(family.get(), {"99999"}), 2);

  kiv_stats_get_with_lvs(family.get(), {"7"});
  kiv_stats_set_gc(&registry, 0);
  TextOf(registry);
  EXPECT_EQ(kiv_stats_getv(family.get(), {"7"}), 2);
  EXPECT_EQ(kiv_stats_getv(family.get(), {"99999"}), 0);
}

TEST(Metric, AReleasedChildIsWrittenOnceMoreAndAHeldOneStays) {
  kiv_stats_registry registry;
  const Metric family(kiv_stats_new_hist_v(&registry, "h", "", {1}, {"is"}));
  kiv_stats_get_with_lvs(family.get(), {"held"});
  kiv_stats_free_metric(kiv_stats_get_with_lvs(family.get(), {"released"}));
  kiv_stats_observev(family.get(), {"updated"}, 1);
  kiv_stats_observev(family.get(), {"taken later"}, 3);
  kiv_stats_get_with_lvs(family.get(), {"taken later"});
  std::span<uint64_t> counts;
  double* sum = kiv_stats_hist_get_refv(family.get(), &counts, {"referred to"});

  const std::string all = TextOf(registry);
  EXPECT_THAT(all, AllOf(HasSubstr("released"), HasSubstr("updated")));
  kiv_stats_set_gc(&registry, 0);
  EXPECT_EQ(TextOf(registry), all);
  *sum = 8;
  counts[1] = 2;
  EXPECT_THAT(TextOf(registry),
              AllOf(Not(HasSubstr("released")), Not(HasSubstr("updated")), HasSubstr("held"),
                    HasSubstr("h_sum{is=\"taken later\"} 3\n"),
                    HasSubstr("h_sum{is=\"referred to\"} 8\nh_count{is=\"referred to\"} 2\n")));
}

TEST(Metric, MayBeNullAndMayOutliveItsRegistry) {
  kiv_stats_incv(nullptr, {"a"});
  kiv_stats_set(nullptr, 1);
  kiv_stats_observe(nullptr, 1);
  kiv_stats_hist_set(nullptr, {}, 1);
  EXPECT_EQ(kiv_stats_getv(kiv_stats_get_with_lvs(nullptr, {"a"}), {}), 0);

  auto registry = std::make_unique<kiv_stats_registry>();
  const Metric counter(kiv_stats_new_counter(registry.get(), "c", ""));
  const kiv_stats_collector_ptr collector(kiv_stats_add_collector(registry.get(), [] {}));
  registry.reset();
  kiv_stats_inc(counter.get());
  EXPECT_EQ(kiv_stats_getv(counter.get(), {}), 1);
}

TEST(MetricDeathTest, MisuseIsFatal) {
  kiv_stats_registry registry;
  const Metric counter(kiv_stats_new_counter_v(&registry, "c", "", {"label"}));
  const Metric histogram(kiv_stats_new_hist(&registry, "h", "", {1}));
  kiv_stats_setv(counter.get(), {"a"}, 3);
  kiv_stats_setv_ex(counter.get(), {"a"}, 0, 2);
  kiv_stats_setv(counter.get(), {"a"}, 2);
  EXPECT_DEATH(kiv_stats_setv(counter.get(), {"a"}, 1), "metric.cc");
  EXPECT_DEATH(kiv_stats_incv(counter.get(), {"a", "b"}), "metric.cc");
  const Metric gauge(kiv_stats_new_gauge(&registry, "g", ""));
  kiv_stats_set(gauge.get(), 1e6);
  EXPECT_DEATH(kiv_stats_add(gauge.get(), -1e6 - 1e-6), "metric.cc");
  EXPECT_DEATH(kiv_stats_observev(counter.get(), {"a"}, 1), "metric.cc");
  EXPECT_DEATH(kiv_stats_hist_set(histogram.get(), std::vector<uint64_t>(3), 0), "metric.cc");
  EXPECT_DEATH(kiv_stats_new_hist(&registry, "h", "", {1, 2, 2}), "wrong buckets: 2 .* <= 1");
}

}  // namespace
