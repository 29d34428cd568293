import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import { createAndroidApp } from './android/app';
import { servePages } from './pages';
import { createAlphaVantage } from './providers/alpha-vantage';
import { createAlpaca, createSec, createSlickcharts } from './providers/company-services';
import { createFinviz } from './providers/finviz';
import { createForexFactory } from './providers/forex-factory';
import { createFxMacroData } from './providers/fxmacrodata';
import { createProviders } from './providers/providers';
import { createSmsService } from './providers/sms';
import { createRelays } from './relays/serve';
import { serveHubs } from './vevozudu/hubs';
import { serveVevozudu } from './vevozudu/vevozudu';
import { createWorld, type ServiceWorld, type WorldOptions } from './world';

export interface DeskOptions extends WorldOptions {
  /** The port of everything, 0 for a free one. */
  port?: number;
  /** Folder of the built pages. */
  pages?: string;
}

/** The running outside world. */
export interface Desk extends Pick<ServiceWorld, 'tape' | 'clock' | 'faults'> {
  url: string;
  close(): Promise<void>;
}

type Service = (request: IncomingMessage, response: ServerResponse, path: string) => Promise<void> | void;

const project = (path: string) => fileURLToPath(new URL(`../${path}`, import.meta.url));

/** The desk's own pages: what a page needs to know at its start, and the switches of the faults. */
function createControl({ clock, faults }: ServiceWorld, run: string): Service {
  return async (request, response, path) => {
    const sendJson = (record: unknown, status = 200) => {
      response.writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
      response.end(JSON.stringify(record));
    };
    if (path === '') {
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
      response.end(await readFile(project('desk/control.html')));
    } else if (path === '/facts') {
      const { version } = JSON.parse(await readFile(project('package.json'), 'utf8'));
      sendJson({ clock: clock.played, version, run });
    } else if (path === '/faults') {
      if (request.method === 'DELETE') faults.clear();
      if (request.method === 'POST') {
        try {
          faults.set(JSON.parse(await text(request)));
        } catch (error) {
          return sendJson({ error: String(error) }, 400);
        }
      }
      const { answers, hubs, android, relays, browser } = faults;
      sendJson({ answers, hubs, android, relays, browser });
    } else sendJson({ error: 'Unknown path.' }, 404);
  };
}

/** Starts the simulated outside world on one port of this machine. */
export async function createDesk(options: DeskOptions = {}): Promise<Desk> {
  const world = createWorld(options);
  const { tape, clock, faults } = world;

  const run = randomUUID();
  // Each service answers below its own path; the pages take the rest.
  const services: [base: string, service: Service][] = [
    ['/api', (request, response, path) => serveVevozudu(world, request, response, path)],
    ['/desk', createControl(world, run)],
    ['/android', createAndroidApp(world, run, options.pages)],
    ['/sms', createSmsService(world)],
    ['/fxmacrodata', createFxMacroData(world)],
    ['/alphavantage', createAlphaVantage(world)],
    ['/providers', createProviders(world)],
    ['/forexfactory', createForexFactory(world)],
    ['/sec', createSec(world)],
    ['/slickcharts', createSlickcharts(world)],
    ['/alpaca', createAlpaca(world)],
    ['/relays', createRelays(world)],
    ['/finviz', createFinviz(world, '/finviz')],
    ['/finviz-elite', createFinviz(world, '/finviz-elite')],
    ['', servePages(options.pages)],
  ];

  const server = createServer(async (request, response) => {
    const { pathname } = new URL(request.url ?? '/', 'http://desk');
    const [base, service] = services.find(([base]) => `${pathname}/`.startsWith(`${base}/`))!;
    try {
      await service(request, response, pathname.slice(base.length));
    } catch (error) {
      console.error(error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    }
  });
  const stopHubs = serveHubs(server, world);

  try {
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(options.port ?? 4173, '127.0.0.1', resolve);
    });
  } catch (error) {
    stopHubs();
    throw error;
  }

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    tape,
    clock,
    faults,
    close() {
      stopHubs();
      const closed = new Promise<void>(resolve => server.close(() => resolve()));
      server.closeAllConnections();
      return closed;
    },
  };
}
