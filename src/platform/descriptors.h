#pragma once

namespace Platform {

// Like `pipe`, with ends that no program started by another thread can inherit.
bool MakePrivatePipe(int (&ends)[2]);
// The same with ends that never wait.
bool MakeNonBlockingPipe(int (&ends)[2]);

// Closes whatever is open from `first` through `last`. Safe between fork and exec.
void CloseDescriptors(int first, int last);

}  // namespace Platform
