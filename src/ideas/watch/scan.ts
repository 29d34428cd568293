/*
 * Examines the last closed bar of each selected profile and passes it through a row of gates:
 * freshness, journal bias, levels, reach, higher units, past cases, probability and account size.
 * A profile leaves `propose` either as a full proposal or as a refusal with its reason, and `scan`
 * ranks the proposals and words the status from the refusals. Studies, archive answers and
 * unfinished local counts live in one memory tied to the market state, so that a later scan goes
 * on where an earlier one stopped. That memory is set at the start of `scan`, before any helper
 * reads it.
 */
import type { MarketState } from '../../feeds/types';
import type { TradeBiasPlan, TradeIdeaSnapshot, UnitWeights } from '../../journal/review/types';
import { evaluateTradeProbability, probabilitySummary } from '../../journal/sizing/trade-probability';
import { minimumPotCases } from '../../journal/statistics/comparable-windows';
import { minute } from '../../market-time/time/clock';
import type { ArchiveClient, PotAnswer, PotOptions } from '../../recognition/archive/client';
import type { TradeIdeaScope } from '../accounts/types';
import { entryQuoteIsPassiveOrImmediate, tradeEntryPolicy } from '../model/entry-policy';
import { alignedHorizons, type FrameReading, signalSide } from './frame-study';
import { createLocalSamples, reached } from './local-sample';
import { type SignalIdea, type SignalMarket, watchRange, watchSignalPlan, watchVolume } from './signal-plan';
import type { SizeSignal, WatchInput, WatchProposal, WatchResult } from './types';
import { createUnitStudies } from './unit-studies';

interface WatchProfile {
  key: string;
  horizonMs: number;
  /** The unit itself, then the higher ones. */
  weights: UnitWeights;
}

/**
 * The weights of a row add up to 100, and the key order counts: `propose` drops the first key, the
 * unit itself, to get the higher ones. The horizon divided by the unit gives the bars held: 10, 6
 * and 4.
 */
const profiles: readonly WatchProfile[] = [
  { key: '1m', horizonMs: 10 * minute, weights: { '1m': 30, '5m': 35, '15m': 25, '30m': 10 } },
  { key: '5m', horizonMs: 30 * minute, weights: { '5m': 30, '15m': 35, '30m': 25, '1h': 10 } },
  { key: '15m', horizonMs: 60 * minute, weights: { '15m': 30, '30m': 35, '1h': 25, '2h': 10 } },
];

/** Why a unit proposes nothing, and how far it had come. */
interface Refusal {
  reason: string;
  /**
   * Left out when a profile fails before its history is asked for. waitingText picks its sentence
   * from this field and not from the reason.
   */
  stage?: 'qualified' | 'cases' | 'account';
}

/** What the watch asks of the panel. */
export interface WatchNeeds {
  historicalPot: ArchiveClient['historicalPot'];
  /** A count is unfinished: another scan is wanted. */
  refresh(): void;
}

/** The time that one scan may spend on past signals, in ms. */
const slice = 10;

/**
 * The journal must lean to the signal's side without being extreme; a neutral or absent market
 * confirmation passes, an opposed one does not. The `side &&` guard is needed because 0 === -0
 * would make a neutral confirmation count as opposed to a side of 0. A reversal also needs an
 * active recent reversal to the same side.
 */
function confirms(plan: TradeBiasPlan, side: number, reversal: boolean): boolean {
  const { direction, extreme, marketConfirmation, recent } = plan;
  if (direction !== side || extreme || (side && marketConfirmation?.direction === -side)) return false;
  return !reversal || (recent?.active === true && recent.reversal === side);
}

function isWithinReach(input: WatchInput, key: string, signal: FrameReading, idea: SignalIdea): boolean {
  const { side, entry, stop, target, orderType } = idea;
  // `scan` has already refused a price that is not finite, which is what allows the `!` here.
  const price = input.price!;
  if (!entryQuoteIsPassiveOrImmediate(idea, price, input.contract.tickSize)) return false;
  // A market entry may have drifted by a quarter of the risk at most: with entry 20,000 and stop
  // 19,980, a price more than 5 points away is refused.
  if (orderType === 'market' && Math.abs(price - entry) > Math.abs(entry - stop) / 4) return false;
  // The bar now forming can spoil the trade only if it began at or after the signal's close; an
  // older one still covers the signal's own time. The stop is tested with `-side` because it lies
  // on the opposite side of the entry.
  const forming = input.sourceFor(key)?.current;
  return (
    !forming ||
    forming.time < signal.end ||
    !(reached(forming, target, side) || reached(forming, stop, -side))
  );
}

