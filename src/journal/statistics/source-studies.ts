import type { Bar } from '../../market-time/types';
import { closedBiasHistory, type HistorySource } from '../candles/closed-history';
import type { JournalSettings } from '../types';
import type { ReadBiasStudy } from './study-reader';
import type { BiasStudy } from './types';

/** A source whose closed bars may be the cut copy of a list that lasts. */
type StudiedSource = HistorySource & { stretchCacheKey?: readonly Bar[] };

interface KnownStudy {
  marks: readonly unknown[];
  history: readonly Bar[];
  study: BiasStudy;
}

const listMarks = (bars: readonly Bar[] | undefined) => [bars?.length, bars?.[0], bars?.[bars.length - 1]];

/** What tells that a source changed: every writer of its bars raises the revision. */
function marksOf(source: StudiedSource, settings: JournalSettings | undefined): readonly unknown[] {
  const { closed, stretchCacheKey = closed, indicatorHistory, chartArchive } = source;
  const { revision, partial, incomplete } = source;
  const archive = indicatorHistory ?? chartArchive;
  return [
    ...[stretchCacheKey, archive, revision, partial, incomplete, settings],
    ...listMarks(closed),
    ...listMarks(archive),
  ];
}

/**
 * Studies the closed bars of a source. A reader of studies compares thousands of bars each time: it is only asked when
 * the source has changed.
 */
export function createSourceStudies(
  read: ReadBiasStudy,
): (
  key: string,
  source: StudiedSource | undefined,
  settings?: JournalSettings,
  extraBars?: number,
) => Omit<KnownStudy, 'marks'> {
  const known = new Map<string, KnownStudy>();
  return (key, source, settings, extraBars = 0) => {
    const place = `${key}/${extraBars}`;
    const before = known.get(place);
    const marks = source?.revision === undefined ? undefined : marksOf(source, settings);
    if (marks && before?.marks.every((mark, index) => mark === marks[index])) return before;
    const history = source ? closedBiasHistory(source) : [];
    const found = { marks: marks ?? [], history, study: read(key, history, settings, extraBars) };
    if (marks) known.set(place, found);
    else known.delete(place);
    return found;
  };
}
