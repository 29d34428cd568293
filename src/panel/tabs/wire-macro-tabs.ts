/*
 * Adds the macro and global analyses to the journal's tabs, both reading one set of macro sources.
 * Each tab's code is imported when the tab is first built, and its redraw function is then put on
 * the panel for others to call. The global tab also takes in the company weighing and a technical
 * reading of the displayed market.
 */
import { createMacroChoice, type MacroChoice } from '../../journal-tabs/macro/choice';
import type { MacroSources } from '../../journal-tabs/macro/sources';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The trader's choice of what the macro analyses read. */
    macroChoice?: MacroChoice;
    /** New macro series have arrived. */
    redrawMacroTab?(): void;
  }
}

/** Connects the tabs "Macro éco" and "Analyse Globale"; their code is loaded when one is first chosen. */
export function wireMacroTabs(panel: Panel): void {
  const { tabs, journal, journalChoices, local: storage } = panel;
  const { economicCalendar: calendar, fxMacroSource: fx, fxMacroLoads: fxLoads } = panel;
  // Without any one of these neither tab is added.
  if (!tabs || !journal || !journalChoices || !calendar || !fx || !fxLoads) return;
  const { voices, context } = tabs;
  const choice = createMacroChoice(panel.settings);
  panel.macroChoice = choice;
  $('macro-open-eodhd')!.addEventListener('click', () => panel.eodhdNews?.open());

  // Both tabs may ask at once and both wait for the import, but nothing is awaited between the
  // test and the assignment, so the sources are opened once.
  let opened: Promise<MacroSources> | undefined;
  async function openSources(): Promise<MacroSources> {
    const { openMacroSources } = await import('../../journal-tabs/macro/sources');
    const alphaKey = () => panel.earnings?.alphaVantageCredential();
    return (opened ??= openMacroSources({ storage, calendar: calendar!, fx: fx!, alphaKey }));
  }

  tabs.add('macro', async () => {
    const [{ setupJournalMacro }, sources] = await Promise.all([
      import('../../journal-tabs/macro/macro-tab'),
      openSources(),
    ]);
    const tab = setupJournalMacro($, { sources, fxLoads, choice, voices, context });
    panel.redrawMacroTab = tab.redraw;
    return tab;
  });

  // The company weighing is looked up when the tab is built, so it may be wired later than this,
  // and may be undefined.
  tabs.add('global', async () => {
    const [{ setupJournalGlobal }, { createGlobalTechnicalReader }, sources, flip] = await Promise.all([
      import('../../journal-tabs/global/global-tab'),
      import('../../journal-tabs/global/technical'),
      openSources(),
      guard('fundamental flip', async () => panel.loadGlobalFlip?.()),
    ]);
    const read = createGlobalTechnicalReader(journal.analyze, () => journalChoices.weights().technical);
    const tab = await setupJournalGlobal($, {
      sources,
      settings: panel.settings,
      voices,
      context,
      flip,
      countries: () => choice.read().countries,
      technical(profile, now) {
        const market = panel.displayMarket();
        // The computer's clock may be behind the market's, whose last trade is no trade of the future.
        const time = panel.replayMarket ? now : Math.max(now, market?.last?.time ?? now);
        // Live, with a clock at 10:00:00 and a last trade at 10:00:02, the reading is made for
        // 10:00:02. Without a market there is none.
        return market && read(profile, market, time);
      },
    });
    panel.redrawGlobalTab = tab.redraw;
    return tab;
  });
}
