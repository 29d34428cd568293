import { readRecognitionFile } from './read';
import type { ReadReply, ReadRequest } from './read-in-thread';

const post = (reply: ReadReply) => postMessage(reply);

addEventListener('message', ({ data: { file, zone } }: MessageEvent<ReadRequest>) => {
  readRecognitionFile(file, { zone, progress: progress => post({ progress }) }).then(
    result => post({ result }),
    // The browser's own failures aren't in French.
    (error: Error) => post({ failure: error.name === 'Error' ? error.message : '' }),
  );
});
