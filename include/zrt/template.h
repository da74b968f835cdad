/* Text templates over values. A template is compiled once; then any threads may render it.
 *
 *   {$user.name}  {$rows[-1]}     a scalar as text
 *   {%price: ,.2f}                a number, in a format of zrt/number.h
 *   {&created: %Y-%m-%d}          a time in UTC, in a format of zrt/time.h or else RFC 3339
 *   {?n == 1: item : items}       one of two texts
 *   {#if: a and not b}...{#elseif: c > 0}...{#else}...{#end}
 *   {#for: 1 : 10 : 2}...{#end}   up to and with the last number; the step may be left out
 *   {#foreach: rows}...{#end}     each element in turn is the current value
 *   {#break}  {#continue}
 *   {#define: 'row'}...{#end}  {#include: 'row'}
 *   {#raw}...{#end}               its text as it is; elsewhere {{ stands for one {
 *   {@name: a : width=8}  {#name: ...}   extensions
 *
 * A path starts at a member of the current value, or at `this`, `root`, `global` or `loop`, which
 * has value, key, index, number, first, last and depth. What isn't there writes nothing and counts
 * as null. Expressions have paths, literals, parentheses, not, and, or, and the comparisons
 * == != < <= > >= and ~= (nearly equal), but no arithmetic. Times and containers equal nothing, not
 * even themselves. In a tag a backslash makes the next byte plain. Spaces around a text or a format
 * are dropped, but for one behind a backslash at its start. A format for doubles also takes
 * integers from -2^53 to 2^53.
 *
 * Errors belong to the domain "zrt.template". Whatever the configuration allows, parentheses and
 * expressions nest at most 256 deep and bodies 128, so that a coroutine's stack is enough. */
#ifndef ZRT_TEMPLATE_H
#define ZRT_TEMPLATE_H

#include "zrt/string.h"
#include "zrt/value.h"

typedef enum ztemplateerror {
  ZTEMPLATE_ERROR_CONFIG = 1,
  ZTEMPLATE_ERROR_SYNTAX = 2,
  ZTEMPLATE_ERROR_LIMIT = 3,
  ZTEMPLATE_ERROR_UNDEFINED = 4,
  ZTEMPLATE_ERROR_TYPE = 5,
  ZTEMPLATE_ERROR_FORMAT = 6,
  ZTEMPLATE_ERROR_ITERATE = 7,
  ZTEMPLATE_ERROR_WRITE = 8,
  ZTEMPLATE_ERROR_CALLBACK = 9,
  ZTEMPLATE_ERROR_INCLUDE = 10,
  ZTEMPLATE_ERROR_CYCLE = 11
} ztemplateerror;

/* A piece of a source. The offset counts from 0, line and column from 1, and all in bytes. */
typedef struct ztemplatelocation {
  size_t Offset;
  size_t Size;
  size_t Line;
  size_t Column;
} ztemplatelocation;

/* False for an error of another domain, or one without a location. */
ZRT_API bool zrtTemplateErrorLocation(const zerror* pError, ztemplatelocation* pLocation);

/* ---- Compiling ---- */

#define ZTEMPLATE_SOURCE_DEFAULT (16u * 1024u * 1024u)
#define ZTEMPLATE_NODES_DEFAULT 1000000u
#define ZTEMPLATE_PATH_SEGMENTS_DEFAULT 1000000u
#define ZTEMPLATE_PATH_DEPTH_DEFAULT 64u
#define ZTEMPLATE_EXPRESSIONS_DEFAULT 1000000u
#define ZTEMPLATE_BLOCK_DEPTH_DEFAULT 64u
#define ZTEMPLATE_EXPRESSION_DEPTH_DEFAULT 128u
#define ZTEMPLATE_ARGUMENTS_DEFAULT 1000000u
#define ZTEMPLATE_CALL_ARGUMENTS_DEFAULT 256u

typedef struct ztemplate ztemplate;
typedef struct ztemplateregistry ztemplateregistry;

/* Each limit is from 1 to UINT32_MAX. */
typedef struct ztemplateconfig {
  zstrview Open;  /* (default "{") */
  zstrview Close; /* (default "}") */
  size_t MaxSourceBytes;
  size_t MaxNodes; /* and as many branches */
  size_t MaxPathSegments;
  size_t MaxPathDepth; /* segments of one path */
  size_t MaxExpressions;
  size_t MaxBlockDepth;
  size_t MaxExpressionDepth;
  ztemplateregistry* Registry; /* may be NULL; the template keeps it alive */
  size_t MaxArguments;
  size_t MaxCallArguments; /* of one tag */
} ztemplateconfig;

