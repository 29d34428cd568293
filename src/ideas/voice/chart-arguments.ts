/*
 * Walks the chart through the arguments of an idea. Opening takes one analysis from the dialog and
 * keeps its speech and steps in a shared variable until the walk is left. The buttons and the
 * voice both draw through the same function, so the stored index follows whichever moved last.
 */
import type { VisualCue } from '../../journal/types';
import { $ } from '../../shell/lookup';
import { paintDisabled, paintHidden, paintText } from '../../shell/paint';
import type { IdeaDialog } from '../dialog/types';
import type { ArgumentStep } from './argument-steps';
import { createAudioButton } from './audio-button';
import { ideaSpeech, ideaSteps } from './idea-speech';
import type { Narrator } from './narrator';

const control = (name: string) => $<HTMLButtonElement>(`trade-idea-chart-${name}`)!;

/** Walks through the arguments of the dialog's idea on the chart, by hand or aloud. */
export function setupChartArguments(
  dialog: Pick<IdeaDialog, 'analysis' | 'open' | 'close' | 'onChange'>,
  narrator: Narrator,
  showOnChart: (cue: VisualCue | undefined) => void,
): void {
  const navigation = $('trade-idea-chart-navigation')!;
  const audio = createAudioButton(
    narrator,
    'arguments',
    control('audio'),
    $('trade-idea-chart-audio-status')!,
  );
  let shown: { speech: string; steps: readonly ArgumentStep[]; index: number } | undefined;

  // A step without a focus, or an index outside the steps, hides the navigation, hands the chart
  // undefined and leaves the stored index as it was.
  function show(index: number): void {
    const focus = shown?.steps[index]?.focus;
    paintHidden(navigation, !focus);
    showOnChart(focus);
    if (!shown || !focus) return;
    const count = shown.steps.length;
    shown.index = index;
    paintDisabled(control('previous'), index === 0);
    paintDisabled(control('next'), index === count - 1);
    paintText($('trade-idea-chart-step')!, `${index + 1}/${count} · ${focus.title}`);
  }

  function play(): void {
    if (shown) audio(shown.speech, shown.steps, show);
  }

  function move(by: number): void {
    narrator.stop('arguments');
    if (shown) show(shown.index + by);
  }

  function leave(): void {
    narrator.stop('arguments');
    shown = undefined;
    // With nothing shown any more, this takes the path that hides the bar and clears the chart.
    show(-1);
  }

  function open(aloud: boolean): void {
    const analysis = dialog.analysis();
    if (!analysis) return;
    // Playing is a toggle: with a reading still running, the call below would stop it instead of
    // starting a new one.
    narrator.stop('arguments');
    dialog.close();
    // Stored after the close, because a change reported by the dialog may run leave, which would
    // wipe it.
    shown = { speech: ideaSpeech(analysis), steps: ideaSteps(analysis), index: 0 };
    show(0);
    navigation.scrollIntoView({ block: 'nearest' });
    control(aloud ? 'audio' : 'next').focus();
    if (aloud) play();
  }

  $('trade-idea-arguments')!.addEventListener('click', () => open(false));
  $('trade-idea-audio')!.addEventListener('click', () => open(true));
  control('previous').addEventListener('click', () => move(-1));
  control('next').addEventListener('click', () => move(1));
  control('audio').addEventListener('click', play);
  control('close').addEventListener('click', leave);
  control('return').addEventListener('click', () => dialog.open());
  dialog.onChange(change => {
    if (change !== 'open') narrator.stop('card');
    // An edit or a new policy just silences the voice; the steps taken at opening stay on the
    // chart.
    if (change === 'edit' || change === 'policy') narrator.stop('arguments');
    else leave();
  });
}
