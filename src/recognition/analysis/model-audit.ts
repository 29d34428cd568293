/*
 * Links the shown market with the forecast audit and supplies the analysis panel. An update
 * settles the due forecasts of the market's scope, then offers the journal's and the recognition's
 * forecasts and remembers the id of the last one accepted. `read` joins the audit's records with
 * those of the latest archive run, if that run belongs to the same scope, and tells whether an
 * automatic run is wanted. `onBacktest` leaves its status, and for the archive its result, in the
 * closure, where the next `read` finds them.
 */
import type { FeedKey, MarketState } from '../../feeds/types';
import type { JournalForecast } from '../../journal/types';
import { candleBounds, minute } from '../../market-time/time/clock';
import { frames, indicatorFrames } from '../../market-time/time/frames';
import type { ArchiveClient } from '../archive/client';
import { isNqHistoryContract } from '../archive/nq-contract';
import type { ForecastAudit } from '../audit/audit';
import { type AuditedRecognition, journalAuditRecord, recognitionAuditRecord } from '../audit/candidates';
import { MIN_SAMPLE } from '../audit/errors/completed';
import { auditConfigurationSignature } from '../audit/record';
import type { ArchiveAuditResult, AuditContext, ForecastRecord } from '../audit/types';
import { backtestOnArchive, backtestOnChart, type TestedMarket } from './backtests';
import { createAuditMinutes, modelAuditContext, referencePrice } from './market';
import type { AnalysisOwner } from './types';

/** What the audit needs to know of the window. */
export interface ModelAuditNeeds {
  audit: ForecastAudit;
  market(): MarketState | undefined;
  feed(): FeedKey;
  /**
   * Must be a key of `frames` with at least one minute for a backtest to be possible; otherwise
   * `shown` returns no `tested`.
   */
  unitKey(): string;
  /** Of the program: another one may forecast otherwise. */
  version: string;
  journalForecast(state: MarketState): JournalForecast | undefined;
  /** The same object as long as they stay the same. */
  journalWeights(): object;
  /**
   * A horizon of 0 stands for none and is replaced by 10 minutes in `shown`.
   */
  recognitionSettings(): { horizon: number; length: number; sameSession: boolean };
  requestModelAudit: ArchiveClient['requestModelAudit'];
}

/** Stands between the shown market, the forecast audit and the analysis. */
export interface ModelAudit extends AnalysisOwner {
  /** Settles the due forecasts of a market and offers those that it shows. */
  updateModelAudit(
    state: MarketState | undefined,
    now: number,
    recognitionForecast?: AuditedRecognition,
  ): void;
}

function hasTooFewCases(
  { context, frameMinutes, horizonMinutes }: TestedMarket,
  records: readonly ForecastRecord[],
  archive?: ArchiveAuditResult,
) {
  // An archive result with sampled cases for the same frame and horizon settles the question
  // whatever their number, so a finished run does not ask for another one.
  if (
    archive?.sampledCases &&
    archive.frameMinutes === frameMinutes &&
    archive.horizonMinutes === horizonMinutes
  )
    return false;
  // Forecasts still waiting for their price have `actual` undefined. The comparison is with
  // undefined, not a test for truth, so a value of 0 would count as a case.
  const cases = records.filter(
    one => one.actual !== undefined && one.frame === context.frame && one.horizonMinutes === horizonMinutes,
  );
  return cases.length < MIN_SAMPLE;
}

