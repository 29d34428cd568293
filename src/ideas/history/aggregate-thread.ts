import { failureText } from '../../replay/data/ticks/tick-jobs';
import { type ArchiveRequest, aggregateIdeaArchive } from './aggregate';

addEventListener('message', ({ data }: MessageEvent<ArchiveRequest>) => {
  aggregateIdeaArchive(data, percent => postMessage({ percent })).then(
    bars => postMessage({ bars }),
    error => postMessage({ failure: failureText(error) }),
  );
});
