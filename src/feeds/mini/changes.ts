import { slotStart } from '../../market-time/candles/external-chart-history';
import { calendarDay } from '../../market-time/time/clock';
import { miniSources } from './labels';
import { createRelayLink, createSeries, type MiniFeedState, targetOf } from './state';
import { isIntradayStock } from './symbols';

/** What the dock shows. */
export interface MiniWishes {
  units: ReadonlyMap<string, number>;
  counts: ReadonlyMap<string, number>;
  time: number | undefined;
  extendedHours: boolean;
}

function wakeShortSeries(state: MiniFeedState, counts: ReadonlyMap<string, number>): void {
  for (const [symbol, count] of counts) {
    const series = state.series.get(symbol);
    if (!series || count <= targetOf(state, series)) continue;
    const { archive, alternate } = series;
    if (archive && (archive.entry?.bars.length ?? 0) < count) archive.due = 0;
    if ((alternate?.bars.length ?? 0) < count) series.due = undefined;
  }
}

/** Takes over what the dock shows; true when that needs a new run. A symbol keeps its candles while they still fit. */
export function takeWishes(
  state: MiniFeedState,
  { units, counts, time, extendedHours }: MiniWishes,
): boolean {
  wakeShortSeries(state, counts);
  const replayAt = Number.isFinite(time) ? time : undefined;
  const replayEnd = replayAt === undefined ? undefined : slotStart(replayAt, calendarDay) + calendarDay;
  const isSameDay = replayEnd === state.replayEnd;
  const hoursChanged = extendedHours !== state.extendedHours && replayEnd === undefined;
  Object.assign(state, { targets: new Map(counts), replayAt, replayEnd, extendedHours });

  const fitting = (symbol: string, minutes: number) => {
    const series = state.series.get(symbol);
    const fits =
      isSameDay && series?.minutes === minutes && !(hoursChanged && isIntradayStock(symbol, minutes));
    return fits ? series : undefined;
  };
  const wanted = [...units];
  if (units.size === state.series.size && wanted.every(([symbol, minutes]) => fitting(symbol, minutes)))
    return false;
  state.series = new Map(
    wanted.map(([symbol, minutes]) => [symbol, fitting(symbol, minutes) ?? createSeries(symbol, minutes)]),
  );
  return true;
}

/** Forgets all that another relay has told. */
export function changeRelay(state: MiniFeedState, code: string): void {
  state.relay = createRelayLink(code);
  for (const series of state.series.values())
    series.ib = series.compatible = series.compatibilityError = series.archive = undefined;
}

/** Forgets what Finviz Elite has told of the present. */
export function resetElite(state: MiniFeedState): void {
  for (const series of state.series.values()) {
    series.liveElite = undefined;
    if (series.quote?.source === miniSources.elite) series.quote = undefined;
  }
  if (state.loop) state.loop.nextQuoteAt = 0;
}

/** Makes every provider due again, and void what they are answering under the old rights. */
export function forgetRefusals(state: MiniFeedState): void {
  state.sourceRevision++;
  for (const series of state.series.values()) series.candleError = series.due = undefined;
}
