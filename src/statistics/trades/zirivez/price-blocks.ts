import { historyRequest, isFinal, retrieveBars } from '../../../feeds/history-request';
import { calendarDay, hour, minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';

/** The length of a block in ms; blocks start at its multiples. */
export const blockLength = 4 * hour;

/** Some hours of one contract's bars. */
export interface PriceBlock {
  /** It was read up to this time. */
  end: number;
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

/** Reads a block in seconds, or in minutes where the broker has no seconds. */
export async function loadPriceBucket(request: PriceRequest, from: number): Promise<PriceBlock> {
  const end = Math.min(Date.now(), from + blockLength);
  const read = async (step: number) => {
    const bars = await readBars(
      request,
      { from, to: end, step },
      { limit: blockLength / step + 1, partial: false },
    );
    return { end, step, bars };
  };
  const seconds = await read(1000).catch(unlessFinal);
  return seconds?.bars.length ? seconds : read(minute);
}
