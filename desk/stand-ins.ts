/*
 * Lists the simulated services as data: a path, a factory and the names of its faults. The desk's
 * server calls each factory with the one shared world, puts the results in its own list in this
 * order, and gives a request to the first entry whose base matches. Order therefore matters where
 * one base lies inside another: `/providers/eodhd` must stand before `/providers`, which would
 * otherwise take its requests. Bases match by whole segments, so `/finviz` doesn't catch
 * `/finviz-elite/x`, and those two may stand either way round.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createEodhd } from './eodhd/serve';
import { createPressService } from './press/serve';
import { createAlphaVantage } from './providers/alpha-vantage';
import { createAlpaca, createSec, createSlickcharts } from './providers/company-services';
import { createFinviz } from './providers/finviz';
import { createForexFactory } from './providers/forex-factory';
import { createFxMacroData } from './providers/fxmacrodata';
import { createProviders } from './providers/providers';
import { createSmsService } from './providers/sms';
import { createFred } from './providers/us-series';
import { createRelays } from './relays/serve';
import { createReleases } from './releases/serve';
import { createBrokerConsole } from './vevozudu/console';
import { createSite } from './vevozudu/site/site';
import { serveVevozudu } from './vevozudu/vevozudu';
import type { ServiceWorld } from './world';

/** Answers a request; `path` is what follows the service's own. */
export type Service = (
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
) => Promise<void> | void;

/** One simulated service of the outside world. */
export interface StandIn {
  /** The path below which it answers. */
  base: string;
  /**
   * Runs once for each desk, before its server listens; the service it returns then answers every
   * request below `base`, so what is set up here lasts between requests. That service gets the
   * path without base or query: `/sms/Messages.json?a=1` arrives as `/Messages.json`, a bare
   * `/sms` as an empty text. The query has to be read from `request.url`.
   */
  create(world: ServiceWorld): Service;
  /** The names by which the faults of answers know it, offered at `/desk`; its base without them. */
  faultPaths?: readonly string[];
}

/** Every simulated service. */
export const standIns: readonly StandIn[] = [
  {
    base: '/api',
    // The handler takes the world with each request, so this closure only keeps it at hand. Its
    // result is passed on because the server awaits it: a rejected promise that was dropped here
    // would miss the server's catch, which ends the response, with a 500 if no headers are sent
    // yet.
    create: world => (request, response, path) => serveVevozudu(world, request, response, path),
    faultPaths: [
      '/Auth/loginKey',
      '/Auth/validate',
      '/Account/search',
      '/Contract/available',
      '/History/retrieveBars',
      '/Order/place',
      '/Order/modify',
      '/Order/cancel',
      '/Position/closeContract',
      '/Order/searchOpen',
      '/Position/searchOpen',
      '/Trade/search',
    ],
  },
  {
    base: '/relays',
    create: createRelays,
    faultPaths: [
      '/ibkr-chart',
      '/ibkr-history',
      '/ibkr-account',
      '/ibkr-options',
      '/ibkr-wsh',
      '/ibkr-news',
      '/ibkr-news-stream',
      '/ibkr-news-control',
      '/ctrader-chart',
      '/ibkr-order',
      '/ibkr-order:close',
      '/ibkr-order:cancel',
      '/rithmic-snapshot',
      '/rithmic-order',
      '/rithmic-cancel',
      '/rithmic-flat',
      '/rithmic-chart',
      '/rithmic-history',
      '/rithmic-accounts',
    ],
  },
  { base: '/releases', create: createReleases, faultPaths: ['/updates'] },
  { base: '/broker', create: createBrokerConsole, faultPaths: [] },
  { base: '/site', create: createSite, faultPaths: [] },
  { base: '/sms', create: createSmsService, faultPaths: ['/Messages.json'] },
  { base: '/fxmacrodata', create: createFxMacroData, faultPaths: ['/fxmacrodata', '/fxmacrodata/stream'] },
  { base: '/fred', create: createFred },
  { base: '/alphavantage', create: createAlphaVantage },
  { base: '/providers/eodhd', create: createEodhd },
  { base: '/providers', create: createProviders, faultPaths: [] },
  {
    base: '/forexfactory',
    create: createForexFactory,
    faultPaths: ['/ff_calendar_thisweek.json', '/calendar'],
  },
  {
    base: '/press',
    create: createPressService,
    faultPaths: ['/press/feeds', '/press/ap', '/press/afp', '/press/dowjones', '/press/translate'],
  },
  { base: '/sec', create: createSec },
  { base: '/slickcharts', create: createSlickcharts },
  { base: '/alpaca', create: createAlpaca },
  { base: '/finviz', create: world => createFinviz(world, '/finviz') },
  { base: '/finviz-elite', create: world => createFinviz(world, '/finviz-elite') },
];
