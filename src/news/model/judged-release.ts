import type { ReleaseValue } from '../../calendar-macro/calendar/types';
import { valuesWithUnit } from '../../calendar-macro/calendar/values';
import { isKnownPublication, unpublishedBases } from '../article/times';
import {
  consensusOf,
  isCertainRelease,
  type MacroRelease,
  measureOf,
  releaseQuality,
  surpriseOf,
} from '../evidence/release-figure';
import { surpriseText } from '../evidence/surprise';
import type { NewsTone } from '../types';
import { toneOfDirection } from './surprise-tone';

/** What the trader reads of a release: its tone stands on the consensus among the values. */
export interface JudgedRelease {
  tone: NewsTone;
  /** A consensus that another source tells names it. */
  values: { forecast: string; previous: string; actual: string };
}

type Release = MacroRelease & { previous?: ReleaseValue };

const isTimed = (release: MacroRelease) =>
  isKnownPublication(release, release.time ?? Number.NaN, unpublishedBases, []);

/** The words by which a title names a narrower figure than its family's; each comes out with a consensus of its own. */
const narrower: Readonly<Record<string, readonly RegExp[]>> = {
  retail: [/\b(?:core|ex|excluding)\b/, /\bcontrol\b/],
  claims: [/\bcontinuing\b/, /\b4.week\b/],
};

/** Whether two titles of one family name the same figure. */
const isSameFigure = (family: string, title: string, other: string) =>
  (narrower[family] ?? []).every(
    words => words.test(surpriseText(title)) === words.test(surpriseText(other)),
  );

/** Who tells best what was expected of the very figure that a release publishes. */
function tellerOf(
  release: MacroRelease,
  others: readonly MacroRelease[],
): [MacroRelease, number] | undefined {
  const signal = isCertainRelease(release) && isTimed(release) ? measureOf(release) : undefined;
  if (!signal) return undefined;
  const { family, component, periodRank } = signal;
  let best: [MacroRelease, number] | undefined;
  for (const copy of [release, ...others].flatMap(one => [one, ...(one.alternateSources ?? [])])) {
    if (copy.time !== release.time || !isCertainRelease(copy)) continue;
    const other = measureOf(copy);
    if (other?.family !== family || other.component !== component || other.periodRank !== periodRank)
      continue;
    if (!isSameFigure(family, release.title, copy.title)) continue;
    const surprise = surpriseOf(release, signal, copy);
    if (surprise === undefined || (best && releaseQuality(copy) <= releaseQuality(best[0]))) continue;
    best = [copy, surprise * signal.sign];
  }
  return best;
}

/** Judges a release by the best consensus that any source had for it; without one it has no tone. */
export function judgeRelease(release: Release, others: readonly MacroRelease[] = []): JudgedRelease {
  const [forecast, previous, actual] = valuesWithUnit(release);
  const [teller, direction] = tellerOf(release, others) ?? [];
  if (!teller) return { tone: 'neutral', values: { forecast, previous, actual } };
  const [expected] = valuesWithUnit({ forecast: consensusOf(teller), unit: teller.unit });
  const source = teller.source || teller.provider;
  const isOwn = teller === release || !source || source === release.source;
  return {
    tone: toneOfDirection(direction),
    values: { forecast: isOwn ? expected : `${expected} (${source})`, previous, actual },
  };
}
