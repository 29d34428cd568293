/*
 * Turns the figures of a reading into the French lines that the tab shows. The functions keep no
 * state and touch no page: they take a model, a row or a reading and give back text. Those about
 * the whole market read totals of the model, while those about a company go through its evidence
 * block by block, in the order of `companyBlocks`.
 */
import { ndxRosterDate } from '../../market-time/nasdaq-roster';
import { percent, plain, signed } from '../../providers/fundamentals/flip/figures';
import { companyBlocks } from '../../providers/fundamentals/flip/settings';
import type {
  FlipCompanyRow,
  FlipReason,
  FundamentalFlipModel,
} from '../../providers/fundamentals/flip/types';
import { formatFundamental, fundamentalValue } from '../../providers/fundamentals/reading';
import type { FundamentalsRecord } from '../../providers/fundamentals/record';
import { moment } from '../../shell/formats';
import { joined } from '../company/parts';
import type { FlipReading } from './evidence';

/** Short date and time to the second, in New York. */
export const stamp = moment({ dateStyle: 'short', timeStyle: 'medium' });

/** How much of the evidence is there, and how old the weights are. */
export function coverageText({ model: { status, coverage }, weightsTime }: FlipReading): string {
  // Without a time for the weights, the date of the built-in roster is named instead, so the
  // reader can still tell how old they are.
  const basis = weightsTime ? `${stamp(weightsTime)} NY` : `copie intégrée du ${ndxRosterDate}`;
  return `${status} Arguments pondérés disponibles ${percent(coverage)}. Poids de référence ${basis}.`;
}

/** What was read, and when. */
export function timeText({ horizon, shortDays, model: { asOf, replay, maxAgeDays } }: FlipReading): string {
  // A table by horizon; the number of days appears only for the short one, as the others don't
  // depend on it.
  const span = {
    short: `Court terme · ${shortDays} jours`,
    medium: 'Moyen terme · résultats trimestriels',
    long: 'Long terme · rapports annuels et analystes',
  }[horizon];
  // The age limit is named only outside a replay: with 30 days it reads "relevés ≤ 30 jours".
  return `Nasdaq-100 · ${span} · lecture ${stamp(asOf)} NY · ${replay ? 'rapports datés et relevés archivés' : `relevés ≤ ${maxAgeDays} jours`}`;
}

/** How the weight of the arguments is shared. */
export function distributionText({
  buckets: { bull, bear, neutral, missing },
}: FundamentalFlipModel): string {
  return `Poids d’arguments : haussier ${plain(bull)} % · baissier ${plain(bear)} % · neutre ${plain(neutral)} % · non renseigné ${plain(missing)} %. Ces parts ne sont pas des probabilités.`;
}

/** The strongest arguments of one direction: five companies and two reports at most. */
export function argumentsOf(
  { companies, components, reports }: FundamentalFlipModel,
  direction: number,
): string[] {
  // A component whose weight is set to 0 doesn't count in the score, so its reasons and reports
  // aren't offered as arguments either.
  const weighted = components.filter(({ weight }) => weight > 0).map(({ key }) => key);
  // The first five in the order of the model are taken; nothing is sorted here, so that order
  // decides which are the strongest.
  const ofCompanies = companies
    .filter(row => row.available && row.direction === direction)
    .slice(0, 5)
    .map(({ symbol, weight, contribution, evidence }) => {
      // Reasons are joined over the weighted blocks before two are picked. If the first block has
      // one and the second has three, the labels shown are that one and the first of the three.
      const reasons = companyBlocks.flatMap(block =>
        weighted.includes(block) ? evidence[block].reasons : [],
      );
      const named = reasons.slice(0, 2).map(({ label }) => label);
      return `${symbol} · poids ${plain(weight)} % · ${signed(contribution)} pts · ${named.join(' ; ')}`;
    });
  // The sign of the points gives the direction: -3 belongs to -1, and 0 to the neutral list. The
  // reports as a whole drop out when their component has no weight.
  const ofMarket = reports
    .filter(({ points }) => weighted.includes('reports') && Math.sign(points) === direction)
    .slice(0, 2)
    .map(({ title, source }) => `Marché : ${title} · ${source || 'source non précisée'}`);
  const all = [...ofCompanies, ...ofMarket];
  // At least one line is given back, so a list without arguments says so instead of staying empty.
  return all.length ? all : ['Aucun argument exploitable dans cette catégorie.'];
}

/** The main ratios of a company, or why it has none. */
export function ratiosText({ evidence }: FlipCompanyRow, record: FundamentalsRecord | undefined): string {
  // Without coverage the stated cause takes the place of the ratios.
  if (!evidence.fundamentals.coverage) return evidence.fundamentals.missing!;
  // A missing record is allowed: `record` may be undefined, and the growth is then left out as not
  // finite.
  const shown = (key: string) => formatFundamental(key, fundamentalValue(record, key).value);
  return joined(
    `P/E ${shown('pe')}`,
    `EPS ${shown('eps')}`,
    Number.isFinite(record?.values.earningsGrowth) && `ΔEPS ${shown('earningsGrowth')}`,
  );
}

function reasonLine({ detail, label, source, publicationDate, time, timeBasis }: FlipReason): string {
  // A publication date has no hour, so that is said openly rather than showing a time that the
  // source didn't give. Otherwise the reason's own time is shown for New York.
  const when = publicationDate ? `${publicationDate} · heure non fournie` : `${stamp(time)} NY`;
  return joined(detail ?? label, source || 'source non fournie', when, timeBasis);
}

/** Every reason of a company with its source and its time, a line each. */
export function reasonsText({ evidence, sector }: FlipCompanyRow): string {
  // The quarter's line comes first, and only when the quarter is known. Unlike `argumentsOf`, this
  // goes through the blocks whatever their weight, so reasons that don't count in the score are
  // listed too.
  const { latestQuarter } = evidence.fundamentals;
  const lines = companyBlocks.flatMap(block => evidence[block].reasons.map(reasonLine));
  return (latestQuarter ? [`Dernier trimestre déclaré ${latestQuarter} · ${sector}`, ...lines] : lines).join(
    '\n',
  );
}
