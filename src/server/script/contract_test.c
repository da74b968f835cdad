/* A script that makes each kind of call between its compiler's code and the runtime's, in both
 * directions. It prints the checks that fail, and then "done". */
#include <stdio.h>
#include <zrt.h>

#include "cvnbase.h"

/* An expression, so it can be the whole body of a loop. A failed check prints its line and text,
   and the run goes on to the next. */
#define CHECK(condition) ((condition) || printf("line %d: %s\n", __LINE__, #condition))
#define S ZRT_STR_LITERAL
#define NUMBER(pointer) ((intptr_t)(pointer))

/* Frees `owned` after comparing, so a fresh result can be passed straight in and must not be used
   afterwards. */
static bool is(str owned, cstr expected) {
  bool equal = zrtStrEqual(zrtStrView(owned), zrtStrView(expected));
  zrtFree(owned);
  return equal;
}

/* Up to 16 bytes travel in registers, more through memory. */
static void records(void) {
  CHECK(is(zrtStrReplace(zrtStrTrim(S(" a-b ")), S("-"), S("+")), "a+b"));

  zsipkey key = zrtSipKey(0x0706050403020100, 0x0F0E0D0C0B0A0908);
  CHECK(zrtSipHash("", 0, key) == 0x726FDB47DD0E0E31);
  zqueuebatchresult refused = zrtSPSCQueuePushBatch(NULL, NULL, 1);
  CHECK(refused.Result == ZQUEUE_ERROR && refused.Count == 0);

  uint16 units[2];
  /* E2 82 AC is the single unit 20AC. FF can't begin a UTF-8 sequence, so the strict conversion
     stops there with 3 bytes read. */
  zutfresult converted = zrtUtf8To16Buffer(S("\xE2\x82\xAC\xFF"), units, 2, ZUTF_STRICT);
  CHECK(converted.Status == ZUTF_INVALID && converted.Read == 3 && units[0] == 0x20AC);
  CHECK(zrtErrorCode(zrtGetError()) == ZUTF_ERROR_INVALID);
  zrtClearError();
}

static void scalars(void) {
  CHECK(zrtMathClamp(7.5, -1, 2.25) == 2.25 && zrtMathSign(-0.5) == -1);
  /* The values differ by 0.25, within the tolerance of 0.5. Comparing with true asks for exactly
     1, where a plain condition would take any nonzero value. */
  CHECK(zrtMathNear(1, 1.25, 0.5, 0) == true && zrtMathIsNaN(1) == false && zrtPathSep() == '/');
  CHECK(is(zrtNumFormat(1234.5, S(",.2f")), "1,234.50"));
  CHECK(zrtUtf8Similarity(S("abcd"), S("abcx")) == 0.75);
}

/* Here the script's compiler builds the va_list and the runtime reads it, so both must agree on
   its layout. */
static str formatThroughList(cstr format, ...) {
  va_list arguments;
  va_start(arguments, format);
  str text = zrtFormatV(format, arguments);
  va_end(arguments);
  return text;
}

/* More of both kinds than there are registers. */
static void variadics(void) {
  str (*formatters[])(cstr, ...) = {zrtFormat, formatThroughList};
  for (int i = 0; i < 2; i++) {
    /* On x86-64 Linux six integers or pointers and eight doubles travel in registers. With the
       format there are eight of the former, and nine of the latter, so both kinds spill onto the
       stack; the long double goes there anyway. */
    CHECK(is(formatters[i]("%d %s %c %d %d %lld %d|%g %g %g %g %g %g %g %g %g|%Lg", -1, "two", '3',
                           4, 5, 1LL << 40, 7, .1, .2f, .3, .4, .5, .6, .7, .8, .9, 1.5L),
             "-1 two 3 4 5 1099511627776 7|0.1 0.2 0.3 0.4 0.5 0.6 0.7 0.8 0.9|1.5"));
  }
}

static int descending(const void* left, const void* right) { return *(int*)right - *(int*)left; }
/* Keys of equal size get equal hashes, so the map has to ask sameInitial to tell them apart. */
static uint64 hashSize(zbytesview key, ptr data) { return key.Size; }
static bool sameInitial(zbytesview left, zbytesview right, ptr data) {
  return *left.Data == *right.Data && NUMBER(data) == 9;
}
/* Appends before it decides, so the entry that ends the visit is in the text as well. */
static bool listUntilTwo(zbytesview key, ptr value, ptr text) {
  zrtStrBufAppendFormat(text, "%.*s=%d ", (int)key.Size, key.Data, *(int*)value);
  return *(int*)value != 2;
}

static void callbacks(void) {
  int numbers[] = {1, 3, 2, 4};
  zarray* array = zrtArrayCreate(sizeof(int));
  CHECK(zrtArrayAppend(array, numbers, 4) && zrtArraySort(array, descending));
  /* Sorted, the array is 4, 3, 2, 1, which puts the 3 at index 1. */
  CHECK(zrtArrayBSearch(array, &numbers[1], descending) == 1);
  zrtArrayDestroy(array);

  zmap* map = zrtMapCreate(sizeof(int));
  CHECK(zrtMapSetKeyPolicy(map, hashSize, sameInitial, (ptr)9));
  cstr keys[] = {"ab", "ax", "cd", "ef"};
  /* "ax" counts as the key "ab", since the initials agree: it replaces the value 1 by 3 and leaves
     the old key in place. The visit then stops at cd=2 and never reaches "ef". */
  for (int i = 0; i < 4; i++) CHECK(zrtMapSet(map, (zbytesview){(cbytes)keys[i], 2}, &numbers[i]));
  zstrbuf text = {0};
  CHECK(zrtMapVisit(map, listUntilTwo, &text) == 2 && is(zrtStrBufTake(&text), "ab=3 cd=2 "));
  zrtMapDestroy(map);
}

