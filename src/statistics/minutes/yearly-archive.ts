import { calendarDay, dateText } from '../../market-time/time/clock';
import type { SessionMinuteVisitor } from './session-minutes';

const firstYear = 2008;
const lastYear = 2026;

/** Reads whole numbers that take as many bytes as they need, the smallest part first. */
function createNumberReader(data: Uint8Array, cutShort: string) {
  let at = 0;
  const incomplete = () => new Error(cutShort);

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

/** Reads the rest of a packed row, whose prices are in quarters of a point, and gives its close. */
type RowReader = (
  numbers: ReturnType<typeof createNumberReader>,
  date: string,
  minute: number,
  open: number,
) => number;

/** Walks the days of a packed year. Each row begins with its steps from the minute and the close before it. */
export function readPackedRows(data: Uint8Array, cutShort: string, readRow: RowReader): void {
  const numbers = createNumberReader(data, cutShort);
  while (numbers.hasMore()) {
    const date = dateText(numbers.short() * calendarDay);
    const count = numbers.short();
    let minute = 0;
    let close = 0;
    for (let row = 0; row < count; row++) {
      minute += numbers.unsigned();
      close = readRow(numbers, date, minute, close + numbers.signed());
    }
  }
}

/** Unpacks one year of minutes. */
export function decodeMinuteArchive(data: Uint8Array, visit: SessionMinuteVisitor): void {
  readPackedRows(data, 'Archive intrajournalière incomplète.', (numbers, date, minute, open) => {
    const high = open + numbers.unsigned();
    const low = open - numbers.unsigned();
    const close = open + numbers.signed();
    visit(date, minute, open / 4, high / 4, low / 4, close / 4, minute * 60_000);
    return close;
  });
}

/** What a trader can do about an NQ history that isn't there: none comes with the program. */
export const importWayOut = 'Importe un historique avec « Import données » dans Statistiques.';

/** Which years are read: from the one of `start` to the one of `end`, dates that may be empty. */
export interface YearsRequest {
  start: string;
  end: string;
  report(year: number): void;
  signal?: AbortSignal;
  /** The address of the page that they lie beside, which a thread doesn't know by itself. */
  page?: string;
}

/** Fetches the packed years of a folder one after the other. */
export async function readPackedYears(
  { folder, missing }: { folder: string; missing(year: number): string },
  { start, end, report, signal, page }: YearsRequest,
  decode: (data: Uint8Array) => void,
): Promise<void> {
  const from = Math.max(firstYear, Number(start.slice(0, 4)) || firstYear);
  const to = Math.min(lastYear, Number(end.slice(0, 4)) || lastYear);
  for (let year = from; year <= to; year++) {
    signal?.throwIfAborted();
    report(year);
    const path = `${folder}/${year}.bin`;
    // Inside the extension a missing file is no 404: the request itself fails.
    const answer = await fetch(page ? new URL(path, page) : path, { signal }).catch(() => undefined);
    signal?.throwIfAborted();
    if (!answer?.ok) throw new Error(`${missing(year)} ${importWayOut}`);
    decode(new Uint8Array(await answer.arrayBuffer()));
  }
}

/** Reads the packed years of minutes that two dates lie in, whole years at a time. */
export function readMinuteArchive(
  start: string,
  end: string,
  visit: SessionMinuteVisitor,
  signal: AbortSignal | undefined,
  report: (year: number) => void,
  page?: string,
): Promise<void> {
  return readPackedYears(
    {
      folder: 'volatility-archive',
      missing: year => `Historique intrajournalier indisponible pour ${year}.`,
    },
    { start, end, report, signal, page },
    data => decodeMinuteArchive(data, visit),
  );
}
