/* ZTP2: binary messages over an ordered byte stream, such as a TCP connection.
 *
 * This file is the whole codec and needs only the C library, so a peer can take it as it is: define
 * ZTP2_IMPLEMENTATION before including it in one C or C++ file. Scripts just include it.
 *
 * A frame, with every integer little-endian:
 *    0  "ztp", 2          16  flags (2)             24  body length (4)
 *    4  total length (4)  18  type (2)              28  status (4, signed)
 *    8  id (8)            20  command length (2)    32  key and value length (2 + 2) of each
 *                         22  parameter count (2)       parameter
 * and then the command, each key followed by its value, and the body, which ends the frame.
 *
 * Inputs, outputs and a processor's storage must not overlap. One thread uses a processor at a
 * time. Limits that are NULL mean the defaults. */
#ifndef ZTP2_H
#define ZTP2_H

#include <stdbool.h>
#include <stddef.h>
#include <stdint.h>
#include <string.h>

#ifdef __cplusplus
extern "C" {
#endif

#define ZTP2_WIRE_VERSION 2
#define ZTP2_HEADER_SIZE 32

enum { ZTP2_REQUEST = 1, ZTP2_RESPONSE = 2, ZTP2_PUSH = 3, ZTP2_EVENT = 4 };

typedef enum ztp2_result {
  ZTP2_OK = 0,
  ZTP2_MORE = 1,
  ZTP2_MESSAGE = 2,
  ZTP2_E_ARGUMENT = -1,
  ZTP2_E_MAGIC = -2,
  ZTP2_E_VERSION = -3,
  ZTP2_E_TYPE = -4,
  ZTP2_E_LENGTH = -5, /* lengths that disagree, or that the format has no room for */
  ZTP2_E_LIMIT = -6,
  ZTP2_E_NOMEM = -7,
  ZTP2_E_CAPACITY = -8,
  ZTP2_E_TRUNCATED = -9,
  ZTP2_E_STATE = -10
} ztp2_result;

/* Borrowed bytes. `data` may be NULL when `size` is 0. */
typedef struct ztp2_span {
  const void* data;
  size_t size;
} ztp2_span;

/* Keys may be empty, binary and repeated. */
typedef struct ztp2_param {
  ztp2_span key;
  ztp2_span value;
} ztp2_param;

/* What is to be encoded. The codec gives `status` and `flags` no meaning. */
typedef struct ztp2_packet {
  uint64_t id; /* 0 in a request that wants no reply */
  int32_t status;
  uint16_t type;
  uint16_t flags;
  ztp2_span command;
  ztp2_span body;
  const ztp2_param* params;
  size_t param_count;
} ztp2_packet;

/* A view of a decoded frame. To keep one, copy `packet` and decode the copy. */
typedef struct ztp2_message {
  uint64_t id;
  int32_t status;
  uint16_t type;
  uint16_t flags;
  uint16_t param_count;
  ztp2_span command;
  ztp2_span body;
  ztp2_span packet; /* the whole frame */
} ztp2_message;

/* A limit of 0 allows only an empty field. */
typedef struct ztp2_limits {
  size_t max_packet;    /* 32 to 2^32 - 1 (default 1 MiB) */
  size_t max_body;      /* up to 2^32 - 1 (default 1 MiB) */
  uint32_t max_command; /* this and the rest up to 65535 (default 65535) */
  uint32_t max_params;  /* (default 256) */
  uint32_t max_key;
  uint32_t max_value;
} ztp2_limits;

typedef struct ztp2_config {
  ztp2_limits limits;
  size_t retain_buffer; /* a larger buffer is freed between frames (default 65536) */
  /* Like realloc, and frees for the size 0. NULL means the C library's heap. */
  void* (*realloc_fn)(void* user, void* pointer, size_t size);
  void* allocator_user;
} ztp2_config;

/* The members are private. */
typedef struct ztp2_iter {
  const uint8_t* info;
  const uint8_t* data;
  size_t remaining;
} ztp2_iter;

const char* ztp2_error_string(ztp2_result result);

/* ---- Single frames. A failure zeroes the size or the message, and writes no output. ---- */

ztp2_result ztp2_measure(const ztp2_packet* packet, const ztp2_limits* limits, size_t* size);
ztp2_result ztp2_encode(const ztp2_packet* packet, const ztp2_limits* limits, void* output,
                        size_t capacity, size_t* written);
/* The input is exactly one frame, which the message borrows. */
ztp2_result ztp2_decode(const void* data, size_t size, const ztp2_limits* limits,
                        ztp2_message* message);

/* A message's parameters in their order, and the value of the first with a key. */
ztp2_iter ztp2_params(const ztp2_message* message);
bool ztp2_param_next(ztp2_iter* iter, ztp2_param* param);
bool ztp2_find(const ztp2_message* message, ztp2_span key, ztp2_span* value);

/* A zero-terminated text without its zero; empty for NULL. */
static inline ztp2_span ztp2_text(const char* text) {
  ztp2_span span = {text, text ? strlen(text) : 0};
  return span;
}

static inline bool ztp2_wants_reply(const ztp2_message* message) {
  return message && message->type == ZTP2_REQUEST && message->id != 0;
}

/* ---- Cutting frames out of a stream ----
 *
 * Every error but ZTP2_E_ARGUMENT and ZTP2_E_STATE is repeated by all calls until a reset. */

typedef struct ztp2_processor ztp2_processor;

/* Fills in the defaults named above, which a NULL configuration means too. */
void ztp2_config_init(ztp2_config* config);
ztp2_result ztp2_create(const ztp2_config* config, ztp2_processor** processor);
void ztp2_destroy(ztp2_processor* processor);
void ztp2_reset(ztp2_processor* processor);
/* ZTP2_MORE when all input is consumed, or ZTP2_MESSAGE at the end of a frame: feed the rest then.
 * The message is good until the next call on the processor. */
ztp2_result ztp2_feed(ztp2_processor* processor, const void* data, size_t size, size_t* consumed,
                      ztp2_message* message);
/* Tells of the end of the stream: ZTP2_OK, or ZTP2_E_TRUNCATED inside a frame. */
ztp2_result ztp2_finish(ztp2_processor* processor);

#ifdef __cplusplus
}
#endif

