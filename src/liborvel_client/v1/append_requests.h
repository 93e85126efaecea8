// The single requests that the appender (appender.h) is built from.
#pragma once

#include "liborvel_client/v1/request.h"

struct v1_file;

// Begins an append: after 0 the samples come next. Sample sizes are cut to what a header can hold;
// a size of 0 is -KIV_ERR_IO.
int begin_append_file(v1_file& file, v1req& req, orvel_onwire_v1resp_append& terms);

// Waits for the acknowledgement of a last sample. After 0 the whole file is on the gateway's disk.
int orvel_file_get_ack(v1req& req);

// Whether an append that has ended with `error` can be taken up again on another connection.
bool is_append_restartable(const v1req& req, int error);

// One attempt to cut the file to length zero.
int communicate_truncate(v1_file& file);
