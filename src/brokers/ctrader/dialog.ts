/*
 * Binds the page's elements to one connection and one chart. Events call the connection, its state
 * changes come back through `draw`, and `draw` repaints from the state and hands the chart the
 * symbol to follow. The link and the selection live in the connection alone; the filter text lives
 * in its field.
 */
import { html, render } from 'lit-html';
import { askForLoopback, isLoopbackAllowed } from '../../feeds/relays/relay-http';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { nativeRelayMessage } from '../connector';
import { setupCTraderChart } from './chart';
import { createCTraderConnection } from './connection';
import { matchingSymbols, symbolLabel } from './symbols';

/** The dialog "Données cTrader": the link with the relay, the choice of a symbol and its chart. */
export function setupCTraderDialog(): { close(): void } {
  const opener = $('open-ctrader')!;
  const dialog = $<HTMLDialogElement>('ctrader-dialog')!;
  const form = $<HTMLFormElement>('ctrader-connect')!;
  const code = form.elements.namedItem('relayCode') as HTMLInputElement;
  const automatic = $<HTMLButtonElement>('ctrader-connect-auto')!;
  const search = $<HTMLInputElement>('ctrader-symbol-filter')!;
  const list = $<HTMLSelectElement>('ctrader-symbol')!;
  const connection = createCTraderConnection({
    message: nativeRelayMessage,
    // Only a recovery comes without `prompt`, so the trader isn't asked out of the blue.
    access: prompt => (prompt ? askForLoopback() : isLoopbackAllowed()),
    isOpen: () => dialog.open,
    changed: draw,
  });
  const follow = setupCTraderChart(connection.chart);

  function drawSymbols(): void {
    const { symbols, selected } = connection.state();
    const matches = matchingSymbols(symbols, search.value);
    render(
      html`<option value="" disabled>${matches.length ? 'Choisir un symbole' : 'Aucun symbole'}</option>
        ${matches.map(symbol => html`<option value=${symbol.id}>${symbolLabel(symbol)}</option>`)}`,
      list,
    );
    // Set after the options exist. A selected symbol that the filter hides shows the empty option
    // but stays selected in the state.
    list.value = selected && matches.includes(selected) ? selected.id : '';
    list.disabled = !matches.length;
  }

  function draw(): void {
    const { relay, attempt, selected, health, message } = connection.state();
    opener.dataset.health = health;
    opener.title = message;
    paintText($('ctrader-status')!, message);
    form.hidden = Boolean(relay);
    form.ariaBusy = attempt ? 'true' : null;
    automatic.disabled = Boolean(attempt);
    $('ctrader-connected')!.hidden = !relay;
    $('ctrader-chart-content')!.hidden = !selected;
    // A pasted code is wiped once linked but survives a failed attempt, so it can be corrected.
    (relay ? code : search).value = '';
    drawSymbols();
    follow(dialog.open ? selected : undefined);
  }

  opener.hidden = false;
  opener.addEventListener('click', () => {
    if (!dialog.open) dialog.showModal();
    // Needs the open dialog, and is needed itself because an existing link makes
    // `connectAutomatically` return without a state change.
    draw();
    void connection.connectAutomatically();
  });
  dialog.addEventListener('close', () => {
    connection.cancel();
    // `cancel` changes nothing for an established link, so the chart is told here that the dialog
    // has closed.
    draw();
  });
  automatic.addEventListener('click', connection.connectAutomatically);
  form.addEventListener('submit', event => {
    event.preventDefault();
    void connection.connect(code.value);
  });
  search.addEventListener('input', drawSymbols);
  list.addEventListener('change', () => connection.select(list.value));
  // Wrapped, as the event would otherwise be taken for the text of `disconnect`.
  $('ctrader-disconnect')!.addEventListener('click', () => connection.disconnect());
  return { close: () => dialog.close() };
}
