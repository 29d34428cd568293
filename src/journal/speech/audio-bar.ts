import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';
import { spokenNewsTime } from '../formats';
import type { ReadingMode, ReadingState } from './types';

/** The buttons of each way of reading: in the journal and above the chart. */
const modeButtons: readonly [mode: ReadingMode, id: string][] = [
  ['audio', 'market-commentary-audio'],
  ['audio', 'chart-journal-audio-toggle'],
  ['realtime', 'market-commentary-audio-realtime'],
  ['arguments', 'market-commentary-arguments'],
  ['arguments', 'chart-journal-arguments-toggle'],
];

/** What the trader does with the buttons. */
export interface AudioBarActions {
  toggle(mode: ReadingMode): void;
  togglePause(): void;
  step(delta: 1 | -1): void;
}

const titleLength = 160;

/** How long in ms the chart says why nothing is read; beside the journal's own buttons it stands for good. */
const farewellTime = 10_000;

/** Draws the line under the chart: what stops or can't begin takes its room for a moment only. */
function createChartLine(line: HTMLElement): (state: ReadingState) => void {
  let shown = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  return ({ mode, status }) => {
    if (status === shown && !mode) return;
    shown = status;
    clearTimeout(timer);
    paintText(line, status);
    line.hidden = !status;
    if (status && !mode) timer = setTimeout(() => (line.hidden = true), farewellTime);
  };
}

function stepText({ index, total, time, paused, title }: ReadingState): string {
  const parts = [
    index >= 0 && `${index + 1} / ${total}`,
    time !== undefined && spokenNewsTime(time),
    paused && 'En pause',
    title.slice(0, titleLength),
  ];
  return parts.filter(Boolean).join(' · ');
}

/** Connects all buttons of the reading. Gives back what draws everything that shows it. */
export function createAudioBar($: Lookup, actions: AudioBarActions): (state: ReadingState) => void {
  const button = (id: string) => $<HTMLButtonElement>(id)!;
  const press = (id: string, run: () => void) => button(id).addEventListener('click', run);
  for (const [mode, id] of modeButtons) press(id, () => actions.toggle(mode));
  press('market-chart-audio-previous', () => actions.step(-1));
  press('market-chart-audio-next', () => actions.step(1));
  press('market-chart-audio-pause', actions.togglePause);

  function drawPause({ mode, paused, canPause }: ReadingState): void {
    const pause = button('market-chart-audio-pause');
    const name = paused ? 'Reprendre la lecture audio' : 'Mettre la lecture audio en pause';
    pause.hidden = mode !== 'audio' && mode !== 'realtime';
    pause.disabled = !canPause;
    paintText(pause, paused ? '▶ Reprendre' : '⏸ Pause');
    paintAttribute(pause, 'title', name);
    paintAttribute(pause, 'aria-label', name);
    paintAttribute(pause, 'aria-pressed', String(paused));
  }

  const drawChartLine = createChartLine($('chart-reading-status')!);
  const ownLine = $('market-commentary-audio-status')!;

  return state => {
    const { mode, supported, active, disabled, hasPrevious, hasNext, status } = state;
    for (const [own, id] of modeButtons) {
      button(id).disabled = own !== 'arguments' && !supported;
      paintAttribute(button(id), 'aria-pressed', String(mode === own));
    }
    paintText(ownLine, status);
    ownLine.hidden = !status;
    drawChartLine(state);

    $('market-chart-audio-navigation')!.hidden = !active;
    $('chart-focus-texts')!.toggleAttribute('data-reading', active);
    button('market-chart-audio-previous').disabled = disabled || !hasPrevious;
    button('market-chart-audio-next').disabled = disabled || !hasNext;
    const step = $('market-chart-audio-step')!;
    const text = stepText(state);
    paintText(step, text);
    paintAttribute(step, 'title', text);
    drawPause(state);
  };
}
