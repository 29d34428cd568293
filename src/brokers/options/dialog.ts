/*
 * Draws the options dialog in lit-html and turns the trader's form changes into new settings. One
 * call sets up the fields and listeners and hands back a draw function, which the caller runs
 * whenever the chain changes. A draw takes one state from the chain, fills the lists and fields,
 * analyses the reply and passes the result to the small text builders above it. The data runs one
 * way: an edit goes out through `save`, and the fields are rewritten only when the chain holds
 * another settings object.
 */
import { html, render } from 'lit-html';
import { missing, preciseClock } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { type OfferedChoice, offerChoices } from '../../shell/offer-choices';
import { paintText } from '../../shell/paint';
import { type AnalysedRow, analyzeOptions, type OptionsAnalysis, optionQuoteAge } from './analysis';
import type { ChainState, OptionsChain } from './chain';
import { optionFigure as figure, type OptionPriceMetrics } from './prices';
import { changeOptionsSettings, expiryDate, isExpiry, isMonth, type OptionsSettings } from './settings';
import type { OptionContract } from './types';

/**
 * Gives an empty list for anything that isn't an array, so the loops and spreads below also bear a
 * missing or malformed field of the reply.
 */
const listOf = <Entry>(value: Entry[] | undefined): Entry[] => (Array.isArray(value) ? value : []);

/** The futures that the relay lists, and the chosen one. */
function monthChoices({ reply, settings }: ChainState): OfferedChoice[] {
  // The map is keyed by month, so a month listed twice gives one choice, with the last label. The
  // empty key comes first and stands for the next contract.
  const months = new Map([['', 'Prochain contrat disponible']]);
  for (const future of listOf(reply?.futures))
    if (isMonth(future?.month)) months.set(future.month, future.localSymbol || future.month);
  // Without this entry the select would have no option for a saved month that the relay doesn't
  // list, and setting its value in `draw` would leave it blank.
  if (!months.has(settings.futureMonth)) months.set(settings.futureMonth, settings.futureMonth);
  return Array.from(months, ([month, label]) => [label, month]);
}

/** The expiries that the relay lists, and the chosen one. */
function expiryChoices({ reply, settings: { expiry } }: ChainState): OfferedChoice[] {
  const expiries = new Map([['', 'Prochaine disponible']]);
  for (const listed of listOf(reply?.expiries))
    if (isExpiry(listed)) expiries.set(listed, expiryDate(listed));
  // With a reply that lacks the chosen day, the label reads "20260320 · indisponible"; before a
  // reply nothing is known against it, so it reads "2026-03-20".
  if (!expiries.has(expiry)) expiries.set(expiry, reply ? `${expiry} · indisponible` : expiryDate(expiry));
  return Array.from(expiries, ([day, label]) => [label, day]);
}

/** What the relay sent, or why it sent nothing. */
function statusText({ reply, settings, notice }: ChainState): string {
  if (!reply) return notice;
  return [
    reply.underlying?.localSymbol || settings.symbol,
    reply.tradingClass || 'CME',
    reply.stage ?? missing,
    `${figure(reply.selectedStrikes)}/${figure(reply.availableStrikes)} strikes sélectionnés`,
    `échéance ${expiryDate(reply.selectedExpiry ?? '') || 'en attente'}`,
    ...listOf(reply.errors),
  ].join(' · ');
}

function qualityText({ reply, settings }: ChainState, analysis: OptionsAnalysis): string {
  // The `||` also replaces a requested count of 0 by the count in the settings. A coverage of 0.6
  // is shown as 60 %, and the time of receipt is left out when the reply has none.
  return [
    `${analysis.eligible}/${reply?.requestedStrikes || settings.strikes} paires fiables`,
    `couverture ${Math.round(analysis.coverage * 100)} %`,
    `PCR pondéré ATM ${figure(analysis.weightedRatio)}`,
    `P/C primes estimées ${figure(analysis.premiumRatio)} (volume × milieu, pas un flux d’achats)`,
    ...(reply?.received ? [`réponse reçue ${preciseClock(reply.received)} NY`] : []),
  ].join(' · ');
}

function interestText({ reply }: ChainState, { nearCallOi, nearPutOi }: OptionsAnalysis): string {
  const basis = reply?.openInterestBasis || 'OI quotidien, date de calcul inconnue';
  return `Concentration OI calls : ${figure(nearCallOi)} · puts : ${figure(nearPutOi)} · ${basis}`;
}

