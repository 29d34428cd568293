import { historyRequest, isFinal, retrieveBars } from '../../../feeds/history-request';
import { calendarDay, hour, minute } from '../../../market-time/time/clock';
import type { Bar, Span } from '../../../market-time/types';

/** The length of a block in ms; blocks start at its multiples. */
export const blockLength = 4 * hour;

/** One contract's bars over the part of a block that was read. */
export interface PriceBlock extends Span {
  /** The length of its bars in ms. */
  step: number;
  bars: Bar[];
}

/** Whose prices are read, and under which session. */
export interface PriceRequest {
  contractId: string;
  token: string;
  signal: AbortSignal;
}

const units = [
  { unit: 4, length: calendarDay },
  { unit: 3, length: hour },
  { unit: 2, length: minute },
  { unit: 1, length: 1000 },
];

/** Reads the bars of a length that start between two times. */
export async function readBars(
  { contractId, token, signal }: PriceRequest,
  { from, to, step }: { from: number; to: number; step: number },
  { limit, partial }: { limit: number; partial: boolean },
): Promise<Bar[]> {
  const { unit, length } = units.find(known => step % known.length === 0)!;
  const request = historyRequest({ unit, size: step / length }, from, to, limit, partial);
  const bars = await retrieveBars(contractId, request, token, signal, 'Bougies VevozudU indisponibles.');
  return bars.filter(({ time }) => time >= from && time < to);
}

/** For a read that may fail, since another way is left: only a final failure comes out. */
export function unlessFinal(error: unknown): undefined {
  if (isFinal(error)) throw error;
}

/** The whole minutes that hold some stretches. A full block of seconds is a megabyte, and most trades last minutes. */
export const wholeMinutes = (stretches: readonly Span[]): Span => ({
  start: Math.floor(Math.min(...stretches.map(({ start }) => start)) / minute) * minute,
  end: Math.ceil(Math.max(...stretches.map(({ end }) => end)) / minute) * minute,
});

/** Reads a part of a block in seconds, or in minutes where the broker has no seconds. */
export async function loadPriceBucket(request: PriceRequest, part: Span): Promise<PriceBlock> {
  const [start, end] = [part.start, Math.min(Date.now(), part.end)];
  const read = async (step: number) => {
    const bars = await readBars(
      request,
      { from: start, to: end, step },
      { limit: (part.end - start) / step + 1, partial: false },
    );
    return { start, end, step, bars };
  };
  const seconds = await read(1000).catch(unlessFinal);
  return seconds?.bars.length ? seconds : read(minute);
}
