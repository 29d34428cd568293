/*
 * Writes the study's evidence as French text: captions for the panel, and for each event a short
 * line and a list of details. Small helpers turn one kind of count into zero or more lines, and
 * `describe` strings them together. Counts that contradict themselves give no line instead of a
 * wrong percentage. Events are still listed when there are no historical statistics, then with
 * their context only.
 */
import { moment, whole } from '../../shell/formats';
import type {
  NqStudyEvidence,
  StudyCounts,
  StudyFollowUp,
  StudyOutcome,
  StudyReading,
  StudyShare,
} from './types';
import { studyNumber, studyPercent } from './words';

/** One line of an opened row. */
export interface StudyDetail {
  label?: string;
  text: string;
}

/** An event as the panel writes it. */
export interface StudyRow {
  id: string;
  title: string;
  state: string;
  short: string;
  details: StudyDetail[];
}

const clock = moment({ hour: '2-digit', minute: '2-digit' });
/**
 * Drops every falsy part, so callers can write `value && text`. A value of 0 disappears as well,
 * such as an initial depth of 0.
 */
const joined = (...parts: unknown[]) => parts.filter(Boolean).join(' · ');
const isCount = (value: number) => Number.isInteger(value) && value >= 0;
/**
 * Requires at least one case and no more events than cases, so the divisions by `n` below give a
 * share between 0 and 1.
 */
const isShare = ({ n, event }: StudyShare) => isCount(n) && n > 0 && isCount(event) && event <= n;

/**
 * Each valid case must end in exactly one of the four ways: 110 + 80 + 4 + 6 = 200 passes, while a
 * single missing case rejects the whole set.
 */
function addsUp({ valid, tp, sl, ambiguous, neither }: StudyOutcome): boolean {
  return valid > 0 && [tp, sl, ambiguous, neither].every(isCount) && tp + sl + ambiguous + neither === valid;
}

/**
 * Returns a list, empty for a missing or inconsistent share, so that callers can spread it without
 * checking.
 */
function shareLine(label: string, period: string, share: StudyShare | undefined): StudyDetail[] {
  if (!share || !isShare(share)) return [];
  const { n, event } = share;
  return [
    { label: `${label} (${period})`, text: `${whole(event)} sur ${whole(n)} · ${studyPercent(event / n)}` },
  ];
}

/**
 * `cohort` names a narrower sample and takes the place of "Historique" in the labels. The
 * percentile line depends only on a finite `p90Pts`, so it can appear even when the share itself
 * is rejected.
 */
function countLines(raw: StudyCounts | undefined, cohort?: string): StudyDetail[] {
  if (!raw) return [];
  const { metric, period, p90Pts, depth, closedBeyond } = raw;
  const deepest = {
    label: `${joined(cohort, '90ᵉ percentile de la profondeur')} (${period})`,
    text: `${studyNumber(p90Pts)} pts`,
  };
  return [
    ...shareLine(joined(cohort ?? 'Historique', metric), period, raw),
    ...(Number.isFinite(p90Pts) ? [deepest] : []),
    ...[depth, closedBeyond].flatMap(share => shareLine(joined(cohort, share?.label), period, share)),
  ];
}

/**
 * Divides by `valid`, so callers must have checked the counts with `addsUp`.
 */
function outcomeLine({ valid, tp, sl, ambiguous, neither }: StudyOutcome): string {
  return joined(
    `TP en premier ${whole(tp)} (${studyPercent(tp / valid)})`,
    `SL en premier ${whole(sl)} (${studyPercent(sl / valid)})`,
    `Ordre ambigu dans une même bougie ${whole(ambiguous)}`,
    `${whole(neither)} sans TP ni SL à l’échéance`,
  );
}

/**
 * The control is shown only below a valid main line, and its own counts have to add up as well.
 */