function rowQualityText({ call, put, callPrice, putPrice }: AnalysedRow, now: number): string {
  // The oldest of the four quote times decides for the whole strike. A missing time, `null`
  // included, becomes NaN and makes the minimum NaN; `null` itself would count as 0.
  const oldest = Math.min(...[call.bidTime, call.askTime, put.bidTime, put.askTime].map(time => time ?? NaN));
  // Whole seconds, rounded down: 12,700 ms gives 12. A quote time ahead of this clock gives 0
  // instead of a negative age, while NaN passes through and drops the "Reçu il y a" part below.
  const age = Math.max(0, Math.floor((now - oldest) / 1000));
  const live = age * 1000 > optionQuoteAge ? `Cotation périmée (${age} s)` : 'Temps réel';
  return [
    call.error || put.error,
    call.mode === 1 && put.mode === 1 ? live : 'Différé / figé / mode inconnu',
    Number.isFinite(age) && `Reçu il y a ${age} s`,
    `Spread C ${figure(callPrice.spread)} % / P ${figure(putPrice.spread)} %`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * Takes 0.2 to 20. A missing fraction gives NaN, since `null` times 100 would pass for a real 0 %.
 */
const percentOf = (fraction: number | undefined) => (fraction ?? NaN) * 100;

/**
 * Gives eight cells: bid, ask, last, middle, change, volume, open interest and implied volatility.
 * `strikeLine` calls it for the call and then for the put, so a column added here shifts both
 * halves of the table.
 */
function legCells(leg: OptionContract, { mid, change, intrinsic, extrinsic }: OptionPriceMetrics) {
  const hint = `Intrinsèque ${figure(intrinsic)} · extrinsèque ${figure(extrinsic)} · prix théorique affichable séparément dans les données TWS`;
  const cell = (value: number | undefined) => html`<td>${figure(value)}</td>`;
  return html`${[leg.bid, leg.ask, leg.last].map(cell)}<td title=${hint}>${figure(mid)}</td>
    ${[change, leg.volume, leg.oi, percentOf(leg.iv)].map(cell)}`;
}

/**
 * A row has 21 cells: the strike, twice eight for the legs, and four that compare them. The third
 * of those is the put's implied volatility less the call's, in points: 0.22 against 0.20 shows 2.
 */
function strikeLine(row: AnalysedRow, isAtTheMoney: boolean, now: number) {
  return html`<tr class=${isAtTheMoney ? 'options-atm' : ''}>
    <th scope="row">${figure(row.strike)}</th>
    ${legCells(row.call, row.callPrice)}${legCells(row.put, row.putPrice)}
    <td>${figure(row.volumeRatio)}</td><td>${figure(row.oiRatio)}</td>
    <td>${figure(percentOf(row.put.iv) - percentOf(row.call.iv))}</td>
    <td>${rowQualityText(row, now)}</td>
  </tr>`;
}

/** Shows the chain strike by strike and takes the trader's choices. Gives back what draws it. */
export function setupOptionsDialog(chain: OptionsChain, save: (settings: OptionsSettings) => void) {
  const form = $<HTMLFormElement>('options-analysis-controls')!;
  // The names of the form controls must equal the keys of the settings, as the lookups here and
  // the `FormData` below both go by them.
  const field = (name: keyof OptionsSettings) => form.elements.namedItem(name) as HTMLInputElement;
  const list = (name: keyof OptionsSettings) => form.elements.namedItem(name) as HTMLSelectElement;
  const [status, summary, quality, interest, body] = ['status', 'summary', 'quality', 'oi', 'rows'].map(
    name => $(`options-analysis-${name}`)!,
  );
  // The settings object last written to the fields, compared by identity. It starts undefined, so
  // the first draw fills the form.
  let shown: OptionsSettings | undefined;

  function draw(): void {
    const state = chain.state();
    const { settings } = state;
    // The choices have to be in the lists before the values are set below, because a select can't
    // take a value that it has no option for.
    offerChoices(list('futureMonth'), monthChoices(state));
    offerChoices(list('expiry'), expiryChoices(state));
    // Written once a change: a poll must not undo what the trader is typing.
    if (settings !== shown) {
      shown = settings;
      for (const name of ['symbol', 'futureMonth', 'expiry', 'strikes', 'weight', 'baseline'] as const)
        field(name).value = String(settings[name]);
      field('enabled').checked = settings.enabled;
    }

    // One clock reading serves the analysis and the row texts, so both judge the age of a quote at
    // the same moment.
    const now = Date.now();
    const analysis = analyzeOptions(state.reply, settings, now);
    const { rows, spot } = analysis;
    // Sorts a copy, as `rows` keeps its own order for the table. With a price of 20,010 and
    // strikes 20,000 and 20,025, the distances are 10 and 15, so 20,000 is marked. Without a price
    // no row is marked.
    const [nearest] = spot
      ? rows.toSorted((a, b) => Math.abs(a.strike - spot) - Math.abs(b.strike - spot))
      : [];
    paintText(status, statusText(state));
    paintText(summary, analysis.text);
    paintText(quality, qualityText(state, analysis));
    paintText(interest, interestText(state, analysis));
    render(
      rows.map(row => strikeLine(row, row === nearest, now)),
      body,
    );
  }

  // Enter in a field would otherwise submit the form.
  form.addEventListener('submit', event => event.preventDefault());
  form.addEventListener('change', () => {
    // `FormData` alone won't do: it leaves out an unticked box, which the settings reader takes as
    // enabled, and it gives numbers as strings, for which that reader falls back to its defaults.
    // An emptied number field gives NaN and so the default as well.
    const settings = changeOptionsSettings(chain.state().settings, {
      ...Object.fromEntries(new FormData(form)),
      enabled: field('enabled').checked,
      weight: field('weight').valueAsNumber,
      baseline: field('baseline').valueAsNumber,
    });
    save(settings);
  });
  $('options-analysis-refresh')!.addEventListener('click', chain.recentre);
  // Nothing is drawn yet; the caller makes the first draw itself.
  return draw;
}
