/*
 * Runs the stock options panel: it restores the last choice, loads a chain on demand and paints
 * status, summary and table. All output goes through `show`, which first aborts the load under
 * way, so a new load, a changed field or a failure replaces what was there. `running` holds the
 * controller of the latest load, and each load checks its own signal before it paints or stores.
 * The roster has to fill the symbol list before the stored symbol can be selected.
 */
import { html, render } from 'lit-html';
import { decimal } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import type { StorageArea } from '../../../shell/host';
import { $ } from '../../../shell/lookup';
import { messageOf } from '../../../shell/net/failures';
import { ServiceError } from '../../../shell/net/service-error';
import { paintText } from '../../../shell/paint';
import { fieldsOf } from '../../../shell/values/records';
import { askForEodhd } from '../access';
import { dayOf } from '../answers';
import { offerRoster } from '../roster-choice';
import { loadEodhdStockOptions, type StockOptionChain } from './chain';
import { contractFigures, type StockOptionContract } from './contracts';
import { type StrikeRow, strikeCounts } from './slice';

const choiceKey = 'eodhdStockOptionsV1';
const datesHint =
  'Dates fournisseur. Tradetime peut représenter la dernière mise à jour de cotation. Le tableau conserve les dates sans inventer d’heure.';

const fourDecimals = decimal({ maximumFractionDigits: 4, signDisplay: 'negative' });
/**
 * A put/call ratio is infinite when puts were traded and calls were not.
 */
const figure = (value: number | undefined) => (value === Infinity ? '∞' : fourDecimals(value));

/**
 * A strike without one of its legs still gets that leg's eleven cells, so the columns of calls and
 * puts stay aligned.
 */
function strikeLine({ strike, call, put }: StrikeRow) {
  const cells = (leg?: StockOptionContract) =>
    contractFigures.map(name => html`<td>${figure(leg?.[name])}</td>`);
  const date = (letter: string, leg?: StockOptionContract) =>
    leg ? [`${letter} : ${leg.tradeDate || 'date non fournie'}`] : [];
  return html`<tr>
    <th scope="row">${figure(strike)}</th>${cells(call)}${cells(put)}
    <td title=${datesHint}>${[...date('C', call), ...date('P', put)].join(' · ')}</td>
  </tr>`;
}

/**
 * Parts that are false or undefined drop out, so a complete chain without a reference price leaves
 * no stray separator.
 */
function statusText({ symbol, expiry, contracts, partial, referenceBasis }: StockOptionChain): string {
  const parts = [
    `${symbol} · échéance ${expiry} · ${contracts} contrat(s) reçus`,
    partial && 'chaîne partielle, limite de pagination',
    'données EOD, pas de cotations temps réel',
    referenceBasis,
  ];
  return `${parts.filter(Boolean).join(' · ')}.`;
}

function summaryText({ rows, basis, reference, volume, oi }: StockOptionChain): string {
  const price = reference ? ` ${figure(reference)}` : '';
  return `Échantillon ${counted(rows.length, 'strike')} · repère : ${basis}${price} · P/C volume ${figure(volume.ratio)} (${counted(volume.pairs, 'paire')}) · P/C OI ${figure(oi.ratio)} (${counted(oi.pairs, 'paire')}). Ratios descriptifs de cet échantillon ; poids intraday nul.`;
}

const failureText = (error: unknown) =>
  error instanceof ServiceError && error.kind === 'rights'
    ? 'Options EODHD : configure la clé dans API Data et vérifie l’accès US Stock Options de ton abonnement.'
    : messageOf(error);

/** Brings the stocks' panel of the options dialog to life, with the trader's last choice. */
export async function setupEodhdStockOptions(storage: StorageArea): Promise<void> {
  const [symbol, strikes] = ['symbol', 'strikes'].map(name => $<HTMLSelectElement>(`options-stock-${name}`)!);
  const [expiry, reference] = ['expiry', 'reference'].map(
    name => $<HTMLInputElement>(`options-stock-${name}`)!,
  );
  const [status, summary, body, button] = ['status', 'summary', 'rows', 'load'].map(
    name => $(`options-stock-${name}`)!,
  );
  let running: AbortController | undefined;

  // Without a chain the summary and the table are emptied, so old figures never stand under a new
  // message.
  function show(text: string, chain?: StockOptionChain): void {
    running?.abort();
    paintText(status, text);
    paintText(summary, chain ? summaryText(chain) : '');
    render(chain?.rows.map(strikeLine), body);
  }

  async function load(): Promise<void> {
    show('Chargement des options actions EODHD…');
    // Created after `show`, which would otherwise abort the new controller at once.
    running = new AbortController();
    // Kept apart from `running`, which a later load replaces while this one still waits.
    const { signal } = running;
    try {
      if (!(await askForEodhd())) throw new Error('Accès EODHD refusé.');
      const choice = { symbol: symbol.value, expiry: expiry.value, strikes: Number(strikes.value) };
      const chain = await loadEodhdStockOptions(
        { ...choice, reference: Number(reference.value) },
        { signal },
      );
      // A chain can arrive even after an abort, because the loader swallows a failed request for
      // the closes.
      if (signal.aborted) return;
      // Shows which expiry an empty field led to. Setting the value from code fires no change
      // event, so the listener below does not clear the result.
      expiry.value = chain.expiry;
      // The reference price is left out of what is stored, and a failed write does not disturb the
      // display.
      void storage.set({ [choiceKey]: { ...choice, expiry: chain.expiry } }).catch(() => {});
      show(statusText(chain), chain);
    } catch (error) {
      // An aborted load stays silent, as its error would overwrite the newer message.
      if (!signal.aborted) show(failureText(error));
    }
  }

  const stored = fieldsOf(fieldsOf(await storage.get(choiceKey).catch(() => {}))[choiceKey]);
  offerRoster(symbol);
  // A symbol that has left the roster is skipped, because setting it would leave the list with
  // nothing selected.
  if ([...symbol.options].some(({ value }) => value === stored.symbol)) symbol.value = String(stored.symbol);
  if (strikeCounts.includes(Number(stored.strikes))) strikes.value = String(stored.strikes);
  expiry.value = dayOf(stored.expiry) ?? '';

  button.addEventListener('click', () => void load());
  for (const field of [symbol, expiry, reference, strikes])
    field.addEventListener('change', () =>
      show('Sélection modifiée · clique sur Charger les options EODHD.'),
    );
  addEventListener('pagehide', () => running?.abort(), { once: true });
}