ZRT_API void zrtTemplateConfigInit(ztemplateconfig* pConfig);
ZRT_API ztemplate* zrtTemplateCompile(zstrview tSource);
ZRT_API ztemplate* zrtTemplateCompileConfig(zstrview tSource, const ztemplateconfig* pConfig);
ZRT_API ztemplate* zrtTemplateCompileFile(cstr sPath);
ZRT_API ztemplate* zrtTemplateCompileFileConfig(cstr sPath, const ztemplateconfig* pConfig);
ZRT_API ztemplate* zrtTemplateRef(ztemplate* pTemplate);
/* NULL is ignored. */
ZRT_API void zrtTemplateRelease(ztemplate* pTemplate);

typedef enum ztemplatenodetype {
  ZTEMPLATE_NODE_TEXT = 1,
  ZTEMPLATE_NODE_OUTPUT = 2,
  ZTEMPLATE_NODE_INLINE_IF = 3,
  ZTEMPLATE_NODE_IF = 4,
  ZTEMPLATE_NODE_FOR = 5,
  ZTEMPLATE_NODE_FOREACH = 6,
  ZTEMPLATE_NODE_BREAK = 7,
  ZTEMPLATE_NODE_CONTINUE = 8,
  ZTEMPLATE_NODE_DEFINE = 9,
  ZTEMPLATE_NODE_INCLUDE = 10,
  ZTEMPLATE_NODE_RAW = 11,
  ZTEMPLATE_NODE_EXTENSION = 12
} ztemplatenodetype;

typedef enum ztemplateoutputtype {
  ZTEMPLATE_OUTPUT_TEXT = 1,
  ZTEMPLATE_OUTPUT_NUMBER = 2,
  ZTEMPLATE_OUTPUT_TIME = 3
} ztemplateoutputtype;

/* What a type of node doesn't have is zero. The views last as long as the template. */
typedef struct ztemplatenodeview {
  ztemplatenodetype Type;
  ztemplateoutputtype Output;
  ztemplatelocation Location;
  zstrview Source;     /* a block's reaches to the end of its last tag */
  zstrview Expression; /* of OUTPUT, INLINE_IF, FOREACH and INCLUDE */
  zstrview Format;
  zstrview Name; /* of DEFINE and EXTENSION */
} ztemplatenodeview;

ZRT_API zstrview zrtTemplateSource(const ztemplate* pTemplate);
/* Nodes stand in the order of the source, those inside a block behind the block's own. */
ZRT_API size_t zrtTemplateNodeCount(const ztemplate* pTemplate);
ZRT_API bool zrtTemplateNode(const ztemplate* pTemplate, size_t iIndex, ztemplatenodeview* pView);

/* ---- Rendering ---- */

#define ZTEMPLATE_OUTPUT_DEFAULT (16u * 1024u * 1024u)
#define ZTEMPLATE_STEPS_DEFAULT 10000000u
#define ZTEMPLATE_RENDER_DEPTH_DEFAULT 64u
#define ZTEMPLATE_LOOP_DEFAULT 1000000u
#define ZTEMPLATE_INCLUDE_DEPTH_DEFAULT 32u

typedef enum ztemplaterenderflag {
  ZTEMPLATE_STRICT_UNDEFINED = 0x1, /* a path that leads nowhere is an error */
  ZTEMPLATE_ESCAPE_HTML_TEXT = 0x2
} ztemplaterenderflag;

/* Gives the template for an include that names no definition: a reference, which the renderer takes
 * even with false, or NULL for a name that it doesn't know. */
typedef bool (*ztemplateresolvefn)(ptr pUserData, zstrview tName, ztemplate** pTemplate);

/* No limit may be 0. Each holds for the whole render, includes and all. */
typedef struct ztemplaterenderconfig {
  const zvalue* Root;
  const zvalue* Current; /* Root if NULL */
  const zvalue* Global;
  size_t MaxOutputBytes;
  size_t MaxSteps;
  size_t MaxDepth; /* of bodies, and of each expression */
  size_t MaxLoopIterations;
  ztemplateresolvefn Resolve;
  ptr ResolveData;
  size_t MaxIncludeDepth;
  uint32 Flags; /* ztemplaterenderflag */
} ztemplaterenderconfig;

/* Escapes nothing. */
ZRT_API void zrtTemplateRenderConfigInit(ztemplaterenderconfig* pConfig);
/* Escapes & < > and both quotes in what $, % and & tags write. That is right for text and quoted
 * attributes, not for scripts, styles or addresses, and never covers what an extension writes. */
ZRT_API void zrtTemplateRenderHtmlConfigInit(ztemplaterenderconfig* pConfig);

