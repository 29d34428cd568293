import { answerTickJob, type TickJob, type TickReply } from './tick-jobs';

/** Stands for the tick reader's worker where there is none: it does the job here, and copies as a worker would. */
export class SameThread {
  onmessage?: (event: { data: TickReply }) => void;

  postMessage(job: TickJob): void {
    void answerTickJob(job, (reply, transfer) =>
      this.onmessage?.({ data: structuredClone(reply, { transfer }) }),
    );
  }

  terminate(): void {
    this.onmessage = undefined;
  }
}
