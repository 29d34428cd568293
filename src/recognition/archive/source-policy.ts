/*
 * Decides whether the one-minute NQ archive can answer a question about the past, and words the
 * answer for the trader. The contract is first reduced to its root, then the archive's span is
 * read, cut at the studied time and put into a label that opens most messages. After that the
 * checks run from what no archive could mend to what is merely short, and the first that applies
 * returns. Their order therefore decides which of several problems the trader hears about. Nothing
 * is kept between calls.
 */
import { minute } from '../../market-time/time/clock';
import { type NamedContract, type NqRoot, nqHistoryRoot } from './nq-contract';

type Bound = number | string;

/** The span of an archive as features hold it: times in ms or texts. */
export type CoverageInput = readonly [Bound, Bound] | { start: Bound; end: Bound };

/** The question for which a source is looked for, and what is known of the archive. */
export interface PolicyOptions {
  contract?: NamedContract;
  /** Unit and duration of the question. */
  frameMs?: number;
  horizonMs?: number;
  /** The studied time. */
  asOf?: number;
  barType?: 'time' | 'tick' | 'ticks';
  /** The order of two touches inside one minute matters. */
  needsIntrabarSequence?: boolean;
  /**
   * Without this object the archive counts as still loading. A readable `coverage` alone is enough
   * to make it ready, unless it is marked as pending.
   */
  archive?: {
    coverage?: CoverageInput;
    ready?: boolean;
    pending?: boolean;
    status?: 'ready' | 'pending' | 'error';
    error?: unknown;
  };
  /** Closes at hand for the present context, and how many it takes. */
  currentBars?: number;
  minimumCurrentBars?: number;
  /** Comparable cases found, and how many it takes. */
  sampleSize?: number;
  minimumCases?: number;
}

/** The span of the archive that a question may see. Times are ms. */
interface PolicyCoverage {
  start: number;
  end: number;
  /**
   * Kept beside `end` because a studied time before `start` puts `end` before `start` too, and the
   * label then needs a real last day.
   */
  originalEnd: number;
  /** The end was cut at the studied time. */
  bounded: boolean;
}

/** Which source a historical question needs, and what to tell the trader. */
export interface HistorySourcePolicy {
  /** The minute archive serves the question now. */
  useArchive: boolean;
  /**
   * The last three statuses come with `useArchive` true, and `tick-required` does so only for a
   * question of touch order on a ready archive. The others come with false.
   */
  status:
    | 'unsupported'
    | 'tick-required'
    | 'unit-required'
    | 'coverage-missing'
    | 'archive-error'
    | 'loading-archive'
    | 'current-context-required'
    | 'insufficient-cases'
    | 'archive-ready';
  /** French text for the trader. */
  message: string;
}

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
/**
 * Missing, NaN and infinite values fail as well as zero and negative ones.
 */
const isAbove0 = (value: number | undefined): value is number => Number.isFinite(value) && value! > 0;

function timeOf(bound: Bound | undefined): number {
  if (typeof bound === 'string') return bound.trim() ? Date.parse(bound) : Number.NaN;
  // A Date holds no time beyond 8.64e15 ms from 1970, and `toISOString` in the label would throw
  // on one. Such a bound becomes NaN, which makes the whole span unreadable.
  return Math.abs(bound ?? Number.NaN) <= 8.64e15 ? bound! : Number.NaN;
}

function readCoverage(
  input: CoverageInput | undefined,
  asOf: number | undefined,
): PolicyCoverage | undefined {
  if (!input) return undefined;
  const { start: from, end: to } = 'start' in input ? input : { start: input[0], end: input[1] };
  const start = timeOf(from);
  const originalEnd = timeOf(to);
  // Written as a negation so that a NaN on either side is refused along with a reversed span.
  if (!(originalEnd >= start)) return undefined;
  // A studied time equal to the last one cuts nothing. An earlier one does, even if it lies before
  // the start; the policy answers that case later.
  const bounded = Number.isFinite(asOf) && asOf! < originalEnd;
  return {
    start,
    end: bounded ? asOf! : originalEnd,
    originalEnd,
    bounded,
  };
}

function labelOf(instrument: NqRoot, coverage: PolicyCoverage | undefined): string {
  const day = (time: number) => new Date(time).toISOString().slice(0, 10);
  const parts = ['Archive NQ 1 min'];
  if (coverage) {
    const { start, end, originalEnd } = coverage;
    // Days are taken in UTC. For an archive from 2008-01-02 to 2026-03-31 studied at noon on
    // 2025-06-01, the text ends with 2025-06-01.
    parts.push(`${day(start)} au ${day(end < start ? originalEnd : end)}`);
  }
  if (instrument === 'MNQ') parts.push('référence de prix pour MNQ');
  return parts.join(' · ');
}

