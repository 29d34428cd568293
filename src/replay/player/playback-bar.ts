/*
 * Ties the replay's buttons, session list and date field to the playback and paints them from its
 * head. Input goes out as calls to the playback; the head is read here and not changed, so the
 * returned function has to run after a change for the controls to show it. Between two paints it
 * remembers the text of a refused date and what the jump controls were last made for.
 */
import { globexBounds } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import { paintDisabled, paintHidden, paintText } from '../../shell/paint';
import { replaySessionTarget } from '../data/jumps';
import { replaySessions, replayTradingDate } from '../data/times';
import type { ReplayData } from '../data/types';
import type { Playback, Playhead } from './playback';
import { executionUnit, possibleMoves, progressText, shownTime } from './progress';

/** The speed that the trader has chosen. */
export const replaySpeed = (): number => Number($<HTMLSelectElement>('replay-speed')!.value) || 1;

/** Connects the controls under the chart. Gives back what brings them in line with the playback. */
export function createPlaybackBar(playback: Playback, leave: () => void): () => void {
  const controls = $('replay-controls')!;
  const line = $('replay-quote')!;
  const status = $('replay-jump-status')!;
  const sessions = $<HTMLSelectElement>('replay-session-jump')!;
  const date = $<HTMLInputElement>('replay-date-jump')!;
  /** What the jump controls were last made for. */
  let jumps: { data: ReplayData; day: number; count: number } | undefined;
  let refusal = '';

  function button(id: string, act: () => void): HTMLButtonElement {
    const control = $<HTMLButtonElement>(id)!;
    control.addEventListener('click', () => {
      // Cleared before the act, so that a repaint set off by it no longer shows the old refusal.
      refusal = '';
      act();
    });
    return control;
  }
  const play = button('replay-play', playback.togglePlay);
  const previous = button('replay-previous-bar', () => playback.moveByBar(-1));
  const next = button('replay-next-bar', () => playback.moveByBar(1));
  const step = button('replay-step', playback.step);
  const reset = button('replay-reset', playback.restart);
  const retry = button('replay-buffer-retry', () => void playback.head()?.stream?.load());
  button('replay-live', leave);

  const sessionOptions = replaySessions.map(({ label, from }) => new Option(`${from} · ${label}`, from));
  sessions.append(...sessionOptions);
  sessions.addEventListener('change', () => {
    // The code counts on one entry standing before the appended sessions: index 1 gives
    // `replaySessions[0]`, while index 0 gives undefined and no jump.
    const session = replaySessions[sessions.selectedIndex - 1];
    // The reset comes after the index has been read, since it changes the selection. Without it,
    // choosing the same session again would raise no change event.
    sessions.value = refusal = '';
    if (session) playback.jumpToSession(session);
  });
  date.addEventListener('change', () => {
    const wanted = date.value;
    refusal = '';
    if (wanted && playback.jumpToDate(wanted)) return;
    refusal = wanted ? `Aucune bougie chargée pour la séance du ${wanted}.` : 'Choisis une date de séance.';
    // Forgetting the jumps makes `showJumps` write the clock's trading date back over the refused
    // one. It also keeps `showProgress` from clearing the refusal just set.
    jumps = undefined;
    showProgress();
  });

  function showJumps(head: Playhead): void {
    const { data } = head;
    const { bars } = data;
    const time = shownTime(head);
    const day = globexBounds(time).start;
    const isSameDay = jumps?.data === data && jumps.day === day;
    // When a stream adds bars within the same day, the limits and sessions are worked out again,
    // but the date field keeps what the trader may be entering.
    if (isSameDay && jumps?.count === bars.length) return;
    jumps = { data, day, count: bars.length };
    if (!isSameDay) date.value = replayTradingDate(time);
    date.min = replayTradingDate(bars.at(0)?.time ?? time);
    date.max = replayTradingDate(bars.at(-1)?.time ?? time);
    sessionOptions.forEach((option, index) => {
      option.disabled = !replaySessionTarget(bars, time, replaySessions[index]);
    });
    sessions.disabled = sessionOptions.every(({ disabled }) => disabled);
  }

  function showProgress(): void {
    const head = playback.head();
    paintHidden(controls, !head);
    paintHidden(line, !head);
    paintText(line, head ? progressText(head) : '');
    paintText(play, head?.playing ? 'Pause' : 'Lecture');
    // A refusal speaks of one replay's bars, so it goes when other data is loaded or the replay
    // ends.
    if (jumps && jumps.data !== head?.data) refusal = '';
    if (!head) {
      jumps = undefined;
      return;
    }
    const moves = possibleMoves(head);
    paintText(step, `+1 bougie de ${executionUnit(head.data)}`);
    // A replay without a stream has no error either, so the retry button stays hidden for it.
    paintHidden(retry, head.stream?.error === undefined);
    paintDisabled(play, !moves.play);
    paintDisabled(step, !moves.forward);
    paintDisabled(next, !moves.forward);
    paintDisabled(previous, !moves.back);
    paintDisabled(reset, !moves.restart);
    // A bar that could not be processed outranks a refused date, as it has halted the playback.
    const message = head.failure
      ? `Replay en pause : une bougie n’a pas pu être traitée (${head.failure}).`
      : refusal;
    paintText(status, message);
    paintHidden(status, !message);
    showJumps(head);
  }
  return showProgress;
}
