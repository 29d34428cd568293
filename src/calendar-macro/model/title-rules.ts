import type { FxIndicatorRule } from '../fxmacro/series/indicator-rules';

const words = (list: string) => new RegExp(`\\b(${list})\\b`, 'i');

const rules: [RegExp, FxIndicatorRule][] = [
  [
    words('(interest|cash|bank|refinancing|funds|policy|overnight|loan prime) rate|rate decision'),
    { key: 'rates', polarity: -1, floor: 0.25 },
  ],
  [
    words('cpi|ppi|hicp|rpi|inflation|(consumer|producer) prices?|pce price|core pce'),
    { key: 'inflation', polarity: -1, floor: 0.2 },
  ],
  [
    words('unemployment rate|(jobless|unemployment) claims|claimant count change'),
    { key: 'jobs', polarity: -1, floor: 0.2 },
  ],
  [
    words('employment (change|situation)|payrolls?|non-?farm employment|job openings'),
    { key: 'jobs', polarity: 1, floor: 50_000 },
  ],
  [
    words(
      'gdp|gross domestic product|retail sales|(industrial|manufacturing) production|(durable goods|factory) orders|' +
        '(personal|consumer) spending|pmi|ism (manufacturing|services)|consumer (confidence|sentiment)|' +
        'business confidence|ifo business climate|zew economic sentiment',
    ),
    { key: 'growth', polarity: 1, floor: 1 },
  ],
];

const component = words('prices|employment|orders|deliveries');
const headline = words('pmi|ism (manufacturing|services) index');
const edition = /\b(flash|prelim|preliminary|final|revised|advance|(second|third) estimate)\b/g;

/** What a publication of this title says about equities; nothing for one that isn't known. */
export const titleRule = (title: string): FxIndicatorRule | undefined =>
  rules.find(([pattern]) => pattern.test(title))?.[1];

/** The purchasing managers' index itself, whose level of 50 means something. */
export const headlinePmi = (title: string): boolean => headline.test(title) && !component.test(title);

/** A part of a purchasing managers' survey. */
export const isPmiComponent = (title: string): boolean => /pmi|ism/i.test(title) && component.test(title);

/** The same for the flash, the preliminary and the final reading of one indicator. */
export const seriesKey = (title: string): string =>
  title.normalize('NFKC').toLowerCase().replace(edition, '').replace(/\s+/g, ' ').trim();
