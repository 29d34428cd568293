import { calendarDay, dateText } from '../../market-time/time/clock';
import type { SessionMinuteVisitor } from './session-minutes';

const firstYear = 2008;
const lastYear = 2026;

/** Reads whole numbers that take as many bytes as they need, the smallest part first. */
function createNumberReader(data: Uint8Array) {
  let at = 0;
  const incomplete = () => new Error('Archive intrajournalière incomplète.');

  function unsigned(): number {
    let value = 0;
    for (let factor = 1, length = 0; length < 5; length++, factor *= 128) {
      if (at >= data.length) throw incomplete();
      const byte = data[at++];
      value += (byte & 127) * factor;
      if (byte < 128) return value;
    }
    throw incomplete();
  }

  return {
    hasMore: () => at < data.length,
    short(): number {
      if (at + 2 > data.length) throw incomplete();
      at += 2;
      return data[at - 2] + data[at - 1] * 256;
    },
    unsigned,
    /** Even numbers stand for 0, 1, 2…, odd ones for −1, −2, −3… */
    signed(): number {
      const value = unsigned();
      return value % 2 ? -(value + 1) / 2 : value / 2;
    },
  };
}

/** Unpacks one year of minutes. Prices are kept in quarters of a point, each as the step from the one before. */
export function decodeMinuteArchive(data: Uint8Array, visit: SessionMinuteVisitor): void {
  const numbers = createNumberReader(data);
  while (numbers.hasMore()) {
    const date = dateText(numbers.short() * calendarDay);
    const count = numbers.short();
    let minute = 0;
    let close = 0;
    for (let row = 0; row < count; row++) {
      minute += numbers.unsigned();
      const open = close + numbers.signed();
      const high = open + numbers.unsigned();
      const low = open - numbers.unsigned();
      close = open + numbers.signed();
      visit(date, minute, open / 4, high / 4, low / 4, close / 4, minute * 60_000);
    }
  }
}

/**
 * Reads the packed years, which lie beside the page, from the one of `start` to the one of `end` (dates, or nothing for all years), whole years at
 * a time.
 */
export async function readMinuteArchive(
  start: string,
  end: string,
  visit: SessionMinuteVisitor,
  signal: AbortSignal,
  report: (year: number) => void,
): Promise<void> {
  const from = Math.max(firstYear, Number(start.slice(0, 4)) || firstYear);
  const to = Math.min(lastYear, Number(end.slice(0, 4)) || lastYear);
  for (let year = from; year <= to; year++) {
    signal.throwIfAborted();
    report(year);
    const answer = await fetch(`volatility-archive/${year}.bin`, { signal });
    if (!answer.ok) throw new Error(`Historique intrajournalier indisponible pour ${year}.`);
    decodeMinuteArchive(new Uint8Array(await answer.arrayBuffer()), visit);
  }
}
