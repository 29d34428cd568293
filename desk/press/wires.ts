import { hour } from '../../src/market-time/time/clock';
import { storyLink } from './feeds';
import { type Press, standing } from './press';

const iso = (time: number) => new Date(time).toISOString();

/** AP's feed: what has changed since the place that its last `next_page` named. */
export function apAnswer(press: Press, address: URL, now: number): object {
  const since = Number(address.searchParams.get('seq'));
  const items = press
    .carried('ap', now - 12 * hour)
    // Its times are whole seconds, so the last second is told again.
    .filter(({ changedAt }) => changedAt >= since - 1000)
    .slice(0, 50)
    .map(({ id, title, at, changedAt, revision, isWithdrawn }) => ({
      item: {
        altids: { itemid: id },
        type: 'text',
        headline: title,
        version: revision ? 1 : 0,
        firstcreated: iso(at),
        versioncreated: iso(changedAt),
        pubstatus: isWithdrawn ? 'canceled' : 'usable',
      },
    }));
  return { data: { items, next_page: `${address.origin}${address.pathname}?seq=${now}` } };
}

/** AFP's search, in French. */
export function afpAnswer(press: Press, _: URL, now: number): object {
  const docs = press
    .carried('afp', now - 12 * hour)
    .filter(({ french, major }) => french && !major)
    .slice(0, 50)
    .map(({ id, french, at, revision, isWithdrawn }) => ({
      uno: `newsml.${id}`,
      title: [french],
      published: iso(at).replace('.000Z', '+0000'),
      status: isWithdrawn ? 'Canceled' : 'Usable',
      revision: revision ? 2 : 1,
    }));
  return { response: { docs } };
}

/** Dow Jones's search. */
export function dowJonesAnswer(press: Press, _: URL, now: number): object {
  const data = standing(press.carried('dowjones', now - 12 * hour))
    .slice(0, 50)
    .map(report => ({
      id: report.id,
      attributes: {
        title: report.title,
        publication_date: iso(report.at),
        link: storyLink('www.wsj.com', report),
      },
    }));
  return { data };
}

/** A Postman collection with a sign-in, which the workstation must leave alone, and the search of the desk. */
export function dowJonesCollection(origin: string): object {
  const raw = (body: object) => ({ mode: 'raw', raw: JSON.stringify(body) });
  const signIn = {
    method: 'POST',
    url: `${origin}/press/dowjones/oauth2/token`,
    body: raw({ password: '{{password}}' }),
  };
  const search = {
    method: 'POST',
    url: { raw: `${origin}/press/dowjones/content/realtime/search` },
    header: [{ key: 'Accept', value: 'application/json' }],
    body: raw({ limit: 50 }),
  };
  return {
    item: [
      { name: 'Sign in', request: signIn },
      { name: 'Content', item: [{ name: 'Search', request: search }] },
    ],
  };
}
