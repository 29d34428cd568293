/*
 * Runs one archive reading inside a worker: a message holds the request, and the answer is a
 * stream of percentages followed by either the bars or a failure text.
 */
import { failureText } from '../../replay/data/ticks/tick-jobs';
import type { ThreadReply } from '../../shell/run-in-thread';
import { type ArchiveRequest, aggregateIdeaArchive } from './aggregate';

const post = (reply: ThreadReply) => postMessage(reply);

addEventListener('message', ({ data }: MessageEvent<ArchiveRequest>) => {
  aggregateIdeaArchive(data, percent => post({ progress: percent })).then(
    result => post({ result }),
    error => post({ failure: failureText(error) }),
  );
});
