/*
 * Answers each message with the reading of its file: progress replies on the way, then one result
 * or one failure, whose text is empty unless the error is a plain Error.
 */
import type { ThreadReply } from '../../shell/run-in-thread';
import type { RecognitionFileReading } from './collector';
import { type ReadProgress, readRecognitionFile } from './read';
import type { ReadRequest } from './read-in-thread';

const post = (reply: ThreadReply<RecognitionFileReading, ReadProgress>) => postMessage(reply);

addEventListener('message', ({ data: { file, zone } }: MessageEvent<ReadRequest>) => {
  readRecognitionFile(file, { zone, progress: progress => post({ progress }) }).then(
    result => post({ result }),
    // The browser's own failures aren't in French.
    (error: Error) => post({ failure: error.name === 'Error' ? error.message : '' }),
  );
});