/* For 7 the exit code is -7, so a lost sign would show; 0 means that the text came out wrong. */
static int32 threadBody(ptr data) { return is(zrtFormat("%.1f", 0.5), "0.5") ? -NUMBER(data) : 0; }

static ztaskoutcome square(zcancel* cancel, ptr data, ztaskvalue* result) {
  result->Value = (ptr)(NUMBER(data) * NUMBER(data));
  if (data) return ZTASK_SUCCESS;
  zrtSetErrorFormat(ZERR_VALUE, "script", 1, "nothing to square in %s", "a task");
  return ZTASK_FAILED;
}

static void add(const zfutureresult* input, zpromise* output, ptr data) {
  zrtPromiseResolve(output, (ptr)(NUMBER(input->Value) + NUMBER(data)));
}

/* Set by `concurrency` before the scheduler runs, because producer and consumer reach them without
   an argument. */
static ztaskpool* pool;
static zchannel* channel;

/* Sends 1 + 100, 4 + 100 and 9 + 100. */
static ptr producer(ptr data) {
  for (intptr_t i = 1; i <= 3; i++) {
    zfuture *task = zrtTaskSubmit(pool, square, (ptr)i, NULL),
            *sum = zrtFutureThen(task, add, data);
    /* Waits for the sum alone: it can't be ready before the task that it follows. */
    CHECK(zrtCoYield() == ZWAIT_OK && zrtFutureAwait(sum) == ZWAIT_OK);
    CHECK(zrtChannelSendAwait(channel, zrtFutureValue(sum)) == ZWAIT_OK);
    zrtFutureDestroy(task);
    zrtFutureDestroy(sum);
  }
  /* Ends the consumer's loop, which would otherwise wait for a fourth item. */
  zrtChannelClose(channel);
  return NULL;
}

static ptr consumer(ptr data) {
  ptr item;
  zchannelcase cases[1];
  cases[0] = zrtChannelCaseRecv(channel, &item);
  /* The total is 0.5 + 101 + 104 + 109 = 314.5. */
  double total = 0.5;
  while (zrtChannelSelectAwait(cases, 1).Result == ZCHANNEL_OK) total += NUMBER(item);
  return zrtFormat("%g", total); /* Passing a double needs an aligned stack. */
}

static void concurrency(void) {
  zthread* thread = zrtThreadCreate(threadBody, (ptr)7, 0);
  CHECK(zrtThreadWait(thread) == ZWAIT_OK && zrtThreadExitCode(thread) == -7);
  zrtThreadDestroy(thread);

  pool = zrtTaskPoolCreate(&(ztaskpoolconfig){.Threads = 2});
  zfuture* failed = zrtTaskSubmit(pool, square, NULL, NULL);
  /* The wait succeeds although the task fails: it tells only that the task is over, and the error
     is read from the future. */
  CHECK(zrtFutureWait(failed) == ZWAIT_OK);
  CHECK(is(zrtStrDup(zrtErrorMessage(zrtFutureError(failed))), "nothing to square in a task"));
  zrtFutureDestroy(failed);

  channel = zrtChannelCreate(0);
  zcosched* scheduler = zrtCoSchedCreate();
  zcoro* summing = zrtCoSpawn(scheduler, consumer, NULL, NULL);
  CHECK(zrtCoGo(scheduler, producer, (ptr)100, NULL) && zrtCoSchedRun(scheduler));
  CHECK(is(zrtCoResult(summing), "314.5"));
  CHECK(zrtCoSchedDestroy(scheduler) && zrtChannelDestroy(channel) && zrtTaskPoolDestroy(pool));
}

static zjsonvisitaction sumFloats(const zjsonevent* event, ptr sum) {
  if (event->Type == ZJSON_EVENT_FLOAT) *(double*)sum += event->Value.Float;
  return ZJSON_VISIT_NEXT;
}

static void values(void) {
  zvalue* object = zrtJsonParse(S("{\"list\":[-1,0.25]}"));
  CHECK(zrtValueArrayAppendNew(zrtValueObjectEdit(object, S("list")), zrtValueFloat(1.5)));
  /* The 2 becomes true on its way into a bool parameter, hence "ok":true below. */
  CHECK(zrtValueObjectSetNew(object, S("ok"), zrtValueBool(2)));

  zvalueiter iterator;
  zvaluekey key;
  CHECK(zrtValueIterBegin(object, &iterator) && zrtValueIterNext(&iterator, &key));
  CHECK(zrtStrEqual(key.String, S("list")));
  zrtValueIterEnd(&iterator);

  str json = zrtJsonStringify(object, false, NULL);
  zjsonreadconfig config;
  zrtJsonReadConfigInit(&config);
  double sum = 0;
  CHECK(zrtJsonVisit(zrtStrView(json), &config, sumFloats, &sum) == ZJSON_VISIT_DONE);
  /* 0.25 + 1.5; the -1 is no float event and isn't added. */
  CHECK(sum == 1.75);
  CHECK(is(json, "{\"list\":[-1,0.25,1.5],\"ok\":true}"));
  zrtValueRelease(object);
}

/* "done" comes last, so its absence shows a run that broke off midway. */
void ServiceInit(CVN_HostInfo* host) {
  records();
  scalars();
  variadics();
  callbacks();
  concurrency();
  values();
  puts("done");
}
