import { perfectSmaLabels } from '../../market-time/indicators/average-trend';
import {
  emaDefinitions,
  emaPairs,
  emaPriceTypes,
  smaDefinitions,
  smaPairs,
} from '../../market-time/indicators/averages';
import { bollingerTypes } from '../../market-time/indicators/oscillators';
import { fibonacci, fibonacciTypes } from '../../market-time/levels/fibonacci';
import { chartPatterns } from '../../market-time/structure/patterns';
import { aggregateDayFrames, rollingAlertFrames } from '../../market-time/time/frames';
import { fibLabel } from '../../shell/formats';

/** The trader's choices: scope, alert type, wanted or not. A missing pair has its default. */
export type AlertChoices = Record<string, Record<string, boolean> | undefined>;

const priceTypes = ['Nouveau high', 'Nouveau low', 'Open ↑', 'Open ↓'];
const scopesOnAtFirst = ['1 j', '4 h', '2 h', '1 h'];

/** Whether an alert type is chosen for a scope. */
export function isAlertChosen(choices: AlertChoices, scope: string, type: string): boolean {
  return choices[scope]?.[type] ?? (priceTypes.includes(type) && scopesOnAtFirst.includes(scope));
}

/** The choices with one of them set; the same record when it already was. */
export function withAlertChoice(
  choices: AlertChoices,
  scope: string,
  type: string,
  wanted: boolean,
): AlertChoices {
  if (choices[scope]?.[type] === wanted) return choices;
  return { ...choices, [scope]: { ...choices[scope], [type]: wanted } };
}

/** Reads stored choices. Older ones tell the directions of a price crossing an average apart: either counts. */
export function readAlertChoices(stored: unknown): AlertChoices {
  const choices: AlertChoices = {};
  if (!stored || typeof stored !== 'object') return choices;
  for (const [scope, types] of Object.entries(stored)) {
    if (!types || typeof types !== 'object') continue;
    const read: Record<string, boolean> = {};
    for (const [type, wanted] of Object.entries(types)) if (typeof wanted === 'boolean') read[type] = wanted;
    for (const type of emaPriceTypes) {
      const either = [`${type} ↑`, `${type} ↓`].filter(old => old in read);
      if (either.length) read[type] ??= either.some(old => read[old]);
      for (const old of either) delete read[old];
    }
    choices[scope] = read;
  }
  return choices;
}

/** An alert type that the trader can choose. */
export interface AlertTypeChoice {
  type: string;
  label: string;
  /** Its indicator family, when its name doesn't tell. */
  indicator?: string;
}

/** The choices of one container of the dialog. */
export interface AlertTypeGroup {
  container: string;
  choices: AlertTypeChoice[];
  /** The rolling and multi-day windows raise these too. */
  ofWindows?: true;
}

const named = (types: readonly string[]) => types.map(type => ({ type, label: type }));
const pairs = (all: typeof smaPairs) =>
  all.flatMap(({ kind, label, alertTypes }) =>
    (['Bull', 'Bear'] as const).map(side => ({
      type: alertTypes[side],
      label: `${kind} ${label} · ${side}`,
    })),
  );

/** Every alert type that a bar unit can raise, in the order of the dialog. */
export const alertTypeGroups: readonly AlertTypeGroup[] = [
  {
    container: 'alert-price-types',
    choices: ['New High', 'New Low', 'Crossing Up Open', 'Crossing Down Open'].map((label, i) => ({
      type: priceTypes[i],
      label,
    })),
    ofWindows: true,
  },
  {
    container: 'alert-indicator-types',
    choices: [
      { type: 'Volume anormal', label: 'Volume ratio' },
      { type: 'Volatilité anormale', label: 'Volatility ratio' },
      { type: 'RSI', label: 'RSI · Surachat / Survente' },
    ],
  },
  { container: 'alert-sma-types', choices: named(smaDefinitions.map(([, , label]) => `SMA ${label}`)) },
  {
    container: 'alert-ema-price-types',
    choices: emaDefinitions.map(({ label }, i) => ({ type: emaPriceTypes[i], label: `EMA ${label}` })),
  },
  { container: 'alert-bollinger-types', choices: named(Object.values(bollingerTypes)) },
  { container: 'alert-sma-pairs', choices: pairs(smaPairs) },
  { container: 'alert-ema-pairs', choices: pairs(emaPairs) },
  { container: 'alert-sma-trends', choices: named(Object.values(perfectSmaLabels)) },
  { container: 'alert-pattern-types', choices: named(chartPatterns.map(({ name }) => name)) },
  {
    container: 'alert-fibonacci-types',
    choices: fibonacciTypes.map((type, i) => ({
      type,
      label: `${fibLabel(fibonacci[i] * 100)} % ↑ / ↓`,
      indicator: 'fibonacci',
    })),
    ofWindows: true,
  },
];

const windowScopes = new Set([...rollingAlertFrames, ...aggregateDayFrames].map(({ label }) => label));

/** Whether a scope is a window that slides or spans days: only some alerts exist there. */
export function isWindowScope(scope: string): boolean {
  return windowScopes.has(scope);
}
