/*
 * Words a unit's recent reversal or exhausted trend as a journal argument and picks the one that
 * stands for a whole horizon. The picker filters and ranks the units, then hands the winner's row
 * together with the very reading it won by to the argument builder, so the caption, the speech and
 * the picture describe the same event.
 */
import { number } from '../../shell/formats';
import type { ReversalContext } from '../readings/reversal-context';
import type { ChartChoice, ConsensusUnit, JournalRow, RecentReading } from '../types';
import { chartChoice, visualCue } from './visual-cues';

/** The recent reversal or exhaustion of a unit as an argument; a plain trend is none. */
export function recentArgument(
  row: JournalRow | undefined,
  context: ReversalContext | undefined = row?.formingReversal ?? row?.recentContext,
): ChartChoice | undefined {
  if (!row || !context || context.kind === 'trend') return undefined;
  const { kind, active, reversal = 0, level = 0, bar: candle, exhausted } = context;
  if (kind === 'exhausted') {
    const label = `Épuisement de la tendance ${context.direction > 0 ? 'haussière' : 'baissière'}`;
    const evidence = 'Déplacement prolongé des dernières bougies';
    const text = `${label} · ${evidence}`;
    // No direction is passed, so it stays 0: an exhausted trend is shown and spoken but takes no
    // side.
    const choice = chartChoice('reversal', text, visualCue(row, text, { candle }));
    return { ...choice, speech: `${label}. ${evidence}` };
  }
  const side = reversal > 0 ? 'haussier' : 'baissier';
  const label = `Retournement ${side} ${active ? 'confirmé en clôture' : 'en formation'}`;
  const evidence = `${active ? 'Cassure clôturée' : 'Cassure à confirmer'} à ${number(level)}`;
  const text = `${label} · ${evidence}${exhausted ? ' · après épuisement' : ''}`;
  const line = {
    price: level,
    label: 'Seuil du retournement',
    color: reversal > 0 ? '#91e2b6' : '#ff9eab',
  };
  const visual = visualCue(row, text, { candle, lines: [line] });
  // A reversal still forming keeps 0 as its direction although its text names a side; only an
  // active one passes its sign on.
  return { ...chartChoice('reversal', text, visual, active ? reversal : 0), speech: `${label}. ${evidence}` };
}

/** The strongest recent reversal among the units of a horizon; an exhausted trend only where none turns. */
export function strongestRecent(units: readonly ConsensusUnit[]): RecentReading | undefined {
  const eligible = units.filter(
    ({ baseWeight, direction, reversal, row }) =>
      baseWeight > 0 &&
      Number.isFinite(direction) &&
      (reversal || row?.formingReversal || row?.recentContext?.kind === 'exhausted'),
  );
  const turning = eligible.filter(({ reversal, row }) => reversal || row?.formingReversal);
  // A unit with its own `reversal` counts double: at weight 20 it scores 40 and beats a forming
  // one at 30. Equal scores keep the order of the units.
  const scoreOf = ({ weight, reversal }: ConsensusUnit) => (reversal ? 2 * weight : weight);
  const [strongest] = (turning.length ? turning : eligible).toSorted((a, b) => scoreOf(b) - scoreOf(a));
  const context = strongest?.reversal ?? strongest?.row?.formingReversal ?? strongest?.row?.recentContext;
  if (!context) return undefined;
  const { key, label, row } = strongest;
  return { ...context, key, label, argument: recentArgument(row, context) };
}
