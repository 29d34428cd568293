/*
 * Runs the terminal's dialog: it reads the news, rebuilds the lists when they are out of date and
 * repaints status and clock about once a second. Changes of settings pass through a shared choice,
 * which calls back to show, which fills the controls and draws. One timer drives the rest, and
 * each draw sets the next, so closing or disposing ends the chain. The owner reports news through
 * update and moves of the dialog through onWindowChange.
 */
import type { ReactionOptions } from '../../calendar-macro/calendar/reaction/reaction-chart';
import type { ReactionItem } from '../../calendar-macro/calendar/reaction/reaction-item';
import { quoteDateTime } from '../../shell/formats';
import { paintText } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { type CompanyWish, companyWish } from '../model/company-scope';
import { contextInputs, type NewsContext, nextArrival } from '../model/context';
import { isSameList } from '../model/same-list';
import { terminalPublicationStamp } from '../model/stamp';
import { type IbkrFeedActions, setupIbkrFeeds } from './ibkr-feeds';
import { buildNewsTerminal, type NewsTerminalModel } from './model';
import { setupPages, type TerminalPage } from './pages';
import {
  type NewsTerminalSettings,
  newsTerminalDefaults,
  newsTerminalSettings,
  newsTerminalWindows,
} from './settings';
import { drawBadges, drawLists, type TerminalActions, type TerminalLookup, terminalStatus } from './view';

/** What the terminal reads and does. */
export interface NewsTerminalParts {
  settings: Pick<Settings, 'add' | 'save'>;
  /** The news as they stand; a replay gives those of so many minutes. */
  read(minutes: number): NewsContext;
  refresh(): Promise<unknown>;
  connectIbkr: IbkrFeedActions['connect'];
  openArticle(item: ReactionItem, options: ReactionOptions): void;
  onActive(active: boolean): void;
  /** The page of the settings is in sight, or no longer. */
  onSettings(open: boolean): void;
  onScopeChange(): void;
}

/** The news terminal. While it is closed it does nothing. */
export interface NewsTerminal {
  readonly active: boolean;
  readonly companyScope: CompanyWish | undefined;
  open(page?: TerminalPage): void;
  /** Something may have changed: it is drawn within 50 ms. */
  update(): void;
  selectSource(source: string): void;
  onWindowChange(): void;
  dispose(): void;
}

/**
 * Each setting needs a control in the dialog whose id ends with the setting's name.
 */
const controls = Object.keys(newsTerminalDefaults) as (keyof NewsTerminalSettings)[];
const drawDelay = 50;

