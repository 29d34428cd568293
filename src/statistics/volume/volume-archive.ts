import { readPackedRows, readPackedYears } from '../minutes/yearly-archive';

/** Takes a minute or a second bar: its start in minutes and `time` in milliseconds since the Globex open. */
export type VolumeVisitor = (
  date: string,
  minute: number,
  open: number,
  close: number,
  volume: number | undefined,
  time: number,
) => void;

/** Unpacks one year of volumes. */
export function decodeVolumeArchive(data: Uint8Array, visit: VolumeVisitor): void {
  readPackedRows(data, 'Archive de volume incomplète.', (numbers, date, minute, open) => {
    const close = open + numbers.signed();
    visit(date, minute, open / 4, close / 4, numbers.unsigned(), minute * 60_000);
    return close;
  });
}

/** Reads the packed years of volumes that lie beside a page, from the one of `start` to the one of `end`. */
export function readVolumeArchive(
  start: string,
  end: string,
  visit: VolumeVisitor,
  report: (year: number) => void,
  page: string,
): Promise<void> {
  return readPackedYears(
    { folder: 'volume-archive', missing: year => `Historique de volume indisponible pour ${year}.` },
    { start, end, report, page },
    data => decodeVolumeArchive(data, visit),
  );
}