/** Decides which forecasts are audited, and runs the reference for the analysis. */
export function createModelAudit(needs: ModelAuditNeeds): ModelAudit {
  const { audit, version } = needs;
  const modelAuditMinutes = createAuditMinutes();
  // Signatures by weights object, so that each is computed once. This holds only while changed
  // weights arrive as a new object: weights altered in place would keep their old signature.
  const signatures = new WeakMap<object, string>();
  let currentId: string | undefined;
  // The scope is stored beside the result so that another feed, contract or replay run does not
  // show it as its own.
  let archive: { scope: string; result: ArchiveAuditResult } | undefined;
  let backtestStatus = '';

  // Takes one consistent picture of the chart for reading and testing. `tested` is present only
  // with a contract and a frame of whole minutes or more; callers must expect it to be absent.
  function shown() {
    const state = needs.market();
    const now = state?.replayTime ?? Date.now();
    const context = modelAuditContext(state, now, needs.unitKey(), needs.feed());
    const unit = frames.find(({ key }) => key === context?.frame);
    const frameMinutes = unit?.minutes ?? 0;
    if (!state || !context || !unit || frameMinutes < 1) return { state, now, context };
    const horizonMinutes = needs.recognitionSettings().horizon || 10;
    const tested: TestedMarket = {
      state,
      context,
      unit,
      frameMinutes,
      horizonMinutes,
      minutes: modelAuditMinutes(state, now),
    };
    return { state, now, context, tested };
  }

  // Gives undefined when there is no forecast, when its frame is unknown or has no minutes, or
  // when `closedAt` is not a finite time.
  function journalCandidate(state: MarketState, context: AuditContext): ForecastRecord | undefined {
    const forecast = needs.journalForecast(state);
    const unit = forecast && indicatorFrames.find(({ key }) => key === forecast.key);
    if (!forecast || !unit?.minutes || !Number.isFinite(forecast.closedAt)) return undefined;
    const weights = needs.journalWeights();
    if (!signatures.has(weights))
      signatures.set(weights, `${version}/${auditConfigurationSignature(weights)}`);
    return journalAuditRecord(forecast, {
      ...context,
      frameDuration: unit.minutes * minute,
      closedEnd: candleBounds(unit, { time: forecast.closedAt }).end,
      settingsSignature: signatures.get(weights),
    });
  }

  function updateModelAudit(
    state: MarketState | undefined,
    now: number,
    recognition?: AuditedRecognition,
  ): void {
    const context = modelAuditContext(state, now, needs.unitKey(), needs.feed());
    // Without a contract the remembered id is dropped, so that no forecast of the former market is
    // taken for the current one.
    if (!state || !context) {
      currentId = undefined;
      return;
    }
    audit.settle({ scope: context.scope, bars: modelAuditMinutes(state, now), now });
    const { length, sameSession } = needs.recognitionSettings();
    // Joins everything that changes the recognition's forecast: a length of 60 within the same
    // session ends in `/60/true`. Another length gives another signature.
    const settingsSignature = `${version}/${length}/${sameSession}`;
    // The order matters: when both are accepted, the recognition's id replaces the journal's. A
    // candidate that is not accepted leaves the id as it was.
    for (const candidate of [
      journalCandidate(state, context),
      recognitionAuditRecord(recognition, { ...context, settingsSignature }),
    ])
      currentId = audit.observe(candidate)?.id ?? currentId;
  }

  return {
    updateModelAudit,
    onRefresh() {
      const { state, now } = shown();
      updateModelAudit(state, now);
    },
    read() {
      const { state, now, context, tested } = shown();
      const { records, revision, status } = audit.read({ scope: context?.scope, now });
      const archiveAudit = archive?.scope === context?.scope ? archive?.result : undefined;
      // Part of the key under which the panel remembers automatic runs. Live it is constant; in a
      // replay it changes with each replay minute, so a replay that has moved on may get a new
      // run.
      const mode = state?.replayTime === undefined ? 'live' : Math.floor(now / minute);
      const invitation = !context && 'Connecte un flux ou lance le replay pour analyser les prévisions.';
      // An automatic run needs a testable frame, an NQ history contract, too few cases and a
      // reference price. The price is asked for last, because finding it may mean merging the
      // minutes.
      return {
        records: records.concat(archiveAudit?.records ?? []),
        currentForecast: context && records.findLast(({ id }) => id === currentId),
        archiveAudit,
        asOf: now,
        revision,
        status: [status, backtestStatus, invitation].filter(Boolean).join(' '),
        autoArchiveKey: [context?.scope, tested?.frameMinutes, tested?.horizonMinutes, mode].join(':'),
        autoArchiveNeeded:
          tested !== undefined &&
          isNqHistoryContract(tested.state.contract) &&
          hasTooFewCases(tested, records, archiveAudit) &&
          referencePrice(tested.state, tested.minutes, now) !== undefined,
      };
    },
    async onBacktest(run) {
      // The audit must be ready before the market is looked at, so the test uses what is shown
      // after the wait.
      await audit.ready;
      const { tested } = shown();
      if (!tested)
        throw new Error('Choisis un graphique temporel (1 min ou plus) avec un historique chargé.');
      if (isNqHistoryContract(tested.state.contract)) {
        const { result, status } = await backtestOnArchive(tested, needs.requestModelAudit, run);
        // The scope comes from the market that was tested, not from the one shown now, which may
        // have changed during the run.
        archive = { scope: tested.context.scope, result };
        backtestStatus = status;
      } else backtestStatus = await backtestOnChart(tested, audit, run);
    },
  };
}
