import type { CandleFilter, CandleFilterName } from '../run/types';

/** How a candle filter is offered. One without a `measure` is a ratio. */
export interface CandleFilterView {
  name: CandleFilterName;
  title: string;
  threshold: number;
  min: number | null;
  measure?: CandleFilter['measure'];
  hint: string;
}

/** The filters, in the order of the form and of the results. */
export const candleFilters: readonly CandleFilterView[] = [
  {
    name: 'volatility',
    title: 'Volatility Ratio',
    threshold: 1.5,
    min: 0,
    hint: 'Amplitude de la bougie sélectionnée divisée par l’amplitude moyenne des 50 bougies clôturées qui la précèdent.',
  },
  {
    name: 'range',
    title: 'Volatilité (haut − bas)',
    threshold: 0,
    min: 0,
    measure: 'points',
    hint: 'Amplitude de la bougie sélectionnée. En pourcentage, elle est rapportée au prix d’ouverture.',
  },
  {
    name: 'change',
    title: 'Variation depuis l’ouverture',
    threshold: 0,
    min: null,
    measure: 'points',
    hint: 'Écart signé entre l’ouverture et le dernier prix connu de la bougie sélectionnée. En pourcentage, il est rapporté au prix d’ouverture.',
  },
  {
    name: 'lastRange',
    title: 'Last vs Range',
    threshold: 50,
    min: null,
    measure: 'percent',
    hint: 'Position du prix au signal dans le range de la bougie sélectionnée. 0 % correspond au bas et 100 % au haut. En points, l’écart se mesure depuis le bas.',
  },
];

/** The candles that a filter or an exit rule can read. */
export const candleStages = [
  ['previous', 'Dernière bougie clôturée'],
  ['current', 'Bougie en cours'],
] as const;

/** The names of the fields that a filter's box switches on. */
export const candleFilterFields = ({ name, measure }: CandleFilterView): string[] =>
  ['Frame', 'Bar', 'Comparison', 'Threshold', ...(measure ? ['Measure'] : [])].map(field => name + field);
