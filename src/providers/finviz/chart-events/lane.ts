/*
 * Reserves room for corporate events under the candles and keeps markers, summary, status line,
 * buttons and dialog in step with the chart. Control follows one drawing: plan reads the overlay,
 * its lanes function places the groups once the column geometry is known, and after draws them at
 * the height that the layout gave. These steps share the overlay and groups through the closure,
 * so they must run in that order. The heavier work goes through a memo keyed by its inputs and by
 * the second or minute.
 */
import { createMemo } from '../../../chart/chart-input';
import { writeStatus } from '../../../chart/layers/status-text';
import type { ChartInput, ChartLayer, ChartLayout } from '../../../chart/types';
import { sessionClock } from '../../../market-time/time/clock';
import { $ } from '../../../shell/lookup';
import { paintDisabled, paintHidden } from '../../../shell/paint';
import type { FinvizFeedState } from '../feed';
import {
  type FinvizMarkerGroup,
  finvizChartAnchors,
  finvizMarkerLaneCount,
  finvizMarkerLaneHeight,
} from './anchors';
import { availableFinvizEvents, isFinvizConsensus } from './available-events';
import { createEventDetails } from './event-details';
import { drawSummary, summarize } from './event-summary';
import { createEventMarkers } from './markers';
import type { FinvizOverlay } from './overlay';

/** What the lane needs. */
export interface FinvizLaneContext {
  /** The events for the shown contract; undefined where they are switched off or make no sense. */
  overlay(input: ChartInput): FinvizOverlay | undefined;
  state(): FinvizFeedState;
}

/**
 * One name for both sides: plan asks for the lane under it, and after looks up its top with it.
 */
const laneId = 'finviz';
/**
 * A single shared array, so that successive empty drawings pass the same reference and the markers
 * skip them.
 */
const noGroups: readonly FinvizMarkerGroup[] = [];
const leastPriceHeight = 185;

/**
 * States without a text here leave the status line to the notice about hidden events.
 */
const stateTexts: Partial<Record<FinvizFeedState, string>> = {
  loading: 'Chargement du calendrier Finviz…',
  permission: 'Autorise l’accès au calendrier public Finviz.',
  quota: 'Limite Finviz atteinte · reprise automatique.',
  rights: 'Accès au calendrier Finviz refusé.',
  unavailable: 'Calendrier Finviz temporairement indisponible.',
};

