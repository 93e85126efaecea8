#include "liborvel_client/admin.h"

#include <map>
#include <regex>

#include "libkiv_io/format.h"
#include "libkiv_stats/testing/text_of.h"
#include "liborvel_client/proxy_session.h"
#include "liborvel_client/replication.h"
#include "liborvel_client/statistics.h"
#include "tests/storage/testing/storage_test_base.h"

namespace {

using testing::HasSubstr;

IN_BOTH_VERSIONS(Administration, StorageTest);

TEST_P(Administration, EachCallSendsItsFieldsOrIsNotSupported) {
  StartWithFiles();
  orvel_client* client = NewClient({.token = service_->Account("token")});
  orvel_file* file = Open("/2/c", kOrvelOpenWrite);
  orvel_file* replica = nullptr;
  const std::string digest(32, '\x5a');
  const std::string long_text(40'000, 's');
  std::string secret, state;
  uint32_t hours = 0;
  uint64_t used = 0, free = 0;
  orvel_hash hash{};
  orvel_file_stat stat;
  orvel_proxy_request inner = {.fn_id = 21, .args = {"head", RandomBytes(5000)}};
  const std::string id = R"("id": "00000000000000010000000000000002")";

  enum Repeated { kOnce, kRetried };
  const struct {
    const char* request;
    Repeated repeated;
    std::function<int()> call;
    std::string fields;
  } kCalls[] = {
      {"account_auth_set", kRetried,
       [&] { return orvel_account_auth_set(client, "a", 7, "hush", digest.data(), 32); },
       R"("account": "a", "trust_type": 7, "auth": "hush", "cert_digest": "5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a")"},
      {"account_auth_set", kRetried,
       [&] { return orvel_account_auth_set(client, "a", 7, "", nullptr, 5); }, R"("flags": 0)"},
      {"get_trust_secret", kRetried,
       [&] { return orvel_get_trust_secret(client, "a", 3, &secret); },
       R"("account_name": "a", "trust_type": 3)"},
      {"account_set_immutability", kRetried,
       [&] { return orvel_account_set_immutability(client, "a", 48); },
       R"("account_name": "a", "snapshot_lifetime_hr": 48)"},
      {"account_get_immutability", kRetried,
       [&] { return orvel_account_get_immutability(client, "a", &hours); },
       R"("account_name": "a")"},
      {"account_delete", kRetried, [&] { return orvel_account_delete(client, "a"); },
       R"("account_name": "a")"},
      {"account_pull_configure_src", kRetried,
       [&] { return orvel_account_pull_configure_src(client, "a", "d", 5); },
       R"("account_name": "a", "dst_dc_uid": "d", "flags": 5)"},
      {"account_pull_configure_dst", kRetried,
       [&] { return orvel_account_pull_configure_dst(client, "a", "d", "h", "s", 5); },
       R"("account_name": "a", "src_dc_uid": "d", "src_host": "h", "src_account_name": "s", "fifth": "", "flags": 5)"},
      {"account_pull_configure_dst_multisource", kRetried,
       [&] {
         return orvel_account_pull_configure_dst_multisource(client, "a", {{"1", "22"}, {"3", ""}},
                                                             {{"x", "yy", "z"}}, 5);
       },
       R"("account_name": "a", "flags": 5, "pairs": [["1", "22"], ["3", ""]], "triples": [["x", "yy", "z"]])"},
      {"rp_account_prepare", kOnce, [&] { return orvel_rp_account_prepare(client, "n", "d", 5); },
       R"("name": "n", "rp_dc_uid": "d", "flags": 5)"},
      {"rp_account_import", kRetried, [&] { return orvel_rp_account_import(client, "n", "u"); },
       R"("name": "n", "upstream_dc_uid": "u")"},
      {"rp_account_move", kRetried, [&] { return orvel_rp_account_move(client, "n", "s", "d"); },
       R"("name": "n", "src_dc_uid": "s", "dst_dc_uid": "d")"},
      {"rp_cluster_space_usage", kOnce,
       [&] { return orvel_rp_cluster_space_usage(client, &used, &free); }, R"("payload_size": 0)"},
      {"enable_replication", kRetried,
       [&] { return orvel_file_enable_replication(client, "/1/a", "h", "i"); },
       R"("path": "/1/a", "slave_addr": "h", "slave_id": "i")"},
      {"join_to_slave", kRetried,
       [&] { return orvel_file_join_to_slave_replica(client, "/1/a", "h", "i"); },
       R"("path": "/1/a", "slave_addr": "h", "slave_id": "i")"},
      {"disable_replication", kRetried,
       [&] { return orvel_file_disable_replication(client, "/1/a", 1); },
       R"("path": "/1/a", "flags": 1)"},
      {"detach_replica", kRetried,
       [&] { return orvel_file_detach_replica_from_master(client, "/1/a", 0); },
       R"("path": "/1/a")"},
      {"switch_to_slave", kRetried,
       [&] { return orvel_file_switch_to_slave_replica(client, "/1/a", "m"); },
       R"("path": "/1/a", "master_id": "m")"},
      {"file_pull_start", kRetried,
       [&] { return orvel_file_pull_start(client, "/1/a", 5, &state); },
       R"("path": "/1/a", "flags": 5)"},
      {"get_file_stat", kRetried, [&] { return orvel_v2_get_file_stat(client, "/1/b", &stat); },
       R"("path": "/1/b", "flags": 2)"},
      {"open_replica", kOnce,
       [&] { return orvel_file_open_replica(client, &replica, "/1/b", "m", "u", 9, 3); },
       R"("path": "/1/b", "master_id": "m", "file_uid": "u", "master_fsize": 9, "flags": 3)"},
      {"pread_hash", kRetried, [&] { return orvel_file_pread_hash(file, 2, 1, &hash, 5); },
       R"("h": 1, "offset": 2, "size": 1, "flags": 5)"},
      {"replica_advance_offset", kRetried,
       [&] { return orvel_file_replica_advance_offset(file, 3, 5); },
       R"("h": 1, "offset": 3, "flags": 5)"},
      {"report_metrics", kOnce,
       [&] {
         return orvel_report_metrics(client, 4, {{1, {2, 3}}, {9, {}}});
       },
       R"("op": 4, "entries": [{"id": 1, "values": [2, 3]}, {"id": 9, "values": []}])"},
      {"sysinfo", kRetried, [&] { return orvel_sysinfo(client, long_text); },
       R"("text": ")" + long_text + '"'},
      {"proxy_session_open", kOnce,
       [&] {
         return orvel_proxy_session_open(client, {1, 2}, {{"n", 3, 4}, {"mm", 5, 6}}, 7);
       },
       id +
           R"(, "features": 7, "entries": [{"name": "n", "kind": 3, "value": 4}, {"name": "mm", "kind": 5, "value": 6}])"},
      {"proxy_pass", kOnce,
       [&] {
         return orvel_proxy_session_submit_req(client, {1, 2}, &inner);
       },
       id + R"(, "fn_id": 21, "inner_head": "68656164")"},
      {"proxy_session_close", kOnce,
       [&] {
         return orvel_proxy_session_close(client, {1, 2});
       },
       id},
  };
  for (const auto& each : kCalls) {
    SCOPED_TRACE(each.request);
    if (version_ == kOrvelProtoV1) {
      EXPECT_EQ(In(each.call), -KIV_ERR_NOT_SUPPORTED);
      continue;
    }
    service_->SetFaults(kiv_format(R"([{"request": "%s", "nth": 1, "code": -9}])", each.request));
    if (each.repeated == kOnce) {
      EXPECT_EQ(In(each.call), -KIV_ERR_GATEWAY);
    }
    EXPECT_EQ(In(each.call), 0);
    const Json::Value records = service_->Log(each.request);
    const Json::Value expected = TestSupport::ParseJson("{" + each.fields + "}");
    for (const std::string& name : expected.getMemberNames())
      EXPECT_EQ(records[records.size() - 1][name], expected[name]) << name;
  }
  if (version_ == kOrvelProtoV1) return;

  EXPECT_EQ(secret, "trust-secret-3");
  EXPECT_EQ(
      hours,
      service_->Log("account_get_immutability")[1]["answer"]["snapshot_lifetime_hr"].asUInt());
  const Json::Value space = service_->Log("rp_cluster_space_usage")[1]["answer"];
  EXPECT_EQ(used, space["used_space"].asUInt64());
  EXPECT_EQ(free, space["free_space"].asUInt64());
  EXPECT_EQ(state, service_->Log("file_pull_start")[1]["answer"]["file_state"].asString());
  EXPECT_EQ(stat.lso, 2);
  EXPECT_EQ(hash[0] << 8 | hash[31], 0x6b0d);  // SHA-256 of "C".
  EXPECT_TRUE(inner.resp.hdr == inner.args.hdr && inner.resp.aligned == inner.args.aligned);
  EXPECT_EQ(Count("sessions"), 2);  // The close that failed has ended the first.
  EXPECT_EQ(Append(replica, "+"), 0);
  EXPECT_EQ(Close(replica), 0);
  EXPECT_EQ(Stored("/1/b"), "BB+");
  for (const char* hidden : {"hush", "trust-secret", "sssss"})
    EXPECT_THAT(ClientLog(), testing::Not(HasSubstr(hidden)));
}

using Administering = Version2Test;

TEST_F(Administering, EndsWithTheCallersContextTheInnerRequestsTimeOrTheSession) {
  Start(R"({"faults": [{"request": "account_delete", "hold": true},
                       {"request": "proxy_pass", "nth": 1, "hold": true},
                       {"request": "proxy_pass", "nth": 2, "do": "forget"}]})");
  EXPECT_EQ(remote_orvel_account_auth_set(nullptr, client_, "a", 0, "", "short", 5),
            -KIV_ERR_INVALID_PARAMS);
  const kiv_context_ref context = kiv_context_alloc(nullptr);
  auto call = Meanwhile([&] { return remote_orvel_account_delete(context.get(), client_, "a"); });
  ASSERT_TRUE(service_->WaitFor("held"));
  kiv_context_cancel(context.get());
  EXPECT_EQ(call.get(), -KIV_ERR_CANCELED);