#endif

#if defined(ZTP2_IMPLEMENTATION) && !defined(ZTP2_IMPLEMENTED)
#define ZTP2_IMPLEMENTED

#include <stdlib.h>

enum {
  ZTP2_AT_VERSION = 3,
  ZTP2_AT_TOTAL = 4,
  ZTP2_AT_ID = 8,
  ZTP2_AT_FLAGS = 16,
  ZTP2_AT_TYPE = 18,
  ZTP2_AT_COMMAND = 20,
  ZTP2_AT_COUNT = 22,
  ZTP2_AT_BODY = 24,
  ZTP2_AT_STATUS = 28,
  ZTP2_ENTRY_SIZE = 4
};

static const ztp2_config ztp2_defaults = {{1 << 20, 1 << 20, 65535, 256, 65535, 65535}, 65536};

static uint64_t ztp2_load(const uint8_t* bytes, int width) {
  uint64_t value = 0;
  while (width--) value = value << 8 | bytes[width];
  return value;
}

static void ztp2_store(uint8_t* bytes, int width, uint64_t value) {
  for (; width--; value >>= 8) *bytes++ = (uint8_t)value;
}

static uint8_t* ztp2_put(uint8_t* output, ztp2_span span) {
  if (span.size) memcpy(output, span.data, span.size);
  return output + span.size;
}

static ztp2_span ztp2_span_of(const void* data, size_t size) {
  ztp2_span span = {data, size};
  return span;
}

static bool ztp2_missing(ztp2_span span) { return span.size && !span.data; }

