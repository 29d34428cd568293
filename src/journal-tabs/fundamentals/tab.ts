/*
 * Puts the fundamentals tab together and decides when its views are drawn. `paint` takes one
 * reading from the evidence and hands it to the company section, the source lines, the score, the
 * table, the audio review and the details, so that they show the same figures. Change tests hold
 * back the costly part when nothing is new, which lets progress reports call `paint` freely. The
 * strip drives it through `update` and `setActive`; while the tab is inactive nothing is painted,
 * though the load button and the replay mode still follow the context.
 */
import { eodhdSentimentLabel } from '../../news/article/sentiment-label';
import type { EodhdJournalArchive } from '../../providers/eodhd/news/archive';
import type { FinvizScreenerSnapshot } from '../../providers/finviz/screener';
import { fundamentalReview } from '../../providers/fundamentals/flip/review';
import { fundamentalHorizonDays } from '../../providers/fundamentals/horizon';
import { companyRecords } from '../../providers/fundamentals/loading/store';
import { of } from '../../shell/french';
import type { Lookup } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { paintHidden, paintText } from '../../shell/paint';
import type { Voices } from '../audio/voices';
import { companyLink } from '../company/parts';
import { setupFundamentalCompanyAnalysis } from '../company/section';
import type { TabContext } from '../strip/context';
import type { TabSettings } from '../strip/settings';
import type { JournalTab } from '../strip/strip';
import { createChangeTest } from './change-test';
import { type CompanyName, createCompanyTable } from './company-table';
import { setupFundamentalDetails } from './details/dialog';
import type { FlipReading, FundamentalEvidence } from './evidence';
import { connectFlipControls } from './flip-controls';
import { createLoadButton, type LiveProgress } from './load-button';
import { createReviewView } from './review-view';
import { createScoreView } from './score-view';

/** What the tab "Fondamentaux" is built with. */
export interface FundamentalsTabNeeds {
  $: Lookup;
  evidence: FundamentalEvidence;
  archive: EodhdJournalArchive;
  settings: TabSettings;
  voices: Voices;
  context(): TabContext;
  screener(): FinvizScreenerSnapshot | undefined;
  /**
   * Without `provider` the caller leaves the choice of source to the loader; the archive's button
   * asks for EODHD by name.
   */
  load(options: {
    provider?: 'eodhd';
    onProgress(progress: LiveProgress): void;
  }): Promise<LiveProgress | undefined>;
  openData(): void;
}

/** The tab, which also draws at once when asked. */
export interface FundamentalsTab extends JournalTab {
  paint(): void;
}

/**
 * In a replay the archive's two buttons are hidden and the status points to the historical reports
 * instead. An absent daily sentiment empties its line, so that an earlier one doesn't linger.
 */
function drawSourceLines(
  $: Lookup,
  { input: { replay = false, dailySentiment, now } }: FlipReading,
  archiveMessage: string,
): void {
  const part = (name: string) => $(`market-fundamental-archive-${name}`)!;
  paintHidden(part('load'), replay);
  paintHidden(part('pause'), replay);
  paintText(
    part('status'),
    replay
      ? 'Utilise « Charger les rapports historiques » dans l’onglet Fondamentaux pour compléter les données.'
      : archiveMessage,
  );
  paintText($('market-eodhd-sentiment')!, dailySentiment ? eodhdSentimentLabel(dailySentiment, now) : '');
}

