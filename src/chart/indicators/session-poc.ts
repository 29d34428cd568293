import { minuteHistory } from '../../market-time/candles/bars';
import { estimateSessionPoc, type PocReading, timeframePoc } from '../../market-time/levels/volume-levels';
import type { ChartLevel, Span } from '../../market-time/types';
import { number, timeFormat } from '../../shell/formats';
import { plural } from '../../shell/french';
import { knownUntil, studyPulse } from '../series/viewed-time';
import type { ChartInput } from '../types';
import { regularEquitySession } from './equity-day';

/** Gives the extended-hours day of a stock that holds a time, while the chart shows those hours. */
export type ExtendedDay = (time: number) => Span | undefined;

/** The most traded price of the day and the sentence that says where it comes from. */
export interface SessionPoc {
  level?: ChartLevel;
  text: string;
}

/** The point of control of the day on screen: from the live trades, else estimated from its minutes. */
export function sessionPoc(input: ChartInput, extendedDay?: ExtendedDay): SessionPoc {
  const { market, now, endTime, replay, equity } = input;
  const traded = endTime === undefined && !replay ? market?.sessionVolume?.read(now) : undefined;
  const poc: (PocReading & { firstTrade?: number }) | undefined = traded ?? estimatedPoc(input, extendedDay);
  if (!poc) return { text: 'POC · Aucune transaction ni bougie 1 min exploitable pour cette séance.' };
  const tag = poc.estimated ? 'POC ≈' : 'POC';
  const source = poc.estimated
    ? `estimé à partir des bougies 1 min · ${timeFormat(poc.firstTime)} à ${timeFormat(poc.lastTime)} NY`
    : `${number(poc.volume)} ${equity ? 'titre' : 'contrat'}${plural(poc.volume)} à ce prix · transactions reçues depuis ${timeFormat(poc.firstTrade)} NY`;
  return {
    level: { label: tag, tag, price: poc.price, color: '#ffd681', kind: 'poc' },
    text: `${tag} · ${number(poc.price)} · ${source}`,
  };
}

function estimatedPoc(input: ChartInput, extendedDay: ExtendedDay | undefined): PocReading | undefined {
  const { series, bars, endTime, unitKey, tickSize = Number.NaN, equity } = input;
  const minute = series.get('1m');
  const last = bars.at(-1);
  if (!minute) return undefined;
  const until = knownUntil(input);
  // Also the stock's day as the trader sees it: with or without the extended hours.
  const day = equity && last ? (extendedDay?.(last.time) ?? regularEquitySession(last.time)) : undefined;
  return input.memo(
    'session poc',
    [minute, minute.revision, studyPulse(input), last?.time, tickSize, equity, day?.start, day?.end],
    () => {
      if (equity) {
        if (!last || !day) return undefined;
        const bar = { ...last, time: day.start, endTime: day.end };
        return timeframePoc({ key: '1d' }, bar, minute, undefined, until - 1, tickSize);
      }
      const newest = (minute.current ?? minuteHistory(minute).at(-1) ?? last)?.time;
      const viewed = unitKey === '1d' ? until - 1 : last?.time;
      return estimateSessionPoc(
        minute,
        (endTime === undefined ? newest : viewed) ?? Number.NaN,
        until,
        tickSize,
      );
    },
  );
}
