/*
 * Weighs a technical, a fundamental and a macro reading by one horizon's profile and gives a
 * score, a direction and the French sentences that explain them. The points to be moved towards
 * macro are found first, then the inputs become blocks whose contributions add up to the score,
 * and the verdict is derived from those blocks. Missing data shrink the weight a block uses, so a
 * thin input pulls the score towards zero and can fail the qualification. Nothing is kept between
 * calls: the time comes in with the input.
 */
import { macroCountry } from '../../calendar-macro/model/countries';
import type { MacroRelease } from '../../calendar-macro/model/types';
import { minute } from '../../market-time/time/clock';
import { clamp } from '../../shell/values/clamp';
import type { TabContext } from '../strip/context';
import { type BlockKey, type GlobalProfile, globalBlockLabels, isStructural } from './profiles';

/** A score whose missing data have already lessened it. */
export interface CoveredScore {
  /**
   * Already multiplied by the coverage, so it must not be weighted by it a second time;
   * coveredReading divides it out.
   */
  score: number;
  coverage: number;
  status: string;
  /**
   * The date shown for the block; the model's own "now" stands in when this is absent.
   */
  asOf?: number;
  now?: number;
}

/** What is blended. */
export interface GlobalInput extends TabContext {
  profile: GlobalProfile;
  countries: readonly string[];
  economy: readonly MacroRelease[];
  /**
   * Unlike a covered score, this one is on the full scale and its quality comes beside it.
   */
  technical?: { score: number; quality: number; status: string; asOf?: number };
  fundamental?: CoveredScore;
  macro?: CoveredScore & {
    /**
     * While this is false the macro block keeps its score for display but uses no weight.
     */
    qualified: boolean;
    rows: readonly { evidence: readonly { impact: string; time: number }[] }[];
  };
}

/** What one analysis gives to the blend. Weights are in per cent. */
export interface GlobalBlock {
  key: BlockKey;
  label: string;
  base: number;
  /** After the transfer that follows a publication. */
  allocated: number;
  /** What its data can fill of that; nobody inherits the rest. */
  used: number;
  quality: number;
  score: number;
  contribution: number;
  reason: string;
  asOf?: number;
}

/** The orientation of one horizon: an explanation, not a probability. */
export interface GlobalAnalysis {
  blocks: GlobalBlock[];
  score: number;
  coverage: number;
  qualified: boolean;
  direction: number;
  label: string;
  adaptation: string;
  conflict: boolean;
  /** The major publications of the next 30 minutes. */
  upcoming: MacroRelease[];
  analysis: string;
  status: string;
}

type Reading = Pick<GlobalBlock, 'score' | 'quality' | 'reason' | 'asOf'>;

/**
 * A missing, NaN or infinite value becomes 0 and not the nearer bound, so a broken number counts
 * as no signal.
 */
const bounded = (value: number | undefined, low: number, high: number) =>
  Number.isFinite(value) ? clamp(value!, low, high) : 0;

/**
 * Takes the index name, or NQ and MNQ bare, as a continuous symbol such as NQ1!, or with a
 * quarterly month letter and one to four digits such as NQH6. ESH6 is refused, and with it the
 * fundamental and macro blocks.
 */
const isSupported = (scope: string) => /^(Nasdaq-100|M?NQ([HMUZ]\d{1,4}|1?!?))$/i.test(scope);

/** The points that go from the technical block to the macro one just after a major result. */
function transferOf({ profile, macro, now, replay }: GlobalInput): number {
  // Daily and the structural horizons keep their base weights whatever was published.
  if (replay || isStructural(profile) || profile.key === 'daily') return 0;
  // Both ends are included: a result exactly 90 minutes old still counts, one of 91 minutes
  // doesn't, and one still to come is ignored.
  const isRecent = macro?.rows.some(({ evidence }) =>
    evidence.some(({ impact, time }) => impact === 'High' && time <= now && now - time <= 90 * minute),
  );
  // At most 15 points move, and macro may not pass 35. On "4h" it goes from 20 to 35, on "5m" from
  // 10 to 25.
  return isRecent ? Math.min(15, 35 - profile.weights.macro) : 0;
}

/**
 * The order of the refusals decides which reason is shown: replay first, then the instrument, then
 * absent data. Each refusal has quality 0, which takes the block out of the score through its used
 * weight.
 */
function coveredReading(model: CoveredScore | undefined, counts: boolean, input: GlobalInput): Reading {
  const absent = (reason: string) => ({ score: 0, quality: 0, reason });
  if (input.replay) return absent('Relevés actuels exclus du replay.');
  if (!isSupported(input.scope)) return absent('Fondamentaux Nasdaq-100 non attribués à cet instrument.');
  if (!model) return absent('Données absentes.');
  // Bounded before the division below, so a coverage that is zero or not a number gives a score of
  // 0 and no division by zero.
  const coverage = bounded(model.coverage, 0, 1);
  return {
    // Back on the full scale: the coverage is applied once, through the used weight.
    score: coverage ? model.score / coverage : 0,
    quality: counts ? coverage : 0,
    reason: model.status,
    asOf: model.asOf ?? model.now,
  };
}