/* The limits in force, or NULL if they are out of range. */
static const ztp2_limits* ztp2_checked(const ztp2_limits* limits) {
  if (!limits) return &ztp2_defaults.limits;
  uint32_t small = limits->max_command | limits->max_params | limits->max_key | limits->max_value;
  bool valid = limits->max_packet >= ZTP2_HEADER_SIZE && limits->max_packet <= UINT32_MAX &&
               limits->max_body <= UINT32_MAX && small <= UINT16_MAX;
  return valid ? limits : NULL;
}

const char* ztp2_error_string(ztp2_result result) {
  static const char* const texts[] = {"message ready",
                                      "more input needed",
                                      "ok",
                                      "invalid argument or configuration",
                                      "invalid ZTP magic",
                                      "unsupported ZTP version",
                                      "invalid message type",
                                      "inconsistent or unrepresentable length",
                                      "resource limit exceeded",
                                      "allocation failed",
                                      "output buffer too small",
                                      "truncated frame",
                                      "receive stream already finished"};
  bool known = result <= ZTP2_MESSAGE && result >= ZTP2_E_STATE;
  return known ? texts[ZTP2_MESSAGE - result] : "unknown ZTP2 result";
}

/* ---- Encoding ---- */

ztp2_result ztp2_measure(const ztp2_packet* packet, const ztp2_limits* limits, size_t* size) {
  if (size) *size = 0;
  if (!size || !packet || !(limits = ztp2_checked(limits))) return ZTP2_E_ARGUMENT;
  size_t count = packet->param_count, command = packet->command.size, body = packet->body.size;
  if (packet->type < ZTP2_REQUEST || packet->type > ZTP2_EVENT) return ZTP2_E_TYPE;
  if (count > UINT16_MAX || command > UINT16_MAX || body > UINT32_MAX) return ZTP2_E_LENGTH;
  if (count > limits->max_params || command > limits->max_command || body > limits->max_body) {
    return ZTP2_E_LIMIT;
  }
  if ((count && !packet->params) || ztp2_missing(packet->command) || ztp2_missing(packet->body)) {
    return ZTP2_E_ARGUMENT;
  }
  uint64_t total = (uint64_t)ZTP2_HEADER_SIZE + ZTP2_ENTRY_SIZE * count + command + body;
  for (size_t i = 0; i < count; i++) {
    ztp2_span key = packet->params[i].key, value = packet->params[i].value;
    if (key.size > UINT16_MAX || value.size > UINT16_MAX) return ZTP2_E_LENGTH;
    if (key.size > limits->max_key || value.size > limits->max_value) return ZTP2_E_LIMIT;
    if (ztp2_missing(key) || ztp2_missing(value)) return ZTP2_E_ARGUMENT;
    total += key.size + value.size;
  }
  if (total > UINT32_MAX) return ZTP2_E_LENGTH;
  if (total > limits->max_packet) return ZTP2_E_LIMIT;
  *size = (size_t)total;
  return ZTP2_OK;
}

ztp2_result ztp2_encode(const ztp2_packet* packet, const ztp2_limits* limits, void* output,
                        size_t capacity, size_t* written) {
  if (written) *written = 0;
  if (!written || !output) return ZTP2_E_ARGUMENT;
  size_t total;
  ztp2_result result = ztp2_measure(packet, limits, &total);
  if (result != ZTP2_OK) return result;
  if (capacity < total) return ZTP2_E_CAPACITY;

  uint8_t* frame = (uint8_t*)output;
  memcpy(frame, "ztp", 3);
  frame[ZTP2_AT_VERSION] = ZTP2_WIRE_VERSION;
  ztp2_store(frame + ZTP2_AT_TOTAL, 4, total);
  ztp2_store(frame + ZTP2_AT_ID, 8, packet->id);
  ztp2_store(frame + ZTP2_AT_FLAGS, 2, packet->flags);
  ztp2_store(frame + ZTP2_AT_TYPE, 2, packet->type);
  ztp2_store(frame + ZTP2_AT_COMMAND, 2, packet->command.size);
  ztp2_store(frame + ZTP2_AT_COUNT, 2, packet->param_count);
  ztp2_store(frame + ZTP2_AT_BODY, 4, packet->body.size);
  ztp2_store(frame + ZTP2_AT_STATUS, 4, (uint32_t)packet->status);

  uint8_t* entry = frame + ZTP2_HEADER_SIZE;
  uint8_t* next = ztp2_put(entry + ZTP2_ENTRY_SIZE * packet->param_count, packet->command);
  for (size_t i = 0; i < packet->param_count; i++, entry += ZTP2_ENTRY_SIZE) {
    const ztp2_param* param = &packet->params[i];
    ztp2_store(entry, 2, param->key.size);
    ztp2_store(entry + 2, 2, param->value.size);
    next = ztp2_put(ztp2_put(next, param->key), param->value);
  }
  ztp2_put(next, packet->body);
  *written = total;
  return ZTP2_OK;
}

