/*
 * Exercises in a page what a detached window depends on: the mirror that copies a table body, the
 * channel that carries questions and answers, and the log and dialog drawn into the document. Both
 * ends of a channel live in the same page here, so answers arrive asynchronously and the tests
 * wait for them. The log and dialog tests rely on the markup that is rebuilt before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { drawTechnicalLog, showBiasReasons } from '../technical/technical-views';
import { createBodyMirror } from './detached-tables';
import { createTableChannel, type DetachedView, type TableChannelContext } from './table-channel';

const table = (price: string, tone: string) => {
  // The menu inside the header cell is there to be skipped by the mirror; the hidden, styled
  // element covers the looks that travel beside the text.
  const body = document.createElement('tbody');
  body.innerHTML = `<tr><th><span>5 min</span><details class="unit-overlay-menu"><summary>Options</summary></details></th>
    <td class="${tone}" title="Close"><span>${price}</span><i style="left: 20%;" hidden></i></td></tr>`;
  return body;
};

test('a detached table follows the texts and looks, and keeps its own menus and nodes', async () => {
  const main = table('21 000', 'positive');
  const own = table('—', '');
  const menu = own.querySelector('details')!;
  menu.open = true;
  const [read, write] = [createBodyMirror(main), createBodyMirror(own)];
  write.write(read.read());
  expect(own.querySelector('td')!.outerHTML).toBe(main.querySelector('td')!.outerHTML);
  expect(own.contains(menu) && menu.open).toBe(true);

  // Neither write may touch the DOM: the first repeats texts already drawn, the second has one
  // text for several elements and is dropped whole.
  const changes = new MutationObserver(() => {});
  changes.observe(own, { subtree: true, childList: true, attributes: true, characterData: true });
  write.write(read.read());
  write.write(['a table of another version']);
  expect(changes.takeRecords()).toEqual([]);
});

/**
 * Opens a main end and a detached end that share one view. A fresh `syncId` for each call keeps
 * the ends of earlier calls, which are never closed, from answering. The view has no `revision`,
 * so the question carries -1 and the answer reads "table -1".
 */
function openEnds(market: TableChannelContext['market']) {
  const drawn: unknown[] = [];
  const status = vi.fn();
  const changeOverlay = vi.fn();
  const view: DetachedView = {
    answer: revision => `table ${revision}`,
    draw: content => void drawn.push(content),
  };
  const ends = {
    syncId: crypto.randomUUID(),
    views: new Map([['moyennes', view]] as const),
    market,
    changeOverlay,
  };
  createTableChannel({ ...ends, status: () => {} });
  return { drawn, status, changeOverlay, own: createTableChannel({ ...ends, detached: 'moyennes', status }) };
}

test('a detached window asks, draws the answer and says how the main window is', async () => {
  const { drawn, status, changeOverlay, own } = openEnds(() => ({ contract: { name: 'MNQH6' } }));
  own.requestTable();
  // Nothing has been answered yet, so the waiting message is set during the request itself, before
  // any reply can arrive.
  expect(status).toHaveBeenLastCalledWith('En attente de la fenêtre principale', 'warn');
  await vi.waitFor(() => expect(drawn).toEqual(['table -1']));
  expect(status).toHaveBeenLastCalledWith('Synchronisé · MNQH6', 'ok');
  own.sendOverlayChange({ key: '5m', kind: 'Fibo', checked: true });
  // Only a real boolean passes the main end's check, so this change is dropped.
  own.sendOverlayChange({ key: '5m', kind: 'Fibo', checked: 'yes' as never });
  // Messages keep their order: once this second answer is drawn, both overlay changes have been
  // handled and the count below is final.
  own.requestTable();
  await vi.waitFor(() => expect(drawn).toHaveLength(2));
  expect(changeOverlay).toHaveBeenCalledTimes(1);

  // The warning needs `feedReady` to be exactly false; the market above left it out and counted as
  // synchronised.
  const cut = openEnds(() => ({ contract: { name: 'MNQH6' }, feedReady: false }));
  cut.own.requestTable();
  await vi.waitFor(() =>
    expect(cut.status).toHaveBeenLastCalledWith('Synchronisé · MNQH6 · flux non connecté', 'warn'),
  );

  // A main end without a market still answers, with `connected` false.
  const without = openEnds(() => undefined);
  without.own.requestTable();
  await vi.waitFor(() =>
    expect(without.status).toHaveBeenLastCalledWith('Fenêtre principale déconnectée', 'warn'),
  );
});

beforeEach(() => {
  document.body.innerHTML = `<table><tbody id="technical-log"></tbody></table><p id="technical-log-status"></p>
    <dialog id="bias-reasons"><h2 id="bias-reasons-title"></h2><p id="bias-reasons-value"></p>
    <p id="bias-reasons-votes"></p><p id="bias-reasons-details"></p></dialog>`;
});
afterEach(() => document.body.replaceChildren());

test('the technical log keeps its newest 150 entries, the latest on top', () => {
  const entry = { bias: 'Range', reasoning: '', details: '', signature: '', source: 'En direct' } as const;
  const entries = Array.from({ length: 200 }, (_, i) => ({
    ...entry,
    time: i,
    contract: 'MNQ',
    scope: `${i}`,
  }));
  // Two batches show that the limit holds across calls: of scopes 0 to 199, 50 to 199 remain.
  drawTechnicalLog(entries.slice(0, 100));
  drawTechnicalLog(entries.slice(100));
  const rows = document.querySelectorAll('#technical-log tr');
  expect(rows).toHaveLength(150);
  expect(rows[0].children[2].textContent).toBe('199');
});

test('a floating window shows the reasons in a dialog of its own and drops it afterwards', async () => {
  // The frame's document lacks the dialog markup of the main page, so the dialog has to be made
  // there.
  const frame = document.body.appendChild(document.createElement('iframe'));
  const page = frame.contentDocument!;
  showBiasReasons('5 min', { bias: 'Haussier fort', details: '↑ Prix' }, page);
  const dialog = page.querySelector('dialog')!;
  expect(dialog.open).toBe(true);
  expect(dialog.textContent).toContain('Motifs du biais · 5 min');
  dialog.close();
  // A dialog's close event fires after `close()` returns, hence the wait for its removal.
  await vi.waitFor(() => expect(page.querySelector('dialog')).toBeNull());
  showBiasReasons('1 h', undefined);
  expect(document.querySelector('dialog')?.textContent).toContain(
    'En attente d’une bougie pour cette unité.',
  );
});