function blocksOf(input: GlobalInput, transfer: number): GlobalBlock[] {
  const { technical, fundamental, macro, profile } = input;
  const readings: Record<BlockKey, Reading> = {
    technical: {
      score: technical?.score ?? 0,
      quality: bounded(technical?.quality, 0, 1),
      reason: technical?.status || 'Historique technique absent.',
      asOf: technical?.asOf,
    },
    fundamental: coveredReading(fundamental, true, input),
    macro: coveredReading(macro, Boolean(macro?.qualified), input),
  };
  // The two shifts cancel out, so the allocated weights keep the total of the base weights.
  const shifts = { technical: -transfer, fundamental: 0, macro: transfer };
  // The blocks follow the key order of globalBlockLabels. Technical must stay first: the
  // qualification, the audio report and the tab's redraw delay all read it by position.
  return (Object.keys(globalBlockLabels) as BlockKey[]).map(key => {
    const base = profile.weights[key];
    const allocated = base + shifts[key];
    // A macro weight of 25 with a quality of 0.8 uses 20 points; at a score of -50 it contributes
    // -10.
    const used = allocated * readings[key].quality;
    const score = bounded(readings[key].score, -100, 100);
    const label = globalBlockLabels[key];
    // The reading is spread first so that the bounded score replaces the raw one.
    return { ...readings[key], key, label, base, allocated, used, score, contribution: (used * score) / 100 };
  });
}

/**
 * Keeps the high-impact events of the chosen countries that lie strictly after now and up to 30
 * minutes ahead. An event without a time fails the comparisons and drops out.
 */
function upcomingOf({ economy, countries, now }: GlobalInput): MacroRelease[] {
  const due = economy.filter(
    event =>
      event.impact === 'High' &&
      event.time! > now &&
      event.time! <= now + 30 * minute &&
      countries.includes(macroCountry(event)!),
  );
  // The same event can come from more than one source. Equal time, currency and title make one
  // entry, which keeps the place of the first and the content of the last.
  return [...new Map(due.map(event => [`${event.time}:${event.currency}:${event.title}`, event])).values()];
}

/**
 * Tells the first cause that applies, so an unsupported instrument is named even in replay, and
 * the missing qualification only when neither of those explains it.
 */
function statusOf({ scope, replay }: GlobalInput, qualified: boolean, direction: number): string {
  if (!isSupported(scope)) return 'Synthèse conçue pour le Nasdaq-100 / NQ-MNQ.';
  if (replay)
    return 'Synthèse globale incomplète en replay : seuls les indicateurs techniques historiques sont utilisés.';
  if (!qualified)
    return 'Synthèse incomplète : au moins 50 % de couverture et deux blocs sont requis ; la technique doit être exploitable de Daily à 5 minutes.';
  return direction
    ? 'Orientation qualitative combinée, sans probabilité de réussite calibrée.'
    : 'Contributions équilibrées ou score sous le seuil de 10 points.';
}

/** Blends the technical, fundamental and macro scores by a profile's weights. */
export function combineGlobalAnalysis(input: GlobalInput): GlobalAnalysis {
  const transfer = transferOf(input);
  const blocks = blocksOf(input, transfer);
  const score = blocks.reduce((sum, block) => sum + block.contribution, 0);
  // The used weights are in per cent, so 25, 12.5 and 20 give a coverage of 0.575.
  const coverage = blocks.reduce((sum, block) => sum + block.used, 0) / 100;
  // Three conditions together: half of the total weight is filled, two blocks have a quality of at
  // least 0.25, and the technical one reaches 0.5 unless the horizon is structural.
  const qualified =
    coverage >= 0.5 &&
    blocks.filter(({ quality }) => quality >= 0.25).length >= 2 &&
    (isStructural(input.profile) || blocks[0].quality >= 0.5);
  // A score of exactly 10 points either way is enough for a direction; below that, or unqualified,
  // it is 0.
  const direction = qualified && Math.abs(score) >= 10 ? Math.sign(score) : 0;
  // A block is named as a support or a brake from 2 points of contribution on its side; smaller
  // ones are left out of the sentence but stay in the score.
  const [supports, brakes] = [1, -1].map(side =>
    blocks.flatMap(({ contribution, label }) => (contribution * side >= 2 ? label : [])).join(', '),
  );
  // Opposed blocks are reported but don't lessen the score, where they have already offset each
  // other.
  const conflict = Boolean(supports && brakes);
  const divergence = conflict ? ' Les blocs divergent ; le score conserve leurs contributions opposées.' : '';
  return {
    blocks,
    score,
    coverage,
    qualified,
    direction,
    conflict,
    label: direction > 0 ? 'Haussier · Achat' : direction < 0 ? 'Baissier · Vente' : 'Neutre',
    adaptation: transfer
      ? `Publication macro à impact élevé depuis moins de 90 minutes : transfert de ${transfer} points de pondération de la technique vers la macro (plafond 35 %).`
      : 'Pondération de base de cet horizon.',
    upcoming: upcomingOf(input),
    analysis: `Soutiens : ${supports || 'aucun signal net'}. Freins : ${brakes || 'aucun signal net'}.${divergence}`,
    status: statusOf(input, qualified, direction),
  };
}
