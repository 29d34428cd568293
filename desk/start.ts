import { readOptions } from '../scripts/read-options';
import { buildPages, pagesFolder } from './build';
import { describeMoment } from './clock';
import { offerExtension } from './extension/offer';
import { isTrading } from './market/trading-days';
import { createDesk } from './server';

const usage = `npm start -- [options]

  --at 2026-03-06T09:25  the New York date and time at which the simulated market starts
  --speed 4              how many times as fast as ours its time runs
  --port 4173            the port of this machine on which everything answers
  --extension            also packs the simulated desktop as a browser extension
  --help                 prints this`;

/** A day on which the simulated market has everything to show. */
const liveMoment = '2026-03-06T09:10';

/** The port, which must be one. */
function portOf(text: string | undefined): number | undefined {
  if (text === undefined) return undefined;
  if (/^\d+$/.test(text) && Number(text) < 65_536) return Number(text);
  throw new Error(`"${text}" is no port: a port is a number below 65536.`);
}

/** Builds the workstation, starts the simulated outside world and says where to look. */
async function start(): Promise<void> {
  const values = readOptions(
    {
      at: { type: 'string' },
      speed: { type: 'string' },
      port: { type: 'string' },
      extension: { type: 'boolean' },
    },
    usage,
  );
  const number = (text?: string) => (text === undefined ? undefined : Number(text));
  const port = portOf(values.port);
  // A desk on a port of its own has pages of its own: building takes away those of one that runs already.
  const build = port ? `desk-${port}` : undefined;
  const pages = pagesFolder(build);
  // For the same reason first the port.
  const desk = await createDesk({
    at: values.at,
    speed: number(values.speed),
    port,
    pages,
    demoKeys: true,
    sampleArchive: true,
    scene: true,
  });
  await buildPages(build);
  console.log(
    `\nQuorvantelis: ${desk.url}\nIt plays ${describeMoment(desk.clock)}. Demo keys, sample files and faults: ${desk.url}/desk\n`,
  );
  if (!isTrading(desk.clock.now()))
    console.log(`The market is closed then. One that moves: npm start -- --at ${liveMoment}\n`);
  if (values.extension) console.log(await offerExtension(pages, desk.url));
}

/** What went wrong, and what to do about it. */
function explain(error: unknown): string {
  const { code, port, message } = error as NodeJS.ErrnoException & { port?: number };
  if (code === 'EADDRINUSE')
    return `Port ${port} is taken: stop what runs there, or add --port ${port! + 1}.`;
  return /speed|date and time|port:/.test(message) ? `${message}\n\n${usage}` : message;
}

start().catch(error => {
  console.error(explain(error));
  process.exit(1);
});
