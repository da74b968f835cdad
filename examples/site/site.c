/* A guestbook. /api/notes lists the notes as JSON and takes new ones, which SQLite keeps beside the
 * server's executable. Every other request is answered from the files in www. */
#include <cvnbase.h>
#include <sqlite3.h>
#include <stdio.h>
#include <string.h>

/* Requests arrive on several workers at once; SQLite serialises the calls on this connection. */
static sqlite3* database;

static zstrview view(const char* text) { return (zstrview){text, strlen(text)}; }

void ServiceInit(CVN_HostInfo* host) {
  zstrview name = view("site.db"); /* unless cvn.json names another */
  zrtValueGetString(zrtValueObjectGet(host->Server->Custom, view("database")), &name);
  char* path = zrtPathJoin(cvnAppPath(), name.Data);
  if (sqlite3_open(path, &database) != SQLITE_OK ||
      sqlite3_exec(database, "CREATE TABLE IF NOT EXISTS notes (written TEXT, text TEXT)", NULL,
                   NULL, NULL) != SQLITE_OK) {
    printf("cannot open %s: %s\n", path, sqlite3_errmsg(database));
  }
  zrtFree(path);
}

void ServiceUnit(CVN_HostInfo* host) { sqlite3_close(database); }

/* Sends the value as JSON, and releases it. */
static CVN_RequestResult reply(CVN_HttpReq* request, int status, zvalue* value) {
  size_t size = 0;
  char* json = zrtJsonStringify(value, false, &size);
  char head[160];
  int headSize = snprintf(head, sizeof head,
                          "HTTP/1.1 %d %s\r\nContent-Type: application/json\r\n"
                          "Content-Length: %zu\r\n\r\n",
                          status, zrtHttpStatusText(status).Data, size);
  znetspan spans[] = {{(cbytes)head, headSize}, {(cbytes)json, size}};
  size_t taken; /* all of it, up to 256 KiB */
  if (request->tls) zrtTlsStreamSendVec(request->tls, spans, 2, &taken);
  if (request->tcp) zrtNetStreamSendVec(request->tcp, spans, 2);
  zrtFree(json);
  zrtValueRelease(value);
  return CVN_OK;
}

static CVN_RequestResult refuse(CVN_HttpReq* request, int status, const char* why) {
  zvalue* answer = zrtValueObject();
  zrtValueObjectSetNew(answer, view("error"), zrtValueString(view(why)));
  return reply(request, status, answer);
}

/* The whole body has arrived. Its bytes stay in the stream's buffer while the reader decodes them.
 */
static zvalue* parseBody(CVN_HttpReq* request) {
  uint8 wire[8192];
  const znetbuf* input =
      request->tls ? zrtTlsStreamBuffer(request->tls) : zrtNetStreamBuffer(request->tcp);
  zbytesview rest = {wire, zrtNetBufPeek(input, 0, wire, sizeof wire)};
  zstrbuf text = {0};
  zbytesview data;
  size_t used;
  while (zrtHttp1BodyRead(request->body, rest, false, &used, &data, NULL) == ZHTTP1_BODY_DATA) {
    zrtStrBufAppend(&text, (zstrview){(cstr)data.Data, data.Size});
    rest = (zbytesview){rest.Data + used, rest.Size - used};
  }
  zvalue* value = zrtJsonParse((zstrview){text.Data, text.Size});
  zrtStrBufFree(&text);
  return value;
}

static CVN_RequestResult listNotes(CVN_HttpReq* request, int status) {
  zvalue* notes = zrtValueArray();
  sqlite3_stmt* query;
  sqlite3_prepare_v2(database, "SELECT written, text FROM notes ORDER BY rowid DESC LIMIT 20", -1,
                     &query, NULL);
  while (sqlite3_step(query) == SQLITE_ROW) {
    zvalue* note = zrtValueObject();
    for (int column = 0; column < 2; ++column) {
      zrtValueObjectSetNew(note, view(sqlite3_column_name(query, column)),
                           zrtValueString(view((cstr)sqlite3_column_text(query, column))));
    }
    zrtValueArrayAppendNew(notes, note);
  }
  sqlite3_finalize(query);
  return reply(request, status, notes);
}

static bool store(zstrview text) {
  sqlite3_stmt* insert;
  sqlite3_prepare_v2(database, "INSERT INTO notes VALUES (strftime('%Y-%m-%dT%H:%M:%SZ'), ?)", -1,
                     &insert, NULL);
  sqlite3_bind_text(insert, 1, text.Data, text.Size, SQLITE_STATIC);
  bool stored = sqlite3_step(insert) == SQLITE_DONE;
  sqlite3_finalize(insert);
  return stored;
}

static CVN_RequestResult addNote(CVN_HttpReq* request) {
  zvalue* note = parseBody(request);
  zstrview text = {0};
  zrtValueGetString(zrtValueObjectGet(note, view("text")), &text);
  bool stored = text.Size > 0 && store(text);
  zrtValueRelease(note);
  if (text.Size == 0) return refuse(request, 400, "send a JSON object with a \"text\"");
  return stored ? listNotes(request, 201) : refuse(request, 500, "the note could not be stored");
}

CVN_RequestResult RequestProc(CVN_HttpReq* request) {
  if (!zrtStrEqual(request->head->Target, view("/api/notes"))) return CVN_FALLBACK;
  if (request->head->MethodCode == ZHTTP_METHOD_GET) return listNotes(request, 200);
  if (request->head->MethodCode == ZHTTP_METHOD_POST) return addNote(request);
  return CVN_FALLBACK;
}
