import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createAndroidApp } from './android/app';
import type { SteeredTape } from './broker/steered-tape';
import { createControl } from './control/control';
import { createInstallation, type Furnishing } from './demo/installation';
import { serveEodhdTrades } from './eodhd/trades';
import { servePages } from './pages';
import { serveBenzinga } from './press/benzinga';
import { companies, dayOf } from './providers/finviz-companies';
import { createPackedYears } from './samples/packed-years';
import { type Service, standIns } from './stand-ins';
import { serveHubs } from './vevozudu/hubs';
import { createWorld, type ServiceWorld, type WorldOptions } from './world';

export interface DeskOptions extends WorldOptions, Partial<Furnishing> {
  /** The port of everything, 0 for a free one. */
  port?: number;
  /** Folder of the built pages. */
  pages?: string;
}

/** The running outside world. */
export interface Desk extends Pick<ServiceWorld, 'clock' | 'faults' | 'broker' | 'relayBrokers' | 'press'> {
  url: string;
  tape: SteeredTape;
  close(): Promise<void>;
}

/** Starts the simulated outside world on one port of this machine. */
export async function createDesk(options: DeskOptions = {}): Promise<Desk> {
  const world = createWorld(options);
  // With its keys a page asks for all stocks at its start: made only then, they would hold up the first candle.
  if (options.demoKeys === true) for (const company of companies) dayOf(company, world.clock.now());
  const { tape, clock, faults } = world;

  const installation = createInstallation(world, options);
  const withPackedYears = createPackedYears(world);
  // Each service answers below its own path; the pages take the rest.
  const services: [base: string, service: Service][] = [
    ['/desk', createControl(world, installation)],
    ['/android', withPackedYears(createAndroidApp(world, installation, options.pages))],
    ...standIns.map(({ base, create }): [string, Service] => [base, create(world)]),
    ['', withPackedYears(servePages(options.pages))],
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
  const stopBenzinga = serveBenzinga(server, world);
  const stopEodhd = serveEodhdTrades(server, world);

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
    broker: world.broker,
    relayBrokers: world.relayBrokers,
    press: world.press,
    close() {
      stopBenzinga();
      stopEodhd();
      stopHubs();
      const closed = new Promise<void>(resolve => server.close(() => resolve()));
      server.closeAllConnections();
      return closed;
    },
  };
}
