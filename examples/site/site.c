/* A guestbook, with its page in page.html. Save either while the server runs: the open pages show
 * the change at once, and the count of visits goes on. A mistake in either shows on the console,
 * and the old version keeps serving. */
#include <sqlite3.h>
#include <tcc_vfs.h>

#include "live.h"
#include "web.h"

/* Requests arrive on several workers at once. A template and a pattern never change, but a
 * transaction is its connection's, so each worker has one of its own. The last is the writer's. */
static sqlite3* databases[258]; /* as many as there can be, and a NULL */
static ztaskpool* writer;       /* the one thread that adds notes */
static ztemplate* page;
static zpattern* routes;
static zatomic64 visits;

/* ---- Notes ---- */

/* The rows of a statement with one parameter, as an array of objects. NULL if it fails. */
static zvalue* query(sqlite3* database, const char* sql, zstrview parameter) {
  sqlite3_stmt* statement;
  sqlite3_prepare_v2(database, sql, -1, &statement, NULL);
  sqlite3_bind_text(statement, 1, parameter.Data, parameter.Size, SQLITE_STATIC);
  zvalue* rows = zrtValueArray();
  int result;
  while ((result = sqlite3_step(statement)) == SQLITE_ROW) {
    zvalue* row = zrtValueObject();
    for (int i = 0; i < sqlite3_column_count(statement); ++i) {
      zrtValueObjectSetNew(row, TEXT(sqlite3_column_name(statement, i)),
                           zrtValueString(TEXT((cstr)sqlite3_column_text(statement, i))));
    }
    zrtValueArrayAppendNew(rows, row);
  }
  sqlite3_finalize(statement);
  if (result == SQLITE_DONE) return rows;
  zrtValueRelease(rows);
  return NULL;
}

static bool run(sqlite3* database, const char* sql) {
  return sqlite3_exec(database, sql, NULL, NULL, NULL) == SQLITE_OK;
}

/* The newest notes, or with ?search=... the newest that contain those words. */
static zvalue* newestNotes(CVN_HttpReq* request) {
  char* search = parameterOf(request, "search");
  zvalue* notes = query(databases[workerOf(request)],
                        "SELECT * FROM notes WHERE instr(text, ?) ORDER BY id DESC LIMIT 20",
                        TEXT(search ? search : ""));
  zrtFree(search);
  return notes;
}

/* Adds a note and drops the oldest beyond a thousand, or does neither. */
static zvalue* insertNote(sqlite3* database, zstrview text) {
  if (!run(database, "BEGIN IMMEDIATE")) return NULL;
  zvalue* added = query(database, "INSERT INTO notes (text) VALUES (?) RETURNING *", text);
  if (added && run(database, "DELETE FROM notes WHERE id <= last_insert_rowid() - 1000") &&
      run(database, "COMMIT")) {
    return added;
  }
  run(database, "ROLLBACK");
  zrtValueRelease(added);
  return NULL;
}

/* Releases the rows. */
static CVN_RequestResult replyRows(CVN_HttpReq* request, int status, zvalue* rows) {
  if (!rows) return refuse(request, 500, "the database failed");
  replyJson(request, status, rows);
  zrtValueRelease(rows);
  return CVN_OK;
}

/* ---- Routes ---- */

static CVN_RequestResult showPage(CVN_HttpReq* request, zstrview* captures) {
  zvalue* data = zrtValueObject();
  int64 count = zrtAtomic64FetchAdd(&visits, 1, ZMEMORY_RELAXED) + 1;
  zrtValueObjectSetNew(data, TEXT("visits"), zrtValueInt(count));
  zrtValueObjectSetNew(data, TEXT("notes"), newestNotes(request));
  ztemplaterenderconfig config;
  zrtTemplateRenderHtmlConfigInit(&config); /* escapes what visitors wrote */
  config.Root = data;
  zstrbuf html = {0};
  if (zrtTemplateRenderTo(page, &config, &html)) {
    reply(request, 200, "text/html; charset=utf-8", zrtStrBufView(&html));
  } else {
    refuse(request, 500, zrtErrorMessage(zrtGetError()));
  }
  zrtStrBufFree(&html);
  zrtValueRelease(data);
  return CVN_OK;
}