function followUpLines(forward: StudyFollowUp | undefined, cohort?: string): StudyDetail[] {
  if (!forward || !addsUp(forward)) return [];
  const { horizon, valid, period, control } = forward;
  const label = joined(cohort, `Après signal · ${horizon} min · ${whole(valid)} cas (${period})`);
  const lines = [{ label, text: outcomeLine(forward) }];
  if (control && addsUp(control))
    lines.push({ label: joined(cohort, `Témoin · ${whole(control.valid)} cas`), text: outcomeLine(control) });
  return lines;
}

function contextLine({ direction, level, triggerTime, signalTime, initialDepth }: StudyReading): string {
  return joined(
    direction > 0 ? 'Sens haussier' : direction < 0 ? 'Sens baissier' : 'Sens à confirmer',
    `Niveau ${studyNumber(level)}`,
    `Test ${clock(triggerTime)} NY`,
    signalTime && `Signal ${clock(signalTime)} NY`,
    initialDepth && `Profondeur initiale ${studyNumber(initialDepth)} pts`,
  );
}

function describe(reading: StudyReading, hasHistory: boolean, horizon: number): StudyRow {
  const { setup, variant, side, triggerTime, title, stateLabel: state, raw, forward, recent } = reading;
  // The state is left out on purpose of the key's stability: an event that goes from pending to
  // confirmed keeps its id.
  const id = [setup, variant, side, triggerTime].join('|');
  const details: StudyDetail[] = [{ text: contextLine(reading) }];
  if (!hasHistory) return { id, title, state, short: '', details };
  const followed = followUpLines(forward);
  // Only a follow-up that gave lines counts as shown, which also keeps the percentages in `short`
  // from dividing by zero.
  const shown = followed.length ? forward : undefined;
  details.push(...countLines(raw), ...followed);
  // A positive horizon without usable counts says so. With counts for another horizon, say 60
  // against 120 asked, the forecast's own is added; a horizon of 0 adds neither.
  if (horizon > 0 && !shown)
    details.push({
      text: `Statistiques après signal à ${whole(horizon)} min indisponibles pour cette configuration.`,
    });
  else if (horizon > 0 && horizon !== shown?.horizon)
    details.push({ text: `Horizon du forecast ${whole(horizon)} min.` });
  details.push(
    ...countLines(recent.raw, 'Période récente'),
    ...followUpLines(recent.forward, 'Période récente'),
    ...reading.benchmarks.flatMap(one =>
      shareLine(joined('Comparaison', one.label, one.metric), one.period, one),
    ),
  );
  // Either half can be missing; without both the text is empty.
  const short = joined(
    raw && isShare(raw) && `${raw.metric} hist. ${studyPercent(raw.event / raw.n)} · ${whole(raw.n)} cas`,
    shown &&
      `TP en premier à ${shown.horizon} min ${studyPercent(shown.tp / shown.valid)} · ${whole(shown.valid)} cas`,
  );
  return { id, title, state, short, details };
}

/** The captions and the rows of the study's panel. */
export function describeStudy(
  evidence: NqStudyEvidence,
  horizon: number,
  replay = true,
): { captions: string[]; rows: StudyRow[] } {
  const { status, patterns, coverage, summary, biasImpact } = evidence;
  if (status === 'unavailable')
    return { captions: ['Données insuffisantes pour évaluer les configurations NQ.'], rows: [] };
  // Any status but "ready" that gets this far keeps its events but loses their statistics, the
  // source and the bias caption.
  const hasHistory = status === 'ready';
  const captions = hasHistory
    ? []
    : [`Statistiques historiques NQ indisponibles${replay ? ' à cette date du Replay' : ''}.`];
  if (!patterns.length) captions.push('Aucune configuration de l’étude NQ observée.');
  if (hasHistory) {
    captions.push(joined(coverage.source || 'Archive NQ 1 min', coverage.periodLabel));
    if (summary) captions.push(summary);
    // The sign is written by hand with a true minus, so -4 becomes "−4"; an impact of 0 or none
    // gives no caption.
    if (biasImpact)
      captions.push(`Effet sur le biais ${biasImpact > 0 ? '+' : '−'}${Math.abs(biasImpact)} pts sur 100`);
  }
  return { captions, rows: patterns.map(reading => describe(reading, hasHistory, horizon)) };
}
