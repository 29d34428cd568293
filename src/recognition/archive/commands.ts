import { fastAverageExtensionBaseline } from '../../journal/readings/fast-average-extension';
import { minute } from '../../market-time/time/clock';
import { stretchHistoryLimit } from '../../market-time/time/frames';
import { computeOnce, keepNewest } from './bounded-map';
import { indexHistory } from './context-index';
import { indexDailyBias, type ReadDailyScores } from './daily-bias';
import { archivedFastAverageBars, archivedMinuteWindow, archiveUnits } from './excerpts';
import { queryHistory } from './outcomes';
import type {
  ArchiveReply,
  BaselineRequest,
  MinuteWindowRequest,
  StatisticsRequest,
  VarRequest,
} from './protocol';
import type { ArchiveSnapshot } from './snapshot';
import { archiveVaRDistribution } from './var-distribution';

/** What a request may use while it is being answered. */
export interface ArchiveTask {
  /** The active archive, which stays this request's archive. Fails when there is none. */
  snapshot(): Promise<ArchiveSnapshot>;
  /** Sends something before the answer; nothing once another archive became active. */
  post(reply: ArchiveReply): void;
  /** Lets other requests in; fails once another archive became active. */
  pause(): Promise<void>;
}

/** Answers one kind of request. A failure is answered with its message. */
export interface ArchiveCommand<Request> {
  run(request: Request, task: ArchiveTask): Promise<ArchiveReply | undefined>;
  failure(request: Request, text: string): ArchiveReply;
}

const percent = (done: number) => `${Math.round(done * 100)} %…`;

/** Counts how past trades like the asked one ended. */
export function statisticsCommand(
  loadScores?: () => Promise<ReadDailyScores>,
): ArchiveCommand<StatisticsRequest> {
  async function dailyBias(snapshot: ArchiveSnapshot, settings: object, task: ArchiveTask) {
    if (!loadScores) return undefined;
    return computeOnce(snapshot.dailyIndexes, JSON.stringify(settings), 3, async () =>
      indexDailyBias(snapshot.dailyBars, settings, await loadScores(), {
        pause: task.pause,
        progress: done =>
          task.post({
            type: 'progress',
            text: `Comparaison du biais journalier clôturé · ${percent(done)}`,
          }),
      }),
    );
  }

  return {
    async run({ key, query }, task) {
      const snapshot = await task.snapshot();
      let sample = snapshot.cache.get(key);
      if (!sample) {
        const { frame, biasFrame, biasSettings = {} } = query;
        if (!archiveUnits.includes(frame))
          throw new Error('Unité statistique non prise en charge par l’archive intraday.');
        let index = snapshot.indexes.get(frame);
        if (!index) snapshot.indexes.set(frame, (index = indexHistory(snapshot.data, frame)));
        const bias = biasFrame === '1d' ? await dailyBias(snapshot, biasSettings, task) : undefined;
        sample = queryHistory(snapshot.data, index, query, bias);
        keepNewest(snapshot.cache, key, sample, 120);
      }
      return { type: 'result', key, sample };
    },
    failure: ({ key }, text) => ({ type: 'query-error', key, text }),
  };
}

/** Cuts a window of minutes out of the archive. */
export const minuteWindowCommand: ArchiveCommand<MinuteWindowRequest> = {
  async run({ id, query }, task) {
    const { data } = await task.snapshot();
    return { type: 'minute-window-result', id, bars: archivedMinuteWindow(data, query) };
  },
  failure: ({ id }, text) => ({ type: 'minute-window-error', id, text }),
};

/** Measures how far the market usually goes from its fast averages. */
export const baselineCommand: ArchiveCommand<BaselineRequest> = {
  async run({ key, query }, task) {
    const { data, dailyBars, name } = await task.snapshot();
    const bars =
      query.minutes === 1440
        ? dailyBars.filter(({ endTime }) => endTime <= query.asOf).slice(-stretchHistoryLimit)
        : archivedFastAverageBars(data, query, stretchHistoryLimit);
    const baseline = fastAverageExtensionBaseline(bars);
    return {
      type: 'fast-average-baseline-result',
      key,
      reading: baseline && { ...baseline, source: name },
    };
  },
  // The journal then measures its own bars.
  failure: ({ key }) => ({ type: 'fast-average-baseline-result', key }),
};

/** Measures what positions lost over a horizon. */
export const varCommand: ArchiveCommand<VarRequest> = {
  async run({ key, query }, task) {
    const { data, varCache } = await task.snapshot();
    const archiveEnd = (data.time[data.time.length - 1] + 60) * 1000;
    const { horizonMs } = query;
    const asOf = Math.min(Math.floor(query.asOf / minute) * minute, archiveEnd);
    const summary = await computeOnce(varCache, JSON.stringify({ horizonMs, asOf }), 24, () =>
      archiveVaRDistribution(
        data,
        { horizonMs, asOf },
        {
          pause: task.pause,
          progress: done =>
            task.post({ type: 'position-var-progress', key, text: `VaR · archive NQ · ${percent(done)}` }),
        },
      ),
    );
    return { type: 'position-var-result', key, summary };
  },
  failure: ({ key }, text) => ({ type: 'position-var-error', key, text }),
};