/* ---- Decoding ---- */

static size_t ztp2_total(const uint8_t* frame) { return ztp2_load(frame + ZTP2_AT_TOTAL, 4); }

static size_t ztp2_table_end(const uint8_t* frame) {
  return ZTP2_HEADER_SIZE + ZTP2_ENTRY_SIZE * ztp2_load(frame + ZTP2_AT_COUNT, 2);
}

/* The length that the header accounts for: all but keys and values. */
static uint64_t ztp2_least_total(const uint8_t* frame) {
  return ztp2_table_end(frame) + ztp2_load(frame + ZTP2_AT_COMMAND, 2) +
         ztp2_load(frame + ZTP2_AT_BODY, 4);
}

static ztp2_result ztp2_check_header(const uint8_t* frame, const ztp2_limits* limits) {
  uint64_t type = ztp2_load(frame + ZTP2_AT_TYPE, 2);
  if (memcmp(frame, "ztp", 3) != 0) return ZTP2_E_MAGIC;
  if (frame[ZTP2_AT_VERSION] != ZTP2_WIRE_VERSION) return ZTP2_E_VERSION;
  if (type < ZTP2_REQUEST || type > ZTP2_EVENT) return ZTP2_E_TYPE;
  if (ztp2_least_total(frame) > ztp2_total(frame)) return ZTP2_E_LENGTH;
  bool within = ztp2_total(frame) <= limits->max_packet &&
                ztp2_load(frame + ZTP2_AT_BODY, 4) <= limits->max_body &&
                ztp2_load(frame + ZTP2_AT_COMMAND, 2) <= limits->max_command &&
                ztp2_load(frame + ZTP2_AT_COUNT, 2) <= limits->max_params;
  return within ? ZTP2_OK : ZTP2_E_LIMIT;
}

static ztp2_result ztp2_check_table(const uint8_t* frame, const ztp2_limits* limits) {
  uint64_t total = ztp2_least_total(frame);
  for (size_t at = ZTP2_HEADER_SIZE; at < ztp2_table_end(frame); at += ZTP2_ENTRY_SIZE) {
    uint64_t key = ztp2_load(frame + at, 2), value = ztp2_load(frame + at + 2, 2);
    if (key > limits->max_key || value > limits->max_value) return ZTP2_E_LIMIT;
    total += key + value;
  }
  return total == ztp2_total(frame) ? ZTP2_OK : ZTP2_E_LENGTH;
}

static void ztp2_view(const uint8_t* frame, ztp2_message* message) {
  size_t total = ztp2_total(frame), body = ztp2_load(frame + ZTP2_AT_BODY, 4);
  message->id = ztp2_load(frame + ZTP2_AT_ID, 8);
  message->status = (int32_t)ztp2_load(frame + ZTP2_AT_STATUS, 4);
  message->type = (uint16_t)ztp2_load(frame + ZTP2_AT_TYPE, 2);
  message->flags = (uint16_t)ztp2_load(frame + ZTP2_AT_FLAGS, 2);
  message->param_count = (uint16_t)ztp2_load(frame + ZTP2_AT_COUNT, 2);
  message->command =
      ztp2_span_of(frame + ztp2_table_end(frame), ztp2_load(frame + ZTP2_AT_COMMAND, 2));
  message->body = ztp2_span_of(frame + total - body, body);
  message->packet = ztp2_span_of(frame, total);
}

