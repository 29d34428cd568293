/*
 * Runs the whole view in a test document with stubbed storage, permissions and network. The tests
 * of the view choose through `answer` what the network returns, act on the page, and poll elements
 * by their `data-ndx` name because updates arrive asynchronously. `beforeEach` builds a new
 * dialog, storage and view, so no test depends on the one before. The last test needs none of this
 * and checks only the parser of a quote page.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ndxConstituents } from '../market-time/nasdaq-roster';
import { finvizFundamentalColumns } from '../providers/finviz/access';
import { host } from '../shell/host';
import { createMemoryArea } from '../shell/storage/memory-area.fixture';
import { rangeDay } from './breadth/ranges';
import { type NasdaqView, setupNasdaq100 } from './nasdaq100';
import { parseGoogleFinanceQuote } from './quotes/google';

const accessKey = 'finvizScreenerAccessV1';
let session = createMemoryArea();
let answer: (address: URL) => Response | Promise<Response>;
let dialog: HTMLDialogElement;
let view: NasdaqView;

const part = <Kind extends HTMLElement = HTMLElement>(name: string) =>
  document.querySelector<Kind>(`[data-ndx="${name}"]`)!;
const status = () => expect.poll(() => part('status').textContent);
/**
 * Finds a row by the text of its second cell; the result is undefined when no row bears the
 * symbol.
 */
const cells = (symbol: string) =>
  [...part('rows').querySelectorAll('tr')].find(row => row.cells[1].textContent === symbol)?.cells;

/** Later than the calendar below the table reaches. */
const nextEarnings = new Date(Date.now() + 60 * 86_400_000);

/** An export of the index in which the ten first companies gain and the others lose. */
function screener(price = 110): Response {
  // Formatted in UTC so that the day equals the one the first test cuts from `toISOString`,
  // whatever the time zone of the machine.
  const earnings = nextEarnings.toLocaleDateString('en-US', { timeZone: 'UTC' });
  // The previous close is 100 for all, so a price of 110 is a gain of 10 % and 90 a loss of 10 %.
  // With 101 companies the breadth is 10 to 91.
  const rows = ndxConstituents.map(
    ([symbol], index) => `${symbol},Technology,${index < 10 ? price : 90},5,100,30,${earnings}`,
  );
  return new Response(['Ticker,Sector,Price,Volume,Prev Close,P/E,Earnings Date', ...rows].join('\n'));
}

beforeEach(() => {
  document.body.innerHTML = '<dialog><div></div></dialog>';
  dialog = document.querySelector('dialog')!;
  session = createMemoryArea({ [accessKey]: 'abcdef-012345' });
  // Only the screener answers; other requests fail with 500.
  answer = ({ pathname }) =>
    pathname.endsWith('/screener') ? screener() : new Response('', { status: 500 });
  const granted = async () => true;
  // The ranges of the year are there: only few requests may leave at once.
  const { date: day } = rangeDay(Date.now());
  const ranges = Object.fromEntries(ndxConstituents.map(([symbol]) => [symbol, { day }]));
  vi.stubGlobal('chrome', {
    storage: { local: createMemoryArea({ finvizNasdaqRangeHistoryV1: { day, ranges } }), session },
    permissions: { contains: granted, request: granted },
  });
  // Looks up `answer` at each request, which lets a test swap the network's behaviour halfway
  // through.
  vi.stubGlobal('fetch', async (address: string) => answer(new URL(address)));
  // Comes last, so that the setup already finds the stubs.
  view = setupNasdaq100(dialog.querySelector('div')!, { dialog });
});
afterEach(() => {
  // Closes the view while the stubs still stand, so that whatever runs on closing can use them.
  dialog.close();
  vi.unstubAllGlobals();
});

test('the trader sees the index move, and the row that he is on stays his', async () => {
  view.open();
  // Read without polling: the weight comes from the built-in roster and must be there before the
  // first quote.
  expect(cells('AAPL')![3].textContent).toBe('13,05 %');
  await status().toContain('101/101 cotations');
  expect(cells('AAPL')![12].textContent).toBe('+10,00');
  expect(cells('AAPL')![4].textContent).toContain(nextEarnings.toISOString().slice(0, 10));
  expect(part('earnings').textContent).toContain('Aucune annonce affichée.');
  expect(part('breadth-change').textContent).toContain('10 / 91');
  await expect.poll(() => part('heatmap').querySelector('section p')?.textContent).toContain('Technologie');

  const button = cells('AMZN')![1].querySelector('button')!;
  button.focus();
  const sort = part<HTMLSelectElement>('sort');
  sort.value = 'symbol';
  sort.dispatchEvent(new Event('change'));
  // The very same button must keep the focus after sorting; rows built anew would lose it.
  expect(document.activeElement).toBe(button);
  part<HTMLInputElement>('search').value = 'zzz';
  part('search').dispatchEvent(new Event('input'));
  expect(part('rows').textContent).toBe('Aucun symbole correspondant.');
});

