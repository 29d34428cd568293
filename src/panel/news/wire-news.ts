/*
 * Feeds the news hub from its sources and serves what it holds to the rest of an attached window.
 * `sourcesChanged` gathers rows from four panel entries and publishes them together as the group
 * `extra`; the hub was given `changed`, which asks for the redraws. Reading goes the other way,
 * through `readers`, `releases` and `replay`, which the `News` record on `panel.news` combines.
 * During a replay that record answers from the replay's clock instead of the live sources. Several
 * callbacks read `desktop` and `sentimentLine`, constants set near the end, so they may run only
 * after that point.
 */
import type { CalendarNewsRecord } from '../../calendar-macro/calendar/markets/news-archive';
import { createMemo } from '../../chart/chart-input';
import { eodhdSentimentLabel } from '../../news/article/sentiment-label';
import { createNewsHub } from '../../news/hub/hub';
import { createNewsReaders } from '../../news/hub/reading';
import { sourceStatuses } from '../../news/hub/source-statuses';
import { companyScopeFor } from '../../news/model/company-scope';
import type { NewsContext } from '../../news/model/context';
import { createReleaseReader } from '../../news/model/known-releases';
import { followObservedWeights } from '../../news/observed-weights';
import { createSteadyList } from '../../news/sources/steady-list';
import { $ } from '../../shell/lookup';
import { paintHidden, paintText } from '../../shell/paint';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';
import { createPass } from '../pass';
import type { News } from './news';
import { readSourceStates } from './source-states';
import { wireChartNews } from './wire-chart-news';
import type { wireDesktopNews } from './wire-desktop-news';
import { wireReplayNews } from './wire-replay-news';

/**
 * One shared object instead of a fresh `{}` for each call: it is an input of the `agenda` memo,
 * which would otherwise get a new reference each time.
 */
const noProviders: Readonly<Record<string, string>> = {};
const noEvents: readonly never[] = [];

