import { conditionTypes } from './rule-types';
import type { AlertCondition, ConditionField, ConditionType } from './types';

/** The families of conditions, in the order of the menus. */
export const conditionFamilies: readonly (readonly [id: string, label: string])[] = [
  ['price', 'Prix et bougies'],
  ['averages', 'Moyennes mobiles · SMA / EMA'],
  ['activity', 'Volume et volatilité'],
  ['levels', 'Niveaux et zones'],
  ['structure', 'Structure et liquidité'],
  ['trend', 'Tendance et canaux'],
  ['patterns', 'Figures et chandeliers'],
  ['oscillators', 'RSI et oscillateurs'],
];

/** Conditions that only alerts, entry filters and the chart strategy know. */
const ownTypes: readonly ConditionType[] = [
  {
    key: 'price-level',
    label: 'Clôture au-dessus / sous un prix',
    family: 'price',
    fields: ['threshold', 'direction'],
    indicator: 'levels',
    defaults: { threshold: 0 },
    bounds: { min: 0 },
  },
  {
    key: 'price-side',
    label: 'Clôture au-dessus / sous une SMA ou EMA',
    family: 'averages',
    fields: ['family', 'length', 'direction'],
  },
  {
    key: 'rsi-zone',
    label: 'RSI · surachat / survente',
    family: 'oscillators',
    fields: ['length', 'threshold', 'comparison'],
    indicator: 'rsi',
    defaults: { length: 14, threshold: 70 },
    bounds: { min: 0, max: 100 },
  },
  {
    key: 'volatility',
    label: 'Ratio volatilité · 50 précédentes',
    family: 'activity',
    fields: ['threshold', 'comparison'],
    indicator: 'volatility',
    defaults: { threshold: 1.5 },
    bounds: { min: 0 },
  },
  {
    key: 'range',
    label: 'Volatilité (haut − bas)',
    family: 'activity',
    fields: ['threshold', 'comparison', 'measure'],
    indicator: 'volatility',
    defaults: { threshold: 0 },
    bounds: { min: 0 },
  },
  {
    key: 'change',
    label: 'Variation (clôture − ouverture)',
    family: 'price',
    fields: ['threshold', 'comparison', 'measure'],
    indicator: 'levels',
    defaults: { threshold: 0 },
  },
  {
    key: 'support-break',
    label: 'Cassure Support / Résistance',
    family: 'levels',
    fields: ['length', 'threshold', 'direction'],
    indicator: 'support',
    countsTests: true,
    defaults: { length: 2, threshold: 10 },
  },
  {
    key: 'rsi-divergence',
    label: 'Divergence RSI / prix',
    family: 'oscillators',
    fields: ['divergence', 'direction'],
    indicator: 'rsi',
  },
  {
    key: 'candlestick',
    label: 'Chandelier japonais · figure confirmée',
    family: 'patterns',
    fields: ['candlePattern', 'direction'],
    indicator: 'candlesticks',
    neutral: true,
  },
];

/** The types of `AlertCondition`, in the order of the menus. Same-slot volumes exist in backtests only. */
export const alertConditionTypes: readonly ConditionType[] = [
  ...conditionTypes.filter(({ key }) => key !== 'same-slot-volume'),
  ...ownTypes,
];

/** Key and label of the types of `AlertCondition`. */
export const alertConditionChoices: readonly (readonly [key: string, label: string])[] =
  alertConditionTypes.map(({ key, label }) => [key, label]);

const typesByKey = new Map([...conditionTypes, ...ownTypes].map(type => [type.key, type]));

/** The record of a condition type. */
export function conditionType(key: string): ConditionType | undefined {
  return typesByKey.get(key);
}

/** The family of a condition type. */
export function conditionFamily(key: string): string {
  return typesByKey.get(key)?.family ?? 'price';
}

/** What a candle can signal by itself. */
export const barSignals: readonly {
  key: string;
  label: string;
  fields: readonly ConditionField[];
  side: 1 | -1;
}[] = [
  { key: 'bullish-bar', label: 'Bougie haussière', fields: ['threshold', 'measure'], side: 1 },
  { key: 'new-high', label: 'Nouveau high', fields: ['length'], side: 1 },
  { key: 'new-low', label: 'Nouveau low', fields: ['length'], side: -1 },
  { key: 'cross-up-open', label: 'Croisement haussier de l’open', fields: [], side: 1 },
  { key: 'cross-down-open', label: 'Croisement baissier de l’open', fields: [], side: -1 },
];

/** The fields that a condition has beside its type and unit; those of a candle's signal depend on the signal. */
export function conditionFields({ type, signal }: Pick<AlertCondition, 'type' | 'signal'>): ConditionField[] {
  const fields = [...(typesByKey.get(type)?.fields ?? [])];
  if (fields.includes('signal')) fields.push(...(barSignals.find(({ key }) => key === signal)?.fields ?? []));
  return fields;
}

/** The indicator families that a condition belongs to, in the alert log and on the chart. */
export function conditionIndicators(condition: AlertCondition): string[] {
  const type = typesByKey.get(condition.type);
  if (!type || type.indicator) return [type?.indicator ?? 'levels'];
  const averages = [
    condition.family,
    ...(type.fields.includes('otherFamily') ? [condition.otherFamily] : []),
  ];
  return [...new Set(averages.map(family => (family === 'EMA' ? 'ema' : 'sma')))];
}

/** The side that a condition speaks for: 1 bullish, -1 bearish, 0 neither. */
export function conditionDirection(condition: AlertCondition): number {
  const { type, direction = 0, structure = '', signal, comparison, threshold = 0 } = condition;
  const { fields = [], side = 0 } = typesByKey.get(type) ?? {};
  if (fields.includes('direction')) return Math.sign(direction);
  if (type === 'structure') return structure.startsWith('H') ? 1 : -1;
  if (type === 'signal') return barSignals.find(({ key }) => key === signal)?.side ?? 1;
  if (type === 'change' && comparison === 'maximum') return threshold < 0 ? -1 : 0;
  if (type === 'change') return threshold > 0 ? 1 : 0;
  return side;
}
