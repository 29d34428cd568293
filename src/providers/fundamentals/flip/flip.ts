/*
 * Turns records, events and market reports into one score from -100 to 100, with the share of
 * weighted evidence behind it. The settings become rules first, then the roster fixes each
 * company's share of the index, and only then are events collected and company rows scored.
 * Company evidence and the market bias next become votes of one shape, from which both the
 * components and the buckets are summed. Signals are not scaled up for gaps, so absent evidence
 * pulls the score towards zero.
 */
import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { calendarDay } from '../../../market-time/time/clock';
import { marketNewsBias } from '../../../news/evidence/gather';
import { clamp } from '../../../shell/values/clamp';
import { sectorOf } from '../sector';
import { collectEvents, type FlipEvents } from './events';
import { companyFundamentals, eligibleRecord, sectorMedians } from './measures';
import { companyBlocks, type FlipRules, flipBlocks, flipComponentLabels, flipRules } from './settings';
import type {
  FlipBlock,
  FlipCompanyRow,
  FlipEvidence,
  FlipInput,
  FundamentalFlipModel,
  Leaning,
} from './types';

/** One block's word on one company, or on the market, with the share of the index that it speaks for. */
interface Vote extends Pick<FlipEvidence, 'signal' | 'coverage'> {
  block: FlipBlock;
  /**
   * A company's share of the roster, or 1 for the market as a whole.
   */
  exposure: number;
  items: number;
}

const sum = <Item>(items: readonly Item[], of: (item: Item) => number) =>
  items.reduce((total, item) => total + of(item), 0);

/** Whether a coverage reaches one half; a sum of shares may miss it by a rounding error. */
export const isHalfCovered = (coverage: number): boolean => coverage >= 0.5 - 1e-9;

function leaning(score: number, coverage: number, { threshold }: FlipRules): Leaning {
  // Direction is -1, 0 or 1 and, shifted by one, picks the label. A score of 9 with a threshold of
  // 5 gives 1 and so the third label; a score right at the threshold already counts.
  const direction = coverage > 0 && Math.abs(score) >= threshold ? Math.sign(score) : 0;
  return { score, coverage, direction, label: ['Baissier', 'Neutre', 'Haussier'][direction + 1] };
}

function rosterOf({ universe = ndxConstituents, weights }: FlipInput) {
  // A weight given by the caller wins over the roster's. A given 0 is kept rather than replaced,
  // and the filter then drops that company.
  const members = universe
    .map(([symbol, name, weight]) => ({ symbol, name, weight: weights?.get(symbol) ?? weight }))
    .filter(({ weight }) => Number.isFinite(weight) && weight > 0);
  // Summed after the filter, so the exposures of those that remain add up to 1: weights 6 and 2
  // become 0.75 and 0.25.
  const total = sum(members, ({ weight }) => weight);
  return members.map(member => ({ ...member, exposure: member.weight / total }));
}

function companyRows(
  roster: ReturnType<typeof rosterOf>,
  { records, now }: FlipInput,
  events: FlipEvents,
  rules: FlipRules,
): FlipCompanyRow[] {
  // Keeps a gap for each unusable record, because the rows below look records up by their place in
  // the roster.
  const usable = roster.map(({ symbol }) => {
    const record = records?.get(symbol);
    return record && eligibleRecord(record, now, rules.maxAgeDays) ? record : undefined;
  });
  // Only usable records shape the medians, so an outdated multiple cannot shift the yardstick for
  // its peers.
  const medians = sectorMedians(usable.filter(record => record !== undefined));
  const rows = roster.map((member, place) => {
    const { symbol, exposure } = member;
    // Read from the raw record, so a company whose record is too old still shows its sector.
    const sector = sectorOf(records?.get(symbol));
    const evidence = {
      fundamentals: companyFundamentals(usable[place], medians.get(sector)),
      earnings: events.evidence(symbol, 'earnings'),
      analysts: events.evidence(symbol, 'analysts'),
      news: events.evidence(symbol, 'news'),
    };
    // A factor of 0.35 and a signal of 0.2 give 7 points. The factors here leave out the market
    // block, so with the default weights a company cannot cover more than 0.9.
    const score = sum(companyBlocks, block => rules.factors[block] * evidence[block].signal * 100);
    const coverage = sum(companyBlocks, block => rules.factors[block] * evidence[block].coverage);
    return {
      ...member,
      ...leaning(score, coverage, rules),
      sector,
      evidence,
      contribution: score * exposure,
      available: coverage > 0,
    };
  });
  return rows.sort((a, b) => Math.abs(b.contribution) - Math.abs(a.contribution) || b.weight - a.weight);
}

