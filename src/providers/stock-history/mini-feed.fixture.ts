/*
 * Runs a mini chart feed inside the test process, with no network or browser. The stubbed fetch
 * notes each address, then lets the test's own answer go first, and otherwise hands the request to
 * the simulated Finviz or to the in-process relays, which share one world. The clock, the session
 * storage and the permissions are replaced before the feed is created, and all of it is undone
 * when the test finishes.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { onTestFinished, vi } from 'vitest';
import { SteeredTape } from '../../../desk/broker/steered-tape';
import { newYorkTime } from '../../../desk/clock';
import { createFinviz } from '../../../desk/providers/finviz';
import { connectRelaysInProcess } from '../../../desk/relays/in-process';
import { createWorld, type ServiceWorld } from '../../../desk/world';
import { createMiniChartFeed } from '../../feeds/mini/feed';
import type { MiniChartFeedOptions, MiniChartProviders } from '../../feeds/mini/types';
import { ibkrPorts, ibkrRelaySessionKey } from '../../feeds/relays/relay-http';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { finvizSiteOf } from '../finviz/address';
import { finvizRequestBudget } from '../finviz/request-budget';
import { finvizAccessKey } from '../finviz/settings';
import { miniChartProviders } from './mini-providers';

/**
 * Shared by the worlds of all feeds that a test file opens.
 */
const tape = new SteeredTape();

/**
 * Calls the Finviz handler directly with a minimal response object that keeps only the status and
 * the body. Headers that the handler sets are dropped, and every answer carries a Retry-After of
 * 20.
 */
async function askFinviz(world: ServiceWorld, address: string): Promise<Response> {
  const site = finvizSiteOf(address) === 'finviz' ? '/finviz' : '/finviz-elite';
  const answer = { status: 200, body: '' };
  const response = {
    setHeader() {},
    writeHead: (status: number) => (answer.status = status),
    end: (body: string) => (answer.body = body),
  };
  const request = { url: address } as IncomingMessage;
  await createFinviz(world, site)(request, response as unknown as ServerResponse, new URL(address).pathname);
  return new Response(answer.body, { status: answer.status, headers: { 'Retry-After': '20' } });
}

interface Setting extends Partial<MiniChartFeedOptions> {
  at?: string;
  access?: string;
  permitted?: boolean;
  eodHistory?: MiniChartProviders['eodHistory'];
}

/** The feed of the mini charts in the simulated world, on a clock that the test moves. */
export function openMiniFeed(setting: Setting = {}) {
  const { at = '2026-03-06T10:32', access, permitted = true, eodHistory, ...options } = setting;
  vi.useFakeTimers({ now: newYorkTime(at) });
  const world = createWorld({ at, tape, news: false });
  const relays = connectRelaysInProcess(world);
  // Read anew at each call, because the relay's code can change during a test while the session
  // keeps the one stored at opening.
  const code = () => relays.state.running.get(ibkrPorts.main)!.code;
  const session = createMemoryArea({
    [ibkrRelaySessionKey]: code(),
    ...(access && { [finvizAccessKey]: access }),
  });
  // The memory area's own event passes just the changes here, so the area name that Chrome adds as
  // second argument is supplied.
  const onChanged = {
    addListener: (listener: (changes: object, area: string) => void) =>
      session.onChanged.addListener(changes => listener(changes, 'session')),
    removeListener() {},
  };
  const rights = { permitted };
  const permissions = {
    contains: async () => rights.permitted,
    // Asking grants the right for good: later calls of contains then resolve to true.
    request: async () => (rights.permitted = true),
  };
  vi.stubGlobal('chrome', { storage: { session, onChanged }, permissions });
  // The turns of Elite requests take real time, which this clock doesn't wait for.
  vi.spyOn(finvizRequestBudget, 'acquire').mockResolvedValue(undefined);
  vi.spyOn(finvizRequestBudget, 'defer').mockResolvedValue(undefined);

  const asked: URL[] = [];
  // Undefined lets a request through to the simulated services; a Response takes their place.
  // Tests reassign this while the feed runs.
  const outside = { answer: (_: URL): Response | undefined => undefined };
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    asked.push(new URL(address));
    const special = outside.answer(new URL(address));
    return special ?? (finvizSiteOf(address) ? askFinviz(world, address) : relays.fetch(address, init));
  });

  const changed = vi.fn();
  const providers = miniChartProviders(eodHistory ?? (async () => undefined));
  const feed = createMiniChartFeed(changed, { useIB: true, providers, ...options });
  // The feed is disposed of while its timers and globals are still the fake ones.
  onTestFinished(() => {
    feed.dispose();
    vi.useRealTimers();
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  });
  return {
    feed,
    changed,
    asked,
    outside,
    session,
    code,
    faults: world.faults,
    wait: (ms: number) => vi.advanceTimersByTimeAsync(ms),
    paths: (path: string) => asked.filter(({ pathname }) => pathname === path),
    // Every symbol gets the same unit and bar count. Without a time the feed gets NaN and stays
    // live; a time makes it a replay.
    show(symbols: string[], { minutes = 5, count = 60, time = Number.NaN, extendedHours = true } = {}) {
      const each = (value: number) => new Map(symbols.map(symbol => [symbol, value]));
      feed.use(each(minutes), time, each(count), { extendedHours });
    },
  };
}