ztp2_result ztp2_decode(const void* data, size_t size, const ztp2_limits* limits,
                        ztp2_message* message) {
  const uint8_t* frame = (const uint8_t*)data;
  if (message) memset(message, 0, sizeof *message);
  if (!message || (!data && size) || !(limits = ztp2_checked(limits))) return ZTP2_E_ARGUMENT;
  if (size < ZTP2_HEADER_SIZE) return ZTP2_E_TRUNCATED;
  ztp2_result result = ztp2_check_header(frame, limits);
  if (result != ZTP2_OK) return result;
  if (size != ztp2_total(frame)) return size < ztp2_total(frame) ? ZTP2_E_TRUNCATED : ZTP2_E_LENGTH;
  result = ztp2_check_table(frame, limits);
  if (result == ZTP2_OK) ztp2_view(frame, message);
  return result;
}

ztp2_iter ztp2_params(const ztp2_message* message) {
  ztp2_iter iter = {NULL, NULL, 0};
  if (message && message->packet.data) {
    iter.info = (const uint8_t*)message->packet.data + ZTP2_HEADER_SIZE;
    iter.data = (const uint8_t*)message->command.data + message->command.size;
    iter.remaining = message->param_count;
  }
  return iter;
}

bool ztp2_param_next(ztp2_iter* iter, ztp2_param* param) {
  if (param) memset(param, 0, sizeof *param);
  if (!iter || !param || iter->remaining == 0) return false;
  param->key = ztp2_span_of(iter->data, ztp2_load(iter->info, 2));
  param->value = ztp2_span_of(iter->data + param->key.size, ztp2_load(iter->info + 2, 2));
  iter->data += param->key.size + param->value.size;
  iter->info += ZTP2_ENTRY_SIZE;
  iter->remaining--;
  return true;
}

bool ztp2_find(const ztp2_message* message, ztp2_span key, ztp2_span* value) {
  if (value) *value = ztp2_span_of(NULL, 0);
  if (!value || ztp2_missing(key)) return false;
  ztp2_param param;
  for (ztp2_iter iter = ztp2_params(message); ztp2_param_next(&iter, &param);) {
    if (param.key.size == key.size && (!key.size || !memcmp(param.key.data, key.data, key.size))) {
      *value = param.value;
      return true;
    }
  }
  return false;
}

/* ---- The processor ---- */

enum { ZTP2_IN_HEADER, ZTP2_IN_TABLE, ZTP2_IN_PAYLOAD, ZTP2_DELIVERED };

struct ztp2_processor {
  ztp2_config config;
  uint8_t* buffer; /* the frame so far; NULL while that fits into `header` */
  size_t capacity;
  size_t used;
  int stage;
  ztp2_result end; /* ZTP2_OK while it runs, ZTP2_E_STATE after a clean finish */
  uint8_t header[ZTP2_HEADER_SIZE];
};

static void* ztp2_realloc(const ztp2_config* config, void* pointer, size_t size) {
  if (config->realloc_fn) return config->realloc_fn(config->allocator_user, pointer, size);
  if (size) return realloc(pointer, size);
  free(pointer);
  return NULL;
}

static void ztp2_drop_buffer(ztp2_processor* self) {
  if (self->buffer) ztp2_realloc(&self->config, self->buffer, 0);
  self->buffer = NULL;
  self->capacity = 0;
}

static uint8_t* ztp2_frame(ztp2_processor* self) {
  return self->buffer ? self->buffer : self->header;
}

