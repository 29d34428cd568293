/*
 * Turns the latest fiscal year of a company into rows of the analysis by running it through one
 * table of rules. A rule reads a figure, and where that is finite the row takes its formatted
 * value, explanation, direction and change from the rule's other functions. Readers work on a
 * whole fiscal year, so the same one can serve the company, its prior year and each peer. The
 * builders for growth, margins and returns keep related rules alike, and the table's order carries
 * over to the rows.
 */
import { growthOf, marginOf } from '../fiscal';
import { type PeerGroups, ratioComparisons, type Yardstick } from './comparison';
import { cashFree, changeOf, currentRatio, type FiscalYear, leverage, returnOn } from './fiscal-years';
import type { AnalysisGroupKey, PlacedRow } from './types';
import {
  amount,
  figure,
  type Meanings,
  meanings,
  perHundred,
  share,
  sharePoints,
  signedFigure,
  times,
} from './wording';

/**
 * Takes the year and not the bare report, because growth needs the prior report too.
 */
type Reader = (year: FiscalYear) => number | undefined;

/** One row of a fiscal year; there is none where `read` finds no figure. */
interface AnnualRule {
  group: AnalysisGroupKey;
  label: string;
  read: Reader;
  format(value: number, currency?: string): string;
  explain(value: number, year: FiscalYear): string;
  /**
   * Only the sign is kept: 1 for good, -1 for bad, 0 for neutral, which is also the result when
   * there is no direction.
   */
  direction?(value: number, year: FiscalYear): number | undefined;
  change?(year: FiscalYear): string | undefined;
  /** The figure that is set against the peers. */
  against?: [read: Reader, style: Yardstick['style'], meanings: Meanings];
}

/**
 * Flags a negative figure without praising a positive one: -0.2 gives -1 in the row, 0.3 gives 0.
 */
const badBelowZero = (value: number) => Math.min(value, 0);

/** How much a figure of the report has changed within the year. */
const yearly = (read: Reader, year: FiscalYear) =>
  changeOf(read(year), year.prior && read({ report: year.prior }));

function variation(word: string, read: Reader, year: FiscalYear): string | undefined {
  // The difference is in the figure's own unit: a margin going from 0.20 to 0.25 changes by 0.05,
  // which is written in points. The prior year is named only when a change was found.
  const change = yearly(read, year);
  return change === undefined ? undefined : `${word} ${sharePoints(change)} vs ${year.prior!.period}`;
}

/** A growth rate says nothing from a loss. */
function lossTrend({ report: { eps = 0 }, prior }: FiscalYear): string | undefined {
  // NaN makes each comparison below false, so without an earlier EPS no trend is claimed.
  const before = prior?.eps ?? Number.NaN;
  if (before < 0 && eps > 0) return 'Retour à un BPA positif.';
  // Only a loss after a loss or after zero goes on: -2 to -1 is reduced, 0 to -1 is deepened. From
  // -1 to 0 there is no sentence here, and the caller falls back to its general one.
  if (!(eps < 0 && before <= 0)) return undefined;
  if (eps === before) return 'Perte par action stable.';
  return eps > before ? 'Perte par action réduite.' : 'Perte par action accrue.';
}

/**
 * The row shows the figure itself, but the peers are compared on its growth rate, as amounts of
 * companies of different size would say little.
 */
function growthRule(key: 'revenue' | 'eps', label: string, meaning: string): AnnualRule {
  const read: Reader = ({ report }) => report[key];
  const rate: Reader = ({ report, prior }) => growthOf(report[key], prior?.[key]);
  function trend(year: FiscalYear): string {
    const growth = rate(year);
    // A rate exists only against a usable base. From 2 to 1 it is -0.5, written as -50 %.
    if (growth !== undefined)
      return `Variation annuelle ${signedFigure(growth * 100)} % par rapport à ${year.prior!.period}.`;
    return (
      (key === 'eps' && lossTrend(year)) || 'La variation annuelle exige une base comparable et positive.'
    );
  }
  return {
    group: 'growth',
    label,
    read,
    format: amount,
    explain: (_, year) => `${meaning} ${trend(year)}`,
    // EPS follows the plain difference, because a loss allows no rate: from -2 to -1 the
    // difference is 1, so the direction is good. Revenue without a rate stays neutral.
    direction: (_, year) => (key === 'eps' ? yearly(read, year) : rate(year)),
    against: [rate, 'percent', meanings.growth],
  };
}

