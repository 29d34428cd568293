/** One question to the worker. */
export interface Question<Progress> {
  send(id: number): void;
  progress?(progress: Progress): void;
  signal?: AbortSignal;
  /** Tells the worker that nobody waits any more. */
  cancel?(id: number): void;
}

/** The open questions of one kind. What comes for an id that isn't open any more is ignored. */
export interface Requests<Value, Progress> {
  ask(question: Question<Progress>): Promise<Value>;
  isWaiting(): boolean;
  report(id: number, progress: Progress): void;
  reportAll(progress: Progress): void;
  resolve(id: number, value: Value): void;
  reject(id: number, message: string): void;
  rejectAll(message: string): void;
}

interface Open<Value, Progress> {
  progress?(progress: Progress): void;
  resolve(value: Value): void;
  reject(error: unknown): void;
}

/** Pairs questions with their answers by id. An abort rejects with `abortError`, else with the signal's reason. */
export function createRequests<Value, Progress = never>(abortError?: () => Error): Requests<Value, Progress> {
  const open = new Map<number, Open<Value, Progress>>();
  let lastId = 0;

  function take(id: number): Open<Value, Progress> | undefined {
    const request = open.get(id);
    open.delete(id);
    return request;
  }

  return {
    ask({ send, progress, signal, cancel }) {
      const reason = () => abortError?.() ?? signal?.reason;
      if (signal?.aborted) return Promise.reject(reason());
      const id = ++lastId;
      const abort = () => {
        const request = take(id);
        if (request) cancel?.(id);
        request?.reject(reason());
      };
      signal?.addEventListener('abort', abort);
      return new Promise<Value>((resolve, reject) => {
        open.set(id, { progress, resolve, reject });
        send(id);
      }).finally(() => {
        open.delete(id);
        signal?.removeEventListener('abort', abort);
      });
    },
    isWaiting: () => open.size > 0,
    report: (id, progress) => open.get(id)?.progress?.(progress),
    reportAll(progress) {
      for (const request of open.values()) request.progress?.(progress);
    },
    resolve: (id, value) => take(id)?.resolve(value),
    reject: (id, message) => take(id)?.reject(new Error(message)),
    rejectAll(message) {
      for (const id of [...open.keys()]) take(id)?.reject(new Error(message));
    },
  };
}