/** Connects the hub of the news with its sources, on a desktop with more of them, and with all who read it. */
export function wireNews(panel: Panel, wireMore?: typeof wireDesktopNews): void {
  if (panel.mode.detached) return;
  const memo = createMemo();
  // The agenda sorts and stores a year of headlines, and the feeds answer one after another.
  const agendaPass = createPass(() => panel.marketCalendar?.refresh(), 2000);
  // `desktop` is declared further down. The pass runs from a timer, so the constant is set by
  // then; drawing directly from `changed` while the wiring still runs would throw.
  const sectionPass = createPass(() => desktop?.sources.draw(), 100);
  // Changes at 0, 500 and 1900 ms give one agenda refresh at 2000 ms, but section draws at 100,
  // 600 and 2000 ms.
  function changed(): void {
    agendaPass.request();
    sectionPass.request();
    panel.newsTerminal?.update();
    panel.scheduleRender();
    panel.scheduleChartRender();
  }

  const hub = createNewsHub(changed);
  // Functions, not values: `desktop` and the optional entries of the panel may not exist yet, so
  // each is looked up when a reader asks.
  const readers = createNewsReaders(hub, {
    corporate: () => desktop?.corporate,
    providers: () => desktop?.sources.relay().providers ?? noProviders,
    sentiment: () => panel.eodhdNews?.readSentiment(),
  });
  const replay = wireReplayNews(panel, readers.headlines);
  const releases = createReleaseReader({
    events: () => panel.economicCalendar?.getAllEvents() ?? noEvents,
    observed: (from, to) => panel.fxMacroSource?.readReleaseWindow(from, to) ?? noEvents,
  });
  const steadyMacro = createSteadyList();

  // Sends the whole group `extra` each time, not just the rows of the source that changed; a
  // source that is absent adds an empty list. The sentiment line is brought up to date in the same
  // go.
  function sourcesChanged(): void {
    const { fxMacroConnection: macro, newsSubscriptions, eodhdNews, finviz } = panel;
    // Being connected isn't enough: a connection in a mode other than `sse` marks its rows as not
    // realtime.
    const sourceRealtime = Boolean(macro?.status().connected) && macro?.status().mode === 'sse';
    hub.publish('extra', [
      ...steadyMacro(macro?.readNews().map(item => ({ ...item, sourceRealtime })) ?? []),
      ...(newsSubscriptions?.benzingaDirect.read() ?? []),
      ...(eodhdNews?.read() ?? []),
      ...(finviz?.headlines() ?? []),
    ]);
    const sentiment = eodhdNews?.readSentiment();
    paintHidden(sentimentLine, !sentiment);
    paintText(sentimentLine, eodhdSentimentLabel(sentiment));
    panel.newsTerminal?.update();
  }

  // The replay branch carries no live articles, insider rows or source states, so nothing newer
  // than the replayed moment comes in through those fields. The test is against `undefined`, so a
  // replay time of 0 still counts as a replay.
  function context(minutes: number): NewsContext {
    const replayTime = panel.replayMarket?.replayTime;
    if (replayTime !== undefined) {
      const { rows, message } = replay.read(replayTime, minutes, true);
      return {
        now: replayTime,
        replay: true,
        replayHeadlines: rows,
        replayNewsStatus: message,
        weights: hub.weights(),
      };
    }
    // Read once, so that the releases, the IBKR connection and the source states are judged at the
    // same moment.
    const now = Date.now();
    const [timed, dated] = [releases(now), panel.economicCalendar?.getDateOnlyEvents()];
    return {
      now,
      replay: false,
      newsHeadlines: readers.articles(),
      economy: memo('economy', [timed, dated], () => [...timed, ...(dated ?? [])]),
      providers: desktop?.sources.relay().providers,
      weights: hub.weights(),
      insiderRows: desktop?.corporate.rows(),
      companyCoverage: panel.eodhdNews?.readCompanyCoverage(),
      ibkrNews: desktop?.sources.newsConnection(now),
      sourceStatuses: panel.newsTerminal?.active ? sourceStatuses(readSourceStates(panel), now) : undefined,
    };
  }

  /** IBKR tells its providers by their codes. */
  function agendaNews(): readonly CalendarNewsRecord[] {
    const [rows, names] = [readers.headlines(), desktop?.sources.relay().providers ?? noProviders];
    // `Object.hasOwn` keeps a code such as `constructor` from finding an inherited member of
    // `names`. A row whose code has no name is passed on as it is.
    return memo('agenda', [rows, names], () =>
      rows.map(row =>
        Object.hasOwn(names, row.provider) ? { ...row, providerName: names[row.provider] } : row,
      ),
    );
  }

  const news: News = {
    read: readers.read,
    headlines: readers.headlines,
    weights: hub.weights,
    context,
    readReplay: replay.read,
    // 1440 minutes is one day.
    replayHeadlines: (now, minutes = 1440) => replay.read(now, minutes, true).rows,
    agendaNews: { read: agendaNews, load: () => desktop?.sources.refresh() },
    companyNewsScope(provider) {
      const wishes = [
        panel.newsTab?.companyScope,
        panel.newsTerminal?.companyScope,
        desktop?.sources.companyScope(),
      ];
      const scope = panel.replayMarket ? undefined : companyScopeFor(provider, wishes);
      return scope && { ...scope, weights: hub.weights() };
    },
    // A running replay outweighs the list below: the answer is then false even with a news tab
    // open.
    isWanted: () =>
      !panel.replayMarket &&
      Boolean(
        panel.market?.contract ||
          panel.marketCalendar?.active ||
          panel.newsTerminal?.active ||
          panel.newsTab?.active ||
          panel.journalPlayer?.mode === 'realtime' ||
          desktop?.section.open,
      ),
    // A replay retries its archive and asks no live source. Otherwise the async wrapper turns a
    // synchronous throw into a rejection and `allSettled` collects it, so one failing source
    // doesn't stop the others. The functions are called off their objects and must not rely on
    // `this`.
    async refresh() {
      if (panel.replayMarket) return replay.retry();
      const asks = [
        desktop?.sources.refresh,
        panel.eodhdNews?.refresh,
        panel.fxMacroConnection?.refreshLive,
        panel.finviz?.rereadNews,
      ];
      return Promise.allSettled(asks.map(async ask => ask?.()));
    },
    showSource: source => (desktop ? desktop.sources.showSource(source) : $('market-tab-news')?.click()),
    sourcesChanged,
  };
  const sentimentLine = $('eodhd-news-sentiment')!;
  panel.news = news;
  // While `wireMore` runs, `desktop` is still uninitialised: it may keep `news` for later, but
  // calling a member that reads `desktop` from inside it would throw.
  const desktop = wireMore?.(panel, news, hub, changed);
  if (!desktop) panel.newsSubscriptions?.attach({ benzingaChanged: sourcesChanged });
  wireChartNews(panel, news, releases);

  followObservedWeights(panel.local, observed => hub.setWeights(observed?.weights));
  // Some sources hold an item back until its time has come, and then tell nobody.
  panel.ticks.add(5000, 70, 'news', sourcesChanged);
  // Lets the section be drawn once more after a replay ends: passes with replay true, true, false,
  // false request a draw three times, not the fourth.
  let wasReplay = false;
  panel.pass?.add(passOrder.news, 'news views', ({ replay: isReplay }) => {
    panel.newsTerminal?.update();
    if (isReplay || wasReplay) sectionPass.request();
    wasReplay = Boolean(isReplay);
  });
  panel.settings.add({ name: 'news', keys: [], restore: sourcesChanged });
}
