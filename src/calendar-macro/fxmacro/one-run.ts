/**
 * Runs one piece of work at a time. Who asks meanwhile gets the same result; only after a run that was cancelled does
 * the next one begin anew.
 */
export function createOneRun<Options extends { signal?: AbortSignal }, Result>(
  run: (options: Options) => Promise<Result>,
): (options: Options) => Promise<Result> {
  let running: { result: Promise<Result>; signal?: AbortSignal } | undefined;
  return options => {
    if (running && !running.signal?.aborted) return running.result;
    const before = running?.result;
    const result = before ? before.then(ignore, ignore).then(() => run(options)) : run(options);
    const own = { result, signal: options.signal };
    const forget = () => {
      if (running === own) running = undefined;
    };
    running = own;
    result.then(forget, forget);
    return result;
  };
}

const ignore = () => {};
