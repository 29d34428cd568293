/*
 * Runs the section of the analysis: its opening and closing, the choices, the painting and the
 * reference run. Paints pass through `paint`, which reads the owner, lets a new archive result
 * choose its group, computes the view and hands it to the painter. Calls to `update` are gathered
 * by a timer, whereas the section's own events and news of a run paint at once. Choices start from
 * the defaults, then take what is stored, and a change by the trader is written back for other
 * windows.
 */
import type { StorageArea } from '../../shell/host';
import type { Lookup } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { paintDisabled, paintHidden } from '../../shell/paint';
import { createSharedValue } from '../../shell/shared-value';
import { keepNewest } from '../archive/bounded-map';
import { areSame } from '../closed-minutes';
import { type AnalysisChoices, choicesKey, defaultChoices, restoredChoices } from './choices';
import { modelAnalysisGroupKey } from './groups';
import { createAnalysisPainter } from './paint';
import { createReferenceRun } from './run';
import type { AnalysisInput, AnalysisOwner } from './types';
import { type AnalysisView, analysisView } from './view';

const paintEvery = 1000;
const keptAutoKeys = 12;

/** The section of the journal that tells how far the forecasts missed. */
export interface ModelAnalysis {
  /** Paints soon, once a second at most and outside the caller's pass; at once when forced. */
  update(force?: boolean): void;
  /**
   * Paints at once if the section is open; if it is closed, only the start and cancel buttons are
   * brought up to date.
   */
  refresh(): void;
  close(): void;
  readonly active: boolean;
}

/** What the section remembers between two paints. */
interface AnalysisState {
  choices: AnalysisChoices;
  /** The trader or an archive run has chosen: what was stored comes too late. */
  isChosen: boolean;
  /**
   * Set only by a change of the limit select, not by a restored limit. From then on a new archive
   * result no longer switches the limit to 'all'.
   */
  isLimitChosen: boolean;
  archiveSeen?: object;
  view?: AnalysisView;
  marks: unknown[];
  /**
   * On the scale of `performance.now()`. It begins at -Infinity so that the first update is due
   * without delay.
   */
  paintedAt: number;
  timer?: ReturnType<typeof setTimeout>;
}

/** A new result of the archive shows itself, whole. */
function selectArchive(state: AnalysisState, { archiveAudit }: AnalysisInput): void {
  const last = archiveAudit?.records.at(-1);
  // Each result acts once, recognised by its object. Without this, every paint would undo the
  // trader's later choice of another group.
  if (!last || state.archiveSeen === archiveAudit) return;
  state.archiveSeen = archiveAudit;
  state.isChosen = true;
  state.choices.group = modelAnalysisGroupKey(last);
  if (!state.isLimitChosen) state.choices.limit = 'all';
}

