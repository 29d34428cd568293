/*
 * Words the second half of the explanation: how the long-term orientation is reached, how many
 * companies could be ranked, and one step for each of them. The rows arrive already filtered,
 * sorted and numbered, so nothing is computed or reordered here. Each step has a full text and a
 * spoken form that leaves out some figures.
 */
import { dated, percent, plain, signed } from './figures';
import { isHalfCovered } from './flip';
import type { ReviewStep } from './review-context';
import type { FlipCompanyRow } from './types';

/** A company among those that weigh most in the long-term orientation. */
export interface TopRow extends FlipCompanyRow {
  /**
   * Counts from 1, by size of contribution.
   */
  rank: number;
  /** Its measures in words. */
  detail: string;
}

function methodStep(threshold: number): ReviewStep {
  // Stated in both forms, with the threshold of the actual run, so the text follows the trader's
  // settings.
  const rule = `L’indice et chaque société nécessitent au moins 50 % de couverture pour une orientation achat ou vente ; sinon la conclusion est neutre, données insuffisantes. Seuil du score : ${plain(threshold)} points.`;
  return {
    title: 'Méthode de l’orientation long terme',
    text: `Le bloc structurel est porté à 100 %, avec les mêmes six poids internes. Les nouvelles récentes, surprises de résultats et opinions de firmes restent dans le contexte et ne sont pas extrapolées. ${rule} Ce modèle est une lecture qualitative des derniers relevés et ne remplace pas une étude de valorisation prospective.`,
    spokenText: `Méthode de l’orientation long terme. Les nouvelles récentes, surprises de résultats et opinions de firmes ne sont pas extrapolées. ${rule} Lecture qualitative des derniers relevés, sans étude de valorisation prospective.`,
  };
}

function countStep(count: number): ReviewStep {
  // French keeps the singular for 0 as well as for 1, hence the test for more than one.
  const found = `${count} ${count > 1 ? 'entreprises disponibles' : 'entreprise disponible'} sur dix au maximum.`;
  // Fewer than ten rows means that too few companies had usable measures, which both forms then
  // say.
  const isShort = count < 10;
  return {
    title: 'Top 10 des contributeurs structurels',
    text: `${found} Classement par valeur absolue de contribution au score de l’indice, et non par rendement attendu. Le score propre à une entreprise est présenté séparément de son poids Nasdaq-100.${isShort ? ' Le classement reste incomplet faute de relevés exploitables.' : ''}`,
    spokenText: `Top 10 des entreprises suivies. ${found}${isShort ? ' Classement incomplet faute de relevés exploitables.' : ''}`,
  };
}

function companyStep(row: TopRow): ReviewStep {
  const { rank, symbol, name, label, direction, score, coverage } = row;
  const { source, asOf, latestQuarter, reasons } = row.evidence.fundamentals;
  // A name such as "Example Inc." loses its last full stop, since the sentence adds one; otherwise
  // two would stand together. Below half coverage the label is neutral, and the added words tell
  // this apart from evidence that is truly balanced.
  const verdict = `${name.replace(/\.$/, '')}. Orientation ${label.toLowerCase()}${isHalfCovered(coverage) ? '' : ', données insuffisantes'}.`;
  // A ranked row has some structural coverage, so a record with its time stands behind it. The
  // quarter is named only if the record has one.
  const origin = `Source ${source || 'non fournie'}, relevé du ${dated(asOf)} NY${latestQuarter ? `, dernier trimestre déclaré ${latestQuarter}` : ''}.`;
  // The spoken form quotes the bare reasons, while the written one uses the row's detail with
  // internal weights and signals.
  return {
    title: `${rank}. ${symbol} · ${label}`,
    symbol,
    direction,
    text: `${verdict} Poids Nasdaq-100 ${plain(row.weight)} %, exposition normalisée ${percent(row.exposure)}. Score propre ${signed(score)} sur 100 ; contribution à l’indice ${signed(row.contribution)} points ; couverture ${percent(coverage)}. ${row.detail}. ${origin}`,
    spokenText: `${rank}. ${symbol}. ${verdict} Score propre ${signed(score)} sur 100 ; couverture ${percent(coverage)}. ${reasons.map(({ detail }) => detail).join(' ; ')}. ${origin}`,
  };
}

/** The steps that explain the long-term method and its leading companies. */
export function rankingSteps(rows: readonly TopRow[], threshold: number): ReviewStep[] {
  return [methodStep(threshold), countStep(rows.length), ...rows.map(companyStep)];
}
