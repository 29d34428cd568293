import type { ArchiveReply, ArchiveRequest } from '../protocol';

/** The page's line to the archive's worker. */
export interface WorkerLink {
  /** Starts the worker, once: one that was lost stays lost. */
  start(): void;
  /** Starts a worker unless one runs. */
  restart(): void;
  isRunning(): boolean;
  send(request: ArchiveRequest): void;
}

/** Owns the worker. `lost` gets the French reason when it can't start or has died. */
export function createWorkerLink(
  startWorker: () => Worker,
  receive: (reply: ArchiveReply) => void,
  lost: (message: string) => void,
): WorkerLink {
  let worker: Worker | undefined;
  let started = false;

  function restart(): void {
    if (worker) return;
    started = true;
    let current: Worker;
    try {
      current = startWorker();
    } catch {
      lost('Historique automatique indisponible. Importe ton historique de secours.');
      return;
    }
    worker = current;
    current.onmessage = ({ data }: MessageEvent<ArchiveReply>) => {
      if (worker === current) receive(data);
    };
    current.onerror = () => {
      if (worker !== current) return;
      worker = undefined;
      current.terminate();
      lost('Worker historique interrompu.');
    };
  }

  return {
    start() {
      if (!started) restart();
    },
    restart,
    isRunning: () => Boolean(worker),
    send: request => worker?.postMessage(request),
  };
}
