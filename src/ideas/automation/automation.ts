import type { MarketState } from '../../feeds/types';
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import type { SignalMark } from '../../journal/trade/types';
import { $ } from '../../shell/lookup';
import { type AnalysisNeeds, createAnalysis } from './analysis';
import { bestOffer, offerMark, offersOf } from './offers';
import { type AutomationSettings, automationSettings } from './rules/settings';
import type { TradeOffer } from './types';
import { createProposalPopup, type PopupNeeds } from './views/popup';
import { createSectionView, drawTimer } from './views/section';
import { createSettingsForm } from './views/settings-form';

/** What the automation needs of its window. */
export interface AutomationNeeds extends AnalysisNeeds, PopupNeeds {
  /** Stores what the trader has changed. Tells whether it could. */
  save(change: Partial<AutomationSettings>): Promise<boolean>;
  /** Asks for a pass of the journal. */
  refresh(): void;
  /** Follows the archive's answers. Called when the first one is awaited: it starts the archive. */
  watchArchive(changed: () => void): void;
}

/** Proposes one operation a horizon. It sends nothing: an entry can only be copied to the ticket. */
export interface BiasTradeAutomation {
  update(snapshot: TradeIdeaSnapshot | undefined): void;
  /** Once a second. */
  tick(): void;
  /** Takes over the settings that are stored. */
  configure(settings: AutomationSettings): void;
  marks(market: MarketState | undefined): SignalMark[];
}

/** The popup opens by itself at most this often. */
const popupPause = 120_000;

/** Joins the analysis with its section and its popup. */
export function setupBiasTradeAutomation(needs: AutomationNeeds): BiasTradeAutomation {
  const { refresh } = needs;
  const analysis = createAnalysis(needs);
  const { state } = analysis;
  const popup = createProposalPopup(analysis, needs);
  const drawSection = createSectionView(analysis, offer => popup.select(offer));
  let lastPopup = -Infinity;
  let isWatching = false;
  let problem: string | undefined;
  /** Judged once a pass: the chart asks at every frame. */
  let marked: TradeOffer | undefined;

  function report(message: string | undefined): void {
    problem = message;
    drawSection(problem);
  }

  const form = createSettingsForm({
    canSpeak: needs.narrator.supported,
    settings: () => state.settings,
    refused: report,
    async changed(change) {
      configure(automationSettings({ ...state.settings, ...change }));
      form.open(state.settings);
      if (!(await needs.save(change))) report('Réglages non enregistrés.');
    },
  });

  function configure(settings: AutomationSettings): void {
    analysis.configure(settings);
    if (!settings.audio) popup.stopAudio();
    if (!settings.enabled) update(state.snapshot);
    form.follow(settings);
    report(undefined);
    drawTimer(analysis);
    refresh();
  }

  function presentBest(offers: readonly TradeOffer[]): void {
    const best = bestOffer(offers);
    const now = analysis.now()!;
    if (!best || popup.open) return;
    if (state.settings.popup && now - lastPopup > popupPause) {
      lastPopup = now;
      popup.select(best, true);
    } else popup.mention(best);
  }

  function watchArchive(): void {
    if (isWatching || !state.rows.some(({ pending }) => pending)) return;
    isWatching = true;
    needs.watchArchive(() => analysis.archiveAnswered() && refresh());
  }

  function update(snapshot: TradeIdeaSnapshot | undefined): void {
    marked = undefined;
    const { reset, news, scanned } = analysis.update(snapshot);
    if (reset) popup.clear();
    if (reset === 'jump') lastPopup = -Infinity;
    if (news && state.settings.popup) popup.select(news, true);
    const offers = offersOf(state.rows);
    if (scanned) presentBest(offers);
    watchArchive();
    drawSection(problem);
    popup.drawStep();
    const { chosen } = popup;
    const candidates = chosen && chosen.action !== 'news-watch' ? [chosen, ...offers] : offers;
    marked = popup.open ? undefined : candidates.find(analysis.stillCurrent);
  }

  $('bias-auto-refresh')!.addEventListener('click', () => {
    analysis.scanSoon();
    refresh();
  });
  $('bias-auto-news-focus')!.addEventListener('click', () => {
    const offer = analysis.newsOffer();
    if (offer) popup.select(offer);
  });
  // The mark comes back also where no pass would follow, as in a paused replay.
  $('bias-auto-popup')!.addEventListener('close', refresh);
  $('bias-auto')!.hidden = false;

  return {
    update,
    tick() {
      drawTimer(analysis);
      if (state.rows.length && analysis.now()! >= state.dueAt) refresh();
    },
    configure,
    marks: market => (marked && marked.state === market && !popup.open ? [offerMark(marked)] : []),
  };
}
