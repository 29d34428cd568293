import type { Frame } from '../../market-time/types';
import type { AverageKind } from '../averages/crossing-cycles';
import type { StatisticsRecord } from '../history/record';
import type { Selection } from '../selection/selection';
import type { StoredMinutes } from '../selection/stored-minutes';
import type { VolatilityInput } from '../volatility/stored-volatility';
import type { TradeFile } from '../volume/file-trades';
import type { TradeQuestion } from '../volume/trade-volumes';

/** What a thread of its own can work out: reading years of minutes would hold up the live market. */
export type AnalysisRequest =
  | { type: 'import'; file: File; zone: string }
  | { type: 'volatility'; input: VolatilityInput; selection: Selection }
  | { type: 'volume'; minutes: StoredMinutes; selection: Selection }
  | { type: 'trades'; trades: TradeFile; question: TradeQuestion }
  | { type: 'hl-time'; file: File; zone: string }
  | { type: 'breakout'; record: StatisticsRecord; frame: Frame; period: string; horizon: number }
  | {
      type: 'average';
      record: StatisticsRecord;
      frame: Frame;
      period: string;
      kind: AverageKind;
      length: number;
    };

/** What the thread answers: how far it is, then the result or a French text; an empty one for a failure of the browser. */
export type AnalysisReply = { percent: number } | { result: unknown } | { failure: string };

/** Runs an analysis in a thread, which ends with it or with the signal. */
export function runAnalysis<Result>(
  request: AnalysisRequest,
  report: (percent: number) => void,
  signal?: AbortSignal,
): Promise<Result> {
  return new Promise<Result>((resolve, reject) => {
    signal?.throwIfAborted();
    const thread = new Worker(new URL('./analysis-thread.ts', import.meta.url), { type: 'module' });
    const end = () => {
      thread.terminate();
      signal?.removeEventListener('abort', abort);
    };
    const abort = () => {
      end();
      reject(signal?.reason);
    };
    signal?.addEventListener('abort', abort);
    thread.onerror = () => {
      end();
      reject(new Error());
    };
    thread.onmessage = ({ data }: MessageEvent<AnalysisReply>) => {
      if ('percent' in data) return report(data.percent);
      end();
      if ('result' in data) resolve(data.result as Result);
      else reject(new Error(data.failure));
    };
    thread.postMessage(request);
  });
}
