/*
 * Pins down how a trader's access and a screener export are read, from the token or link to the
 * finished rows. Most cases call the readers directly with text; the sign-in case runs the whole
 * download with a fetcher that answers by itself, so no request leaves the machine. The tests
 * share only the token and the link builder.
 */
import { expect, test } from 'vitest';
import { finvizApiToken, finvizFundamentalAccess, screenerRequest } from './access';
import { finvizAddress } from './address';
import { finvizQuantity } from './csv';
import { fetchFinvizScreener, finvizRatio, parseFinvizCsv } from './screener';

const token = 'abcdef-012345';
const link = (query: string, path = '/export.ashx') => `${finvizAddress('finvizElite', path)}?${query}`;

// A link counts only with a single `auth`, no repeated filter, an export path and a Finviz host; a
// bare token may have spaces around it, but eleven characters are too few.
test.each([
  [` ${token} `, token],
  [token.slice(0, 11), undefined],
  [link(`v=111&auth=${token}`), token],
  [link(`auth=${token}&auth=${token}`), undefined],
  [link(`type=etf&auth=${token}`), undefined],
  [link(`f=a&f=b&auth=${token}`), undefined],
  [link(`auth=${token}`, '/login'), undefined],
  [`https://other.example/export?auth=${token}`, undefined],
])('the access %s holds the token %s', (access, expected) => {
  expect(finvizApiToken(access)).toBe(expected);
});

test('a link keeps what the trader chose, and a bare token asks for the whole market', () => {
  const { address, scope } = screenerRequest(link(`o=-pe&f=idx_ndx&f2=x&auth=${token}`))!;
  const query = new URL(address).searchParams;
  expect(new URL(address).pathname).toBe('/export/screener');
  expect([...query.keys()]).toEqual(['f', 'o', 'v', 'c', 'type', 'auth']);
  expect(scope).toBe('screen');
  expect(screenerRequest(link(`f=&o=-pe&auth=${token}`))!.scope).toBe('market');
  expect(screenerRequest(token)!.scope).toBe('market');
  expect(finvizFundamentalAccess(token, { nasdaq: true })).toContain('type=stocks&v=152&f=idx_ndx&c=1%2C2');
});

test.each([
  ['1,234', 1234],
  ['2.5B', 2.5e9],
  ['\u22121.5k', -1500],
  ['$12', 12],
  ['12,34', undefined],
  ['-', undefined],
])('the quantity %s is %s', (text, value) => {
  expect(finvizQuantity(text)).toBe(value);
});

// The bare market cap 3,900,000 is in millions and gives 3.9e12, while employees stay 164,000. The
// first AAPL row wins, the short MSFT row is dropped, and EMPTY goes because a detail alone
// doesn't make a row.
test('an export is read as far as it makes sense', () => {
  const csv = [
    '\uFEFFTicker,Company,Market Cap,P/E,ROE,Short Float,Float,Employees,Optionable,EPS',
    'aapl,"Apple, ""Inc""","3,900,000",31.2,145.6%,0.8%,85.3%,"164,000",Yes,\u22120.5',
    'AAPL,Twice,1,1,1%,1%,1%,1,No,1',
    'MSFT,Short row,1',
    '',
    'BRK.B,,2.5B,-,12.5,-,152.5,-,-,-',
    'EMPTY,Nothing,-,-,-,-,-,-,Yes,-',
  ].join('\r\n');
  expect(parseFinvizCsv(csv, 1000)).toEqual({
    source: 'finviz',
    scope: 'import',
    fetchedAt: 1000,
    rows: [
      {
        symbol: 'AAPL',
        company: 'Apple, "Inc"',
        sector: '',
        industry: '',
        ratios: { pe: 31.2, roe: 145.6, floatOutstandingPct: 85.3 },
        values: { marketCap: 3.9e12, shortFloat: 0.8, employees: 164_000, eps: -0.5 },
        details: { optionable: 'Yes' },
      },
      {
        symbol: 'BRK.B',
        company: 'BRK.B',
        sector: '',
        industry: '',
        ratios: { roe: 12.5, floatOutstandingPct: 152.5 },
        values: { marketCap: 2.5e9, float: 152.5e6 },
      },
    ],
  });
  expect(finvizRatio('Gross Margin', '44.1%')).toEqual(['grossMargin', 44.1]);
});

test.each([
  ['Ticker,Country\nAAPL,USA', 'L’export Finviz doit inclure Ticker'],
  ['Ticker,P/E\nAAPL,-', 'Aucun titre'],
  ['Ticker,P/E\n"AAPL,1', 'incomplet'],
  [' ', 'vide'],
])('the export %j is refused', (csv, message) => {
  expect(() => parseFinvizCsv(csv)).toThrow(message);
});

// The page comes with status 200, so only its content gives it away. The access `short` fails
// earlier, before the fetcher is called.
test('a sign-in page in place of the export means that the access is refused', async () => {
  const fetcher = async () => new Response(' <html>Login</html>');
  await expect(fetchFinvizScreener(token, { fetcher })).rejects.toMatchObject({ kind: 'rights' });
  await expect(fetchFinvizScreener('short', { fetcher })).rejects.toMatchObject({ kind: 'rights' });
});

// One AAPL row and 19,999 malformed ones make exactly 20,000, which still passes; one more is
// refused, though only one row is usable.
test('the limit of rows counts the malformed ones too', () => {
  const read = (malformed: number) => parseFinvizCsv(`Ticker,P/E\nAAPL,30${'\nX'.repeat(malformed)}`);
  expect(read(19_999).rows).toHaveLength(1);
  expect(() => read(20_000)).toThrow('L’export Finviz doit inclure');
});