/** Connects the dialog of the terminal. */
export function setupNewsTerminal(dialog: HTMLDialogElement, parts: NewsTerminalParts): NewsTerminal {
  // Searches within the dialog at each call, not in a document, so it still works after the dialog
  // moves to another window.
  const find: TerminalLookup = name => dialog.querySelector(`#news-terminal-${name}`)!;
  const refreshButton = find<HTMLButtonElement>('refresh');
  let page: TerminalPage = 'headlines';
  /** The lists on screen, what they were made of, and when they are out of date by themselves. */
  let drawn: { model: NewsTerminalModel; inputs: unknown[]; until: number } | undefined;
  /** It runs in the window that shows the dialog: the main one may be hidden, and then its timers crawl. */
  let timer: { at: number; cancel(): void } | undefined;
  // Stays in the status line until the lists are next rebuilt.
  let failure = '';
  let isDisposed = false;

  const isActive = () => dialog.open && !isDisposed;
  const choice = createSharedChoice(parts.settings, {
    name: 'news terminal',
    key: 'newsTerminalSettingsV1',
    parse: newsTerminalSettings,
    // What is looked for here leaves the rows of another window alone.
    own: ['query'],
    changed: show,
  });
  const minutes = () => newsTerminalWindows[choice.value.period];
  const actions: TerminalActions = {
    open: (row, trigger) =>
      parts.openArticle(
        { ...row, title: row.headline, stamp: terminalPublicationStamp(row) },
        { trigger, windowDocument: trigger.ownerDocument },
      ),
    chooseCategory: category => choose({ category }),
  };

  // Keeps the earliest draw asked for. With the clock due in 600 ms, an update in 50 ms replaces
  // it; another update 20 ms later changes nothing, so a stream of updates cannot put the draw
  // off.
  function drawAt(at: number): void {
    if (!isActive() || (timer && timer.at <= at)) return;
    timer?.cancel();
    const view = dialog.ownerDocument.defaultView ?? window;
    const handle = view.setTimeout(draw, at - Date.now());
    // The handle belongs to the window that made it, so cancel holds on to that window even if the
    // dialog has moved since.
    timer = { at, cancel: () => view.clearTimeout(handle) };
  }

  function draw(): void {
    // Draws are also called directly, so a waiting timer is dropped first; otherwise drawAt would
    // find it and might not set the next one.
    timer?.cancel();
    timer = undefined;
    if (!isActive()) return;
    const time = Date.now();
    const context = parts.read(minutes());
    const inputs = [choice.value, ...contextInputs(context)];
    // The lists are rebuilt when a choice or an input differs, or when time alone makes them
    // stale. Other draws repaint only the badges, feeds, status and clock.
    if (!drawn || time >= drawn.until || !isSameList(inputs, drawn.inputs)) {
      const model = buildNewsTerminal(context, choice.value, time);
      drawn = {
        model,
        inputs,
        until: context.replay ? Infinity : Math.min(model.nextExpiry ?? Infinity, nextArrival(context, time)),
      };
      failure = '';
      drawLists(find, model, actions);
    }
    drawBadges(find('sources'), context.sourceStatuses);
    drawFeeds(context);
    paintText(find('status'), failure || terminalStatus(drawn.model, context));
    paintText(find('clock'), `${quoteDateTime(context.replay ? context.now : time - (time % 1000))} NY`);
    // Aims at the next full second: at 12,345 ms the clock shows 12,000 and the next draw is due
    // at 13,000, or sooner if the lists expire first.
    drawAt(Math.min(drawn.until, time - (time % 1000) + 1000));
  }

  function show(chosen: NewsTerminalSettings, before: NewsTerminalSettings): void {
    for (const name of controls) {
      const control = find<HTMLInputElement>(name);
      // Written only when different, so a field in use is not disturbed by its own change.
      if (control.value !== String(chosen[name])) control.value = String(chosen[name]);
    }
    draw();
    // These three are what companyScope is made from. The draw comes first because companyScope
    // also reads the drawn model to tell a replay.
    if ((['category', 'source', 'period'] as const).some(name => before[name] !== chosen[name]))
      parts.onScopeChange();
  }

  function choose(changes: Record<string, string>): void {
    // The controls give text; parsing turns a limit of 50 into a number and replaces what is not
    // on offer.
    choice.change(newsTerminalSettings({ ...choice.value, ...changes }));
  }

  function selectSource(source: string): void {
    showPage('headlines');
    choose({ source });
    find('source').focus();
  }

  // Serves opening, closing and a change of window. When closed, the draw just stops the timer,
  // and the owner learns that neither the settings nor the terminal is active.
  function followWindow(): void {
    showPage(page);
    draw();
    parts.onActive(isActive());
  }

  const showPage = setupPages(find, shown => {
    page = shown;
    parts.onSettings(isActive() && page === 'settings');
  });
  // Draw uses drawFeeds, so no draw may run before this line.
  const drawFeeds = setupIbkrFeeds(find, { connect: parts.connectIbkr, selectSource, changed: draw });
  for (const name of controls) {
    const control = find<HTMLInputElement>(name);
    control.addEventListener(name === 'query' ? 'input' : 'change', () => choose({ [name]: control.value }));
  }
  dialog.addEventListener('close', followWindow);
  refreshButton.addEventListener('click', async () => {
    refreshButton.disabled = true;
    // Both outcomes become a boolean, so a failed refresh still enables the button again.
    const hasFailed = await parts.refresh().then(
      () => false,
      () => true,
    );
    refreshButton.disabled = false;
    // A rebuild clears failure. Drawing first takes in the refreshed news, then the message is set
    // and the second draw shows it.
    draw();
    failure = hasFailed ? 'Certaines sources sont indisponibles ; dernières nouvelles conservées.' : '';
    draw();
  });

  return {
    get active() {
      return isActive();
    },
    get companyScope() {
      return isActive() && !drawn?.model.replay
        ? companyWish(choice.value.category, minutes(), choice.value.source)
        : undefined;
    },
    open(view = 'headlines') {
      if (!dialog.open) dialog.showModal();
      // Set before followWindow, which shows whatever page holds.
      page = view;
      followWindow();
    },
    update: () => drawAt(Date.now() + drawDelay),
    selectSource,
    onWindowChange: followWindow,
    dispose() {
      // The flag makes isActive false for good, so this last draw cancels the timer and returns.
      isDisposed = true;
      draw();
    },
  };
}
