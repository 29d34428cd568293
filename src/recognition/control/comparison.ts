/*
 * Decides when the chart's shape is worth a search and when a result has been overtaken. A view
 * enters through capture, which stores it, derives the shape, drops stale results and only then
 * asks whether a search is due. Everything is kept in the shared state, so the order of reads and
 * writes there matters. An explicit search skips the waiting and the check for repeats.
 */
import { createMemo } from '../../chart/chart-input';
import { minute } from '../../market-time/time/clock';
import { importedRecognitionSnapshot } from '../file/reference';
import type { RecognitionSnapshot } from '../search/types';
import { runSearch, type SearchRequest } from './run-search';
import {
  type ChartShape,
  isSettling,
  type RecognitionView,
  recognitionSnapshot,
  snapshotInputs,
} from './snapshot';
import { dropResult, type RecognitionState, startOver } from './state';

/** Follows the chart and starts the searches. */
export interface Comparison {
  /** The shape of the last view. */
  shape(): ChartShape;
  /** Searches the chosen source now. */
  search(): void;
  /** Whether the running candle will be known in a moment: a search without it would start at an old price. */
  awaitsCandle(snapshot: RecognitionSnapshot): boolean;
  /** Searches a shape of the chart unless that was done already; tells whether it does. */
  searchOnce(snapshot: RecognitionSnapshot): boolean;
  /** Takes what the chart shows, in every pass. */
  capture(view: RecognitionView): void;
}

const noView: RecognitionView = { unitKey: '', now: 0 };
/** For how many ms the first search of a market waits for its minutes. */
const minutesPatience = 15_000;

/** The comparisons of one state. */
export function createComparison(
  state: RecognitionState,
  needs: { request: SearchRequest; changed(): void },
): Comparison {
  // The memo keeps the shape while its inputs stay the same, so capture and search can both ask
  // for it cheaply.
  const memo = createMemo();

  function shape(): ChartShape {
    const { view = noView, settings } = state;
    return memo('shape', snapshotInputs(view, settings.length), () =>
      recognitionSnapshot(view, settings.length),
    );
  }

  function search(): void {
    if (!state.enabled) return;
    // Set even if the chart is then refused, so that capture doesn't try again on the next pass.
    state.attempted = true;
    state.isProvisional = state.isAwaited = false;
    const { source, imported, settings, view } = state;
    if (source === 'file' && imported) {
      const snapshot = importedRecognitionSnapshot(imported, imported.minutes, settings.length);
      return void runSearch(state, { snapshot, subject: imported }, needs);
    }
    const { snapshot, refusal } = shape();
    state.direction = snapshot?.referenceDirection;
    if (snapshot) return void runSearch(state, { snapshot, subject: view?.state }, needs);
    dropResult(state);
    state.status = refusal;
    needs.changed();
  }

  function awaitsCandle({ snapshotNote }: RecognitionSnapshot): boolean {
    const { view = noView } = state;
    if (isSettling(view)) return true;
    const { minuteSource: minutes } = view;
    // Waiting makes sense only if the running candle was left out and its minutes are still empty
    // without an error.
    if (!snapshotNote || !minutes || minutes.closed.length || minutes.error) return false;
    // The clock starts with the first wait and isn't restarted by later passes; capture resets it
    // when the market changes.
    state.awaitedSince ??= performance.now();
    return performance.now() - state.awaitedSince < minutesPatience;
  }

  function searchOnce(snapshot: RecognitionSnapshot): boolean {
    const { frameKey, asOf, referenceDirection, snapshotNote } = snapshot;
    const { horizon, length } = state.settings;
    const signature = [frameKey, asOf, referenceDirection, horizon, length].join(':');
    // The same shape counts as done only while `attempted` still stands.
    if (signature === state.lastAuto && state.attempted) return false;
    state.lastAuto = signature;
    search();
    // This must follow search(), which clears the flag.
    state.isProvisional = snapshotNote !== undefined;
    return true;
  }

  /** Drops what the new view has overtaken. */
  function follow({ now }: RecognitionView, isOther: boolean): void {
    // Read before startOver, so that the message depends on the state as it was.
    const { current, attempted, search: running, settingsOpen } = state;
    // A clock that is earlier than the result's data also makes it void, as when time jumps back.
    if (isOther || (current && now < current.result.asOf)) {
      startOver(state);
      if (attempted || running || settingsOpen)
        state.status = 'Contrat ou unité changé : lance une nouvelle comparaison.';
    } else if (current && now > current.result.asOf + current.result.horizon * minute) {
      startOver(state);
      state.status = 'Forecast expiré ou unité changée : clique sur Calculer.';
    } else return;
    needs.changed();
  }

  function capture(view: RecognitionView): void {
    // The previous view and direction are needed for the comparison below, so they are read before
    // being overwritten.
    const { view: before, direction } = state;
    state.view = view;
    state.isAwaited = false;
    if (view.state !== before?.state) state.awaitedSince = undefined;
    if (!state.enabled) return;
    // shape() reads state.view, which therefore has to be set first.
    const { snapshot } = shape();
    state.direction = snapshot?.referenceDirection;
    if (state.source === 'file') return;
    follow(
      view,
      view.state !== before?.state || view.unitKey !== before?.unitKey || state.direction !== direction,
    );
    // Read only after follow(), which may have started the state over and so made a search due.
    const { ready, attempted, isProvisional, fileRead, settings } = state;
    // Due for the first search, or to replace a provisional one once the running candle can be
    // included.
    const isDue = !attempted || (isProvisional && !snapshot?.snapshotNote);
    if (!snapshot || !ready || !isDue || fileRead || !settings.draw) return;
    state.isAwaited = awaitsCandle(snapshot);
    // A shape whose horizon has already passed would give an expired forecast.
    const isCurrent = view.now <= snapshot.asOf + settings.horizon * minute;
    if (!state.isAwaited && isCurrent) searchOnce(snapshot);
  }

  return { shape, search, awaitsCandle, searchOnce, capture };
}