static CVN_RequestResult listNotes(CVN_HttpReq* request, zstrview* captures) {
  return replyRows(request, 200, newestNotes(request));
}

static CVN_RequestResult showNote(CVN_HttpReq* request, zstrview* captures) {
  return replyRows(
      request, 200,
      query(databases[workerOf(request)], "SELECT * FROM notes WHERE id = ?", captures[0]));
}

static CVN_RequestResult writeNote(CVN_HttpReq* request) {
  sqlite3* database = databases[zrtNetEngineWorkerCount(request->server->Engine)];
  zvalue* note = readJson(request);
  zstrview text = {0};
  zrtValueGetString(zrtValueObjectGet(note, TEXT("text")), &text);
  /* Each search reads all notes, so the limit of page.html holds for programs, too. */
  bool fits = text.Size && zrtUtf8Count(text) <= 500;
  zvalue* added = fits ? insertNote(database, text) : NULL;
  zrtValueRelease(note);
  if (!fits) return refuse(request, 400, "send {\"text\": \"up to 500 characters\"}");
  char* json = zrtJsonStringify(added, false, NULL);
  if (json) tellPages(request->server->Engine, json);
  zrtFree(json);
  return replyRows(request, 201, added);
}

/* Writing waits for the disk, and a worker that waits serves nobody. */
static CVN_RequestResult addNote(CVN_HttpReq* request, zstrview* captures) {
  return answerLater(request, writer, writeNote);
}

typedef CVN_RequestResult (*Handler)(CVN_HttpReq* request, zstrview* captures);

static const zpatternspec kRoutes[] = {
    {ZRT_STR_INIT("GET/"), showPage},           {ZRT_STR_INIT("GET/live"), openPage},
    {ZRT_STR_INIT("GET/api/notes"), listNotes}, {ZRT_STR_INIT("GET/api/notes/{id}"), showNote},
    {ZRT_STR_INIT("POST/api/notes"), addNote},
};

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  const zhttp1head* head = request->head;
  zstrview method = head->MethodCode == ZHTTP_METHOD_HEAD ? TEXT("GET") : head->Method;
  char* path = pathOf(request);
  char* route = zrtStrConcat(method, TEXT(path));
  zstrview captures[4];
  zpatternmatch match;
  CVN_RequestResult result = CVN_FALLBACK; /* to the files in www */
  if (zrtPatternMatch(routes, TEXT(route), captures, 4, &match) == ZPATTERN_MATCH) {
    result = ((Handler)match.Value)(request, captures);
  }
  zrtFree(route);
  zrtFree(path);
  return result;
}

/* ---- Starting, reloading and stopping ---- */

static char* pagePath;
static ztime saved;

static bool lookWhenSaved(CVN_HostInfo* host) {
  zfileinfo script, html;
  ztime before = saved;
  if (zrtPathStat(host->DevFile, true, &script) && zrtPathStat(pagePath, true, &html)) {
    saved = script.Changed + html.Changed;
  }
  return saved != before;
}

static void reloadWhenSaved(ptr host) {
  if (lookWhenSaved(host)) cvnReloadHost(host);
  cvnTimerAfter(host, 200, reloadWhenSaved, host);
}

