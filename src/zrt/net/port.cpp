/*
 * Turns finished operations, watched sockets and posts from other threads into events that the
 * owner thread takes from one wait call. A wait takes user events, polls if the proactor needs it,
 * collects what has ended and fills the caller's array. Posts and wakes may come from other
 * threads and meet the owner through a mutex, a queue and a flag, while waiting, cancelling,
 * watching and destroying are refused away from the owner thread. The backend's capabilities
 * decide which calls a port takes: an epoll port refuses watches, and a select port refuses
 * completions.
 */
#include "zrt/net/port.h"

#include "platform/process_setup.h"

namespace zrt::net {
namespace {

constexpr Backend kEpoll{ZNET_PORT_EPOLL, "epoll",
                         ZNET_PORT_CAP_COMPLETION | ZNET_PORT_CAP_BATCH | ZNET_PORT_CAP_WAKE |
                             ZNET_PORT_CAP_POST | ZNET_PORT_CAP_CANCEL | ZNET_PORT_CAP_READ_PROBE |
                             ZNET_PORT_CAP_DGRAM_ERROR | ZNET_PORT_CAP_SEND_FILE |
                             ZNET_PORT_CAP_FILE_IO,
                         4096, 65536};
constexpr Backend kSelect{ZNET_PORT_SELECT, "select",
                          ZNET_PORT_CAP_READINESS | ZNET_PORT_CAP_ONESHOT | ZNET_PORT_CAP_BATCH |
                              ZNET_PORT_CAP_WAKE | ZNET_PORT_CAP_POST,
                          1024, 4096};

constexpr znetportconfig kDefaults{.PostLimit = 4096, .OperationCache = 64};
constexpr size_t kDefaultBatch = 128;

constexpr Call kPost{kNetErrors, ZNET_ERROR_PORT_POST, "post"},
    kWake{kNetErrors, ZNET_ERROR_PORT_POST, "wake"};
constexpr Call kWait{kNetErrors, ZNET_ERROR_PORT_WAIT, "wait"};

constinit std::atomic<uint64> gPortCount = 0;

// The automatic choice is epoll. Null stands for a backend value that passed the range check in
// create() but has no entry here.
const Backend* findBackend(znetportbackend wanted) {
  if (wanted == ZNET_PORT_SELECT) return &kSelect;
  return wanted == ZNET_PORT_AUTO || wanted == ZNET_PORT_EPOLL ? &kEpoll : nullptr;
}

bool checkWatch(znetport* port, Socket* socket, uint32 events, cstr operation) {
  Call call{kNetErrors, ZNET_ERROR_PORT_WATCH, operation};
  if (!port || !socket || events > (ZNET_POLL_READ | ZNET_POLL_WRITE)) {
    return call.refuse("invalid network port watch");
  }
  return port->checkOwner(call) &&
         port->checkCapability(ZNET_PORT_CAP_READINESS, call,
                               "network port backend has no readiness capability");
}

}  // namespace
}  // namespace zrt::net

using namespace zrt;
using namespace zrt::net;

Owned<znetport> znetport::create(znetportconfig config, size_t batch) {
  constexpr Call call{kNetErrors, ZNET_ERROR_PORT_CREATE, "create-port"};
  if (static_cast<uint32>(config.Backend) > ZNET_PORT_SELECT || config.Flags != 0 ||
      config.PostLimit == 0) {
    return call.refuse("invalid network port configuration");
  }
  const Backend* backend = findBackend(config.Backend);
  if (!backend) return call.fail(ZERR_UNSUPPORTED, "requested network port backend is unavailable");
  // From here on the configuration holds what the port really uses. ZNET_PORT_AUTO with both
  // limits zero becomes ZNET_PORT_EPOLL with 4096 watches and 65536 operations, and
  // zrtNetPortGetConfig reports those values.
  config.Backend = backend->value;
  if (config.WatchLimit == 0) config.WatchLimit = backend->watchLimit;
  if (config.OperationLimit == 0) config.OperationLimit = backend->operationLimit;

  Owned<znetport> port(new (onHeap()) znetport(*backend, config));
  if (!port || !port->requests.open() ||
      !call.check(port->proactor.open(batch), "creating network port failed")) {
    return nullptr;
  }
  platform::ignoreBrokenPipes();  // Sending a file has no other way to avoid the signal.
  return port;
}

znetport::znetport(const Backend& backend, const znetportconfig& config)
    : backend(backend),
      config(config),
      id(++gPortCount),
      requests(config.OperationCache),
      files(proactor) {}

znetport::~znetport() {
  Lock lock(mutex_);  // The thread whose post was just seen may not have left yet.
  while (Post* post = posts_.popFront()) destroy(post);
}

