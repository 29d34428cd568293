/*
 * Runs the section about one company: it decides which company is shown, whether a report can be
 * shown, and when it must be drawn again. Each update keeps its input, rebuilds the list of
 * companies, passes the symbol to the Finviz profile and comparison, and then either draws the
 * report or hides it. A choice by the trader goes through the same update with the kept input, so
 * an update has to come before a selection can have an effect.
 */
import { html, render } from 'lit-html';
import { minute } from '../../market-time/time/clock';
import type { FinvizJournalProfiles } from '../../providers/finviz/profiles/service';
import type { FinvizScreenerSnapshot } from '../../providers/finviz/screener';
import { fundamentalCompanyAnalysis } from '../../providers/fundamentals/analysis/analysis';
import type { Horizon, RecordsBySymbol } from '../../providers/fundamentals/horizon';
import type { Lookup } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { createChangeTest } from '../fundamentals/change-test';
import { joined } from './parts';
import { type CardContext, setupFinvizJournalUi } from './profile-card';
import { drawCompanyReport } from './report-view';
import { setupFinvizCompanyComparison } from './screener-comparison';

/** What the section shows a company from. */
export interface CompanyInput extends CardContext {
  horizon: Horizon;
  /** In a replay, the dated ones. */
  records: RecordsBySymbol;
  companies: readonly { symbol: string; name: string }[];
  snapshot?: FinvizScreenerSnapshot;
  /** The stock on the chart. */
  preferredSymbol?: string;
}

/** The section that reads one company. */
export interface CompanySection {
  /** It can show a company: always, but in a replay without dated reports. */
  readonly available: boolean;
  readonly symbol: string | undefined;
  /** Chooses a company for the trader, and brings the section into view when asked. */
  select(symbol: string, reveal?: boolean): void;
  update(input: CompanyInput): void;
}

const isAvailable = ({ replay, records }: CompanyInput) => !replay || records.size > 0;

/** Why no report is shown; empty where the Finviz views say enough. */
function refusalOf(input: CompanyInput, symbol: string | undefined): string | undefined {
  // There are three outcomes: undefined lets the report be drawn, a text hides it and says why,
  // and an empty string hides it without a word. The caller must therefore compare with undefined
  // and not test for truthiness.
  if (!isAvailable(input)) return 'Les relevés fondamentaux actuels sont indisponibles dans le Replay.';
  if (!symbol) return 'Aucune entreprise disponible.';
  const hasRecord = input.records.has(symbol);
  if (input.replay) return hasRecord ? undefined : 'Aucun rapport historique pour ce titre à cette date.';
  // Live, the report needs both a record of the company and the long horizon.
  return hasRecord && input.horizon === 'long' ? undefined : '';
}

/** Connects the section; a company that the trader chooses has its profile read. */
export function setupFundamentalCompanyAnalysis(
  $: Lookup,
  profiles: FinvizJournalProfiles,
  allSymbols: () => readonly string[],
): CompanySection {
  const choice = $<HTMLSelectElement>('market-fundamental-company-symbol')!;
  const drawProfile = setupFinvizJournalUi($, profiles, allSymbols);
  const drawComparison = setupFinvizCompanyComparison($);
  const isNewReport = createChangeTest();
  let input: CompanyInput | undefined;
  // What the trader picked, as opposed to the symbol below, which is what the section shows after
  // the fallbacks.
  let chosen: string | undefined;
  let symbol: string | undefined;

  function listCompanies({ companies, preferredSymbol }: CompanyInput): void {
    const sorted = companies.toSorted((a, b) => a.symbol.localeCompare(b.symbol));
    const isListed = (wanted?: string) => sorted.some(company => company.symbol === wanted);
    // A choice that has left the list is forgotten for good, so it doesn't return by itself when
    // the company is listed again.
    if (!isListed(chosen)) chosen = undefined;
    // The first listed candidate wins. If nothing is chosen and the stock on the chart isn't
    // listed, a section that showed MSFT stays on it while MSFT is listed; if no candidate is
    // listed, the first symbol in alphabetical order is taken, and an empty list gives undefined.
    symbol = [chosen, preferredSymbol, symbol, 'AAPL'].find(isListed) ?? sorted[0]?.symbol;
    const options = sorted.map(
      one =>
        html`<option value=${one.symbol}>${joined(one.symbol, one.name !== one.symbol && one.name)}</option>`,
    );
    render(options, choice);
    // Has to follow the rendering: a select element only accepts a value that one of its options
    // has.
    choice.value = symbol ?? '';
  }

  function update(next: CompanyInput): void {
    input = next;
    listCompanies(next);
    choice.disabled = !symbol || !isAvailable(next);
    drawProfile(symbol, next);
    drawComparison(symbol, next);
    const refusal = refusalOf(next, symbol);
    paintText($('market-fundamental-company-status')!, refusal ?? '');
    $('market-fundamental-company-result')!.hidden = refusal !== undefined;
    // The change test is asked only when a report may be shown, so it remembers the values of the
    // last drawn report. After a refusal, the same values in the same minute show that report
    // again without a new analysis.
    if (
      refusal === undefined &&
      isNewReport(symbol, next.records, next.maxAgeDays, Math.floor(next.now / minute))
    )
      drawCompanyReport($, fundamentalCompanyAnalysis(symbol!, next));
  }

  function select(wanted: string, reveal = false): void {
    if (!input || !isAvailable(input) || !input.companies.some(company => company.symbol === wanted)) return;
    chosen = wanted;
    update(input);
    void profiles.warm([wanted]);
    if (!reveal) return;
    $('market-fundamental-company-analysis')!.scrollIntoView({ block: 'nearest' });
    // Plain focus could scroll again and undo the position set just before.
    choice.focus({ preventScroll: true });
  }
  // Setting the value from code fires no change event, so an update doesn't lead back here.
  choice.addEventListener('change', () => select(choice.value));

  return {
    get available() {
      return input !== undefined && isAvailable(input);
    },
    get symbol() {
      return symbol;
    },
    select,
    update,
  };
}