/* zrtTemplateCompileFile reads only the disk. This also finds the file when the site is packed. */
static ztemplate* openTemplate(CVN_HostInfo* host, const char* path) {
  FILE* file = tcc_vfs_fopen(path, "r");
  if (!file) {
    cvnInitFail(host, "cannot open %s", path);
    return NULL;
  }
  zstrbuf text = {0};
  char piece[4096];
  for (size_t size; (size = fread(piece, 1, sizeof piece, file));) {
    zrtStrBufAppend(&text, (zstrview){piece, size});
  }
  tcc_vfs_fclose(file);
  ztemplate* compiled = zrtTemplateCompile(zrtStrBufView(&text));
  if (!compiled) {
    ztemplatelocation mistake = {0};
    zrtTemplateErrorLocation(zrtGetError(), &mistake);
    cvnInitFail(host, "%s:%zu: %s", path, mistake.Line, zrtErrorMessage(zrtGetError()));
  }
  zrtStrBufFree(&text);
  return compiled;
}

static bool openDatabase(const char* path, sqlite3** database) {
  return sqlite3_open(path, database) == SQLITE_OK &&
         sqlite3_busy_timeout(*database, 5000) == SQLITE_OK && /* while another writes */
         run(*database, "PRAGMA journal_mode = WAL") &&        /* and may read meanwhile */
         run(*database,
             "CREATE TABLE IF NOT EXISTS notes (id INTEGER PRIMARY KEY, text TEXT, "
             "written TEXT DEFAULT (strftime('%Y-%m-%d %H:%M UTC')))");
}

/* Beside the executable, under a name that begins with a dot, which is never served. */
static void openDatabases(CVN_HostInfo* host) {
  zstrview name = TEXT(".site.db"); /* unless cvn.json names another, for the server or this host */
  zrtValueGetString(zrtValueObjectGet(host->Server->Custom, TEXT("database")), &name);
  zrtValueGetString(zrtValueObjectGet(host->Custom, TEXT("database")), &name);
  char* path = zrtPathJoin(cvnAppPath(), name.Data);
  for (uint32 i = 0; i <= zrtNetEngineWorkerCount(host->Server->Engine); ++i) {
    if (openDatabase(path, &databases[i])) continue;
    cvnInitFail(host, "cannot open %s: %s", path, sqlite3_errmsg(databases[i]));
  }
  zrtFree(path);
}

void ServiceInit(CVN_HostInfo* host) {
  pagePath = zrtPathWithName(host->DevFile, "page.html");
  lookWhenSaved(host);
  page = openTemplate(host, pagePath);
  openDatabases(host);
  /* A stop waits for the notes that have come. On a slow disk, 200 take some seconds. */
  writer = zrtTaskPoolCreate(&(ztaskpoolconfig){.Threads = 1, .QueueLimit = 200});
  if (!writer) cvnInitFail(host, "no thread: %s", zrtErrorMessage(zrtGetError()));
  routes = zrtPatternCompileMany(kRoutes, sizeof kRoutes / sizeof *kRoutes);

  zvalue* handedOver = cvnSwapTake(host);
  int64 count = 0;
  zrtValueGetInt(zrtValueArrayGet(handedOver, 0), &count);
  zrtValueGetInt(zrtValueArrayGet(handedOver, 1), &saved); /* What came later isn't in here yet. */
  zrtAtomic64Init(&visits, count);
  zrtValueRelease(handedOver);
  cvnTimerAfter(host, 200, reloadWhenSaved, host);
}

/* A new version has compiled, and takes over unless its ServiceInit fails. */
bool ServiceSwap(CVN_HostInfo* host, zvalue** handedOver) {
  *handedOver = zrtValueArray();
  zrtValueArrayAppendNew(*handedOver, zrtValueInt(zrtAtomic64Load(&visits, ZMEMORY_RELAXED)));
  zrtValueArrayAppendNew(*handedOver, zrtValueInt(saved));
  return true;
}

void ServiceUnit(CVN_HostInfo* host) {
  zrtTaskPoolDestroy(writer);
  zrtPatternRelease(routes);
  zrtTemplateRelease(page);
  zrtFree(pagePath);
  for (int i = 0; databases[i]; ++i) sqlite3_close(databases[i]);
}