test('what goes wrong is said, and the last quotes stay', async () => {
  view.open();
  await status().toContain('101/101');
  // The status is 200, but the body is a login page and not CSV, which has to count as refused
  // access.
  answer = () => new Response('<html>Login</html>');
  part('refresh').click();
  await status().toBe('Accès Finviz Elite refusé. Vérifie les réglages Finviz. Dernier relevé conservé.');
  expect([part('connect').hidden, cells('AAPL')![12].textContent]).toEqual([false, '+10,00']);

  // No button is pressed: storing another key is enough to make the view ask again. The quotes
  // read with the old key are dropped, so after the failure a dash stands where +10,00 was.
  await session.set({ [accessKey]: 'fedcba-543210' });
  answer = () => new Response('', { status: 500 });
  await status().toBe('Cotations Finviz Elite temporairement indisponibles.');
  expect(cells('AAPL')![12].textContent).toBe('—');
  await session.remove(accessKey);
  await status().toBe('Configure ton accès Finviz Elite dans API Data → Finviz.');
});

test('after a pause the figures of the companies are loaded, too', async () => {
  const quotes = answer;
  const figures = vi.fn(() => new Response('', { status: 500 }));
  // The `c` parameter tells requests for the company figures from those for quotes, so one can
  // fail while the other works.
  answer = address =>
    address.searchParams.get('c') === finvizFundamentalColumns ? figures() : quotes(address);
  view.open();
  await expect.poll(() => part('heatmap-fundamental-status').textContent).toContain('Nouvelle tentative');
  await status().toContain('101/101');
  part('disconnect').click();
  // The loader ends with its next look, a second later.
  await new Promise(done => setTimeout(done, 1500));
  figures.mockImplementation(() => screener());
  part('connect').click();
  await expect.poll(() => part('heatmap-fundamental-status').textContent).toContain('101/101 titres');
});

test('an answer that comes after the view was closed changes nothing', async () => {
  // Replaced by the resolver of a request as soon as one is made, which lets the test decide when
  // the answer arrives.
  let late = (_: Response) => {};
  answer = () => new Promise(resolve => (late = resolve));
  view.open();
  await status().toBe('Lecture des cotations Finviz Elite…');
  // A dialog fires its close event after `close()` has returned, so the test waits for the event
  // before it lets the answer in.
  await new Promise(closed => {
    dialog.addEventListener('close', closed);
    dialog.close();
  });
  late(screener());
  // Polling would pass at once, as the text is already right; a fixed wait gives an unwanted
  // change time to show.
  await new Promise(done => setTimeout(done, 50));
  expect(part('status').textContent).toBe('Lecture des cotations Finviz Elite…');
});

test('the map keeps the choices that an earlier version stored beside the journal’s source', async () => {
  // The old value `change` must be read as `change-usd`, the grouping is kept, and `provider` must
  // do no harm.
  const earlier = { provider: 'sec', metric: 'change', grouping: 'none' };
  await host().storage.local.set({ nasdaqFundamentalHeatmapV1: earlier });
  const root = document.body.appendChild(document.createElement('div'));
  setupNasdaq100(root);
  // Searches inside `root`, because the view from `beforeEach` stands in the same document and
  // `part` would find that one first.
  const choices = () =>
    ['metric', 'grouping'].map(
      name => root.querySelector<HTMLSelectElement>(`[data-ndx="heatmap-${name}"]`)!.value,
    );
  await expect.poll(choices).toEqual(['change-usd', 'none']);
});

test('a quote page counts only for the stock that was asked for', () => {
  // The numbers carry a dollar sign, a thousands comma and a typographic minus, so `$1,234.50`
  // must become 1234.5 and `−2.5` a negative number.
  const page = (path: string) => `<link rel="canonical" href="https://www.google.com/finance/quote/${path}">
    <div class="zhtAvb"><i class="jZZ2de">Closed · USD</i><b jsname="Pdsbrc">$1,234.50</b><b jsname="xnruHf">−2.5</b><b jsname="vY9t3b">−0.2%</b></div>`;
  const read = (path: string) => parseGoogleFinanceQuote(page(path), 'AAPL', 7);
  expect(read('AAPL:NASDAQ')).toMatchObject({ price: 1234.5, change: -2.5, percent: -0.2, tradeTime: false });
  // The same symbol on another exchange is refused as a whole, not returned with a warning.
  expect(read('AAPL:NYSE')).toBeUndefined();
});
