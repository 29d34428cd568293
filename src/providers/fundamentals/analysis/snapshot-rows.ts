/*
 * Turns a provider's ready-made ratios into rows of the analysis, each with a label, a formatted
 * value, an explanation and a comparison with the peers. Three tables of rules hold the wording,
 * and rowsOf applies one table to a company. It reads the company's value and the peers' values
 * through the same function, so both sides follow the same exclusions. snapshotRows covers growth
 * and profit, valuationRows what the market pays.
 */
import { formatFundamental, fundamentalValue } from '../reading';
import type { FundamentalsRecord } from '../record';
import { type PeerGroups, ratioComparisons } from './comparison';
import type { AnalysisGroupKey, PlacedRow } from './types';
import { figure, type Meanings, meanings, perHundred } from './wording';

/**
 * The explanation gets the raw value, not its formatted text, so each rule scales it as needed.
 * The meanings are ordered: above the peers first, below them second.
 */
type Rule = [key: string, label: string, explain: (value: number) => string, meanings: Meanings];

/** What a ratio is divided by, where that may be negative. */
const denominators: Record<string, string> = {
  roe: 'equity',
  roa: 'assets',
  priceBook: 'equity',
  evEbitda: 'ebitda',
};

/**
 * A ratio is dropped when its denominator is zero or negative, since the sign would mislead: a
 * loss of 10 on equity of -50 gives a return of +20 %. A key without an entry in the table, or a
 * record that lacks the denominator, passes this test and goes on to the normal reading.
 */
const snapshotValue = (record: FundamentalsRecord, key: string) =>
  record.values[denominators[key]] <= 0 ? undefined : fundamentalValue(record, key).value;

/**
 * These explanations ignore the value, because the sentence holds for a rise and for a fall alike.
 */
const growthRules: Rule[] = [
  [
    'revenueGrowth',
    'Croissance du chiffre d’affaires sur un an',
    () =>
      'Ce pourcentage mesure l’évolution des ventes par rapport à la période comparable de l’année précédente.',
    meanings.growth,
  ],
  [
    'earningsGrowth',
    'Croissance des bénéfices sur un an',
    () =>
      'Ce pourcentage mesure l’évolution des bénéfices. Le niveau de départ compte : une faible base peut produire une forte variation.',
    meanings.growth,
  ],
];

/**
 * The values are fractions: 0.12 reads as a gain of 12 $ on 100 $, and -0.05 as a loss of 5 $. The
 * wording helper picks the verb by the sign.
 */
const profitRules: Rule[] = [
  [
    'profitMargin',
    'Marge nette',
    value => perHundred(value, 'de ventes, après toutes les charges et impôts'),
    meanings.margin,
  ],
  [
    'operatingMargin',
    'Marge opérationnelle',
    value => perHundred(value, 'de ventes, après les coûts de l’activité'),
    meanings.margin,
  ],
  [
    'roe',
    'ROE · rendement des capitaux propres',
    value => perHundred(value, 'de capitaux propres'),
    meanings.returns,
  ],
  ['roa', 'ROA · rendement de l’actif', value => perHundred(value, 'd’actifs'), meanings.returns],
];

/**
 * Both sentences stay neutral on purpose of the comparison: a higher multiple is worded as a
 * higher price, not as a better or worse company.
 */
const paidFor = (base: string): Meanings => [
  `Le marché paie davantage par dollar ${base}. Comparer la croissance et les risques.`,
  `Le marché paie moins par dollar ${base}. Comparer la croissance et les risques.`,
];

/**
 * The multiples go into their sentences as they are, while the dividend yield is a fraction and is
 * scaled first: 0.025 becomes 2.5 $ for 100 $ invested.
 */
