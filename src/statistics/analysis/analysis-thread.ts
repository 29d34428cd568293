import { readVolatilityFile } from '../../market-time/minute-file/read';
import type { ThreadReply } from '../../shell/run-in-thread';
import { importedAverage } from '../averages/imported-average';
import { importedBreakout } from '../breakout/imported-breakout';
import { failureText } from '../failure-text';
import { fileSessions } from '../hl-time/file-sessions';
import { historyVolatility } from '../volatility/stored-volatility';
import { fileTradeVolumes } from '../volume/file-trades';
import { historyVolume } from '../volume/historical-volume';
import type { AnalysisRequest } from './analysis';

const answer = (reply: ThreadReply) => postMessage(reply);
const report = (percent: number) => answer({ progress: percent });

function run(request: AnalysisRequest): Promise<unknown> {
  switch (request.type) {
    case 'import':
      return readVolatilityFile(request.file, request.zone, report);
    case 'hl-time':
      return fileSessions(request.file, request.zone, report);
    case 'volatility':
      return historyVolatility(request.input, request.selection, report);
    case 'volume':
      return historyVolume(request.minutes, request.selection, report);
    case 'trades':
      return fileTradeVolumes(request.trades, request.question, report);
    case 'breakout':
      return importedBreakout(request.record, request.frame, request.period, request.horizon, report);
    case 'average': {
      const { record, frame, period, kind, length } = request;
      return importedAverage(record, frame, period, kind, length, report);
    }
  }
}

addEventListener('message', ({ data }: MessageEvent<AnalysisRequest>) => {
  run(data).then(
    result => answer({ result }),
    error => answer({ failure: failureText(error, '') }),
  );
});
