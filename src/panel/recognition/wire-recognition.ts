/*
 * Hands each chart pass to the recognition and its results to the sidebar, the chart and the
 * journal. The `readings` hook only remembers the moment; the layer captures it once the pass is
 * through. When the recognition reports a change, the sidebar is painted and both passes are
 * requested. Detached windows, and those without a chart or an archive, leave
 * `panel.chartRecognition` unset.
 */
import type { ChartMoment } from '../../chart/chart-input';
import { type ChartRecognition, setupChartRecognition } from '../../recognition/control/controller';
import { readRecognitionFileInThread } from '../../recognition/file/read-in-thread';
import { combineRecognitionJournal } from '../../recognition/forecast/reweighting';
import { createRecognitionSidebar } from '../../recognition/sidebar/sidebar';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The past charts that look like the shown one. */
    chartRecognition?: ChartRecognition;
  }
}

/** Connects the chart recognition to the archive, the chart and the journal's voice. */
export function wireRecognition(panel: Panel): void {
  const { chart, nqArchive: archive } = panel;
  if (!chart || !archive || panel.mode.detached) return;
  const recognition = setupChartRecognition({
    storage: panel.local,
    request: archive.requestChartRecognition,
    readFile: readRecognitionFileInThread,
    // `sidebar` is built from `recognition` and so comes after it; this callback may therefore run
    // only once both exist.
    changed() {
      sidebar.paint();
      panel.scheduleChartRender();
      panel.scheduleRender();
    },
  });
  const sidebar = createRecognitionSidebar($, recognition);
  panel.chartRecognition = recognition;
  archive.onArchiveChange(() => {
    sidebar.closeZoom();
    recognition.archiveChanged();
  });

  let moment: ChartMoment | undefined;
  chart.hook('readings', opened => {
    moment = opened;
  });
  // A layer is also told when something else takes the chart's place.
  chart.layer({
    id: 'recognition view',
    order: 50,
    // Nothing is drawn by this layer: it is there for its `after` step.
    plan: () => undefined,
    after() {
      // Until the first `readings` stage there is no moment to capture.
      if (!moment) return;
      const { market: state, unitKey, unit, cutoff: now, source, input } = moment;
      const minuteSource = state?.series.get('1m');
      // Another provider's stand-in candles are not compared with the past.
      const bars = moment.readOnly ? undefined : input?.bars;
      // The series of one-minute candles goes along whatever the chart's unit is, while `bars` are
      // those of the shown unit.
      recognition.capture({ state, unitKey, unit, now, source, minuteSource, bars });
    },
  });

  // Works outside the chart's passes, so it takes the market and the time afresh: the replay's
  // clock if there is one, else the present. Before the first pass the frame is an empty string.
  // Summary and forecast are weighted with the same bias, so the two can't disagree about the
  // journal's view.
  panel.journalReaders.recognition = () => {
    const market = panel.displayMarket();
    const now = market?.replayTime ?? Date.now();
    const report = recognition.audioSummary({ market, frame: moment?.unitKey ?? '', now });
    const bias = panel.recognitionBias?.(market, now);
    return {
      ...report,
      summary: combineRecognitionJournal(report.summary, bias, now),
      forecast: combineRecognitionJournal(report.forecast, bias, now),
    };
  };
}
