import { makeElement } from '../../shell/make-element';
import { technicalFactors } from '../analysis/bias-weights';
import { sessionBiasFields } from '../session/window-bias';
import type { NewsWeights, ReversalSettings } from '../types';

/** A number that the trader may set. */
export interface WeightField {
  name: string;
  label: string;
  min: number;
  max: number;
  step: number;
}

const percentage = (name: string, label: string): WeightField => ({ name, label, min: 0, max: 100, step: 1 });
const points = (name: string, label: string): WeightField => ({ name, label, min: 0, max: 50, step: 1 });

/** The share of a unit in its horizon. */
export const unitField = percentage;

/** The shares of the technical factors. */
export const technicalFields: readonly WeightField[] = technicalFactors.map(([key, label]) =>
  percentage(key, label),
);

/** The most points of each session window. */
export const sessionFields: readonly WeightField[] = sessionBiasFields.map(name => points(name, name));

const newsLabels: Readonly<Record<Exclude<keyof NewsWeights, 'enabled'>, string>> = {
  majorMacro: 'Annonces macro majeures (CPI, PPI, NFP, Fed, PCE)',
  otherMacro: 'Autres publications macro',
  topEarnings: 'Résultats des 10 principaux poids du Nasdaq-100',
  otherEarnings: 'Autres résultats du Nasdaq-100',
  analyst: 'Révisions d’analystes · Upgrade / Downgrade',
  headlines: 'Autres manchettes selon leur importance',
  maxAdjustment: 'Plafond cumulé des nouvelles',
};

/** The most points of each kind of news, and of all together. */
export const newsFields: readonly WeightField[] = Object.entries(newsLabels).map(([name, label]) =>
  points(name, label),
);

/** What makes a reversal, and how much it counts. */
export const reversalFields: readonly (WeightField & {
  name: Exclude<keyof ReversalSettings, 'enabled' | 'maxMinutes'>;
})[] = [
  { name: 'multiplier', label: 'Multiplicateur du poids', min: 1, max: 5, step: 0.25 },
  { name: 'bodyPercent', label: 'Corps minimal de la bougie (%)', min: 25, max: 100, step: 1 },
  { name: 'rangeRatio', label: 'Ratio de volatilité minimal', min: 1, max: 5, step: 0.05 },
  { name: 'volumeRatio', label: 'Ratio de volume minimal', min: 1, max: 5, step: 0.05 },
];

/** Shows the numbers of a group in its fields. What the trader types goes to `take`; an empty field is NaN. */
export function drawFields(
  container: HTMLElement,
  fields: readonly WeightField[],
  values: Readonly<Record<string, number>>,
  take: (name: string, value: number) => void,
): void {
  const page = container.ownerDocument;
  const labels = fields.map(({ name, label, min, max, step }) => {
    const value = values[name];
    const input = makeElement(page, 'input', {
      type: 'number',
      required: true,
      min: String(min),
      max: String(max),
      step: String(step),
      value: Number.isFinite(value) ? String(value) : '',
    });
    input.addEventListener('input', () => take(name, input.valueAsNumber));
    return makeElement(page, 'label', {}, makeElement(page, 'span', {}, label), input);
  });
  container.replaceChildren(...labels);
}