/* A new text for zrtFree, with the defaults and so not escaped. `pData` and `pSize` may be NULL. */
ZRT_API str zrtTemplateRender(const ztemplate* pTemplate, const zvalue* pData, size_t* pSize);
/* Appends all or nothing. */
ZRT_API bool zrtTemplateRenderTo(const ztemplate* pTemplate, const ztemplaterenderconfig* pConfig,
                                 zstrbuf* pOutput);

/* When it fails, an error that it set stays current. */
typedef bool (*ztemplatewritefn)(ptr pUserData, zstrview tText);

/* Passes each piece on at once. */
ZRT_API bool zrtTemplateWrite(const ztemplate* pTemplate, const ztemplaterenderconfig* pConfig,
                              ztemplatewritefn procWrite, ptr pUserData);

/* ---- Extensions ---- */

typedef enum ztemplateextensiontype {
  ZTEMPLATE_EXTENSION_FUNCTION = 1,  /* {@name}; these have names of their own */
  ZTEMPLATE_EXTENSION_STATEMENT = 2, /* {#name} */
  ZTEMPLATE_EXTENSION_BLOCK = 3,     /* {#name}...{#end}, rendered when it asks */
  ZTEMPLATE_EXTENSION_RAW_BLOCK = 4  /* the same, with the body as plain text */
} ztemplateextensiontype;

/* It, and all that it gives, lasts for one call. Several renders may call at once. */
typedef struct ztemplatecall ztemplatecall;
typedef bool (*ztemplateextensionfn)(ztemplatecall* pCall);
typedef void (*ztemplateextensiondrop)(ptr pUserData);

typedef struct ztemplateextension {
  zstrview Name; /* an identifier; copied */
  ztemplateextensiontype Type;
  size_t MinArguments;
  size_t MaxArguments;
  ztemplateextensionfn Call;
  ptr Data;
  ztemplateextensiondrop
      Drop; /* may be NULL; at the registry's end, and not if creating it fails */
} ztemplateextension;

ZRT_API ztemplateregistry* zrtTemplateRegistryCreate(const ztemplateextension* pExtensions,
                                                     size_t iCount);
ZRT_API ztemplateregistry* zrtTemplateRegistryRef(ztemplateregistry* pRegistry);
ZRT_API void zrtTemplateRegistryRelease(ztemplateregistry* pRegistry);

typedef struct ztemplateargview {
  size_t Index;
  zstrview Name; /* empty unless it was written as name=value */
  zstrview Source;
} ztemplateargview;

/* The member for its type is filled in, and all others are zero. */
typedef struct ztemplatevalue {
  zvaluetype Type;
  const zvalue* Value; /* NULL unless it is a value of the data */
  bool Bool;
  int64 Integer;
  uint64 Unsigned;
  double Float;
  zstrview Text; /* of STRING and BYTES */
  ztime Time;
} ztemplatevalue;

ZRT_API zstrview zrtTemplateCallName(const ztemplatecall* pCall);
ZRT_API ptr zrtTemplateCallData(const ztemplatecall* pCall);
ZRT_API const zvalue* zrtTemplateCallCurrent(const ztemplatecall* pCall);
ZRT_API const zvalue* zrtTemplateCallRoot(const ztemplatecall* pCall);
ZRT_API const zvalue* zrtTemplateCallGlobal(const ztemplatecall* pCall);

ZRT_API size_t zrtTemplateCallArgumentCount(const ztemplatecall* pCall);
ZRT_API bool zrtTemplateCallArgument(const ztemplatecall* pCall, size_t iIndex,
                                     ztemplateargview* pArgument);
/* False without an error if no argument has that name. */
ZRT_API bool zrtTemplateCallFind(const ztemplatecall* pCall, zstrview tName,
                                 ztemplateargview* pArgument);
ZRT_API bool zrtTemplateCallEval(ztemplatecall* pCall, const ztemplateargview* pArgument,
                                 ztemplatevalue* pValue);

/* Never escaped, whatever the configuration: use zrt/html.h on what comes from the data. */
ZRT_API bool zrtTemplateCallWrite(ztemplatecall* pCall, zstrview tText);
/* A BLOCK's body, as often as it likes, and if it likes with another current value. */
ZRT_API bool zrtTemplateCallRender(ztemplatecall* pCall);
ZRT_API bool zrtTemplateCallRenderCurrent(ztemplatecall* pCall, const zvalue* pCurrent);
/* A RAW_BLOCK's body. */
ZRT_API zstrview zrtTemplateCallRaw(const ztemplatecall* pCall);

#endif
