/*
 * Lists the newest trades of the shown market, filtered by a minimum volume, and lets the trader
 * freeze them. Everything goes through one draw function, which reads the market afresh and
 * rewrites the status, the controls and the rows. A frozen list belongs to the market it was taken
 * from and is dropped once another market is drawn. Nothing is drawn while the section is folded.
 */
import { html, render } from 'lit-html';
import type { TapeEntry } from '../../feeds/order-flow/time-sales';
import type { MarketState } from '../../feeds/types';
import { extremeClock, missing, number, tradedVolume } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';

const shownTrades = 40;
const sideNames = { buy: 'Achat', sell: 'Vente' };

function tapeStatus(market: MarketState | undefined, paused: boolean, shown: number): string {
  if (market?.replayTime !== undefined)
    return 'Le Replay utilise des bougies de 1 s. Les transactions individuelles sont disponibles en direct.';
  if (!market?.contract) return 'Connecte-toi à VevozudU pour voir les transactions.';
  // The order matters: a frozen list is reported as such even when the feed is down. `shown`
  // counts the rows left after the filter, so zero on a running feed means that the minimum hides
  // them.
  const message = () => {
    if (paused) return 'Affichage figé';
    if (!market.feedReady)
      return shown ? 'Flux interrompu · dernières transactions reçues' : 'En attente du flux VevozudU';
    if (!market.timeSales.version) return 'En attente de la première transaction';
    return shown ? 'Direct' : 'Aucune transaction ne correspond au filtre';
  };
  return `${market.contract.name} · ${message()}`;
}

// A bound text keeps its node, so a new trade rewrites the rows and makes none.
const tradeRow = ({ time, price, volume, side }: TapeEntry) =>
  html`<tr data-side=${side ?? ''}><td>${extremeClock(time)}</td><td>${number(price)}</td><td>${tradedVolume(volume)}</td><td>${side ? sideNames[side] : missing}</td></tr>`;

/** The list of the newest trades, under the ladder. */
export function setupTimeSales(getMarket: () => MarketState | undefined) {
  const section = $<HTMLDetailsElement>('time-sales')!;
  const minimumField = $<HTMLInputElement>('time-sales-min-quantity')!;
  const pause = $<HTMLButtonElement>('time-sales-pause')!;
  const status = $('time-sales-status')!;
  const body = $('time-sales-rows')!;
  // Held weakly, so that remembering the last drawn market doesn't keep it in memory after it is
  // replaced.
  let observed: WeakRef<MarketState> | undefined;
  let paused: TapeEntry[] | undefined;

  const tapeOf = (market: MarketState | undefined) =>
    market?.replayTime === undefined ? market?.timeSales : undefined;

  function draw(): void {
    if (!section.open) return;
    const market = getMarket();
    if (market !== observed?.deref()) {
      observed = market && new WeakRef(market);
      paused = undefined;
    }
    const tape = tapeOf(market);
    // An empty field gives NaN and falls back to 1; 2.3 becomes 3, and -4 becomes 1.
    const minimum = Math.max(1, Math.ceil(minimumField.valueAsNumber) || 1);
    pause.disabled = !tape?.version;
    paintText(pause, paused ? 'Reprendre' : 'Figer');
    paintAttribute(pause, 'aria-pressed', String(Boolean(paused)));
    minimumField.disabled = market?.replayTime !== undefined;
    // The filter runs on a frozen list too, and before the cut, so up to 40 matching trades are
    // shown.
    const trades = (paused ?? tape?.recent() ?? [])
      .filter(({ volume }) => volume >= minimum)
      .slice(0, shownTrades);
    paintText(status, tapeStatus(market, Boolean(paused), trades.length));
    render(trades.map(tradeRow), body);
  }

  pause.addEventListener('click', () => {
    // Drawing first drops a list frozen on a previous market; otherwise this click would release
    // that old list instead of freezing the new one.
    draw();
    const tape = tapeOf(getMarket());
    if (tape?.version) paused = paused ? undefined : tape.recent();
    draw();
  });
  minimumField.addEventListener('input', draw);
  section.addEventListener('toggle', draw);

  return {
    draw,
    /** Unfolds the list and brings it into sight. */
    open(): void {
      section.open = true;
      // The toggle event comes only later, so the rows are drawn here before the section is
      // scrolled into view.
      draw();
      section.querySelector('summary')!.focus({ preventScroll: true });
      section.scrollIntoView({ block: 'nearest' });
    },
  };
}