function marginRule(
  key: 'grossProfit' | 'operatingIncome' | 'netIncome',
  label: string,
  layer: string,
): AnnualRule {
  // A year without revenue or without this profit figure has no margin, and so no row.
  const read: Reader = ({ report }) => marginOf(report[key], report.revenue);
  return {
    group: 'profit',
    label,
    read,
    format: share,
    explain: value => `${perHundred(value, 'de ventes')} Ce montant est calculé ${layer}.`,
    // A negative margin is bad even when it improves: -0.10 after -0.20 still gives -1. A margin
    // of zero or more follows its change, and is neutral without a prior one.
    direction: (value, year) => (value < 0 ? value : yearly(read, year)),
    change: year => variation('Variation', read, year),
    against: [read, 'percent', meanings.margin],
  };
}

function returnRule(balance: 'equity' | 'assets', label: string, base: string): AnnualRule {
  // The year is passed whole, since the average balance needs two closings; the explanation tells
  // the reader so.
  const read: Reader = year => returnOn(balance, year);
  return {
    group: 'profit',
    label,
    read,
    format: share,
    explain: value => `${perHundred(value, base)} Les soldes moyens proviennent de deux clôtures annuelles.`,
    direction: badBelowZero,
    against: [read, 'percent', meanings.returns],
  };
}

/**
 * Free cash flow as a part of sales, which makes companies of different size comparable; the row
 * itself shows the amount.
 */
const cashShare: Reader = ({ report }) => marginOf(cashFree(report), report.revenue);

/**
 * Rows come out in this order, and grouping by a filter later keeps it within each group.
 */
