#include "libkiv_stats/text.h"

#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cinttypes>
#include <cmath>
#include <utility>

#include "libkiv_io/clock.h"
#include "libkiv_io/format.h"
#include "libkiv_stats/internal/records.h"

namespace {

using kiv::stats::Child;
using kiv::stats::Registered;
using kiv::stats::Type;

// Readers refuse the whole text for one sample that they cannot parse. So numbers follow no locale,
// and texts are escaped and made valid.

std::string number_text(double number, int digits) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number > 0 ? "+Inf" : "-Inf";
  char text[32];
  return {text,
          std::to_chars(text, std::end(text), number, std::chars_format::general, digits).ptr};
}

// Rounded to 16 digits, the largest numbers lie beyond what a reader can hold.
std::string value_text(double value) {
  constexpr double kLargestRounded = 1.797693134862315e308;
  return number_text(value, std::abs(value) > kLargestRounded ? 17 : 16);
}

std::string bound_text(double bound) {
  const std::string text = number_text(bound, 6);
  return std::isfinite(bound) && text.find_first_of(".e") == text.npos ? text + ".0" : text;
}

// The length of the character that `text` begins with; 0 for NUL and for what is not UTF-8.
size_t character_length(std::string_view text) {
  const auto* bytes = reinterpret_cast<const uint8_t*>(text.data());
  const int32_t available = std::min<size_t>(text.size(), U8_MAX_LENGTH);
  int32_t length = 0;
  UChar32 character = 0;
  U8_NEXT(bytes, length, available, character);
  return character > 0 ? length : 0;
}

// What cannot stand in the text is written as U+FFFD and its two hexadecimal digits. So are the
// bytes of U+FFFD itself, and different texts stay different.
constexpr std::string_view kReplacement = "\uFFFD";

enum class Quotes { keep, escape };

std::string escaped(std::string_view text, Quotes quotes) {
  std::string result;
  while (!text.empty()) {
    const size_t length = text.starts_with(kReplacement) ? 0 : character_length(text);
    if (length == 0) {
      result += kReplacement;
      result += kiv_format("%02X", static_cast<uint8_t>(text[0]));
    } else if (text[0] == '\n') {
      result += "\\n";
    } else {
      if (text[0] == '\\' || (text[0] == '"' && quotes == Quotes::escape)) result += '\\';
      result += text.substr(0, length);
    }
    text.remove_prefix(std::max<size_t>(length, 1));
  }
  return result;
}

// What stands between a sample's braces.
std::string label_pairs(const Registered& family, const Child& child) {
  std::string pairs;
  for (size_t i = 0; i < family.label_names.size(); ++i) {
    if (i > 0) pairs += ',';
    pairs += family.label_names[i] + "=\"" + escaped(child.label_values[i], Quotes::escape) + '"';
  }
  return pairs;
}

const char* type_name(Type type) {
  if (type == Type::counter) return "counter";
  return type == Type::gauge ? "gauge" : "histogram";
}

class Writer {
 public:
  explicit Writer(const kiv_stats_pass& pass) : pass_(pass) {}

  void write(Registered& metric) {
    if (!metric.is_family()) {
      describe(metric);
      return write_samples(metric, "");
    }
    if (metric.children.empty()) return;
    describe(metric);
    for (std::list<Child>& chain : metric.chains) {
      for (const Child& child : chain) write_samples(child, label_pairs(metric, child));
      chain.remove_if(
          [&](const Child& child) { return has_expired(child) && leave(metric, child); });
    }
  }

  void put(std::initializer_list<std::string_view> pieces) {
    for (const std::string_view piece : pieces)
      bufqueue_put_copy(pass_.output, piece.data(), piece.size());
  }

 private:
  static bool leave(Registered& family, const Child& child) {
    const auto [first, last] = family.children.equal_range(child.hash);
    family.children.erase(
        std::find_if(first, last, [&](const auto& each) { return each.second == &child; }));
    return true;
  }

  bool has_expired(const Child& child) const {
    return !child.is_held &&
           static_cast<int64_t>(start_ms_ - child.last_use_ms) >= pass_.registry->gc_ms;
  }

  void describe(Registered& metric) {
    if (pass_.log_mode && std::exchange(metric.is_described_in_log, true)) return;
    // The push gateway refuses an escaped quote in a help text.
    put({"# HELP ", metric.name, " ", escaped(metric.help, Quotes::keep), "\n"});
    put({"# TYPE ", metric.name, " ", type_name(metric.type), "\n"});
  }

  void write_samples(const kiv_stats_metric& values, const std::string& labels) {
    const Registered& metric = *values.registered;
    if (metric.type == Type::histogram) return write_histogram(values, labels);
    const char* ending = metric.type == Type::counter ? "_total" : "";
    write_sample(metric, ending, labels, value_text(values.value));
  }

  void write_histogram(const kiv_stats_metric& values, const std::string& labels) {
    const Registered& metric = *values.registered;
    uint64_t total = 0;
    for (size_t i = 0; i < values.counts.size(); ++i) {
      total += values.counts[i];
      const bool is_last = i == metric.bounds.size();
      // An infinite bound would name the last bucket twice.
      if (!is_last && metric.bounds[i] == INFINITY) continue;
      std::string pairs = "le=\"" + bound_text(is_last ? INFINITY : metric.bounds[i]) + '"';
      if (!labels.empty()) pairs += ',' + labels;
      write_sample(metric, "_bucket", pairs, std::to_string(total));
    }
    write_sample(metric, "_sum", labels, value_text(values.value));
    write_sample(metric, "_count", labels, std::to_string(total));
  }

  void write_sample(const Registered& metric, std::string_view ending, std::string_view labels,
                    std::string_view value) {
    put({metric.name, ending});
    if (!labels.empty()) put({"{", labels, "}"});
    put({" ", value, pass_.value_suffix, "\n"});
  }

  const kiv_stats_pass& pass_;
  const uint64_t start_ms_ = get_abs_time_fast_ms();
};

}  // namespace

void kiv_stats_serialize_all_ex(const kiv_stats_pass& pass) {
  Writer writer(pass);
  for (kiv_stats_collector& collector :
       cd_list_items(&pass.registry->collectors, &kiv_stats_collector::link))
    collector.collect();
  for (Registered& metric : cd_list_items(&pass.registry->metrics, &Registered::link))
    writer.write(metric);
  if (!pass.log_mode) writer.put({KIV_STATS_END_OF_TEXT});
}

void kiv_stats_serialize_all_timestamp_ex(kiv_stats_pass pass) {
  const uint64_t now = get_real_time_ms();
  pass.value_suffix = kiv_format(" %" PRIu64 ".%03" PRIu64, now / 1000, now % 1000);
  kiv_stats_serialize_all_ex(pass);
}

void kiv_stats_serialize_all(kiv_stats_registry* registry, bufqueue& output) {
  kiv_stats_serialize_all_ex({registry, output});
}

void kiv_stats_serialize_all_timestamp(kiv_stats_registry* registry, bufqueue& output) {
  kiv_stats_serialize_all_timestamp_ex({registry, output});
}

void kiv_stats_begin_log(kiv_stats_registry* registry) {
  for (Registered& metric : cd_list_items(&registry->metrics, &Registered::link))
    metric.is_described_in_log = false;
}
