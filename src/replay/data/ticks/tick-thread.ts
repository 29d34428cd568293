/*
 * Answers each tick job posted to this thread, handing over transferables rather than copying
 * them.
 */
import { answerTickJob, type TickJob } from './tick-jobs';

addEventListener('message', ({ data }: MessageEvent<TickJob>) => {
  void answerTickJob(data, (reply, transfer) => postMessage(reply, { transfer }));
});
