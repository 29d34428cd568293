import { minute } from '../../market-time/time/clock';
import { replayMinuteContextBars } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { nativeReplayFrames } from '../data/frames';
import type { Lookback } from './contexts';
import { historyFrames, type WindowReader } from './windows';

/** The reading of the time before a start. Its failures become notices: they never end a load. */
export interface LookbackReading {
  reader: WindowReader;
  start: number;
  /** The replay should begin soon: one page of each length must do. */
  streaming: boolean;
  signal: AbortSignal;
  say(step: string): void;
  /** Runs a reading; when it fails, notes under a title that this history is partial. */
  partly(title: string, read: () => Promise<void>): Promise<void>;
}

const floorTo = (time: number, step: number) => Math.floor(time / step) * step;
const halfMinute = 30_000;

/** The minutes before the start, window by window. */
export async function minutesBefore(reading: LookbackReading): Promise<Bar[]> {
  const { reader, start, streaming, signal, say, partly } = reading;
  const { window } = historyFrames['1m'];
  let minutes: Bar[] = [];
  await partly('Historique avant le départ partiel', async () => {
    let to = floorTo(start, minute);
    for (let block = 1, empty = 0; block <= (streaming ? 1 : 10) && empty < 3; block++, to -= window) {
      if (minutes.length >= replayMinuteContextBars || to <= reader.availableFrom['1m']) return;
      say(`Historique avant le départ · Bloc ${block}…`);
      const { bars, complete } = await reader.readWindow(to - window, to, '1m', signal, streaming);
      minutes = [...bars, ...minutes];
      empty = bars.length ? 0 : empty + 1;
      if (complete) return;
    }
  });
  return minutes;
}

/** The seconds before the start: enough for 200 candles or `count` of the longest second unit, or of the one shown. */
export async function secondsBefore(
  reading: LookbackReading,
  count: number,
  shownFrame: string,
): Promise<Lookback['seconds']> {
  const { reader, start, streaming, signal, say, partly } = reading;
  const { window, period } = historyFrames['1s'];
  const shown = nativeReplayFrames.find(({ key, unit }) => key === shownFrame && unit === 1);
  const unit = streaming ? (shown?.period ?? period) : halfMinute;
  const cutoff = floorTo(start, period);
  const desired = floorTo(Math.ceil(start / period) * period, halfMinute) - Math.max(count, 200) * unit;
  const available = () => Math.ceil(reader.availableFrom['1s'] / period) * period;
  const from = Math.max(desired, streaming ? cutoff - window : -Infinity, available());
  let bars: Bar[] = [];
  await partly('Historique de 1 s avant le départ partiel', async () => {
    for (let to = cutoff; to > from; to -= window) {
      say('Bougies de 1 s avant le départ…');
      const read = await reader.readWindow(Math.max(from, to - window), to, '1s', signal, streaming);
      bars = [...read.bars, ...bars];
    }
  });
  return { bars, from: Math.max(from, available()) };
}