const rules: AnnualRule[] = [
  growthRule(
    'revenue',
    'Chiffre d’affaires',
    'Le chiffre d’affaires correspond aux ventes, avant déduction des coûts.',
  ),
  growthRule(
    'eps',
    'Bénéfice par action · BPA',
    'Le BPA indique combien l’entreprise a gagné ou perdu par action.',
  ),
  marginRule('grossProfit', 'Marge brute', 'après le coût des biens ou services vendus'),
  marginRule(
    'operatingIncome',
    'Marge opérationnelle',
    'après les coûts liés à l’activité, avant intérêts et impôts',
  ),
  marginRule('netIncome', 'Marge nette', 'après l’ensemble des charges et impôts'),
  returnRule('equity', 'ROE · rendement des capitaux propres', 'de capitaux propres moyens'),
  returnRule('assets', 'ROA · rendement de l’actif', 'd’actifs moyens'),
  {
    group: 'balance',
    label: 'Ratio de liquidité générale',
    read: currentRatio,
    format: times,
    explain: value =>
      `Pour chaque 1 $ d’obligations à court terme, l’entreprise a ${figure(value)} $ d’actifs à court terme, comme la trésorerie, les créances et les stocks.`,
    // The threshold is 1, where short-term assets just cover the obligations: 0.8 gives -0.2 and
    // so -1, while 1.5 is capped at 0.
    direction: value => badBelowZero(value - 1),
    against: [
      currentRatio,
      'multiple',
      [
        'Elle a davantage d’actifs à court terme par dollar d’obligations à court terme.',
        'Elle a moins d’actifs à court terme par dollar d’obligations à court terme.',
      ],
    ],
  },
  {
    group: 'balance',
    label: 'Passif total / capitaux propres',
    read: leverage,
    format: times,
    explain: value =>
      `Pour chaque 1 $ de capitaux propres, l’entreprise a ${figure(value)} $ d’obligations comptables, dont les dettes et les montants à payer aux fournisseurs.`,
    against: [
      leverage,
      'multiple',
      [
        'Elle porte davantage d’obligations par dollar de capitaux propres.',
        'Elle porte moins d’obligations par dollar de capitaux propres.',
      ],
    ],
  },
  {
    group: 'balance',
    label: 'Capitaux propres',
    // The row appears only for equity of zero or less, when ratios over it lose their meaning. A
    // missing equity compares as false and gives no row, and a positive one is left unsaid.
    read: ({ report: { equity } }) => (equity! <= 0 ? equity : undefined),
    format: amount,
    explain: () =>
      'Capitaux propres nuls ou négatifs. Les ratios avec ce dénominateur perdent leur pertinence.',
    // Fixed, because -0 or 0 would count as neutral while an equity of zero is already a warning.
    direction: () => -1,
  },
  {
    group: 'balance',
    label: 'Dette nette publiée',
    read: ({ report }) => report.netDebt,
    format: amount,
    explain: value =>
      value < 0
        ? 'Selon la définition du fournisseur, la trésorerie retenue excède la dette financière retenue.'
        : 'À rapprocher des échéances et des flux d’exploitation.',
  },
  {
    group: 'balance',
    label: 'Trésorerie et équivalents',
    // Cash is shown only where net debt is not published, so the two rows never stand together.
    read: ({ report }) => (Number.isFinite(report.netDebt) ? undefined : report.cash),
    format: amount,
    explain: () => 'Montant déclaré au bilan. La dette et les échéances restent à examiner séparément.',
  },
  {
    group: 'cash',
    label: 'Flux d’exploitation',
    read: ({ report }) => report.operatingCashFlow,
    format: amount,
    explain: value =>
      value < 0
        ? 'Les activités d’exploitation consomment de la trésorerie sur l’exercice.'
        : 'Trésorerie générée par l’exploitation avant les dépenses d’investissement.',
    direction: badBelowZero,
  },
  {
    group: 'cash',
    label: 'Flux de trésorerie disponible',
    read: ({ report }) => cashFree(report),
    format: amount,
    explain: () =>
      'Somme générée par l’activité après les investissements déclarés, par exemple dans les équipements. Une valeur négative peut venir d’une activité qui consomme de la trésorerie ou d’investissements élevés.',
    // The sign of the amount decides, so a positive flow is good even when it has shrunk; the
    // change is told apart in the comparison text.
    direction: value => value,
    change(year) {
      const part = cashShare(year);
      if (part === undefined) return undefined;
      // Without a comparable prior share the variation is undefined and filtered out, leaving the
      // share of sales without a dangling separator.
      return [`${share(part)} des ventes`, variation('variation', cashShare, year)]
        .filter(Boolean)
        .join(' · ');
    },
    against: [
      cashShare,
      'percent',
      [
        'Elle conserve davantage de trésorerie après investissements par dollar de ventes.',
        'Elle conserve moins de trésorerie après investissements par dollar de ventes.',
      ],
    ],
  },
];

/** What the latest fiscal year tells of a company. */
export function annualRows(year: FiscalYear, groups: PeerGroups): PlacedRow[] {
  // The same reader runs on the company and on each peer's latest year, so both sides are measured
  // alike. A peer without a year yields no figure. The company's own figure can be missing too,
  // such as a growth rate without a prior year.
  const compare = ([read, style, meanings]: NonNullable<AnnualRule['against']>) =>
    ratioComparisons(groups, read(year), { read: peer => peer.year && read(peer.year), style, meanings });
  // An empty array drops the rule, while a plain object is kept as one row.
  return rules.flatMap(({ group, label, read, format, explain, direction, change, against }) => {
    const value = read(year)!;
    // Also stops undefined, which the `!` above hides from the type checker; from here on the
    // formatters and explanations get a finite number.
    if (!Number.isFinite(value)) return [];
    return {
      group,
      label,
      value: format(value, year.report.currency),
      basis: `Exercice clos le ${year.report.period}`,
      interpretation: explain(value, year),
      direction: Math.sign(direction?.(value, year) ?? 0),
      comparison: change?.(year),
      peers: against ? compare(against) : {},
    };
  });
}