/** Why the minutes can't answer a question; nothing when they can. */
function tickReason({
  barType,
  frameMs,
  horizonMs,
  needsIntrabarSequence,
}: PolicyOptions): { text: string; isSequence?: true } | undefined {
  // Tick bars are refused before the touch order is looked at, so they never get the `isSequence`
  // mark that would let the archive serve.
  if (barType === 'tick' || barType === 'ticks') return { text: 'les bougies en ticks' };
  // A unit must be made of whole minutes: 90 000 ms leaves a rest of 30 000 and is refused. A
  // missing or non-positive unit is not judged here and gets `unit-required` later.
  const isFine = isAbove0(frameMs) && (frameMs < minute || frameMs % minute !== 0);
  if (isFine || (isAbove0(horizonMs) && horizonMs < minute))
    return {
      text: 'cette résolution ou durée sous la minute, ou non reconstructible exactement depuis 1 min',
    };
  if (!needsIntrabarSequence) return undefined;
  return { text: 'l’ordre des touches SL/TP à l’intérieur d’une même minute', isSequence: true };
}

/** Tells which source a question about the past needs. It fetches nothing. */
export function nqHistorySourcePolicy(options: PolicyOptions): HistorySourcePolicy {
  const { frameMs, horizonMs, asOf, archive = {}, currentBars, sampleSize } = options;
  const instrument = nqHistoryRoot(options.contract);
  if (!instrument)
    return {
      useArchive: false,
      status: 'unsupported',
      message:
        'L’archive intégrée 1 min concerne le NQ et le MNQ ; aucune donnée NQ n’est attribuée à cet instrument.',
    };

  const coverage = readCoverage(archive.coverage, asOf);
  const label = labelOf(instrument, coverage);
  const isPending = Boolean(archive.pending) || archive.status === 'pending';
  // A known span counts as ready only while nothing is pending, whereas the two explicit signs
  // count by themselves.
  const isReady = archive.ready || archive.status === 'ready' || Boolean(coverage && !isPending);

  const ticks = tickReason(options);
  // The touch order inside a minute needs ticks, yet a ready archive may still serve the rest of
  // such a question, so `useArchive` can be true beside this status.
  if (ticks)
    return {
      useArchive: Boolean(ticks.isSequence) && isReady,
      status: 'tick-required',
      message: `${label} ne permet pas de déterminer ${ticks.text}. Importe un fichier de ticks NQ/MNQ couvrant la période recherchée ; aucune reconstruction de ticks ni ordre intrabougie n’est inventé.`,
    };
  // The unit is required, while the horizon may be missing; a given one must be above zero.
  if (!isAbove0(frameMs) || (Number.isFinite(horizonMs) && horizonMs! <= 0))
    return {
      useArchive: false,
      status: 'unit-required',
      message: 'Précise une unité temporelle valide avant de choisir la source historique NQ.',
    };

  // This has to come before the final answers, since a span cut before its own start holds no
  // observation. A studied time equal to the start passes.
  if (coverage && Number.isFinite(asOf) && coverage.start > asOf!)
    return {
      useArchive: false,
      status: 'coverage-missing',
      message: `${label} commence après la date étudiée. Importe un historique NQ 1 min couvrant cette date ; aucune observation future ne peut servir de contexte passé.`,
    };
  if (archive.error || archive.status === 'error') {
    // Only a text is quoted to the trader; another kind of error gives the same message without a
    // reason.
    const reason = typeof archive.error === 'string' && archive.error ? ` : ${archive.error}` : '';
    return {
      useArchive: false,
      status: 'archive-error',
      message: `${label} indisponible${reason}. Importe un historique NQ 1 min de secours ou relance son chargement. Les ticks ne sont requis que pour une résolution plus fine.`,
    };
  }
  // Pending outweighs ready, so an archive marked as both is still reported as loading.
  if (!isReady || isPending)
    return {
      useArchive: false,
      status: 'loading-archive',
      message: `${label} : chargement automatique pour compléter les cas historiques du flux récent.`,
    };

  // Zero, negative and fractional minimums fall back to the usual number.
  const minimum = (value: number | undefined, usual: number) => (isCount(value) && value ? value : usual);
  const wantedBars = minimum(options.minimumCurrentBars, 200);
  // An unknown number of bars skips this check, but 0 is a known number and gives 0/200. When bars
  // and cases are both short, only the bars are reported.
  if (isCount(currentBars) && currentBars < wantedBars)
    return {
      useArchive: true,
      status: 'current-context-required',
      message: `${label} est disponible pour les statistiques. Il manque des clôtures récentes pour le contexte actuel (${currentBars}/${wantedBars}). Charge le flux récent ou importe des données NQ 1 min récentes ; le prix et l’ATR actuels ne sont pas remplacés par ceux de l’archive.`,
    };
  const wantedCases = minimum(options.minimumCases, 30);
  if (isCount(sampleSize) && sampleSize < wantedCases)
    return {
      useArchive: true,
      status: 'insufficient-cases',
      message: `${label} utilisée : ${sampleSize}/${wantedCases} cas comparables. Le résultat reste insuffisant pour chiffrer cette statistique ; le manque de cas ne crée ni ticks ni probabilité artificielle.`,
    };
  const cut = coverage?.bounded ? ' ; observations bornées à la date du graphique' : '';
  return {
    useArchive: true,
    status: 'archive-ready',
    message: `${label} utilisée pour les statistiques${cut}. Le flux récent conserve le prix et le contexte actuels.`,
  };
}
