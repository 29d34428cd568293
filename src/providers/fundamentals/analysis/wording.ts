import { decimal } from '../../../shell/formats';

/** A figure with at most two decimals. */
export const figure = decimal({ maximumFractionDigits: 2 });

/** The same with a sign except for zero. */
export const signedFigure = decimal({ maximumFractionDigits: 2, signDisplay: 'exceptZero' });

/** A fraction in per cent. */
export const share = (fraction: number): string => `${figure(fraction * 100)} %`;

/** A multiple: 1,5×. */
export const times = (value: number): string => `${figure(value)}×`;

/** The difference of two fractions. */
export const sharePoints = (change: number): string => `${signedFigure(change * 100)} pts de %`;

/** An amount in its own currency: 1,2 G USD. */
export function amount(value: number, currency = 'devise non fournie'): string {
  const power = [4, 3, 2, 1].find(one => Math.abs(value) >= 1000 ** one);
  return power
    ? `${figure(value / 1000 ** power)} ${' kMGT'[power]} ${currency}`
    : `${figure(value)} ${currency}`;
}

/** What a margin or a return leaves of 100 dollars. */
export const perHundred = (fraction: number, base: string): string =>
  `Sur 100 $ ${base}, l’entreprise ${fraction < 0 ? 'perd' : 'dégage'} ${figure(Math.abs(fraction) * 100)} $.`;

/** What it means to stand above, and below, the peers. */
export type Meanings = readonly [above: string, below: string];

/** The meanings that fiscal years and snapshots have in common. */
export const meanings = {
  growth: [
    'La hausse est plus forte ou le recul est moindre.',
    'La hausse est moins forte ou le recul est plus marqué.',
  ],
  margin: [
    'Elle conserve une plus grande part de chaque dollar de ventes.',
    'Elle conserve une plus petite part de chaque dollar de ventes.',
  ],
  returns: [
    'Elle dégage davantage de résultat pour la même base comptable.',
    'Elle dégage moins de résultat pour la même base comptable.',
  ],
} as const;
