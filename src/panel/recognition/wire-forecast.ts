/*
 * Chooses one forecast in each chart pass and shows it in three places. The `readings` hook
 * fetches the recognition's forecast or, failing that, its summary; the `journal` hook weighs
 * these against the journal's own forecast; the layer then plans and paints the choice. The
 * variables `recognition`, `summary` and `choice` carry the result from stage to stage, so the
 * order of the stages matters.
 */
import { createForecastReadout } from '../../journal/statistics/forecast-readout';
import { chooseForecast, type ForecastChoice, presentedMinutes } from '../../recognition/forecast/choice';
import { forecastPlan } from '../../recognition/forecast/plan';
import { combineRecognitionJournal } from '../../recognition/forecast/reweighting';
import { renderForecastScenarioBox } from '../../recognition/forecast/scenario-box';
import type { RecognitionForecast, RecognitionSummary } from '../../recognition/forecast/types';
import { $ } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The recognition's forecast of this chart pass, weighted with the journal's bias; from the stage `readings` on. */
    recognitionForecast?(): RecognitionForecast | undefined;
    /** Minutes that the presented forecast looks ahead; from the stage `journal` on. */
    forecastMinutes?(): number;
  }
}

/**
 * Last resort of `forecastMinutes`, when neither a choice nor a recognition setting gives a
 * horizon.
 */
const usualMinutes = 15;

/** Shows one forecast a pass: on the canvas, in the scenario box and in the readout. */
export function wireForecast(panel: Panel): void {
  const { chart } = panel;
  if (!chart) return;
  const side = $('forecast-side')!;
  const box = $('chart-forecast-scenarios')!;
  const explanation = $('chart-forecast-explanation')!;
  const drawReadout = createForecastReadout($);
  let recognition: RecognitionForecast | undefined;
  let summary: RecognitionSummary | undefined;
  let choice: ForecastChoice | undefined;
  panel.recognitionForecast = () => recognition;
  // Without a choice the bracket is undefined and `??` moves on to the setting, then to 15. A
  // horizon of 0 would be kept, since `??` skips only null and undefined.
  panel.forecastMinutes = () =>
    (choice && presentedMinutes(choice)) ?? panel.chartRecognition?.settings.horizon ?? usualMinutes;

  chart.hook('readings', ({ market, unitKey: frame, now, endTime, future }) => {
    const asked = { market, frame, now };
    const bias = panel.recognitionBias?.(market, now);
    // A chart with an end time or a future part gets no drawn forecast; it can still get a summary
    // below.
    const drawn = endTime === undefined && !future ? panel.chartRecognition?.forecast(asked) : undefined;
    recognition = combineRecognitionJournal(drawn, bias, now);
    summary = drawn
      ? undefined
      : combineRecognitionJournal(panel.chartRecognition?.scenarioSummary(asked), bias, now);
    // Forgets the choice of the pass before, so that `forecastMinutes` can't report its horizon
    // between this stage and `journal`.
    choice = undefined;
  });
  chart.hook('journal', ({ market, unitKey, now, endTime, input }) => {
    const isLive = endTime === undefined;
    // Only an explicit false hides the forecast: where the toggles are absent it counts as
    // visible.
    const isVisible = panel.displayToggles?.chartForecastVisible !== false;
    // With an end time, `allowed` is false and the journal isn't asked. An input without bars also
    // makes it false.
    choice = chooseForecast({
      now,
      unitKey,
      recognition,
      summary,
      allowed: isLive && isVisible && Boolean(input?.bars.length),
      focus: panel.chartFocus?.shown.cue,
      journal: isLive ? panel.journalForecast?.(market, now) : undefined,
    });
  });
  chart.layer({
    id: 'forecast',
    order: 30,
    writes: ['projection'],
    plan: (_input, facts) => choice && forecastPlan(choice, facts),
    after(layout, { market }) {
      drawReadout(layout && choice?.readout, choice?.isSecondary ?? false);
      // The side stays visible while the recognition is enabled, even with nothing to present. It
      // has to be painted before the box, which reads `side.hidden` on the next line.
      paintHidden(side, !choice?.presented && !panel.chartRecognition?.enabled);
      paintHidden(box, !choice || Boolean(side.hidden));
      const journalForecast = panel.auditForecast?.(market);
      renderForecastScenarioBox(box, choice?.presented, { journalForecast, explanation });
    },
  });
}
