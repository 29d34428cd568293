import type { TradeIdeaSnapshot } from '../../journal/review/types';
import type { SizingSettings } from '../../journal/sizing/types';
import type { IdeaAccounts } from '../accounts/types';
import { isRunning, offerHolds } from './currency';
import { closedBars, entryContextKey, horizonPlan, minuteBars } from './horizon';
import { majorNews, type NewsShift, potentialNewsShift, type RatedHeadline } from './rules/news-shift';
import { resolveAutomationScope } from './rules/scope';
import { type AutomationSettings, automationSettings } from './rules/settings';
import { type Batch, type ScanArchive, scanHorizons } from './scan';
import type { BiasTradeOffer, HorizonRow, Moment, NewsOffer } from './types';

/** What the analysis reads. It is given no way to send an order. */
export interface AnalysisNeeds {
  accounts: Pick<IdeaAccounts, 'tradeIdeaOrderScope' | 'biasAutomationPosition'>;
  sizingPolicy(): SizingSettings | undefined;
  archive: ScanArchive;
  headlines(): readonly RatedHeadline[];
  /** The name of the chart's feed. */
  feedLabel(): string;
  /** The live market's time. */
  liveNow(snapshot: TradeIdeaSnapshot): number;
}

/** What the automation has found so far. */
export interface AnalysisState {
  settings: AutomationSettings;
  snapshot?: TradeIdeaSnapshot;
  /** Empty while it waits for a market. */
  rows: readonly HorizonRow[];
  news?: NewsShift;
  /** The last scan was sized on a typed capital. */
  simulated: boolean;
  /** When the next scan is due. */
  dueAt: number;
}

/** What one pass changed. */
export interface AnalysisEvents {
  /** All that was offered is void; after a "jump" to another market or back in time, so are the times of the past. */
  reset?: 'context' | 'jump';
  news?: NewsOffer;
  scanned?: boolean;
}

/** Follows the journal's passes and scans the horizons when that is due. */
export interface Analysis {
  readonly state: Readonly<AnalysisState>;
  update(snapshot: TradeIdeaSnapshot | undefined): AnalysisEvents;
  configure(settings: AutomationSettings): void;
  scanSoon(): void;
  /** The archive has news: true when a scan waited for them and is due now. */
  archiveAnswered(): boolean;
  stillCurrent(offer: BiasTradeOffer): boolean;
  newsOffer(): NewsOffer | undefined;
  /** The time of the shown market. */
  now(): number | undefined;
  feedLabel(): string;
}

/** The live clock is set by the trades, which may move it back a little. */
const clockPlay = 1000;

/** An analysis that has seen no market yet. */
export function createAnalysis(needs: AnalysisNeeds): Analysis {
  const { accounts, archive } = needs;
  const state: AnalysisState = { settings: automationSettings(), rows: [], simulated: false, dueAt: 0 };
  const batches = new Map<string, Batch>();
  let seen: { market: unknown; key: string; now: number } | undefined;
  let announcedNews: string | undefined;

  const timeOf = (snapshot: TradeIdeaSnapshot) => (snapshot.replay ? snapshot.now : needs.liveNow(snapshot));
  const feedLabel = () => (state.snapshot?.replay ? 'Replay' : needs.feedLabel());
  const scanSoon = () => void (state.dueAt = 0);

  function momentOf(snapshot: TradeIdeaSnapshot): Moment {
    const held = accounts.biasAutomationPosition();
    const account = accounts.tradeIdeaOrderScope();
    const resolved = resolveAutomationScope(account, needs.sizingPolicy(), state.settings, held);
    return { ...resolved, snapshot, now: timeOf(snapshot), position: resolved.simulated ? {} : held };
  }

  function forget(): void {
    Object.assign(state, { rows: [], news: undefined, dueAt: 0 });
    batches.clear();
    announcedNews = undefined;
  }

  function follow({ snapshot, scope, position, now }: Moment): AnalysisEvents['reset'] {
    const { contract, forecast, entryConfirmation: confirmation } = snapshot;
    const account = [
      scope?.key,
      position.quantity ?? 0,
      scope?.manualAvailableDrawdown,
      scope?.availableMargin,
    ];
    const key = [contract.id, account, feedLabel(), entryContextKey({ forecast, confirmation })].join('/');
    const before = seen;
    seen = { market: snapshot.state, key, now };
    if (before?.market !== snapshot.state || now < before.now - (snapshot.replay ? 0 : clockPlay))
      return 'jump';
    return key === before.key ? undefined : 'context';
  }

  function readNews(moment: Moment): NewsShift | undefined {
    const { snapshot, now } = moment;
    const news = majorNews(snapshot.newsBias?.items ?? [], needs.headlines(), now);
    if (!news.length) return undefined;
    const bars = minuteBars(moment);
    const market = {
      planDirection: horizonPlan(snapshot, 15).direction,
      bars,
      fiveBars: closedBars(snapshot, { key: '5m', minutes: 5 }, now),
      atr: () => archive.currentHistoricalContext(bars)?.atr,
    };
    return potentialNewsShift(news, market, state.news);
  }

  function newsOffer(): NewsOffer | undefined {
    const { news, snapshot } = state;
    if (!news || !snapshot) return undefined;
    const scopeKey = momentOf(snapshot).scope?.key;
    return { id: news.signature, action: 'news-watch', news, state: snapshot.state, scopeKey };
  }

  function analyse(moment: Moment): AnalysisEvents {
    state.news = readNews(moment);
    const isNews = state.news !== undefined && state.news.signature !== announcedNews;
    if (isNews) announcedNews = state.news!.signature;
    const closingLapsed = state.rows.some(
      ({ offer }) => offer?.action === 'close' && !offerHolds(offer, moment, state),
    );
    if (!isNews && !closingLapsed && moment.now < state.dueAt) return {};
    state.dueAt = moment.now + state.settings.interval * 1000;
    // A scan that raises leaves no offer of the one before.
    state.rows = [];
    state.rows = scanHorizons(moment, { archive, batches, news: state.news });
    state.simulated = moment.simulated;
    return { scanned: true, news: isNews ? newsOffer() : undefined };
  }

  return {
    state,
    update(snapshot) {
      state.snapshot = snapshot;
      if (!snapshot || !state.settings.enabled) {
        const reset = seen && 'jump';
        seen = undefined;
        forget();
        return { reset };
      }
      const moment = momentOf(snapshot);
      const reset = follow(moment);
      if (reset) forget();
      if (isRunning(moment)) return { reset, ...analyse(moment) };
      state.rows = [];
      scanSoon();
      return { reset };
    },
    configure(settings) {
      state.settings = settings;
      batches.clear();
      scanSoon();
    },
    scanSoon,
    archiveAnswered() {
      const isWaiting = state.rows.some(({ pending }) => pending);
      if (isWaiting) scanSoon();
      return isWaiting;
    },
    stillCurrent: offer => state.snapshot !== undefined && offerHolds(offer, momentOf(state.snapshot), state),
    newsOffer,
    now: () => state.snapshot && timeOf(state.snapshot),
    feedLabel,
  };
}