const valuationMetrics: Rule[] = [
  [
    'pe',
    'P/E · cours / bénéfice sur 12 mois',
    value =>
      `Au cours du relevé, l’action se paie ${figure(value)} $ pour chaque dollar de bénéfice par action des 12 derniers mois.`,
    paidFor('de bénéfice réalisé'),
  ],
  [
    'forwardPE',
    'P/E prévisionnel',
    value =>
      `Le cours représente ${figure(value)} $ pour chaque dollar de bénéfice par action estimé. Si les prévisions changent, ce ratio peut aussi changer.`,
    paidFor('de bénéfice estimé'),
  ],
  [
    'peg',
    'PEG · P/E ajusté à la croissance',
    () =>
      'Le PEG rapporte le P/E au taux de croissance des bénéfices attendu. Vérifier la période et l’estimation utilisées par le fournisseur.',
    [
      'Le P/E est plus élevé par unité de croissance attendue selon le fournisseur.',
      'Le P/E est moins élevé par unité de croissance attendue selon le fournisseur.',
    ],
  ],
  [
    'evEbitda',
    'EV / EBITDA',
    value =>
      `La valeur de l’entreprise, qui tient compte de sa dette et de sa trésorerie, représente ${figure(value)} fois le résultat avant intérêts, impôts et amortissements indiqué.`,
    paidFor('de résultat avant intérêts, impôts et amortissements'),
  ],
  [
    'priceSales',
    'Prix / ventes sur 12 mois',
    value =>
      `La valeur boursière représente ${figure(value)} $ pour 1 $ de ventes sur les 12 derniers mois. La marge montre quelle part de ces ventes se transforme en bénéfice.`,
    paidFor('de ventes'),
  ],
  [
    'priceBook',
    'Prix / valeur comptable',
    value =>
      `La valeur boursière représente ${figure(value)} $ pour 1 $ de capitaux propres comptables, soit la part des actifs restante après déduction du passif.`,
    paidFor('de capitaux propres comptables'),
  ],
  [
    'dividendYield',
    'Rendement du dividende',
    value =>
      `Pour 100 $ investis au cours du relevé, le dividende annuel indiqué représente environ ${figure(value * 100)} $. Le dividende peut être modifié.`,
    [
      'Le dividende indiqué représente une plus grande part du cours.',
      'Le dividende indiqué représente une plus petite part du cours.',
    ],
  ],
];

/**
 * Keeps the order of the rules. One basis text is shared by all rows of a call, and a rule without
 * a usable value leaves no row, not an empty one.
 */
function rowsOf(
  rules: readonly Rule[],
  group: AnalysisGroupKey,
  basis: string,
  groups: PeerGroups,
): PlacedRow[] {
  const isValuation = group === 'valuation';
  return rules.flatMap(([key, label, explain, meanings]) => {
    const value = snapshotValue(groups.subject, key);
    if (value === undefined) return [];
    // The yield is a fraction, so its gap to the median is given in percentage points, while the
    // other valuation ratios compare as multiples. Outside valuation no format is passed, and the
    // default of ratioComparisons for the percent style applies.
    const peers = ratioComparisons(groups, value, {
      // The denominator test applies to peers too, which keeps a ratio on negative equity out of
      // the median.
      read: ({ record }) => snapshotValue(record, key),
      style: isValuation && key !== 'dividendYield' ? 'multiple' : 'percent',
      format: isValuation ? one => formatFundamental(key, one) : undefined,
      meanings,
    });
    // Only a negative value sets a direction. A positive ratio stays at 0, so no row made here
    // speaks for the company.
    return {
      group,
      label,
      value: formatFundamental(key, value),
      basis,
      interpretation: explain(value),
      direction: value < 0 ? -1 : 0,
      peers,
    };
  });
}

/** Growth and profit from the provider's ratios, for a company without annual reports. */
export function snapshotRows(groups: PeerGroups): PlacedRow[] {
  const { latestQuarter } = groups.subject;
  const basis = latestQuarter
    ? `Relevé fournisseur · période de référence ${latestQuarter}`
    : 'Relevé fournisseur';
  // Growth rows come before profit rows, and both carry the same reference period.
  return [...rowsOf(growthRules, 'growth', basis, groups), ...rowsOf(profitRules, 'profit', basis, groups)];
}

/** What the market pays for the company. */
export const valuationRows = (groups: PeerGroups): PlacedRow[] =>
  rowsOf(valuationMetrics, 'valuation', 'Relevé de valorisation du fournisseur', groups);