bool znetport::checkOwner(Call call) const {
  return proactor.isOwner() ||
         call.fail(ZERR_STATE, "network port operation must run on its owner thread");
}

int znetport::poll(uint64 timeout) {
  // With watches, the blocking happens in the watch table, which is given the proactor's
  // descriptor too, and the proactor is then polled without waiting. Operations that have already
  // ended make the first timeout zero, so that they are not held back.
  if (watches.size() != 0) {
    if (int error = watches.poll(proactor.descriptor(), proactor.hasEnded() ? 0 : timeout))
      return error;
    timeout = 0;
  }
  return proactor.poll(timeout);
}

void znetport::collect() {
  proactor.collect();
  files.collect();
}

// User events get at most half of a batch while completions wait too, and when they have filled a
// batch or are left over, the next one starts with completions.
znetresult znetport::wait(std::span<znetportevent> events, zdeadline deadline, size_t* count) {
  // Needs a non-empty array and *count at zero. With room for 8, 10 posts and no completions, 4
  // posts go first and 4 more fit at the end; 2 are left, so the next wait starts with
  // completions. With room for 1, a single post fills the batch.
  for (;;) {
    if (!completionsFirst_) *count = takeUserEvents(events.first((events.size() + 1) / 2));
    if (*count == events.size()) {
      completionsFirst_ = true;
      return ZNET_RESULT_OK;
    }
    int error = 0;
    if (proactor.needsPoll()) {
      // While the flag is set, signal() does not wake the proactor again, so blocking with user
      // events left could miss them.
      error = poll(*count || hasUserEvents() ? 0 : zrtDeadlineRemaining(deadline));
      collect();
    }
    *count += takeCompletions(events.subspan(*count));
    size_t late = takeUserEvents(events.subspan(*count));
    *count += late;
    completionsFirst_ = late != 0 && hasUserEvents();

    // These events have already left their queues, so they are returned even when the poll failed.
    if (*count) return ZNET_RESULT_OK;
    if (!kWait.check(error, "waiting on network port failed")) return ZNET_RESULT_ERROR;
    // A round may end without events, for instance when the finished operations had their own done
    // callback. The loop then goes on until the deadline.
    if (zrtDeadlineExpired(deadline)) return ZNET_RESULT_TIMEOUT;
  }
}

size_t znetport::takeCompletions(std::span<znetportevent> events) {
  size_t count = 0;
  // Room is tested before next() is called, so no operation is taken off without a place for its
  // event. Those with a done callback use no room.
  for (Operation* operation; count < events.size() && (operation = proactor.next());) {
    if (operation->done) {
      operation->done(*operation);
    } else {
      events[count++] = requests.finish(Request::of(*operation));
    }
  }
  return count + watches.take(events.subspan(count));
}

// Called with the mutex held. The proactor is woken when the flag changes from false to true; a
// failed wake resets the flag, so that the next caller tries again.
bool znetport::signal() {
  if (signalled_.exchange(true)) return true;
  int error = proactor.wake();
  if (error) signalled_ = false;
  return kWake.check(error, "waking network port failed");
}

bool znetport::post(uint64 id, ptr user) {
  Owned<Post> post(new (onHeap()) Post{{}, id, user});
  if (!post) return false;
  {
    Lock lock(mutex_);
    if (postCount_ < config.PostLimit) {
      // Signalling first means that a failure leaves nothing queued. The owner may wake before the
      // push, but it needs the mutex to read the queue and so finds the post there.
      if (!signal()) return false;
      posts_.pushBack(post.release());
      postCount_++;
      return true;
    }
  }
  return kPost.fail(ZERR_AGAIN, "network port post queue is full");
}

bool znetport::wake() {
  Lock lock(mutex_);
  // Several wakes before the owner takes them merge into one event.
  return wakePending_ = signal();
}

size_t znetport::takeUserEvents(std::span<znetportevent> events) {
  if (!hasUserEvents()) return 0;
  Lock lock(mutex_);
  size_t count = 0;
  // Posts leave in the order they came, and a wake follows if there is room. With 3 posts, a wake
  // and room for 3, the wake stays pending and the flag stays set, so the next wait does not
  // block.
  for (; count < events.size() && !posts_.empty(); postCount_--) {
    Owned<Post> post(posts_.popFront());
    events[count++] = {.Type = ZNET_PORT_EVENT_USER, .Id = post->id, .User = post->user};
  }
  if (count < events.size() && std::exchange(wakePending_, false)) {
    events[count++] = {.Type = ZNET_PORT_EVENT_WAKE};
  }
  signalled_ = wakePending_ || !posts_.empty();
  return count;
}

