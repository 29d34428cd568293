/*
 * Feeds canned Finviz answers to the loaders of corporate events and news and checks what remains
 * when some sources are refused, empty or not permitted. A fake fetcher looks answers up by path
 * and refuses the rest with status 429, so a test chooses which sources work by the entries it
 * passes.
 */
import { expect, test } from 'vitest';
import { loadFinvizCorporateEvents } from './events/load';
import { loadFinvizNews } from './news/load';

const token = 'abcdef-012345';
const today = new Date().toISOString().slice(0, 10);

/** Answers by the path of an address; what has no answer is refused for now. */
const serve = (pages: Record<string, string>) => async (address: string) => {
  const { pathname, searchParams } = new URL(address);
  // A key may join the path and the t parameter: /stockAAPL answers /stock with t=AAPL. Without
  // such a key the path alone decides.
  const body = pages[pathname + (searchParams.get('t') ?? '')] ?? pages[pathname];
  return new Response(body, { status: body === undefined ? 429 : 200, headers: { 'Retry-After': '20' } });
};

const exported = `Ticker,Earnings Date,Analyst Recom\nAAPL,${today},1.8`;
const stock = (symbol: string) =>
  `<h1>${symbol}</h1><table class="snapshot-table2"><tr><td>Earnings</td><td>${today} AMC</td></tr></table>`;

test('a refusal ends the reading of the pages, and what was read stays', async () => {
  const fetcher = serve({ '/export/screener': exported, '/stockAAPL': stock('AAPL') });
  const snapshot = await loadFinvizCorporateEvents(token, { fetcher, preferredRatingSymbols: ['AAPL'] });
  expect(snapshot).toMatchObject({
    publicCalendar: true,
    retryAfter: 20,
    coverage: { earnings: true, dividend: false, ratingConsensus: true, ratingChanges: true },
  });
  expect(snapshot.ratingSymbols).toHaveLength(12);
  const earnings = snapshot.events.filter(({ kind }) => kind === 'earnings');
  // The export and the stock page name the same day, yet one event must remain; its timing can
  // come from the page alone, as the export has no AMC.
  expect(earnings).toMatchObject([{ symbol: 'AAPL', timing: 'amc' }]);
});

// In the last row the fetcher would refuse with 429, yet the failure is about rights, because
// neither an access nor the public pages are given.
test.each([
  [{ '/export/screener': '<html>Login</html>' }, token, true, { kind: 'rights' }],
  [{}, undefined, true, { kind: 'quota', retryAfter: 20 }],
  [{}, undefined, false, { kind: 'rights' }],
])('nothing to read fails: %#', async (pages, access, includeCalendar, failure) => {
  const load = loadFinvizCorporateEvents(access, {
    fetcher: serve(pages as Record<string, string>),
    includeCalendar,
  });
  await expect(load).rejects.toMatchObject(failure);
});

const news = `<div id="news"><table class="news_time-table"><tr><td><b class="news-calendar_heading">News</b></td></tr>
  <tr><td><table class="styled-table-new"><tr class="news_table-row"><td class="news_date-cell">Jan-01</td>
  <td class="news_link-cell"><a class="nn-tab-link" href="https://news.example/1">Title</a></td></tr></table></td></tr></table></div>`;

test('the public news stand in for an export that gives nothing', async () => {
  const fetcher = serve({ '/news_export': 'Title,Date', '/news': news });
  expect(await loadFinvizNews(token, { fetcher, includePublic: true })).toMatchObject({ via: 'public' });
  // Without the public pages, an export with no rows is an empty result and no failure.
  expect(await loadFinvizNews(token, { fetcher })).toMatchObject({ via: 'elite', headlines: [] });
  const limited = serve({ '/news': news });
  expect(await loadFinvizNews(token, { fetcher: limited, includePublic: true })).toMatchObject({
    retryAfter: 20,
  });
  await expect(loadFinvizNews(token, { fetcher: limited })).rejects.toMatchObject({ kind: 'quota' });
});
