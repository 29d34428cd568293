/*
 * Loads and builds the news terminal at its first opening and keeps it for later ones. The opener
 * buttons and the returned function share one `open`, which waits for the build and then shows the
 * wished page. When the terminal becomes active outside a replay, it has the news sources and the
 * calendar asked again.
 */
import type { TerminalPage } from '../../news/terminal/pages';
import type { NewsTerminal } from '../../news/terminal/terminal';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import type { Panel } from '../panel';
import type { News } from './news';

declare module '../panel' {
  interface Panel {
    /** From its first opening on. */
    newsTerminal?: NewsTerminal;
  }
}

const openers = ['market-news-terminal-open', 'chart-open-news-terminal'];

/** Connects the news terminal, whose module is loaded when it is first opened; gives what opens it. */
export function wireNewsTerminal(
  panel: Panel,
  news: News,
  section: HTMLDetailsElement,
  askSources: () => void,
): (page?: TerminalPage) => Promise<void> {
  const dialog = $<HTMLDialogElement>('news-terminal-dialog')!;
  // Holds the promise and not the terminal, so that a second click during the import waits for the
  // same build instead of starting another.
  let loading: Promise<NewsTerminal> | undefined;

  async function build(): Promise<NewsTerminal> {
    const { setupNewsTerminal } = await import('../../news/terminal/terminal');
    const terminal = setupNewsTerminal(dialog, {
      settings: panel.settings,
      read: news.context,
      refresh: news.refresh,
      connectIbkr: async () => panel.newsSubscriptions?.connectAllIbkrNews(),
      openArticle: (item, options) =>
        panel.openEconomicEventChart?.(item, { ...options, view: 'news', duration: 30 }),
      onScopeChange: panel.scheduleRender,
      onSettings(open) {
        section.open = open;
      },
      onActive(active) {
        panel.scheduleRender();
        // During a replay, becoming active only schedules a render; no live source is asked.
        if (!active || panel.replayMarket) return;
        news.sourcesChanged();
        askSources();
        void panel.economicCalendar?.refreshForNews(Date.now());
      },
    });
    makeToolDetachable(dialog, openers, { onWindowChange: terminal.onWindowChange });
    panel.onPageHide('news terminal', terminal.dispose);
    // Other features can see the terminal from here on, while `open` still waits until the
    // settings are restored.
    panel.newsTerminal = terminal;
    await guard('settings', panel.settings.restore);
    return terminal;
  }

  async function open(page?: TerminalPage): Promise<void> {
    loading ??= build();
    (await loading).open(page);
  }

  for (const id of openers) {
    $(id)!.hidden = false;
    $(id)!.addEventListener('click', () => void open());
  }
  return open;
}