/** Puts the corporate events under the candles, with a summary and a word on how they stand below the chart. */
export function finvizLane({ overlay: readOverlay, state }: FinvizLaneContext): ChartLayer {
  const details = createEventDetails();
  const root = $('chart-finviz-markers')!;
  const markers = createEventMarkers(root, $('chart-finviz-tooltip')!, details);
  const summary = $('chart-finviz-summary')!;
  const memo = createMemo();
  let overlay: FinvizOverlay | undefined;
  let groups = noGroups;
  // Starting at 0 keeps the first drawing from counting as a step back.
  let last: Pick<ChartInput, 'replay' | 'now'> = { replay: false, now: 0 };
  /** How often a replay was set back: what was drawn in the same minute may then lie ahead. */
  let rewinds = 0;

  /** The markers of a drawing; once a second is often enough for a new one. */
  function place({ bars, unitKey, unit, now, replay, equity }: ChartInput, left: number, spacing: number) {
    const events = overlay?.events ?? [];
    const frame = unit ?? { key: unitKey };
    const second = Math.floor(now / 1000);
    // Bars are compared by number and by first and last time, so a price change within the last
    // bar doesn't place the markers again. An unchanged result also keeps its reference, by which
    // the markers see that nothing is new.
    const deps = [
      events,
      frame.key,
      bars.length,
      bars[0]?.time,
      bars.at(-1)?.time,
      left,
      spacing,
      second,
      replay,
    ];
    return memo('groups', deps, () =>
      finvizChartAnchors({ frame, bars, left, spacing }, events, now, { replay, equitySession: equity }),
    );
  }

  /** Events that have happened, though none has a place on the chart. */
  function hasHiddenEvents(layout: ChartLayout | undefined, now: number, replay: boolean): boolean {
    const events = overlay?.events;
    // One placed group is enough to drop the notice, even if other events have no place.
    if (!layout || groups.length || !events?.length) return false;
    return memo('hidden', [events, Math.floor(now / 60_000), replay], () => {
      const today = sessionClock(now).date;
      // An event of today without a time counts as happened, since undefined > now is false; one
      // with a later time doesn't. A consensus isn't reported as hidden.
      return availableFinvizEvents(events, now, { replay }).some(
        event => event.date <= today && !isFinvizConsensus(event) && !(event.time! > now),
      );
    });
  }

  function showSummary(now: number, replay: boolean): void {
    const kinds = overlay?.visibleKinds ?? [];
    paintHidden(summary, !kinds.length);
    if (!overlay || !kinds.length) return;
    const { events, snapshot } = overlay;
    const status = replay ? 'replay' : state();
    // The minute is in the key because an event turns from upcoming to past with time alone. A
    // replay set back from 12:00:40 to 12:00:20 stays in the same minute, so the count of rewinds
    // must change the key.
    memo('summary', [overlay, status, Math.floor(now / 60_000), rewinds], () => {
      const known = availableFinvizEvents(events, now, { replay });
      const { coverage, categoryFetchedAt } = snapshot ?? {};
      drawSummary(
        summary,
        summarize({ events: known, kinds, now, status, coverage, categoryFetchedAt }),
        details,
      );
    });
  }

  return {
    id: laneId,
    order: 60,
    plan(input) {
      overlay = readOverlay(input);
      // Cleared before anything else, so that groups of the former drawing can't outlive a plan
      // that ends early or whose lanes aren't asked for.
      groups = noGroups;
      if (!overlay?.events.length) return undefined;
      return {
        lanes({ left, spacing }) {
          groups = place(input, left, spacing);
          const height = finvizMarkerLaneCount(groups) * finvizMarkerLaneHeight;
          // Without groups no lane is requested, and no empty strip takes room from the chart.
          return height ? [{ id: laneId, order: 20, height }] : [];
        },
        // Reads the groups when called: it gives 0 until lanes has placed some.
        priceHeight: () => (groups.length ? leastPriceHeight : 0),
      };
    },
    after(layout, { now, replay, unitKey }) {
      const isRewound = replay && now < last.now;
      // Counted before the summary is drawn below, which has this number in its key.
      if (isRewound) rewinds++;
      // It could list events that a replay set back doesn't know yet.
      if (!overlay || replay !== last.replay || isRewound) details.close();
      // Stored after the comparisons above, which need the values of the former drawing.
      last = { replay, now };

      const top = layout?.laneTop(laneId);
      if (top !== undefined) root.style.top = `${top}px`;
      // Groups may exist while the layout has no top for their lane; they are then not drawn.
      markers.draw(top === undefined ? noGroups : groups);
      showSummary(now, replay);

      const isShown = Boolean(overlay?.visibleKinds.length);
      const hidden = isShown && hasHiddenEvents(layout, now, replay);
      // Outside a replay, the state of the feed goes before the notice about hidden events; in a
      // replay that notice alone can appear.
      const status =
        (!replay && stateTexts[state()]) || (hidden && 'Des événements sont hors des bougies affichées.');
      writeStatus('chart-finviz-events-status', (isShown && status) || '');
      const refresh = $<HTMLButtonElement>('chart-finviz-refresh')!;
      paintHidden(refresh, !isShown);
      paintDisabled(refresh, state() === 'loading');
      // Offered when events are hidden, except on the daily chart, where it would lead nowhere
      // new.
      paintHidden($('chart-finviz-daily')!, !hidden || unitKey === '1d');
    },
  };
}