  const auto pass = [&](orvel_proxy_request inner) {
    return In([&] { return orvel_proxy_session_submit_req(client_, {1, 2}, &inner); });
  };
  EXPECT_EQ(pass({.ttl_us = 200'000}), -KIV_ERR_TIMEOUT);
  EXPECT_EQ(Count("sessions"), 1);
  EXPECT_EQ(pass({}), -KIV_ERR_NO_LEASE);
  EXPECT_EQ(pass({.args = {std::string(32767, 'h'), "data"}}), -KIV_ERR_INVALID_PARAMS);
}

TEST_F(Administering, WorksFromAPlainThread) {
  Start();
  std::string secret;
  EXPECT_EQ(remote_orvel_get_trust_secret(client_, "a", 3, &secret), 0);
  EXPECT_EQ(secret, "trust-secret-3");
  uint32_t hours = 0;
  EXPECT_EQ(remote_orvel_account_set_immutability(nullptr, client_, "a", 48), 0);
  EXPECT_EQ(remote_orvel_account_get_immutability(nullptr, client_, "a", &hours), 0);
  EXPECT_EQ(hours, 48);
  EXPECT_EQ(remote_orvel_account_pull_configure_dst(nullptr, client_, "a", "d", "h", "s", 0), 0);
  const Json::Value pull = service_->Log("account_pull_configure_dst")[0];
  EXPECT_EQ(pull["src_dc_uid"].asString() + pull["src_host"].asString() +
                pull["src_account_name"].asString(),
            "dhs");
  EXPECT_EQ(remote_orvel_account_pull_configure_dst_multisource(nullptr, client_, "a", {{"1", "2"}},
                                                                {}, 0),
            0);
  EXPECT_EQ(service_->Log("account_pull_configure_dst_multisource")[0]["pairs"][0][1], "2");
}

class Reports : public Version2Test {
 protected:
  // What the reports of `op` that the gateway took add up to, by the id of an entry. A histogram
  // gives the number of its requests.
  std::map<int, int64_t> Totals(int op) {
    std::map<int, int64_t> totals;
    for (const Json::Value& report : service_->Log("report_metrics")) {
      if (report["op"] != op || report["code"] != 0) continue;
      for (const Json::Value& entry : report["entries"]) {
        const Json::Value& values = entry["values"];
        for (Json::ArrayIndex i = values.size() > 1; i < values.size(); ++i)
          totals[entry["id"].asInt()] += values[i].asInt64();
      }
    }
    return totals;
  }

  void Work() {
    const std::string data = RandomBytes(kMiB + 10);
    orvel_file* file = Open("/1/a");
    ASSERT_EQ(Append(file, data), 0);
    ASSERT_EQ(Sync(file), 0);
    ASSERT_TRUE(Read(file, 0, data.size()) == data);
    ASSERT_EQ(Close(file), 0);
    ASSERT_EQ(TryOpen("/1/missing", kOrvelOpenRead), -KIV_ERR_NOT_FOUND);
  }
};

TEST_F(Reports, AddUpToWhatASlowGatewayHasSeen) {
  Start(R"({"faults": [{"request": "append", "delay": 0.01}, {"request": "read", "delay": 0.01},
                       {"request": "report_metrics", "nth": 1, "hold": true}]})");
  remote_orvel_client_operation_begin(client_, 1);
  ASSERT_TRUE(service_->WaitFor("held"));
  Work();
  // The success comes while the first report is still on its way.
  auto success = Meanwhile([&] { remote_orvel_client_operation_succeeded(client_); });
  ASSERT_TRUE(Eventually([&] { return In([&] { return client_->metrics.succeeded; }); }));
  service_->Release();
  success.get();

  std::map<int, int64_t> totals = Totals(1);
  EXPECT_EQ(totals[1], 1);
  EXPECT_EQ(totals[2], 1);
  EXPECT_EQ(totals[3], Count("bytes_read"));
  EXPECT_EQ(totals[4], Count("bytes_acknowledged"));
  EXPECT_EQ(totals[4], kMiB + 10);
  for (const int id : {5, 6}) EXPECT_EQ(totals[id], Count("pread"));
  for (const int id : {7, 8}) EXPECT_EQ(totals[id], Count("pwrite") + Count("sync"));
  EXPECT_GT(totals[11], 0);

  // The next operation has not succeeded yet, and the one after it ends its reports.
  service_->SetFaults(R"([{"request": "report_metrics", "nth": 2, "code": -6}])");
  remote_orvel_client_operation_begin(client_, 2);
  ASSERT_TRUE(Eventually([&] { return Totals(2)[1] == 1; }));
  remote_orvel_client_operation_begin(client_, 3);
  ASSERT_TRUE(service_->WaitFor("gateway.report_metrics", 4));
  remote_orvel_client_operation_succeeded(client_);
  EXPECT_EQ(Totals(2)[2] + Totals(2)[4], 0);
  EXPECT_EQ(Totals(3)[1] + Totals(3)[2], 2);
}

TEST_F(Reports, TheStatisticsCountEveryRequestAndEveryByteOfItsFrames) {
  Start();
  kiv_stats_registry registry;
  msr_stat* set = In([&] { return zeph_ereq_stat_alloc(&registry); });
  In([&] { orvel_client_set_ereq_stat(client_, set); });
  Work();
  // The acknowledgement of the last answer is the last frame.
  In([] { kiv_co_sleep(300); });
  ASSERT_TRUE(Eventually([&] {
    return In([&] {
             return static_cast<int64_t>(Session().bytes_sent + Session().bytes_received);
           }) == Count("frame_bytes_received") + Count("frame_bytes_sent");
  }));
  const std::string text = In([&] {
    orvel_client_set_ereq_stat(client_, nullptr);
    const std::string written = TextOf(registry);
    msr_stat_free(set);
    return written;
  });
  const auto sum = [&](const std::string& name, const std::string& labels) {
    const std::regex sample(name + R"(\{host="127[^}]*)" + labels + R"([^}]*\} (\S+))");
    double total = 0;
    for (std::sregex_iterator at(text.begin(), text.end(), sample), end; at != end; ++at)
      total += std::stod((*at)[1]);
    return total;
  };
  EXPECT_EQ(sum("orvel_errs_total", ""), Count("requests") - Count("handshake"));
  EXPECT_EQ(sum("orvel_errs_total", R"(req="pwrite",err="KIV_ERR_OK")"), Count("pwrite"));
  EXPECT_EQ(sum("orvel_errs_total", R"(req="open_read",err="KIV_ERR_NOT_FOUND")"), 1);
  EXPECT_EQ(sum("orvel_latency_ms_count", R"(req="pread")"), 7 * Count("pread"));
  EXPECT_EQ(sum("orvel_sent_bytes_total", ""), Count("frame_bytes_received"));
  EXPECT_EQ(sum("orvel_recv_bytes_total", ""), Count("frame_bytes_sent"));
}

}  // namespace
