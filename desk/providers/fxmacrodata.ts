/*
 * Simulates a macro data service: lists of published values and forecasts, a calendar, press
 * releases, a change list and a live event stream. Requests pass the fault step and the key check
 * before they reach the stream or `answer`, which chooses a dataset by path. The data is derived
 * from the shared releases and the played clock, so a value appears when its publication time is
 * reached. Ids are built from the release itself, which lets callers match rows across the
 * endpoints and resume the stream after a break.
 */
import { createHash } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { calendarDay } from '../../src/market-time/time/clock';
import { spoil } from '../spoil';
import type { ServiceWorld } from '../world';
import { publishedSeries, type Release, releasesBetween, releasesOf, type Series } from './releases';

/** Keys shorter than this are wrong ones: everything else is the trader's. */
const shortestKey = 8;
const minute = 60_000;
/**
 * Counted in real time, unlike the publications, which follow the played clock.
 */
const heartbeat = 10_000;
/**
 * How far back a caller with a key can read.
 */
const beginning = Date.UTC(2024, 0, 1);

const centralBanks: Record<string, string> = {
  USD: 'Federal Central Bank',
  CAD: 'Central Bank of Canada',
  EUR: 'Euro Central Bank',
  JPY: 'Central Bank of Japan',
};

const utcDay = (time: number) => new Date(time).toISOString().slice(0, 10);
/**
 * Derived from the release alone, so calendar, observation and forecast of one publication carry
 * the same id.
 */
const idOf = ({ series, period }: Release) =>
  `${series.currency}-${series.indicator}-${period}`.toLowerCase();
const seriesId = ({ currency, indicator }: Series) => `${currency}.${indicator}`.toUpperCase();

/** One scheduled publication as the calendar lists it. */
const calendarRow = (release: Release) => ({
  release: release.series.indicator,
  name: release.series.title,
  event_type: 'release',
  calendar_event_id: idOf(release),
  announcement_datetime: release.time / 1000,
  announcement_date: utcDay(release.time),
  time_announced: true,
  release_time_status: 'confirmed',
  event_importance: release.series.impact.toLowerCase(),
  source: `${release.series.currency} Statistics Office`,
  source_url: 'https://statistics.example/releases',
  value_unit: release.series.unit,
  reference_period: release.period,
  domain: 'announcements',
});

/** One published observation. */
const announcementRow = (release: Release) => ({
  date: release.period,
  val: release.actual,
  previous: release.previous,
  previous_value: release.previous,
  announcement_datetime: release.time / 1000,
  announcement_id: idOf(release),
  observation_id: `${idOf(release)}-first`,
  publication_time_status: 'confirmed',
  publication_time_precision: 'minute',
  collected_at_iso: new Date(release.time).toISOString(),
  vintage_status: 'source_vintage',
  is_first_release: true,
});

/** What was expected of one publication, said the day before. */
function predictionGroup(release: Release, classes: string[]) {
  const { series, time, period, consensus, previous } = release;
  // The nowcast simply repeats the previous value. A class that isn't listed here is filtered out
  // below, which leaves the group in place with an empty list of predictions.
  const values: Record<string, number> = { compiled_consensus: consensus, model_nowcast: previous };
  return {
    announcement_id: idOf(release),
    currency: series.currency,
    indicator: series.indicator,
    date: period,
    announcement_datetime: time / 1000,
    selected_series_id: seriesId(series),
    observation_id: `${idOf(release)}-first`,
    predictions: classes
      .filter(name => name in values)
      .map(name => ({
        prediction_class: name,
        is_pre_release: true,
        event_compatible: true,
        announcement_mapping_verified: true,
        predicted_value: values[name],
        provenance: { reconstructed_with_later_data: false },
        generated_at: (time - calendarDay) / 1000,
        publication_precision: 'minute',
        target_period: period,
        unit: series.unit,
        prediction_source: 'panel',
        prediction_source_label: 'Forecaster panel',
      })),
  };
}

/** One page of a list, with what the service says about the others. */
function page(rows: object[], query: URLSearchParams) {
  // With 250 rows and a limit of 100, offsets 0 and 100 report more to come. At 200 the end would
  // be 300, so `has_more` is false and `next_offset` null. The total counts all rows that passed
  // the filters, not those of this page.
  const limit = Number(query.get('limit') ?? 100);
  const offset = Number(query.get('offset') ?? 0);
  const more = offset + limit < rows.length;
  return {
    data: rows.slice(offset, offset + limit),
    pagination: {
      offset,
      has_more: more,
      next_offset: more ? offset + limit : null,
      total_count: rows.length,
    },
  };
}

