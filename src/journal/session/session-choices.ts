/*
 * Puts the readings of session windows and of the sequence before New York into French arguments
 * with text, chart cue and speech. Each window gives one argument, even while it still waits for
 * bars, and the sequence adds one at the end when there is one. Archive figures are extra: without
 * them the arguments are still built. Nothing is measured here apart from shares and signs derived
 * from the readings.
 */
import { newsClock, whole } from '../../shell/formats';
import { visualCue } from '../analysis/visual-cues';
import { spokenMove } from '../arguments/spoken-forms';
import { formatRatio } from '../arguments/texts';
import { journalPercent, signed, swingBreakMove, swingPrice } from '../formats';
import type { CueLine } from '../types';
import type {
  SessionBiasChoice,
  SessionBiasReading,
  SessionSequence,
  SessionWindowHistory,
  SessionWindowReading,
  SwingOutcomes,
} from './types';

const openColor = '#b7cbe0';
const highColor = '#79e4ba';
const lowColor = '#ff9eab';
const levelColor = '#ffd776';
/**
 * Swing outcomes with fewer cases than this get no line.
 */
const leastCases = 25;

/**
 * Empty strings, false and undefined drop out, so an absent part leaves no stray separator.
 */
const joined = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(' · ');

/**
 * The order decides: a vote of 0 or none at all comes first, and a window that fades is told as
 * such even if its break holds.
 */
function forceOf({ vote, fading, holding }: SessionWindowReading): string {
  if (!vote) return 'pression mixte';
  if (fading) return 'repli en cours';
  return holding ? 'cassure du range initial tenue' : 'déplacement depuis l’open';
}

/** What an archive says of a window, line by line. */
function historyLines({ label, window }: SessionWindowReading, history: SessionWindowHistory): string[] {
  const { through, n, range, highTime, lowTime, swings } = history;
  // For this label the window's own hours stand in for the most frequent times of the high and the
  // low.
  const hours = label === 'NY MOC' ? window : `haut ${highTime} et bas ${lowTime} NY`;
  const swingLine = (name: string, [unchanged, correction, structure]: SwingOutcomes) => {
    // Unchanged cases count in the total but aren't printed, so the two shares needn't add up to
    // 100 %. Outcomes of 10, 20 and 10 give 40 cases, 50 % and 25 %.
    const total = unchanged + correction + structure;
    if (total < leastCases) return [];
    return [
      `${name} en 1 min · sur ${whole(total)} cas à 15 min, correction ${journalPercent(correction / total)} · seuil de structure franchi ${journalPercent(structure / total)}.`,
    ];
  };
  // The range is divided by 100 because it is kept in percent, while the shares passed to the same
  // formatter are fractions. The first set of swings belongs to lows, the second to highs.
  return [
    `Archive NQ jusqu’au ${through} · ${n} séances · amplitude médiane ${journalPercent(range / 100)} · heures des extrêmes les plus fréquentes, ${hours}.`,
    ...swingLine('Rachat d’un nouveau bas', swings[0]),
    ...swingLine('Rejet d’un nouveau haut', swings[1]),
  ];
}

