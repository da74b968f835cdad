// The two faces of a Run: one child, and a pipeline.
#include "zrt/process/run.h"

using namespace zrt;
using namespace zrt::process;

namespace {

// A result starts out as a failure, so one that was never filled in can't pass for a success.
constexpr zprocessresult kEmptyResult{.Status = {.Code = -1}, .Wait = ZWAIT_ERROR};
constexpr zprocesspipelineresult kEmptyPipelineResult{.Wait = ZWAIT_ERROR};

// Both kinds of options share these field names, so one template serves them. Fields not named
// here are zero, which means no callback and no cancel.
template <class Options>
constexpr Options kDefaults{.Deadline = ZRT_DEADLINE_NEVER,
                            .StopGrace = 250'000,
                            .StdoutLimit = ZPROCESS_CAPTURE_LIMIT_DEFAULT,
                            .StderrLimit = ZPROCESS_CAPTURE_LIMIT_DEFAULT};

bool areValid(const auto& options) {
  // The cast to unsigned turns a negative value into a huge one, so a single comparison covers
  // both ends.
  return isValid(options.Input) && uint32(options.Overflow) <= ZPROCESS_OVERFLOW_KEEP_LAST;
}

bool succeeded(const zprocessstatus& status) {
  // The code alone doesn't do: it counts as an exit code only if the kind says so.
  return status.Kind == ZPROCESS_EXIT_CODE && status.Code == 0;
}

// The result refers to `options`.
zprocesspipelineoptions forOneStage(const zprocessrunoptions& options) {
  // The stage index is dropped, as there is just one stage. The user data carries the caller's
  // options, through which the original callback and its own user data are found; without a
  // callback each chunk is accepted.
  auto forward = [](size_t, zprocessstream stream, zbytesview data, ptr given) {
    auto* options = static_cast<const zprocessrunoptions*>(given);
    return !options->Output || options->Output(stream, data, options->UserData);
  };
  return {.Input = options.Input,
          .Deadline = options.Deadline,
          .Cancel = options.Cancel,
          .StopGrace = options.StopGrace,
          .StdoutLimit = options.StdoutLimit,
          .StderrLimit = options.StderrLimit,
          .Overflow = options.Overflow,
          .Output = forward,
          .UserData = const_cast<zprocessrunoptions*>(&options)};
}

bool runWithoutInput(zprocessconfig& config, zprocessresult* result) {
  // Replaces whatever input the configuration had, so that the child can't wait for the parent's.
  config.Stdin = {ZPROCESS_IO_NULL};
  return zrtProcessRun(&config, nullptr, result);
}

}  // namespace

bool zrtProcessRunOptionsInit(zprocessrunoptions* options) {
  if (!options) return kErrors.refuse("run.config", "process run options output is null");
  *options = kDefaults<zprocessrunoptions>;
  return true;
}

bool zrtProcessRun(const zprocessconfig* config, const zprocessrunoptions* options,
                   zprocessresult* result) {
  // Emptied before any check, so a caller can release the result after a refusal too. Output from
  // an earlier run must be released beforehand, as its pointers are overwritten here.
  if (result) *result = kEmptyResult;
  if (!config || !result) return kErrors.refuse("run", "process run argument is null");
  if (!options) options = &kDefaults<zprocessrunoptions>;
  if (!areValid(*options)) {
    return kErrors.fail(ZERR_VALUE, ZPROCESS_ERROR_CONFIG, "run.config",
                        "process run options are invalid");
  }

  // Run gets options that refer back to `*options`, which therefore has to stay in place until
  // perform returns.
  Run run(forOneStage(*options), {kErrors, ZPROCESS_ERROR_CALLBACK, "run.output"},
          "process output callback rejected a chunk");
  zprocessstageresult stage{.Status = kEmptyResult.Status};
  zprocesspipelineresult whole = kEmptyPipelineResult;
  // One child runs as a pipeline with one stage. Its status and error output come from the stage,
  // while standard output, the wait result and the input count come from the whole. They are
  // copied even after a failure, so what was captured by then still reaches the caller, who has to
  // release it.
  bool performed = run.perform({config, 1}, &stage, &whole);
  *result = {.Status = stage.Status,
             .Wait = whole.Wait,
             .InputWritten = whole.InputWritten,
             .Stdout = whole.Stdout,
             .StdoutSize = whole.StdoutSize,
             .Stderr = stage.Stderr,
             .StderrSize = stage.StderrSize,
             .StdoutTruncated = whole.StdoutTruncated,
             .StderrTruncated = stage.StderrTruncated,
             .Duration = whole.Duration};
  return performed;
}

