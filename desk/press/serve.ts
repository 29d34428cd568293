/*
 * Routes news requests to the pages, the translator, the wires and the public feeds, all of which
 * read the one press of the world. The order of the branches matters: the request log and the
 * collection answer before anything is noted, and whatever no earlier branch takes is tried as a
 * feed. Faults are applied inside the branches, so the pages are not touched by them.
 */
import { calendarDay } from '../../src/market-time/time/clock';
import { spoil } from '../spoil';
import type { Service } from '../stand-ins';
import type { ServiceWorld } from '../world';
import { publicFeed } from './feeds';
import { subscriberPage, widgetPage } from './pages';
import { afpAnswer, apAnswer, dowJonesAnswer, dowJonesCollection } from './wires';

const wires = { ap: apAnswer, afp: afpAnswer, dowjones: dowJonesAnswer };

/** A key shorter than this, or one that calls itself wrong, is refused: everything else is the trader's. */
export const isKeyAccepted = (key: string): boolean => key.length >= 8 && !/wrong/i.test(key);

/** The sources of news that answer requests: public feeds, wires, pages and the translator. */
export function createPressService(world: ServiceWorld): Service {
  const { press, clock, faults } = world;

  /** It knows the French of the press's own titles; any other text comes back as it is. */
  function translate(title: string): object {
    const now = clock.now();
    // Outlets spell a title differently, in capitals or with a final point. Without case and
    // punctuation, "Oil up 3%." and "OIL UP 3%" both become "oilup3" and find the same story.
    const words = (text: string) => text.toLowerCase().replace(/\W/g, '');
    const story = press.between(now - 2 * calendarDay, now).find(one => words(one.title) === words(title));
    return {
      responseStatus: 200,
      quotaFinished: false,
      responseData: { translatedText: story?.french ?? title },
    };
  }

  return async (request, response, path) => {
    const address = new URL(request.url!, `http://${request.headers.host}`);
    const send = (body: string | object, type = 'application/json', status = 200, headers = {}) => {
      response.writeHead(status, {
        'Content-Type': `${type}; charset=utf-8`,
        'Cache-Control': 'no-store',
        ...headers,
      });
      response.end(typeof body === 'string' ? body : JSON.stringify(body));
    };
    if (path === '/requests') return send(press.requests);
    if (path === '/dow-jones-simule.json')
      return send(dowJonesCollection(address.origin), undefined, 200, {
        'Content-Disposition': 'attachment',
      });
    // Placed after the log's own branch, so that reading the log does not add to it.
    press.note(request.url!);
    // Set ahead of the branches, so that it also goes out with the errors and redirects sent
    // below.
    response.setHeader('Access-Control-Allow-Origin', '*');
    if (path === '/cnbc/pro/') return send(subscriberPage(press, clock), 'text/html');
    if (path.startsWith('/widget/')) return send(widgetPage(press, clock.now()), 'text/html');

    const name = path.split('/')[1];
    if (name === 'translate' || name in wires) {
      if (await spoil(world, `/press/${name}`, response)) return;
      // Checked before the key, so a caller with a bad key also gets 429 while the quota is spent.
      if (faults.press.quota)
        return send({ error: 'Too many requests.' }, undefined, 429, { 'Retry-After': '120' });
      if (name === 'translate') return send(translate(address.searchParams.get('q') ?? ''));
      const key =
        name === 'ap' ? request.headers['x-api-key'] : request.headers.authorization?.replace(/^Bearer /, '');
      if (!isKeyAccepted(String(key ?? ''))) return send({ error: 'Invalid key.' }, undefined, 401);
      return send(wires[name as keyof typeof wires](press, address, clock.now()));
    }

    // The feed is looked up before the faults apply, so an unknown address gets 404 whichever feed
    // fault is on.
    const feed = publicFeed(press, request.url!, clock.now());
    if (!feed) return send({ error: 'Not found.' }, undefined, 404);
    if (await spoil(world, '/press/feeds', response)) return;
    if (faults.press.feeds === 'redirect') return send('', 'text/html', 302, { Location: '/press/widget/' });
    if (faults.press.feeds === 'html') return send('<html><body>Maintenance</body></html>', 'text/html');
    // Sends the first 80 characters and never ends the response, which leaves the reader waiting
    // on an open connection.
    if (faults.press.feeds === 'stall') return void response.write(feed.slice(0, 80));
    send(feed, 'application/xml');
  };
}