function windowChoice(row: SessionWindowReading): SessionBiasChoice {
  const { label, window, start, limit, vote, open = 0, change = 0, high, low, latest } = row;
  const { holding, fading, volumeRatio, history, points = 0 } = row;
  const headline = `${label} · ${window}`;
  const force = forceOf(row);
  const activity = volumeRatio === undefined ? '' : `Volume ${formatRatio(volumeRatio)}`;
  // An undefined vote means waiting; a vote of 0 doesn't, and reads as mixed pressure.
  const waiting = vote === undefined ? 'En attente de bougies 1 min complètes' : '';
  const text = joined([
    headline,
    latest && swingBreakMove(change, open),
    latest && force,
    activity,
    waiting,
    `${signed(points)} pts de biais · plafond ${limit}`,
  ]);

  const summary = [text];
  let lines: CueLine[] | undefined;
  if (latest && high && low) {
    const extreme = (name: string, price: number, time: number) =>
      `${name} ${swingPrice(price)} à ${newsClock(time)}`;
    // The text prefers the exact time of the extreme and falls back to the time of its bar. The
    // chart lines below start at the bar in either case.
    const highText = extreme('Haut', high.h, high.hTime ?? high.time);
    const lowText = extreme('Bas', low.l, low.lTime ?? low.time);
    summary.push(`Open ${swingPrice(open)} · ${highText} · ${lowText}.`);
    lines = [
      { label: `Open ${label}`, price: open, time: start, color: openColor },
      { label: 'Haut du créneau', price: high.h, time: high.time, color: highColor },
      { label: 'Bas du créneau', price: low.l, time: low.time, color: lowColor },
    ];
  }
  if (history) summary.push(...historyLines(row, history));

  const side = Math.sign(vote ?? 0);
  // The weight has no sign; the direction carries the side of the vote. Prices and points are left
  // out of the signature, so it stays the same while they move and changes with the side, the hold
  // or the fading.
  return {
    key: `session-bias:${label}`,
    text,
    visual: visualCue({ key: '1m', label: 'Sessions · New York' }, headline, {
      candle: latest,
      summary,
      lines,
    }),
    direction: side,
    audioSection: 'session',
    weight: Math.abs(points),
    available: latest !== undefined,
    signature: [label, start, side, holding, fading].join(':'),
    speech: latest
      ? `${label}. Depuis l’ouverture de ce créneau, ${spokenMove(change, open, true)}. ${force}. ${activity}`
      : `${label}. ${waiting}.`,
  };
}

function sequenceChoice(sequence: SessionSequence): SessionBiasChoice {
  const { side, asiaChange, europeChange, open, nyOpen, level, history } = sequence;
  // The action goes against the common direction: a pull-back after a rise, a rebound after a
  // fall.
  const action = side > 0 ? 'repli' : 'rebond';
  const title = `Asie et Europe ${side > 0 ? 'montent' : 'baissent'} avant NY`;
  let frequencies = 'Fréquences comparables indisponibles à cette date';
  let speech = title;
  const notes: string[] = [];
  if (history) {
    const { n, through } = history;
    // The names on the left depend on the order of this list.
    const [hit, close, baseHit, baseClose] = [
      history.hit,
      history.close,
      history.baseHit,
      history.baseClose,
    ].map(journalPercent);
    // The 0,10 % is written out here, in the speech and in the level's name. It must change
    // together with the pull-back constant that sets the level in the sequence.
    frequencies = `15 min · ${action} ≥ 0,10 % dans ${hit} des cas (référence ${baseHit}) · clôture à contre-sens ${close} (référence ${baseClose}) · ${whole(n)} cas`;
    speech = `${title}. Sur ${n} séances NQ, ${hit} ont eu un ${action} d’au moins zéro virgule dix pour cent dans les quinze premières minutes. ${close} ont clôturé ces quinze minutes à contre-sens.`;
    notes.push(
      `Archive arrêtée au ${through}. Référence calculée sur les journées comparables du même échantillon.`,
    );
  }
  const levelName = `${action} de 0,10 %`;
  const text = joined([
    title,
    `Asie ${signed(asiaChange)} pts · Europe ${signed(europeChange)} pts`,
    frequencies,
    level !== undefined && `Niveau du ${levelName} · ${swingPrice(level)}`,
  ]);
  // Before the opening minute is complete, both prices are absent and the chart gets no lines.
  const lines =
    open === undefined || level === undefined
      ? undefined
      : [
          { label: 'Open NY', price: open, time: nyOpen, color: openColor },
          { label: levelName, price: level, time: nyOpen, color: levelColor },
        ];
  // An undefined level joins as an empty string, so the signature changes once the level is known.
  return {
    key: 'session-bias:ny-sequence',
    text,
    visual: visualCue({ key: '1m', label: 'Open NY' }, title, { summary: [text, ...notes], lines }),
    direction: side,
    audioSection: 'session',
    available: true,
    speech,
    signature: [title, nyOpen, level].join(':'),
  };
}

/** The arguments of the active session windows, and what Asia and Europe did before the New York opening. */
export function sessionBiasChoices(reading: SessionBiasReading | undefined): readonly SessionBiasChoice[] {
  if (!reading) return [];
  const { rows, sequence } = reading;
  return [...rows.map(windowChoice), ...(sequence ? [sequenceChoice(sequence)] : [])];
}
