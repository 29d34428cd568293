/*
 * Hands each job to answerBacktestJob and posts its replies, moving the listed buffers.
 */
import { answerBacktestJob } from './jobs';
import type { BacktestJob } from './protocol';

addEventListener('message', ({ data }: MessageEvent<BacktestJob>) => {
  void answerBacktestJob(data, (reply, transfer) => postMessage(reply, { transfer }));
});
