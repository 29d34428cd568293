import type { BiasStrength } from '../types';
import { horizonLabels } from '../units';
import { biasStrengthLabels } from '../words';

/** For each horizon the states of its bias in which an entry is allowed; a horizon without any is absent. */
export type TradeBiasSelection = Readonly<Record<string, readonly string[]>>;

/** Why the table forbids an entry, in French. */
export interface TradeBiasRestriction {
  code: 'unavailable' | 'selection';
  message: string;
}

/** What the table reads of a bias. */
export interface TableBias {
  direction?: number;
  strength?: string;
}

/** The strengths in the order of the columns. */
export const tableStrengths: readonly BiasStrength[] = ['weak', 'normal', 'strong'];

const statesOf = (tone: string, word: string) =>
  tableStrengths.map(strength => ({
    key: `${tone}-${strength}`,
    label: `${word} ${biasStrengthLabels[strength].toLowerCase()}`,
    tone,
  }));

/** The columns of the table. */
export const tradeBiasStates: readonly { key: string; label: string; tone: string }[] = [
  ...statesOf('bull', 'Haussier'),
  { key: 'mixed', label: 'Mixte / Range', tone: 'mixed' },
  ...statesOf('bear', 'Baissier'),
];

const states = new Map(tradeBiasStates.map(state => [state.key, state]));
const frenchStrengths: Readonly<Record<string, string>> = {
  faible: 'weak',
  normale: 'normal',
  forte: 'strong',
};
const sideTones: Readonly<Record<string, string>> = { buy: 'bull', sell: 'bear' };

function stateOf({ direction, strength = '' }: TableBias = {}) {
  if (direction === 0) return states.get('mixed');
  if (direction !== 1 && direction !== -1) return undefined;
  return states.get(`${direction === 1 ? 'bull' : 'bear'}-${frenchStrengths[strength] ?? strength}`);
}

/** A selection from whatever was stored or typed. */
export function normalizeTradeBiasSelection(selection: unknown): TradeBiasSelection {
  const given = (selection ?? {}) as Record<string, unknown>;
  const entries = Object.keys(horizonLabels).map((horizon): [string, string[]] => {
    const list = given[horizon];
    return [horizon, Array.isArray(list) ? [...new Set(list.filter(key => states.has(key)))] : []];
  });
  return Object.fromEntries(entries.filter(([, list]) => list.length));
}

/** Whether some allowed combination of biases points to this side. */
export function supportsTradeBiasSignal(selection: TradeBiasSelection, side: string): boolean {
  const lists = Object.values(normalizeTradeBiasSelection(selection));
  const points = (list: readonly string[]) => list.some(key => states.get(key)!.tone === sideTones[side]);
  return lists.some(points) && lists.every(list => points(list) || list.includes('mixed'));
}

/** What the table has against an entry. `directional` also wants the biases to point to the side. */
export function tradeBiasSelectionRestriction(
  selection: TradeBiasSelection,
  side: string,
  biasFor: ((horizon: string) => TableBias | undefined) | undefined,
  { directional = false } = {},
): TradeBiasRestriction | undefined {
  const rows = Object.entries(normalizeTradeBiasSelection(selection)).map(([horizon, allowed]) => ({
    name: `Biais ${horizonLabels[horizon]}`,
    allowed,
    state: stateOf(biasFor?.(horizon)),
  }));
  const unread = rows.find(({ state }) => !state);
  if (unread)
    return { code: 'unavailable', message: `${unread.name} indisponible sur les bougies clôturées.` };
  for (const { name, allowed, state } of rows) {
    const { key, label, tone } = state!;
    if (!allowed.includes(key) || (directional && key !== 'mixed' && tone !== sideTones[side]))
      return {
        code: 'selection',
        message: `${name} · ${label}. Les cases cochées ne permettent pas cette entrée.`,
      };
  }
  if (directional && !rows.some(({ state }) => state!.tone === sideTones[side]))
    return {
      code: 'selection',
      message: 'Le signal de biais requiert au moins un horizon directionnel aligné.',
    };
  return undefined;
}
