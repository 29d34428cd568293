/*
 * Checks which addresses, methods, translation queries and headers pass the rules for requests
 * from the Android app. The rules throw on a refusal and return nothing otherwise, so a passing
 * case is simply a call that doesn't throw.
 */
import { expect, test } from 'vitest';
import { bridgedHeaders, checkHeaders, checkRequest, checkTranslation } from './request-rules';

const computer = 'Ce fournisseur nécessite le relais PC ou n’est pas pris en charge sur Android.';
const elite = 'Adresse d’export Finviz non autorisée.';
const open = 'Adresse publique Finviz non autorisée.';
const pages = 'https://finviz.com';
/**
 * Joined by an encoded comma, as the screener's pattern wants it: one ticker and up to nine more,
 * so 10 pass and 11 don't.
 */
const tickers = (count: number) => Array(count).fill('AAPL').join('%2C');

// A row without a refusal must pass. `URL` drops the default port 443, while 8443 stays and is
// refused. A bare "?" or "#" leaves `search` and `hash` empty, so those rows pass only if the rule
// looks at the whole address. The long stock query has 2 + 511 = 513 characters, one over the
// limit. The order of parameters matters for quotes, but not for the calendar.
test.each<[address: string, refusal?: string, method?: string]>([
  ['https://api.vevozudu.example/api/Order/place', undefined, 'POST'],
  ['https://www.vevozudu.example:443/'],
  ['http://127.0.0.1:8765/status', computer],
  ['https://127.0.0.1/', computer],
  ['http://api.vevozudu.example/api', computer],
  ['https://api.vevozudu.example:8443/api', computer],
  ['https://trader@api.vevozudu.example/api', computer],
  ['https://other.api.vevozudu.example/api', computer],
  ['https://api.benzinga.com/news', computer],
  ['https://fred.stlouisfed.org/', 'Méthode réseau non prise en charge.', 'TRACE'],
  ['https://elite.finviz.com/export/news?v=1'],
  ['https://elite.finviz.com/export/news#top', elite],
  ['https://elite.finviz.com/export/news', elite, 'POST'],
  ['https://elite.finviz.com/screener', elite],
  [`${pages}/news`],
  [`${pages}/news?`, open],
  [`${pages}/news#`, open],
  [`${pages}/other`, open],
  [`${pages}/calendar/earnings`],
  [`${pages}/calendar/earnings?page=2&dateFrom=2026-03-06&page=`],
  [`${pages}/calendar/earnings?page=two`, open],
  [`${pages}/stock?t=BRK.B&ta=1%2c2`],
  [`${pages}/stock?t=A%20B`, open],
  [`${pages}/stock?t=${'A'.repeat(511)}`, open],
  [`${pages}/api/quote?ticker=NQ&instrument=futures&timeframe=i5`],
  [`${pages}/api/quote?instrument=futures&ticker=NQ&timeframe=i5`, open],
  [`${pages}/api/quote?ticker=nq&instrument=futures&timeframe=i5`, open],
  [`${pages}/api/futures_all?timeframe=0`],
  [`${pages}/screener/stocks?v=111&t=${tickers(10)}`],
  [`${pages}/screener/stocks?v=111&t=${tickers(11)}`, open],
])('%s', (address, refusal, method = 'GET') => {
  const check = () => checkRequest(new URL(address), method);
  if (refusal) expect(check).toThrow(new TypeError(refusal));
  else check();
});

// The limit counts UTF-8 bytes, not characters: 250 times "é" makes exactly 500, and one more "a"
// makes 501. A third parameter is refused even when the other two are right.
test.each([
  ['q=price&langpair=en%7Cfr', true],
  [`langpair=en%7Cfr&q=${'é'.repeat(250)}`, true],
  [`langpair=en%7Cfr&q=${'é'.repeat(250)}a`, false],
  ['langpair=en%7Cfr&q=', false],
  ['langpair=en%7Cde&q=price', false],
  ['langpair=en%7Cfr&q=price&key=1', false],
])('translation %s', (query, sound) => {
  const check = () => checkTranslation(new URL(`https://api.mymemory.translated.net/get?${query}`), 'GET');
  if (sound) check();
  else expect(check).toThrow('Requête de traduction non valide.');
});

test('headers that would tell who asks, or that the native part sets, are not sent', () => {
  // `Headers` lowercases the names. "Security" stays because the rule drops names that begin with
  // "sec-", hyphen included.
  const headers = new Headers({
    Accept: 'text/html',
    Cookie: 'a=1',
    'Sec-Fetch-Mode': 'cors',
    'Proxy-X': '1',
    Security: 'kept',
  });
  expect(bridgedHeaders(headers)).toEqual({ accept: 'text/html', security: 'kept' });
  expect(() => checkHeaders(new URL(`${pages}/news`), new Headers({ Authorization: 'x' }))).toThrow(
    'En-tête public Finviz non autorisé.',
  );
});
