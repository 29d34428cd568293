/*
 * Plans the journal's layer of the chart from whatever the injected reader returns in each pass.
 * Every cue becomes a picture with its own frame; the plan then publishes facts about averages,
 * VWAPs and figures, and returns axis marks, prices for the scale and paint callbacks. The
 * callbacks run later but close over the same pictures and time limit, so what they draw agrees
 * with the facts of that plan. Without pictures or candles there is no plan at all.
 */
import { clipToPlot } from '../../chart/layers/segments';
import { knownUntil } from '../../chart/series/viewed-time';
import {
  type ChartInput,
  type ChartLayer,
  type LayerPlan,
  type LevelMark,
  ranks,
  type Surface,
  slots,
} from '../../chart/types';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Frame } from '../../market-time/types';
import type { VisualCue } from '../types';
import type { ShownFocus } from './focus';
import { type AverageMarker, chartAudioAverageMarkers, drawAverages, drawRegression } from './focus-averages';
import { drawCueFigures, shownFigures } from './focus-figures';
import {
  drawDivergence,
  drawLines,
  drawPivotLabels,
  drawPivotLevels,
  drawTrends,
  drawZone,
  nameLines,
} from './focus-lines';
import { focusPrices, guideMarks } from './focus-marks';
import { drawSetupGrade, setupGradeGeometry } from './grade-badge';
import { drawSessionFocus } from './session-band';

/** One picture with the unit that it speaks of. */
interface FocusPicture {
  cue: VisualCue;
  frame: Frame;
}

/** Targets of the chart's forecast stand on the price axis and not among the lines. */
function readPicture(cue: VisualCue, chartFrame: Frame): FocusPicture {
  // The filtered lines go into a copy of the cue, so the offered object keeps its targets. A cue
  // without lines stays without them.
  const lines = cue.lines?.filter(({ kind }) => kind !== 'recognition-target');
  // A cue with a missing or unknown frame is read in the chart's own frame.
  const frame = indicatorFrames.find(({ key }) => key === cue.frame) ?? chartFrame;
  return { cue: { ...cue, lines }, frame };
}

function averageMark({ tag, price, color }: AverageMarker): LevelMark {
  const level = { label: tag, tag, price, color, kind: 'average' } as const;
  return { rank: ranks.spokenAverages, line: 'none', level };
}

function drawPicture(surface: Surface, { cue, frame }: FocusPicture, { unitKey }: ChartInput, until: number) {
  // A canvas clip only limits what is drawn after it, so it has to be set before the first line.
  clipToPlot(surface);
  drawLines(surface, cue, until);
  drawZone(surface, cue, until);
  drawCueFigures(surface, cue, frame, until);
  drawDivergence(surface, cue, until);
  drawAverages(surface, cue, frame, unitKey);
  drawRegression(surface, cue, frame, unitKey);
  drawPivotLevels(surface, cue, until);
  drawTrends(surface, cue);
}

/** What the journal speaks of, drawn on the candles: the focus with its pictures, then the opened reasons. */
export function journalFocusLayer(read: () => ShownFocus): ChartLayer {
  return {
    id: 'journal focus',
    order: 20,
    writes: ['focus'],
    plan(input, facts) {
      const shown = read();
      const { bars, unitKey, unit, now } = input;
      // Without a unit the key doubles as the label, which gives the rest of the plan a frame to
      // fall back on.
      const chartFrame = unit ?? { key: unitKey, label: unitKey };
      // Live cues come before reasons; the index test for `prices` below depends on this order.
      const pictures = [...shown.live, ...shown.reasons].map(cue => readPicture(cue, chartFrame));
      if (!pictures.length || !bars.length) return undefined;

      // The drawing helpers accept times with `<= until`, so one is taken off to leave out a time
      // equal to the bound.
      const until = knownUntil(input) - 1;
      const cues = pictures.map(({ cue }) => cue);
      const averages = chartAudioAverageMarkers(cues, bars, chartFrame, until);
      const vwaps = cues.flatMap(({ vwap }) => vwap ?? []);
      facts.focus = {
        averages: new Set(averages.keys()),
        vwap: vwaps,
        figures: new Set(pictures.flatMap(({ cue, frame }) => shownFigures(cue, frame))),
      };

      const { fitLevels = false, manual = false } = shown.cue ?? {};
      const grades = cues.flatMap(({ setupGrade }) => setupGrade ?? []);
      // With no blocked sides in the facts, every grade stays.
      const shownGrades = grades.filter(({ side }) => !facts.blockedSides?.has(side));
      const paint: LayerPlan['paint'] = pictures.flatMap(picture => [
        [slots.focus, surface => drawSessionFocus(surface, picture.cue.sessionFocus, now)],
        [slots.focus, surface => drawPicture(surface, picture, input, until)],
      ]);
      // Names get a second loop: two pictures are queued as band, lines, band, lines and only then
      // names, so the lines of the second can't cross the names of the first.
      for (const { cue } of pictures)
        paint.push([
          slots.focus,
          surface => {
            nameLines(surface, cue, until);
            drawPivotLabels(surface, cue, until);
          },
        ]);
      // The geometry is worked out inside the callback because it needs the scale of the surface,
      // which the plan doesn't have.
      for (const grade of shownGrades)
        paint.push([
          slots.badge,
          surface => drawSetupGrade(surface, setupGradeGeometry(grade, bars, surface, { unit, now })),
        ]);
      return {
        marks: [...guideMarks(shown.cue, facts), ...[...averages.values()].map(averageMark)],
        prices: cues.flatMap((cue, index) => {
          // With two live cues and one reason, index 2 is the first reason.
          const isReason = index >= shown.live.length;
          // Reasons always widen the scale, candle included. Live cues do so only when the focus
          // asks for it, and `manual` alone leaves out the high and low of their candle.
          return isReason || fitLevels || manual ? focusPrices(cue, isReason || fitLevels) : [];
        }),
        pivotPadding: cues.some(({ pivots }) => pivots?.length),
        label: shownGrades.map(({ accessibleLabel }) => accessibleLabel).join(' ') || undefined,
        paint,
      };
    },
  };
}