void zrtNetCompletionInit(znetcompletion* completion, znetcompletionproc procedure, ptr data) {
  if (completion) *completion = {procedure, data};
}

void zrtNetPortConfigInit(znetportconfig* config) {
  if (config) *config = kDefaults;
}

znetport* zrtNetPortCreate(const znetportconfig* config) {
  return znetport::create(config ? *config : kDefaults, kDefaultBatch).release();
}

bool zrtNetPortDestroy(znetport* port) {
  if (!port) return fail(ZERR_ARGUMENT);
  if (!port->checkOwner({kNetErrors, ZNET_ERROR_PORT_CLOSE, "destroy-port"})) return false;
  destroy(port);
  return true;
}

znetportbackend zrtNetPortBackend(const znetport* port) {
  return port ? port->backend.value : fail(ZERR_ARGUMENT).as(ZNET_PORT_AUTO);
}

cstr zrtNetPortName(const znetport* port) {
  if (!port) return fail(ZERR_ARGUMENT);
  return port->backend.name;
}

uint32 zrtNetPortCapabilities(const znetport* port) {
  return port ? port->backend.capabilities : fail(ZERR_ARGUMENT).as(0u);
}

bool zrtNetPortGetConfig(const znetport* port, znetportconfig* config) {
  if (!port || !config) return fail(ZERR_ARGUMENT);
  *config = port->config;
  return true;
}

// Moves a port between threads together with zrtNetPortClaimThread: the owner releases it first,
// then the new thread claims it.
bool zrtNetPortReleaseThread(znetport* port) {
  if (!port) return fail(ZERR_ARGUMENT);
  return port->proactor.release() ||
         kNetErrors.fail(ZERR_STATE, ZNET_ERROR_PORT_CREATE, "release-port-thread",
                         "network port is not owned by the current thread");
}

bool zrtNetPortClaimThread(znetport* port) {
  if (!port) return fail(ZERR_ARGUMENT);
  return port->proactor.claim() ||
         kNetErrors.fail(ZERR_STATE, ZNET_ERROR_PORT_CREATE, "claim-port-thread",
                         "network port is owned by another thread");
}

bool zrtNetPortPost(znetport* port, uint64 id, ptr user) {
  if (!port) return kPost.refuse("invalid network port");
  return port->post(id, user);
}

bool zrtNetPortWake(znetport* port) {
  if (!port) return kWake.refuse("invalid network port");
  return port->wake();
}

znetresult zrtNetPortWait(znetport* port, znetportevent* events, size_t capacity,
                          zdeadline deadline, size_t* count) {
  // Cleared ahead of the checks, so that a refused call reports no events. The port's own wait()
  // also relies on this zero.
  if (count) *count = 0;
  if (!port || !events || capacity == 0 || !count) {
    return kWait.refuse("invalid network port wait").as(ZNET_RESULT_ERROR);
  }
  return port->checkOwner(kWait) ? port->wait({events, capacity}, deadline, count)
                                 : ZNET_RESULT_ERROR;
}

bool zrtNetPortCancel(znetport* port, uint64 id) {
  constexpr Call call{kNetErrors, ZNET_ERROR_PORT_CANCEL, "cancel"};
  if (!port || id == 0) return call.refuse("invalid network completion cancellation");
  if (!port->checkOwner(call) ||
      !port->checkCapability(ZNET_PORT_CAP_CANCEL, call,
                             "network port backend cannot cancel operations")) {
    return false;
  }
  Request* request = port->requests.find(id);
  if (!request) return call.fail(ZERR_NOT_FOUND, "network completion operation id was not found");
  // File requests are admitted without a socket, which tells here which queue holds the request.
  if (request->socket) {
    port->proactor.cancel(*request);
  } else {
    port->files.cancel(*request);
  }
  return true;
}

bool zrtNetPortWatch(znetport* port, znetsocket socket, uint64 id, uint32 events, ptr user) {
  if (!checkWatch(port, socket, events, "watch")) return false;
  if (events == 0) return zrtNetPortUnwatch(port, socket);
  // Changing a socket that is already watched takes no new place. At the select default of 1024,
  // the 1025th socket is refused, while new events for one of the 1024 still pass.
  if (port->watches.size() >= port->config.WatchLimit && !port->watches.contains(socket)) {
    return kNetErrors.fail(ZERR_RANGE, ZNET_ERROR_PORT_WATCH, "watch",
                           "socket exceeds select watch capacity");
  }
  return port->watches.watch(socket, id, events, user);
}

bool zrtNetPortUnwatch(znetport* port, znetsocket socket) {
  if (!checkWatch(port, socket, 0, "unwatch")) return false;
  port->watches.unwatch(socket);
  return true;
}
