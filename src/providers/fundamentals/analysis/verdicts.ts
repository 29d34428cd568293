/*
 * Derives short French verdicts from a company's latest fiscal year and the comparable one before
 * it. The figures are worked out first, then two lists of conditions pick the sentences that hold.
 * Unknown figures are given defaults, or left undefined, so that they meet no condition: a gap in
 * the data yields silence, not a verdict.
 */
import { growthOf, marginOf } from '../fiscal';
import { cashFree, changeOf, currentRatio, type FiscalYear } from './fiscal-years';

/**
 * Keeps the sentences whose condition holds, in the order written; an empty list is a normal
 * result.
 */
const holding = (sentences: [holds: boolean, sentence: string][]) =>
  sentences.flatMap(([holds, sentence]) => (holds ? sentence : []));

/** What speaks for a company in its latest fiscal year, and what is to be watched. */
export function verdictsOf(year: FiscalYear): { strengths: string[]; watch: string[] } {
  const { report, prior } = year;
  // Each comparison with NaN is false, so an unknown figure counts neither as a profit nor as a
  // loss.
  const { eps = Number.NaN, equity, netIncome = Number.NaN } = report;
  // An unknown growth becomes 0, which is neither a rise nor a fall; the same goes for the margin
  // change and the cash below.
  const growth = growthOf(report.revenue, prior?.revenue) ?? 0;
  const margin = marginOf(report.operatingIncome, report.revenue);
  const marginChange = changeOf(margin, marginOf(prior?.operatingIncome, prior?.revenue)) ?? 0;
  const cash = cashFree(report) ?? 0;
  return {
    strengths: holding([
      [growth > 0, 'Progression du chiffre d’affaires sur un exercice comparable.'],
      [(prior?.eps ?? 0) < 0 && eps > 0, 'Retour à un bénéfice par action positif.'],
      [margin! > 0 && marginChange > 0, 'La marge opérationnelle progresse.'],
      [cash > 0, 'Flux de trésorerie disponible positif après investissements.'],
    ]),
    watch: holding([
      [growth < 0, 'Recul du chiffre d’affaires sur un exercice comparable.'],
      [eps < 0 && !Number.isFinite(netIncome), 'Le dernier exercice présente une perte par action.'],
      [margin! < 0, 'Le résultat opérationnel représente une perte.'],
      [margin! >= 0 && marginChange < 0, 'La marge opérationnelle se replie.'],
      [netIncome < 0, 'Dernier exercice déficitaire.'],
      [currentRatio(year)! < 1, 'Le passif courant dépasse l’actif courant à la clôture.'],
      [(equity ?? 1) <= 0, 'Capitaux propres nuls ou négatifs à la clôture.'],
      [cash < 0, 'Flux de trésorerie disponible négatif après investissements.'],
    ]),
  };
}