function marketBias(
  { now, replay, economy, providers, ...input }: FlipInput,
  events: FlipEvents,
  { horizon = 'short' }: FlipRules,
) {
  // Held back in a replay and for longer horizons; an unset horizon counts as short.
  const corporateEvidence = !replay && horizon === 'short' ? input.corporateEvidence : undefined;
  // A fallback that is used only outside a replay and when no article carries a tone.
  const dailySentiment = replay || events.hasTonedArticles ? undefined : input.dailySentiment;
  return marketNewsBias(
    { headlines: events.reports, economy, providers, corporateEvidence, dailySentiment },
    now,
  );
}

function bucketsOf(votes: readonly Vote[], { factors }: FlipRules): FundamentalFlipModel['buckets'] {
  const shares = { bull: 0, bear: 0, neutral: 0 };
  for (const { block, exposure, signal, coverage } of votes) {
    // The neutral band scales with coverage: at a coverage of 0.2, a signal below 0.02 either way
    // is neutral. A vote with no coverage falls into a side too, but adds nothing to it.
    const side = Math.abs(signal) < 0.1 * coverage ? 'neutral' : signal > 0 ? 'bull' : 'bear';
    shares[side] += factors[block] * exposure * coverage * 100;
  }
  // The floor absorbs rounding that could carry the three sums just past 100.
  return { ...shares, missing: Math.max(0, 100 - shares.bull - shares.bear - shares.neutral) };
}

function statusOf({ replay, records }: FlipInput, { factors }: FlipRules, coverage: number): string {
  if (replay && records?.size)
    return `Replay · ${records.size} titre(s) avec relevé ou rapport publié à cette date.`;
  if (replay) return 'Replay · Aucun relevé historique disponible à cette date.';
  // Must come before the coverage test: with all weights at 0 the coverage is 0 too, and the user
  // would be told to load data.
  if (!flipBlocks.some(block => factors[block])) return 'Aucun bloc de pondération actif.';
  if (!coverage) return 'Données absentes : charger les fondamentaux ou connecter les nouvelles.';
  return isHalfCovered(coverage)
    ? 'Score de contexte fondamental · méthode heuristique non calibrée.'
    : 'Biais partiel · couverture limitée des arguments pondérés.';
}

/** Weighs the fundamental context of the Nasdaq-100. Evidence that lacks keeps its weight and lowers the coverage. */
export function fundamentalFlip(input: FlipInput): FundamentalFlipModel {
  const rules = flipRules(input.settings);
  const roster = rosterOf(input);
  const events = collectEvents(input, rules, new Set(roster.map(({ symbol }) => symbol)));
  const companies = companyRows(roster, input, events, rules);
  const { points, items: reports } = marketBias(input, events, rules);

  const votes: Vote[] = companies.flatMap(({ exposure, evidence }) =>
    companyBlocks.map(block => {
      const { signal, coverage, reasons } = evidence[block];
      return { block, exposure, signal, coverage, items: reasons.length };
    }),
  );
  const items = reports.length;
  // The market speaks once, with exposure 1. A bias of 10 points gives a signal of 0.4, and 25 or
  // more gives the full 1. Coverage is all or nothing: one report is enough.
  votes.push({
    block: 'reports',
    exposure: 1,
    signal: clamp(points / 25, -1, 1),
    coverage: items ? 1 : 0,
    items,
  });
  // The order of the blocks is relied on elsewhere: the explanation takes the first component as
  // the ratios.
  const components = flipBlocks.map(key => {
    const own = votes.filter(({ block }) => block === key);
    const weight = rules.factors[key] * 100;
    return {
      key,
      label: flipComponentLabels[key],
      weight,
      score: sum(own, ({ exposure, signal }) => weight * exposure * signal),
      coverage: sum(own, ({ exposure, coverage }) => exposure * coverage),
      items: sum(own, vote => vote.items),
    };
  });
  const score = clamp(
    sum(components, component => component.score),
    -100,
    100,
  );
  const coverage = sum(components, component => (component.weight / 100) * component.coverage);
  return {
    ...leaning(score, coverage, rules),
    buckets: bucketsOf(votes, rules),
    companies,
    components,
    reports,
    threshold: rules.threshold,
    maxAgeDays: rules.maxAgeDays,
    replay: input.replay ?? false,
    asOf: input.now,
    eventHalfLifeDays: rules.halfLife / calendarDay,
    status: statusOf(input, rules, coverage),
  };
}
