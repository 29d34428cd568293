import type { Frame } from '../../market-time/types';
import { runInThread } from '../../shell/run-in-thread';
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

/** Runs an analysis in a thread, which ends with it or with the signal. */
export const runAnalysis = <Result>(
  request: AnalysisRequest,
  progress: (percent: number) => void,
  signal?: AbortSignal,
): Promise<Result> =>
  runInThread(
    () => new Worker(new URL('./analysis-thread.ts', import.meta.url), { type: 'module' }),
    request,
    // The caller has a text for what fails without one.
    { signal, progress, otherwise: '' },
  );