function waitingText(
  refusals: readonly Refusal[],
  found: boolean,
  scope: TradeIdeaScope | undefined,
): string {
  // Stages are tried from the furthest to the nearest, so the user reads about the profile that
  // came closest: one refused for its account outranks one still short of cases.
  const came = (stage: Refusal['stage']) => refusals.some(refusal => refusal.stage === stage);
  if (came('account'))
    return (
      scope?.error ||
      scope?.marginMessage ||
      'Aucun contrat disponible selon le budget du compte sélectionné.'
    );
  if (came('cases')) return `En attente d’au moins ${minimumPotCases} entrées historiques comparables.`;
  if (found || came('qualified')) return 'En attente d’une fréquence historique et d’un biais favorables.';
  return 'En veille · recherche d’un signal confirmé sur plusieurs unités.';
}

/**
 * Everything remembered belongs to one market state and is replaced as a whole when `scan`
 * receives another state object. `answers` has one entry per profile key, so it does not grow with
 * each signal.
 */
const memoryOf = (state: MarketState) => ({
  state,
  study: createUnitStudies(),
  sample: createLocalSamples(),
  answers: new Map<string, { id: string; answer: PotAnswer }>(),
});

/** Looks for a strong bar that has just closed, that journal and higher units confirm, and whose like mostly paid. */
export function createTradeIdeaWatch({ historicalPot, refresh }: WatchNeeds) {
  let memory: ReturnType<typeof memoryOf>;

  /** What the entry of a profile is decided on, in one pass. */
  function marketOf({ key, horizonMs, weights }: WatchProfile, snapshot: TradeIdeaSnapshot, asOf: number) {
    const { bars, interval: frameMs } = memory.study(key, snapshot.sourceFor, asOf);
    const plan = snapshot.biasFor(weights, horizonMs);
    // A forecast on the snapshot itself takes precedence over the one in the plan.
    const forecast = snapshot.forecast ?? plan.forecast;
    const { entryConfirmation: confirmation } = snapshot;
    return { bars, frameMs, horizonMs, asOf, plan, forecast, confirmation } satisfies SignalMarket;
  }

  /** Each quote asks the archive anew: until it answers, its last count of the very same trade stands. */
  function askArchive(key: string, id: string, idea: SignalIdea, options: PotOptions): PotAnswer {
    const answer = historicalPot(idea, options);
    const last = memory.answers.get(key);
    // A pending answer is never stored, so it cannot overwrite a finished one. The earlier count
    // is reused only under an equal id: if the entry moves by one tick, the id differs and the
    // pending answer is returned.
    if (answer.pending) return last?.id === id ? last.answer : answer;
    memory.answers.set(key, { id, answer });
    return answer;
  }

  function propose(
    profile: WatchProfile,
    input: WatchInput,
    scope: TradeIdeaScope | undefined,
    size: SizeSignal,
  ): WatchProposal | Refusal {
    const { key, horizonMs, weights } = profile;
    const { contract, now, price, time, sourceFor, minimumRewardRisk: rewardRisk } = input;
    const { tickSize } = contract;
    const study = memory.study(key, sourceFor, now);
    const { bars, interval } = study;
    const signal = study.reading(bars.length - 1);
    // The quote must not be older than the bar's close, and the clock must be less than one
    // interval past it: a 5-minute bar closed at 10:05 serves until just before 10:10.
    if (!signal || time! < signal.end || now >= signal.end + interval)
      return { reason: 'bougie clôturée récente indisponible' };

    const reversal = signal.reversal !== undefined;
    const side = signalSide(signal, reversal);
    const market = marketOf(profile, input, now);
    const { plan } = market;
    if (!confirms(plan, side, reversal)) return { reason: 'biais du Journal ou retournement non confirmé' };
    const idea = watchSignalPlan(signal, tickSize, reversal, rewardRisk, { ...market, price });
    if (!idea)
      return { reason: `attendre volume ≥ ${watchVolume}×, volatilité ≥ ${watchRange}× et signal technique` };
    // Undefined meant a bar that is no signal; an object with `reason` is a signal without usable
    // entry or levels and already has the shape of a refusal.
    if ('reason' in idea) return idea;
    if (!isWithinReach(input, key, signal, idea))
      return { reason: 'prix trop éloigné ou TP/SL déjà atteint' };
    const higher = Object.keys(weights)
      .slice(1)
      .map(unit => memory.study(unit, sourceFor, now));
    const confirmation = alignedHorizons(higher, signal.end, side, reversal);
    if (!confirmation) return { reason: 'horizons supérieurs non confirmés' };

    // These values identify the trade, both for the remembered archive answer and within the
    // proposal's id.
    const trade = [key, signal.end, side, idea.orderType, idea.entry, idea.stop, idea.target];
    const archived = askArchive(key, trade.join(), idea, {
      contract,
      price,
      time,
      bars,
      frame: interval / minute,
    });
    if (archived.pending) return { reason: 'calcul de l’archive en cours', stage: 'cases' };
    // The deadline starts anew for each profile that gets this far, so several profiles can each
    // use a full slice in one scan.
    const until = performance.now() + slice;
    const question = { study, higher, side, barsHeld: horizonMs / interval, tickSize, reversal, rewardRisk };
    // Local history is counted only once the archive has answered without a sample. The count
    // gives nothing until it is complete; its progress stays in memory, and `refresh` asks for the
    // scan that continues it.
    const cohort = archived.sample ?? memory.sample(question, () => performance.now() < until);
    if (!cohort) {
      refresh();
      return { reason: 'calcul de l’historique local en cours', stage: 'cases' };
    }
    // Filled entries are what counts here, so a cohort with many signals but many missed entries
    // can still be too small.
    if (cohort.entered < minimumPotCases)
      return { reason: `${cohort.entered}/${minimumPotCases} entrées comparables`, stage: 'cases' };
    const qualification = evaluateTradeProbability(idea, contract, cohort, input.probabilityPolicy);
    if (!qualification.allowed) return { reason: probabilitySummary(qualification), stage: 'qualified' };

    const { breakEven, exploratory } = qualification;
    // Without a scope, or with one in error, no size is computed. That and a suggested size of 0
    // end in the same refusal, for which waitingText prefers the scope's own message.
    const sizing =
      scope && !scope.error ? size({ scope, contract, idea, plan, sample: cohort, breakEven }) : undefined;
    if (!scope || !sizing?.suggested) return { reason: 'budget ou marge insuffisants', stage: 'account' };
    // An exploratory trade is held to one contract whatever the account allows. The id includes
    // contract and account, so the same signal on another account is another proposal.
    return {
      ...idea,
      contract,
      key,
      interval,
      signal,
      confirmation,
      plan,
      cohort,
      qualification,
      scope,
      id: JSON.stringify([contract.id, scope.key, ...trade]),
      sizing: exploratory ? { ...sizing, suggested: 1 } : sizing,
      source: { closed: bars.slice(-400) },
      // Judges the entry again on a later snapshot, quote and time, while profile, side and tick
      // size stay those of the proposal. It reads the memory current at the time of the call.
      entryNow: (snapshot, quote, asOf) =>
        tradeEntryPolicy({ ...marketOf(profile, snapshot, asOf), side: idea.side, price: quote, tickSize }),
    };
  }

  return function scan(input: WatchInput, scope: TradeIdeaScope | undefined, size: SizeSignal): WatchResult {
    const { state, live, contract, price, time, now, selectedFrames } = input;
    if (memory?.state !== state) memory = memoryOf(state);
    // Later `!` marks on price and time rest on this test. Number.isFinite does not convert, so
    // undefined is refused like NaN, and a tick size of 0 is refused too.
    if (!live || !contract.tickSize || ![price, time, now].every(Number.isFinite))
      return { status: 'En attente d’une cotation active.' };
    // An empty selection stops here, while an undefined one means that no choice was made and all
    // profiles are watched.
    if (selectedFrames?.length === 0) return { status: 'Coche au moins une unité dans Trade Ideas.' };
    const watched = profiles.filter(({ key }) => selectedFrames?.includes(key) ?? true);
    if (!watched.length)
      return {
        status:
          'Biais longs sélectionnés : consulte le tableau. La veille d’entrée nécessite aussi une unité 1, 5 ou 15 min.',
      };

    const candidates: WatchProposal[] = [];
    const refusals: Refusal[] = [];
    for (const profile of watched) {
      const found = propose(profile, input, scope, size);
      if ('id' in found) candidates.push(found);
      else refusals.push({ ...found, reason: `${profile.key} : ${found.reason}` });
    }
    // Largest advantage first; more entries decide only on a tie. An advantage of 0.08 over 40
    // entries goes ahead of 0.05 over 200.
    candidates.sort(
      (a, b) =>
        b.qualification.advantage! - a.qualification.advantage! || b.cohort.entered - a.cohort.entered,
    );
    const diagnostics = refusals.map(({ reason }) => reason).join(' | ');
    return {
      candidate: candidates[0],
      status: `${waitingText(refusals, candidates.length > 0, scope)} ${diagnostics}`.trim(),
    };
  };
}
