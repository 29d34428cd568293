/*
 * Checks how three news wires treat untrusted addresses and rows: AP, Dow Jones and CNBC. The
 * cases feed plain objects to the readers with a fixed `now`, so no network or clock is involved.
 */
import { expect, test } from 'vitest';
import { agencyEndpoint } from './agencies/agencies';
import { agencyPage, withPage } from './agencies/page';
import { sanitizeCnbcHeadlines } from './cnbc/items';
import { importDowJonesRequest } from './dow-jones/collection';
import { dowJonesHeadlines } from './dow-jones/headlines';
import { dowJonesEndpoint, validateBody } from './dow-jones/search';

const now = Date.parse('2026-03-06T15:00:00Z');
const feed = 'https://api.ap.org/media/v/content/feed';

// Each address departs from the accepted feed in one respect: host, port, path, or a query
// parameter that carries a credential. It is tried both as a configured endpoint and as the next
// page named by an answer, since either could lead the key astray.
test.each([
  'https://api.ap.org.example/media/v/content/feed',
  'https://api.ap.org:8443/media/v/content/feed',
  'https://api.ap.org/media/v/content/other',
  `${feed}?API_key=1`,
  `${feed}?x-signature=1`,
])('the key of AP never goes to %s', address => {
  expect(() => agencyEndpoint('AP', address)).toThrow('Utilise uniquement');
  expect(() => agencyPage('AP', { data: { items: [], next_page: address } }, now)).toThrow(
    'Utilise uniquement',
  );
});

test('a page of AP revises, withdraws and skips', () => {
  // The default time has an offset of -05:00, so it is 14:00 UTC, one hour before `now`.
  const row = (itemid: string, more = {}) => ({
    item: { altids: { itemid }, headline: itemid, versioncreated: '2026-03-06T09:00:00-0500', ...more },
  });
  const read = (...items: unknown[]) =>
    agencyPage('AP', { data: { items, next_page: `${feed}?seq=2` } }, now);
  // Only `a` and the withdrawal of `b` should have an effect: the others are null, lack a time
  // zone, lie two minutes ahead, or are a picture.
  const page = read(
    null,
    row('a', { headline: ['New'], version: 2 }),
    row('b', { pubstatus: 'Canceled' }),
    row('zoneless', { versioncreated: '2026-03-06T14:00:00' }),
    row('ahead', { versioncreated: '2026-03-06T15:02:00Z' }),
    row('photo', { type: 'picture' }),
  );
  expect(page.next).toBe(`${feed}?seq=2&in_my_plan=true`);
  // The earlier page holds `a` and `b`; the newer one replaces the first with revision 2 and
  // removes the second. Matching an array also checks its length, so a skipped row that slipped
  // through would fail here.
  expect(withPage(read(row('a'), row('b')).items, page, now)).toMatchObject([
    { id: 'a', headline: 'New', revision: 2, time: now - 3_600_000, licensed: true },
  ]);
});

test('Dow Jones: no secret in an address or a body, and only the search of a collection', () => {
  const url = 'https://api.dowjones.com/content/search';
  expect(() => dowJonesEndpoint(`${url}?access_token=1`)).toThrow('Authorization');
  // The credential's name must be found inside a nested list and despite its capitals.
  expect(() => validateBody('{"a":[{"Client_Secret":1}]}')).toThrow('authentification');
  // A disabled header must not count, hence the default `application/json` below instead of `no`.
  const header = [{ key: 'Accept', value: 'no', disabled: true }];
  // The search sits in a nested folder behind a request to another host, which must be passed
  // over.
  const item = [
    { request: { url: 'https://x.example/token' } },
    { item: [{ request: { url, method: 'get', header } }] },
  ];
  expect(importDowJonesRequest({ item })).toEqual({
    endpoint: url,
    method: 'GET',
    accept: 'application/json',
    body: '{}',
  });
});

test('Dow Jones: the mapping reads an answer, or says that it does not fit', () => {
  const mapping = { rows: 'data', title: 't.0', date: 'd', id: 'id', link: 'l' };
  const d = '2026-03-06T15:00:00Z';
  const data = [
    { t: ['A'], d, l: 'https://www.wsj.com/a' },
    { t: ['B'], d, id: 7, l: 'https://x.example/b' },
  ];
  // Without an id, the time and title form one; the number 7 becomes text, and a link to a foreign
  // host is dropped while its headline stays.
  expect(dowJonesHeadlines({ data }, mapping, now).map(({ id, link }) => [id, link])).toEqual([
    [`${now}:A`, 'https://www.wsj.com/a'],
    ['7', undefined],
  ]);
  expect(() => dowJonesHeadlines({ data }, { ...mapping, date: 'x' }, now)).toThrow('aucun titre récent');
});

test('of a CNBC tab only dated articles of the site count', () => {
  const link = 'https://www.cnbc.com/2026/03/06/a.html';
  // The first link loses its query and fragment and takes its day from the path; the others are no
  // dated article of the site.
  const rows = [
    `${link}?token=1#x`,
    'https://www.cnbc.com/pro/',
    link.replace('cnbc', 'other'),
    'javascript:1',
  ].map(link => ({ headline: 'A title that is long enough', time: now, link }));
  expect(sanitizeCnbcHeadlines(rows, now)).toMatchObject([
    { link, timePrecision: 'day', articleDate: '2026-03-06' },
  ]);
});