/** The simulated macro data service: calendar, published values, forecasts, press releases and the event stream. */
export function createFxMacroData(world: ServiceWorld) {
  const { clock } = world;

  function dataset(path: string, query: URLSearchParams, hasKey: boolean) {
    // A path that doesn't match leaves all parts undefined, so no series is found and the caller
    // gets a 404. The currency may be in either case, but the indicator has to match exactly.
    const [, kind, currency, indicator] =
      path.match(/^\/v1\/(announcements|predictions)\/(\w+)\/(\w+)$/) ?? [];
    const series = publishedSeries.find(
      one => one.currency === currency?.toUpperCase() && one.indicator === indicator,
    );
    if (!series) return undefined;
    const now = clock.now();
    // Without a key, history is cut to the last 90 days, and `freemium_window` in the result says
    // so.
    const oldest = hasKey ? beginning : now - 90 * calendarDay;
    // Dates are compared as text, which works because year, month and day come in that order. The
    // defaults sort below and above any date. It is the reference period that is compared, not the
    // day of publication.
    const [from, to] = [query.get('start_date') ?? '', query.get('end_date') ?? '9999'];
    // Forecasts reach a week ahead, while observations stop at the present moment, so no value is
    // given before its time. The final reverse turns the list round, and paging then works on that
    // order.
    const releases = releasesOf(series, oldest, kind === 'predictions' ? now + 7 * calendarDay : now)
      .filter(({ period }) => period >= from && period <= to)
      .reverse();
    const wanted = query.get('prediction_class');
    const classes = wanted ? [wanted] : ['compiled_consensus', 'model_nowcast'];
    const rows = releases.map(release =>
      kind === 'predictions' ? predictionGroup(release, classes) : announcementRow(release),
    );
    return {
      currency: series.currency,
      indicator: series.indicator,
      name: series.title,
      value_metadata: { source_unit: series.unit, normalization_applied: true },
      selected_series_id: seriesId(series),
      selected_series: { series_id: seriesId(series), period_aggregation: series.rhythm },
      dataset_version: '1',
      source: `${series.currency} Statistics Office`,
      source_url: 'https://statistics.example/releases',
      data_quality: { is_stale: false },
      freemium_window: { applied: !hasKey },
      ...page(rows, query),
    };
  }

  function dataCatalogue(currency: string) {
    const series = publishedSeries.filter(one => one.currency === currency);
    // A currency without series gives an empty catalogue with status 200, not a 404. An ending
    // such as " m/m" is cut from the name, and the options are those of the three frequencies that
    // the unit's text mentions.
    return {
      catalogue: Object.fromEntries(
        series.map(({ indicator, title, unit, rhythm }) => [
          indicator,
          {
            name: title.replace(/ [mqy]\/[mqy]$/, ''),
            unit,
            frequency: rhythm,
            coverage: { available: true, freshness_quality: 'fresh' },
            supported_options: {
              frequency: ['yoy', 'qoq', 'mom'].filter(one => unit.toLowerCase().includes(one)),
            },
          },
        ]),
      ),
    };
  }

  function calendar(currency: string, query: URLSearchParams) {
    const now = clock.now();
    const from = Date.parse(query.get('start_date') ?? utcDay(now));
    // The end date counts in full, up to its last millisecond. By default the calendar therefore
    // covers today and the 14 dates after it.
    const to = Date.parse(query.get('end_date') ?? utcDay(now + 14 * calendarDay)) + calendarDay - 1;
    const rows = releasesBetween(from, to).filter(({ series }) => series.currency === currency);
    return { currency, data: rows.map(calendarRow) };
  }

  function pressReleases(currency: string) {
    const bank = centralBanks[currency];
    // Midnight UTC of the played day. Each item is placed at 07:00 UTC today, two days ago and
    // five days ago.
    const today = clock.now() - (clock.now() % calendarDay);
    const days = [0, 2, 5].map(ago => today - ago * calendarDay + 7 * 60 * minute);
    // Before 07:00 UTC today's item is still ahead and is left out, so there are two items instead
    // of three.
    return {
      currency,
      source: bank,
      data: days
        .filter(time => time <= clock.now())
        .map(time => ({
          title: `${bank}: remarks on the economic outlook`,
          url: `https://centralbank.example/${currency.toLowerCase()}/${utcDay(time)}`,
          date: new Date(time).toISOString(),
        })),
    };
  }

  /** Publications after a time, with the place from where the next question goes on. */
  function changes(query: URLSearchParams) {
    const since = query.get('since') ?? '';
    // Takes either a cursor that `changes` gave out earlier, "t" followed by milliseconds, or a
    // date text for the first question.
    const after = since.startsWith('t') ? Number(since.slice(1)) : Date.parse(since);
    const currencies = (query.get('currencies') ?? '').toUpperCase().split(',');
    // Starts one millisecond later, so the publication on which the cursor stands isn't told
    // again.
    const found = releasesBetween(after + 1, clock.now()).filter(({ series }) =>
      currencies.includes(series.currency),
    );
    // The cursor moves to the last row handed out. If nothing was found it stays where it was, so
    // a caller can go on asking with what it gets back.
    return {
      data: found.slice(0, 100).map(announce),
      next_cursor: `t${found.slice(0, 100).at(-1)?.time ?? after}`,
      has_more: found.length > 100,
    };
  }

  // The time after the "@" isn't decoration: `stream` reads it back from the caller's last event
  // id.
  const announce = (release: Release) => ({
    event_id: `${idOf(release)}@${release.time}`,
    currency: release.series.currency,
    indicator: release.series.indicator,
    timestamp: release.time / 1000,
  });

  /** Tells of each publication as it happens, beginning after the last one that the caller confirmed. */
  function stream(request: IncomingMessage, response: ServerResponse, query: URLSearchParams): void {
    const currencies = (query.get('currencies') ?? '').toUpperCase().split(',');
    let told = Number(String(request.headers['last-event-id'] ?? '').split('@')[1]) || clock.now();
    let beat = Date.now();
    response.writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' });
    // Lines that begin with a colon are comments in an event stream: they keep the connection busy
    // without raising an event.
    response.write(': welcome\n\n');
    // Looks every 250 real milliseconds at the played time gone by since the last look. At speed
    // 60 that is 15 seconds, so one round may tell of several publications.
    const timer = setInterval(() => {
      const now = clock.now();
      for (const release of releasesBetween(told + 1, now)) {
        if (!currencies.includes(release.series.currency)) continue;
        const row = announce(release);
        response.write(`event: announcement\nid: ${row.event_id}\ndata: ${JSON.stringify(row)}\n\n`);
      }
      // Moves on even when no publication matched, so that the spans join without overlap and no
      // release is told twice on one connection.
      told = now;
      if (Date.now() - beat < heartbeat) return;
      beat = Date.now();
      response.write(': heartbeat\n\n');
    }, 250);
    // Without this the timer would run on and keep writing after the caller has gone.
    response.on('close', () => clearInterval(timer));
  }

  function answer(path: string, query: URLSearchParams, hasKey: boolean): object | undefined {
    const [, kind, place] = path.match(/^\/v1\/([\w-]+)\/?(\w*)/) ?? [];
    const currency = place?.toUpperCase();
    // Compared as a whole path and before the rest, because `dataset` would find no series under
    // it and answer with a 404.
    if (path === '/v1/announcements/changes') return changes(query);
    if (kind === 'data_catalogue') return dataCatalogue(currency);
    if (kind === 'calendar') return calendar(currency, query);
    if (kind === 'press-releases') return currency in centralBanks ? pressReleases(currency) : undefined;
    // Other kinds are left to `dataset`, which checks the full path itself. What follows is the
    // general catalogue, which lists the USD series on a single page.
    if (kind !== 'catalogue') return dataset(path, query, hasKey);
    const results = publishedSeries
      .filter(series => series.currency === 'USD')
      .map(({ indicator, title }) => ({
        id: indicator,
        name: title,
        data_type: 'Release Calendar',
        currency: 'USD',
      }));
    return { results, total: results.length, pages: 1, page: 1, revision: '1' };
  }

  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    const send = (status: number, body: string, headers = {}) => {
      response.writeHead(status, {
        'Content-Type': 'application/json',
        'Cache-Control': 'no-store',
        ...headers,
      });
      response.end(body);
    };
    // The stream has a fault name of its own, so it can be disturbed while the other answers go on
    // working, and the other way round.
    const isStream = path === '/v1/stream/events';
    if (await spoil(world, isStream ? '/fxmacrodata/stream' : '/fxmacrodata', response)) return;
    const { searchParams: query } = new URL(request.url!, 'http://desk');
    const key = String(request.headers['x-api-key'] ?? '');
    // Without a key, the USD paths and the catalogue are open. A key that is sent but too short is
    // refused there too, and the stream needs a key since its path names no currency.
    const isPublic = !key && /\/usd\b|\/v1\/catalogue/.test(path);
    if (!isPublic && key.length < shortestKey) return send(401, '{"error":"Invalid API key."}');
    if (isStream) return stream(request, response, query);

    // Whoever gets here without being public has passed the key check, so `!isPublic` stands for
    // having a key.
    const found = answer(path, query, !isPublic);
    if (!found) return send(404, '{"error":"Not found."}');
    const body = JSON.stringify(found);
    // The tag is a hash of the body, so it changes exactly when the content does. A caller that
    // sends it back gets an empty 304 until, for example, a new release comes out.
    const tag = `"${createHash('sha1').update(body).digest('base64url')}"`;
    if (request.headers['if-none-match'] === tag) return send(304, '', { ETag: tag });
    send(200, body, { ETag: tag });
  };
}
