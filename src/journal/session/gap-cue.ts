/*
 * Turns the reading of an opening gap into a cue: a written line, a spoken sentence, a description
 * and two price lines for the chart. The title, state and filled share are worked out once and
 * shared by the text and the speech, so both tell the same thing. Without a reading there is no
 * cue.
 */
import { number, tradeDayClock } from '../../shell/formats';
import { visualCue } from '../analysis/visual-cues';
import { spokenMove } from '../arguments/spoken-forms';
import { gapPercent, signed, spokenNewsTime, swingPercent, swingSpokenPercent } from '../formats';
import type { OpeningGapCue, OpeningGapReading } from './types';

/** The share of a gap that is filled: a gap that isn't never shows 100 %. */
function filledShare({ status, covered, size }: OpeningGapReading): string {
  const share = covered / size;
  // A tiny fill is told as such, so that rounding can't make it look like none at all.
  if (share > 0 && share < 0.001) return 'moins de 0,1 %';
  // An unfinished gap is held at 0.999: a share of 0.9996 is formatted from 0.999, and only the
  // filled status gives 1.
  return gapPercent(status === 'filled' ? 1 : Math.min(0.999, share));
}

function statusText({ status, inProgress, direction }: OpeningGapReading): string {
  if (status === 'filled') return 'comblé';
  // A gap is filled by a move against it, so a rising gap has a falling fill. This comes before
  // the partial case, whose wording it replaces while the fill goes on.
  if (inProgress) return `comblement ${direction > 0 ? 'baissier' : 'haussier'} en cours`;
  return status === 'partial' ? 'partiellement comblé' : 'ouvert';
}

/** Tells the opening gap and how much of it is filled, for the panel, the voice and the chart. */
export function openingGapCue(gap: OpeningGapReading | undefined): OpeningGapCue | undefined {
  if (!gap) return undefined;
  const { start, previousCloseAt, openPrice, previousClose, change, size, remaining, direction, status } =
    gap;
  const opening = gap.opening === 'ny' ? 'NY' : 'Globex';
  const title = `Gap ${direction > 0 ? 'haussier' : 'baissier'} ${opening}`;
  const share = filledShare(gap);
  const state = statusText(gap);
  // A percentage needs a positive base. A change of 50 on a close of 20000 passes 0.0025; a close
  // of zero or less leaves the points alone.
  const move = previousClose > 0 ? ` (${swingPercent(change / previousClose)})` : '';
  const closeLabel = `Clôture ${opening} ${spokenNewsTime(previousCloseAt)}`;
  const openLabel = `Ouverture ${opening} ${spokenNewsTime(start)}`;
  const prices = `${closeLabel} à ${number(previousClose)} → ${openLabel} à ${number(openPrice)}`;
  const parts = [title, `${signed(change)} pts${move}`, prices, `${state} (${share})`];
  if (status !== 'filled') parts.push(`${number(remaining)} pts restants`);
  const text = parts.join(' · ');
  const distance = spokenMove(size, previousClose, false, swingSpokenPercent);
  // Speaks the share for any partial fill, also when the state says that filling is in progress.
  const filled = status === 'partial' ? ` ${share} comblé.` : '';
  // The key rests on the opening time alone, so it stays the same while the gap fills.
  return {
    key: `opening-gap:${start}`,
    text,
    prices,
    speech: `${title} de ${distance} entre la clôture précédente et l’ouverture. ${state}.${filled}`,
    description: `Clôture précédente le ${tradeDayClock(previousCloseAt)} NY. Ouverture le ${tradeDayClock(start)} NY. Le gap est l’écart entre ces deux prix. Le comblement mesure le retour vers la clôture.`,
    audioSection: 'session',
    visual: visualCue({ key: '1m', label: 'Ouvertures de séance' }, title, {
      summary: [text],
      lines: [
        { label: openLabel, price: openPrice, time: start },
        { label: closeLabel, price: previousClose, time: start },
      ],
    }),
  };
}