/** Builds the tab from its views; they are drawn only when the reading is another one. */
export function createFundamentalsTab(needs: FundamentalsTabNeeds): FundamentalsTab {
  const { $, evidence, archive, context } = needs;
  const { profiles, replayReports, rankedSymbols } = evidence;
  const section = setupFundamentalCompanyAnalysis($, profiles, rankedSymbols);
  const openCompany = (symbol: string) => section.select(symbol, true);
  // A name becomes a link only while the section is available; otherwise the plain text is given
  // back. It is asked at each drawing, not once.
  const named: CompanyName = ({ symbol, name }, text) =>
    section.available ? companyLink(text, of(name), () => openCompany(symbol)) : text;
  const details = setupFundamentalDetails($, {
    read: evidence.read,
    archiveStatus: archive.status,
    openCompany,
  });
  const drawScore = createScoreView($, details.open);
  const drawTable = createCompanyTable($, named);
  const reader = createReviewView($, needs.voices, named);
  // One test for each question, as they are asked at different moments with different values;
  // sharing one would mix up what counts as new.
  const [isNewReading, isNewSection, isNewMarket, isNewSubject] = Array.from({ length: 4 }, createChangeTest);
  // Read before the first `paint`, which overwrites this element; it is put back for as long as
  // the archive reports that nothing was loaded.
  const unloadedArchive = $('market-fundamental-archive-status')!.textContent;
  let isActive = false;

  function paint(): void {
    // Leaves before any change test is asked, so what changed while the tab was hidden still
    // counts as new when it opens.
    if (!isActive) return;
    const { scope, symbol, replay } = context();
    const reading = evidence.read();
    const { model, input, horizon, sourceRecords: records } = reading;
    const { message, busy, permitted } = profiles.status();
    const { companies, maxAgeDays, asOf: now } = model;
    // The loading status is part of the test because the section also has to follow a message or
    // permission that changes while the reading stays the same.
    if (isNewSection(reading, symbol, message, busy, permitted))
      section.update({
        horizon,
        replay,
        records,
        companies,
        now,
        maxAgeDays,
        snapshot: needs.screener(),
        preferredSymbol: symbol,
      });
    // Painted before the next test, since the archive's message can change without a new reading.
    const archiveMessage = archive.status().message;
    drawSourceLines(
      $,
      reading,
      archiveMessage === 'Historique EODHD non chargé.' ? unloadedArchive : archiveMessage,
    );
    // The scope is included so that the score view hears of another market and doesn't compare its
    // bias with the last one's.
    if (!isNewReading(reading, scope)) return;
    drawScore(reading, scope);
    drawTable(reading);
    reader.update(fundamentalReview(input, model));
    details.refresh();
  }

  /** The companies that the trader is most likely to look at. */
  const leading = () =>
    [...new Set([context().symbol, section.symbol, ...rankedSymbols().slice(0, 10)])].filter(
      one => one !== undefined,
    );
  // Asks for at most twelve companies: the market's, the section's and the first ten ranked, less
  // when some coincide. Nothing waits for the result.
  const warm = () => void profiles.warm(leading());

  const loadButton = createLoadButton($, {
    context,
    loadLive: onProgress => needs.load({ onProgress }),
    loadReplay: (time, progress) =>
      replayReports.load(leading(), time, {
        contact: companyRecords().contact,
        // The loader reports three separate numbers, while the button expects one object.
        progress: (done, total, available) => progress({ done, total, available }),
      }),
    cancelReplay: replayReports.cancel,
    repaint: paint,
  });
  // Writes to the same status line as the load button, so it keeps silent in a replay, where that
  // line tells of the historical reports. It is also called with the final result, which may be
  // undefined.
  function tellCollection(progress?: { message: string }): void {
    if (progress && !context().replay) paintText($('market-flip-load-status')!, progress.message);
  }
  // The voice is stopped first, as `paint` then gives the reader a review made with the new
  // settings.
  connectFlipControls($, needs.settings, stopText => {
    reader.stop(stopText);
    paint();
  });
  $('market-flip-data')!.addEventListener('click', needs.openData);
  $('market-fundamental-show-insiders')!.addEventListener('click', () => details.open('insiders'));
  $('market-fundamental-archive-pause')!.addEventListener('click', archive.pause);
  // Starts two loads side by side: the archive for as many days as the horizon spans, and the
  // figures from EODHD. Only the second reports to the status line here, its failure included.
  $('market-fundamental-archive-load')!.addEventListener('click', () => {
    const { horizon, shortDays } = evidence.read();
    void archive.start(fundamentalHorizonDays(horizon, shortDays));
    needs
      .load({ provider: 'eodhd', onProgress: tellCollection })
      .then(tellCollection, error =>
        tellCollection({ message: messageOf(error, 'Chargement des fondamentaux indisponible.') }),
      );
  });

  return {
    paint,
    // The flag must be set before `paint`, which returns at once without it. Leaving the tab stops
    // the voice and draws nothing.
    setActive(on) {
      isActive = on;
      if (!on) return reader.stop('Lecture arrêtée en quittant Fondamentaux.');
      paint();
      warm();
    },
    update(shown) {
      const { scope, replay, symbol } = shown;
      // The test stands first so that it is asked on each update; behind the check for a report it
      // would miss changes made while there is none.
      if (isNewMarket(scope, replay) && reader.state.report)
        reader.stop('Marché ou mode modifié · relance la lecture.');
      // Goes before `paint`, so that a change of period has cancelled the replay load and cleared
      // its status by then.
      loadButton.update(shown);
      paint();
      // Time moving on within the same mode and symbol ends here, so companies aren't asked for
      // again at each update.
      if (!isNewSubject(replay, symbol)) return;
      profiles.setReplay(replay);
      if (isActive) warm();
    },
  };
}