/** Runs the analysis's section and its button. Closed, it reads nothing. */
export function setupModelAnalysis(get: Lookup, storage: StorageArea, owner: AnalysisOwner): ModelAnalysis {
  const section = get('market-model-analysis-panel')!;
  const toggle = get('market-model-analysis-button')!;
  const button = (name: string) => section.querySelector<HTMLButtonElement>(`button[name="${name}"]`)!;
  const state: AnalysisState = {
    choices: { ...defaultChoices },
    isChosen: false,
    isLimitChosen: false,
    marks: [],
    paintedAt: -Infinity,
  };
  const draw = createAnalysisPainter(section);
  const run = createReferenceRun(owner.onBacktest, refresh);
  const autoKeys = new Map<string, true>();
  const saved = createSharedValue(storage, choicesKey, restoredChoices, takeSaved);
  let taken: Partial<AnalysisChoices> = {};
  let isRead = false;

  /** Takes over what has changed since the last time, in whichever window. */
  function takeSaved(): void {
    const names = Object.keys(saved.value) as (keyof AnalysisChoices)[];
    // Only names whose stored value has changed are taken over. If another window changes the
    // limit from '250' to '100', the group and the rolling window in use here stay as they are.
    const news = names.filter(name => saved.value[name] !== taken[name]);
    taken = saved.value;
    // Until the first load is done, a choice already made here wins over the stored ones.
    // Afterwards news from storage is always taken.
    if (isRead || !state.isChosen)
      Object.assign(state.choices, Object.fromEntries(news.map(name => [name, taken[name]])));
    refresh();
  }

  function paint(force: boolean): void {
    // Done even when the section is hidden, because closing it stops the run after hiding, and the
    // buttons must be right at the next opening.
    paintDisabled(button('start'), run.busy);
    paintHidden(button('cancel'), !run.busy);
    if (section.hidden) return;
    state.paintedAt = performance.now();
    // Behind another tab; its size changes when it shows again.
    if (!force && !section.clientWidth) return;
    const input = owner.read();
    const marks = [
      input.revision,
      input.asOf,
      input.records.length,
      input.currentForecast?.id,
      input.status,
      input.archiveAudit,
    ];
    // An unforced paint with nothing new ends here, before the view is computed.
    if (!force && areSame(state.marks, marks)) return;
    state.marks = marks;
    // Must come before the view, which is computed from the group and limit that this may set.
    selectArchive(state, input);
    state.view = analysisView(input, state.choices, state.view?.measures);
    // The chosen group is kept as the wanted one, so the next paint does not jump to the group of
    // a newer forecast.
    state.choices.group = state.view.chosen?.key ?? state.choices.group;
    draw(state.view, state.choices, [run.warning, input.status]);
  }

  function refresh(): void {
    paint(true);
  }

  function show(isOpen: boolean): void {
    section.hidden = !isOpen;
    toggle.ariaExpanded = toggle.ariaPressed = String(isOpen);
    if (!isOpen) return void run.stop();
    // What is already known is painted first; only then is it decided whether the archive has to
    // run.
    refresh();
    const { autoArchiveNeeded, autoArchiveKey } = owner.read();
    if (!autoArchiveNeeded || autoKeys.has(autoArchiveKey)) return;
    // Remembered before the start, so a run that fails or is stopped is not repeated by reopening.
    // The start button can still repeat it.
    keepNewest(autoKeys, autoArchiveKey, true, keptAutoKeys);
    void run.start();
  }

  toggle.addEventListener('click', () => show(Boolean(section.hidden)));
  button('hide').addEventListener('click', () => {
    show(false);
    toggle.focus();
  });
  button('start').addEventListener('click', run.start);
  button('cancel').addEventListener('click', run.stop);
  button('refresh').addEventListener('click', () => {
    run.warning = '';
    try {
      owner.onRefresh();
    } catch (error) {
      run.warning = messageOf(error, 'Actualisation indisponible.');
    }
    refresh();
  });
  section.addEventListener('change', ({ target }) => {
    const { name, value } = target as HTMLSelectElement;
    state.choices = { ...state.choices, [name]: value };
    state.isChosen = true;
    state.isLimitChosen ||= name === 'limit';
    const { choices } = state;
    // Stored choices lie over this window's, and the changed one over both: with a limit of '500'
    // stored elsewhere, choosing a rolling window of '50' here saves both.
    void saved.change(before => ({ ...choices, ...before, [name]: value }));
  });
  // The heading follows the section's width, but not the height that a paint gives it.
  new ResizeObserver(refresh).observe(section.querySelector('header')!);
  // A failed load is passed over: the section goes on with the choices it has, and `isRead` stays
  // false.
  saved.load().then(
    () => {
      isRead = true;
    },
    () => {},
  );

  function paintDue(): void {
    // Cleared first, so that the next update can plan a paint again.
    state.timer = undefined;
    paint(false);
  }

  return {
    // A waiting timer is kept, so frequent calls do not push the paint back. After a paint at 5000
    // ms, an update at 5300 waits 700 ms, and one at 7000 waits no time.
    update(force) {
      if (force) refresh();
      else if (!section.hidden)
        state.timer ??= setTimeout(paintDue, Math.max(0, state.paintedAt + paintEvery - performance.now()));
    },
    refresh,
    close: () => show(false),
    get active() {
      return !section.hidden;
    },
  };
}
