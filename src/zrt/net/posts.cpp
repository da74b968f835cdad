// The public ways to run a task on a worker.
#include "zrt/core/record.h"
#include "zrt/net/engine.h"

namespace zrt::net {
namespace {

constexpr Call kPostEngine{kNetErrors, ZNET_ERROR_ENGINE_POST, "post-engine"};
constexpr Call kPostWorker{kNetErrors, ZNET_ERROR_ENGINE_POST, "post-worker"};

// What a znetpost holds.
struct EmbeddedPost {
  // Set by zrtNetPostInit and checked before the other fields are used, so storage that was not
  // initialized is refused.
  static constexpr uint32 kGuard = guardOf("Post");

  static void run(znetworker* worker, ptr self) {
    auto* post = static_cast<EmbeddedPost*>(self);
    znettaskproc procedure = post->procedure;
    ptr data = post->data;
    // Clearing this lets any thread submit the post again and overwrite its fields. That is why
    // both were copied first, and why nothing below touches `post`. The task can even submit its
    // own post anew.
    post->busy = false;
    worker->count(&znetworkerstats::PostsExecuted);
    procedure(worker, data);
  }

  PostNode node;
  znettaskproc procedure;
  ptr data;
  // Nonzero from a successful claim in submit() until just before the task runs.
  std::atomic<uint32> busy;
  uint32 guard;
};
// The public struct is mere storage that gets cast to this one.
static_assert(sizeof(EmbeddedPost) <= sizeof(znetpost));

bool submit(znetworker* worker, EmbeddedPost* post, znettaskproc procedure, ptr data,
            bool admitted) {
  if (post->guard != EmbeddedPost::kGuard) return fail(ZERR_STATE);
  if (!worker->isRunning()) return kPostWorker.fail(ZERR_CLOSED, "network worker is not running");
  if (!admitted) return kPostWorker.fail(ZERR_CLOSED, "network worker is not accepting posts");
  // The exchange lets only one of several competing threads through, and only that one may write
  // the fields below.
  if (post->busy.exchange(true)) {
    return kPostWorker.fail(ZERR_STATE, "embedded network Post is already pending");
  }
  post->procedure = procedure;
  post->data = data;
  if (worker->post(post->node, EmbeddedPost::run, post)) return true;
  // The post was not queued, so the claim is given back and it can be submitted again later.
  post->busy = false;
  return kPostWorker.fail(ZERR_CLOSED, "network worker shutdown is sealed");
}

// Called inside the gate: once outside, the task may have led to the engine's end.
bool countPost(znetworker* worker, bool accepted) {
  worker->count(accepted ? &znetworkerstats::PostsAccepted : &znetworkerstats::PostsRejected);
  return accepted;
}

// Counts refusals at the gate as well as those of the queue. `pass` lives until the return, which
// keeps the counting inside the gate.
bool postTask(znetworker* worker, znettaskproc procedure, ptr data,
              const znettaskownershipv1* policy) {
  Gate::Pass pass = worker->admit();
  if (!pass) return countPost(worker, failNotRunning(kPostEngine));
  Command task{.kind = Command::kRunTask, .procedure = procedure, .data = data, .policy = policy};
  return countPost(worker, worker->push(task, kPostEngine));
}

}  // namespace
}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

bool zrtNetEnginePost(znetengine* engine, uint64 affinity, znettaskproc procedure, ptr data) {
  if (!engine || !procedure) return fail(ZERR_ARGUMENT);
  return postTask(engine->workerFor(affinity), procedure, data, nullptr);
}

// Unlike zrtNetEnginePost, this insists on `data`, and the task to run comes from the policy.
bool zrtNetEnginePostOwnedV1(znetengine* engine, uint64 affinity, ptr data,
                             const znettaskownershipv1* policy) {
  if (!engine || !data || !policy || !policy->isComplete()) return fail(ZERR_ARGUMENT);
  MutationScope scope;
  return postTask(engine->workerFor(affinity), policy->Proc, data, policy);
}

// Not for a post that is still pending: this would wipe the link through which the worker's list
// reaches the next one.
bool zrtNetPostInit(znetpost* post) {
  if (!zrtMemRangeValid(post, sizeof *post)) return fail(ZERR_ARGUMENT);
  std::memset(post, 0, sizeof *post);
  reinterpret_cast<EmbeddedPost*>(post)->guard = EmbeddedPost::kGuard;
  return true;
}

// False can also mean a null pointer or storage without the guard. For a valid post it is already
// false while its task runs.
bool zrtNetPostPending(const znetpost* storage) {
  auto* post = reinterpret_cast<const EmbeddedPost*>(storage);
  if (!post) return fail(ZERR_ARGUMENT);
  if (post->guard != EmbeddedPost::kGuard) return fail(ZERR_STATE);
  return post->busy.load();
}

bool zrtNetPost(znetworker* worker, znetpost* storage, znettaskproc procedure, ptr data) {
  if (!worker || !zrtMemRangeValid(storage, sizeof *storage) || !procedure) {
    return fail(ZERR_ARGUMENT);
  }
  Gate::Pass pass = worker->admit();
  auto* post = reinterpret_cast<EmbeddedPost*>(storage);
  // A task on the worker itself may still post after the gate has closed, until the shutdown is
  // sealed.
  return countPost(worker, submit(worker, post, procedure, data, pass || worker->isCurrent()));
}
