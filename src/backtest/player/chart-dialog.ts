/*
 * Ties the trade dialog's controls to a scene, its drawing and its replay. `openChart` takes a
 * subject, resets the controls and has a scene prepared; after that the controls change the
 * position, the playback or the scene, and `renderDetail` draws the result. They share the
 * closure's state: the subject, the scene with its position, the running preparation and the
 * playback. A new preparation aborts the one before it, and closing the dialog aborts it too.
 */
import { render } from 'lit-html';
import { drawSessionChart } from '../../chart/quick-views/session-chart';
import { $ } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { showField } from '../form/controls';
import { supportsFrame, testFrames } from '../frames';
import { type Playback, play } from './playback';
import {
  type Position,
  positionAt,
  positionOf,
  prepareScene,
  type Scene,
  sceneView,
  sourceNote,
} from './scene';
import { type ChartSubject, executionMarks, mostLabels, subjectLine } from './subject';

const speeds = [1, 2, 5, 10, 25, 50, 75, 100];

/** Builds the dialog that charts and replays trades; returns its opener. */
export function createChartDialog(): (subject: ChartSubject) => void {
  const dialog = $<HTMLDialogElement>('backtest-trade-dialog')!;
  const canvas = $<HTMLCanvasElement>('bt-prices')!;
  const overview = $<HTMLInputElement>('bt-overview')!;
  const [unit, mode, speed] = ['bt-detail-frame', 'bt-replay-mode', 'bt-speed'].map(
    id => $<HTMLSelectElement>(id)!,
  );
  const write = (id: string, text: string) => $(id)!.replaceChildren(text);
  let subject: ChartSubject | undefined;
  // Stays in place while another unit is prepared, so that the old chart remains usable and its
  // time can be carried over.
  let shown: { scene: Scene; position: Position } | undefined;
  let preparing: AbortController | undefined;
  let playback: Playback | undefined;

  function renderDetail(): void {
    if (!dialog.open || !shown) return;
    const { scene, position } = shown;
    const { bars, interval, clock } = sceneView(scene, position, overview.checked, Number(speed.value));
    const executions = executionMarks(scene.subject, bars);
    const { tickSize } = scene.subject.execution.config;
    drawSessionChart(canvas, bars, tickSize, { seconds: true, executions, interval });
    const remark = executions.length > mostLabels ? ` · Plus de ${mostLabels} repères : prix masqués` : '';
    write('bt-clock', clock + remark);
  }

  function stop(): void {
    playback?.stop();
    playback = undefined;
    write('bt-play', 'Lecture');
  }

  /** Prepares the chosen unit and mode, at the time that is shown. */
  async function setDetailBars(): Promise<void> {
    stop();
    preparing?.abort();
    preparing = new AbortController();
    const { signal } = preparing;
    write('bt-step-back', mode.value === 'ticks' ? 'Tick précédent' : 'Bougie précédente');
    write('bt-step-on', mode.value === 'ticks' ? 'Tick suivant' : 'Bougie suivante');
    write('bt-clock', 'Préparation du graphique…');
    try {
      const scene = await prepareScene(subject!, unit.value, mode.value, signal);
      // A preparation may still resolve after its abort; without this check an older scene could
      // replace a newer one.
      signal.throwIfAborted();
      // Playback can have been started on the former scene during the wait, and its positions
      // would not fit this one.
      stop();
      // Only the time is kept, because the same index means another moment in another unit. The
      // first scene of a subject starts at its origin.
      shown = { scene, position: positionAt(scene, shown?.position.time ?? scene.origin) };
      write('bt-replay-note', sourceNote(scene));
      renderDetail();
    } catch (error) {
      // After an abort the clock line belongs to a newer preparation or to a closed dialog.
      if (!signal.aborted) write('bt-clock', messageOf(error));
    }
  }

  function moveTo(position: Position): void {
    shown!.position = position;
    renderDetail();
  }

  /** A button that leaves the overview and stops the replay before it acts. */
  function onPress(id: string, act: (scene: Scene, position: Position, wasPlaying: boolean) => void): void {
    $(id)!.addEventListener('click', () => {
      if (!shown) return;
      // Read before `stop`, which clears `playback`; the play button needs it to tell a pause from
      // a start.
      const wasPlaying = Boolean(playback);
      stop();
      overview.checked = false;
      act(shown.scene, shown.position, wasPlaying);
    });
  }

  onPress('bt-step-back', (scene, { index }) => moveTo(positionOf(scene, index - 1)));
  onPress('bt-step-on', (scene, { index }) => moveTo(positionOf(scene, index + 1)));
  // `true` picks the last candle that has ended by the origin: for 15:00 and five-minute candles,
  // the one from 14:55 to 15:00. Tick mode takes the origin's time as it is.
  onPress('bt-origin', scene => moveTo(positionAt(scene, scene.origin, true)));
  onPress('bt-play', (scene, position, wasPlaying) => {
    if (wasPlaying) return;
    write('bt-play', 'Pause');
    playback = play(scene, position, Number(speed.value), { moved: moveTo, ended: stop });
  });
  unit.append(...testFrames.map(([key, label]) => new Option(label, key)));
  speed.append(...speeds.map(value => new Option(`${value}×`, String(value))));
  for (const select of [unit, mode]) select.addEventListener('change', setDetailBars);
  speed.addEventListener('change', () => {
    playback?.setSpeed(Number(speed.value));
    renderDetail();
  });
  overview.addEventListener('change', () => {
    stop();
    renderDetail();
  });
  dialog.addEventListener('close', () => {
    // The close event comes in a later task, and by then the dialog may be open again with a new
    // subject.
    if (dialog.open) return;
    stop();
    preparing?.abort();
    // They would keep the history of this run alive after the next one.
    subject = shown = undefined;
  });
  new ResizeObserver(renderDetail).observe(canvas);

  return function openChart(chosen) {
    subject = chosen;
    // Otherwise the time left from the former subject would be the starting point of this one.
    shown = undefined;
    const { resolution } = chosen.execution.config;
    overview.checked = !chosen.trade;
    showField(overview, !chosen.trade);
    mode.options[0].disabled = resolution > 0;
    mode.value = resolution ? 'bars' : 'ticks';
    for (const option of unit.options) option.disabled = !supportsFrame(option.value, resolution);
    unit.value = chosen.trade ? '5m' : '1h';
    render(subjectLine(chosen), $('bt-detail')!);
    canvas.width = 0;
    dialog.showModal();
    // Setting `value` from code fires no change event, so the first preparation is started here.
    void setDetailBars();
  };
}