bool zrtProcessCapture(cstr program, const cstr* arguments, size_t count, zprocessresult* result) {
  zprocessconfig config;
  zrtProcessConfigInit(&config);
  config.Program = program;
  config.Args = arguments;
  config.ArgCount = count;
  return runWithoutInput(config, result);
}

bool zrtProcessShell(cstr command, zprocessresult* result) {
  zprocessconfig config;
  zrtProcessShellConfigInit(&config, command);
  return runWithoutInput(config, result);
}

bool zrtProcessResultSuccess(const zprocessresult* result) {
  // The wait must have succeeded as well: a good exit status doesn't make up for a run that was
  // cancelled or timed out.
  return result && result->Wait == ZWAIT_OK && succeeded(result->Status);
}

// The final reset drops the freed pointers, so a second call doesn't free them again.
void zrtProcessResultUnit(zprocessresult* result) {
  if (!result) return;
  zrtFree(result->Stdout);
  zrtFree(result->Stderr);
  *result = kEmptyResult;
}

bool zrtProcessPipelineOptionsInit(zprocesspipelineoptions* options) {
  if (!options) return kErrors.refuse("pipeline.config", "pipeline options output is null");
  *options = kDefaults<zprocesspipelineoptions>;
  return true;
}

bool zrtProcessPipeline(const zprocessconfig* configs, size_t count,
                        const zprocesspipelineoptions* options, zprocesspipelineresult* result) {
  constexpr Call kConfig{kErrors, ZPROCESS_ERROR_CONFIG, "pipeline.config"};
  if (result) *result = kEmptyPipelineResult;
  if (!configs || !result || count == 0 || count == SIZE_MAX) {
    return kErrors.refuse("pipeline", "pipeline stages or result are invalid");
  }
  if (!options) options = &kDefaults<zprocesspipelineoptions>;
  if (!areValid(*options)) return kConfig.fail(ZERR_VALUE, "pipeline options are invalid");
  // Checked for all stages before the first one starts, so a bad one in the middle leaves no
  // children behind.
  if (std::any_of(configs, configs + count, [](auto& config) { return config.Terminal; })) {
    return kConfig.fail(ZERR_VALUE, "terminal processes cannot be pipeline stages");
  }

  // Zeroed, so that a stage which perform never reaches holds no stray pointer. The array belongs
  // to this function until it is released to the result.
  Owned<zprocessstageresult> stages(
      static_cast<zprocessstageresult*>(zrtCalloc(count, sizeof(zprocessstageresult))));
  Run run(*options, {kErrors, ZPROCESS_ERROR_CALLBACK, "pipeline.output"},
          "pipeline output callback rejected a chunk");
  // If the allocation failed, perform isn't called and StageCount keeps the zero from the empty
  // result.
  bool performed = stages && run.perform({configs, count}, stages.get(), result);
  // The stage count decides on ownership. If it isn't zero, the array goes to the result even when
  // the run failed, since the stages may hold statuses and error output; otherwise it is freed
  // here.
  if (result->StageCount) result->Stages = stages.release();
  return performed;
}

bool zrtProcessPipelineSuccess(const zprocesspipelineresult* result) {
  // The count is tested because all_of is true for an empty range, so a result without stages
  // would otherwise succeed.
  return result && result->Wait == ZWAIT_OK && result->StageCount &&
         std::all_of(result->Stages, result->Stages + result->StageCount,
                     [](auto& stage) { return succeeded(stage.Status); });
}

void zrtProcessPipelineResultUnit(zprocesspipelineresult* result) {
  if (!result) return;
  // Each stage has its own error output, which must go before the array that points to it. The
  // reset at the end clears the count as well, so a repeated call finds no stages.
  for (size_t i = 0; i < result->StageCount; ++i) zrtFree(result->Stages[i].Stderr);
  zrtFree(result->Stages);
  zrtFree(result->Stdout);
  *result = kEmptyPipelineResult;
}