/* Grows with what has arrived, so that a header alone can't claim much memory. */
static bool ztp2_reserve(ztp2_processor* self, size_t size) {
  if (size <= ZTP2_HEADER_SIZE || size <= self->capacity) return true;
  size_t total = ztp2_total(ztp2_frame(self));
  size_t capacity = self->capacity ? self->capacity : total < 256 ? total : 256;
  while (capacity < size) capacity = capacity > total / 2 ? total : capacity * 2;
  uint8_t* buffer = (uint8_t*)ztp2_realloc(&self->config, self->buffer, capacity);
  if (!buffer) return false;
  if (!self->buffer) memcpy(buffer, self->header, ZTP2_HEADER_SIZE);
  self->buffer = buffer;
  self->capacity = capacity;
  return true;
}

static size_t ztp2_stage_end(ztp2_processor* self) {
  if (self->stage == ZTP2_IN_HEADER) return ZTP2_HEADER_SIZE;
  return (self->stage == ZTP2_IN_TABLE ? ztp2_table_end : ztp2_total)(ztp2_frame(self));
}

void ztp2_config_init(ztp2_config* config) {
  if (config) *config = ztp2_defaults;
}

ztp2_result ztp2_create(const ztp2_config* config, ztp2_processor** processor) {
  if (processor) *processor = NULL;
  if (!config) config = &ztp2_defaults;
  if (!processor || !ztp2_checked(&config->limits)) return ZTP2_E_ARGUMENT;
  ztp2_processor* self = (ztp2_processor*)ztp2_realloc(config, NULL, sizeof *self);
  if (!self) return ZTP2_E_NOMEM;
  memset(self, 0, sizeof *self);
  self->config = *config;
  *processor = self;
  return ZTP2_OK;
}

void ztp2_destroy(ztp2_processor* self) {
  if (!self) return;
  ztp2_drop_buffer(self);
  ztp2_realloc(&self->config, self, 0);
}

void ztp2_reset(ztp2_processor* self) {
  if (!self) return;
  ztp2_drop_buffer(self);
  self->used = 0;
  self->stage = ZTP2_IN_HEADER;
  self->end = ZTP2_OK;
}

ztp2_result ztp2_feed(ztp2_processor* self, const void* data, size_t size, size_t* consumed,
                      ztp2_message* message) {
  if (consumed) *consumed = 0;
  if (message) memset(message, 0, sizeof *message);
  if (!self || !consumed || !message || (!data && size)) return ZTP2_E_ARGUMENT;
  if (self->end != ZTP2_OK) return self->end;
  if (self->stage == ZTP2_DELIVERED) {
    if (self->capacity > self->config.retain_buffer) ztp2_drop_buffer(self);
    self->used = 0;
    self->stage = ZTP2_IN_HEADER;
  }
  for (; self->stage != ZTP2_DELIVERED; self->stage++) {
    size_t wanted = ztp2_stage_end(self) - self->used;
    size_t count = wanted < size - *consumed ? wanted : size - *consumed;
    if (!ztp2_reserve(self, self->used + count)) return self->end = ZTP2_E_NOMEM;
    uint8_t* frame = ztp2_frame(self);
    if (count) memcpy(frame + self->used, (const uint8_t*)data + *consumed, count);
    self->used += count;
    *consumed += count;
    if (count < wanted) return ZTP2_MORE;
    if (self->stage == ZTP2_IN_HEADER) self->end = ztp2_check_header(frame, &self->config.limits);
    if (self->stage == ZTP2_IN_TABLE) self->end = ztp2_check_table(frame, &self->config.limits);
    if (self->end != ZTP2_OK) return self->end;
  }
  ztp2_view(ztp2_frame(self), message);
  return ZTP2_MESSAGE;
}

ztp2_result ztp2_finish(ztp2_processor* self) {
  if (!self) return ZTP2_E_ARGUMENT;
  ztp2_drop_buffer(self);
  if (self->end == ZTP2_OK) {
    bool between = self->stage == ZTP2_DELIVERED || self->used == 0;
    self->end = between ? ZTP2_E_STATE : ZTP2_E_TRUNCATED;
  }
  return self->end == ZTP2_E_STATE ? ZTP2_OK : self->end;
}

#endif
