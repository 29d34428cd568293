import { parseArgs } from 'node:util';
import { buildPages, pagesFolder } from './build';
import { describeMoment } from './clock';
import { offerExtension } from './extension/offer';
import { createDesk } from './server';

const usage = `npm start -- [options]

  --at 2026-03-06T09:25  the New York date and time at which the simulated market starts
  --speed 4              how many times as fast as ours its time runs
  --port 4173            the port of this machine on which everything answers
  --extension            also packs the simulated desktop as a browser extension
  --help                 prints this`;

/** Builds the workstation, starts the simulated outside world and says where to look. */
async function start(): Promise<void> {
  const { values } = parseArgs({
    options: {
      at: { type: 'string' },
      speed: { type: 'string' },
      port: { type: 'string' },
      build: { type: 'string' },
      extension: { type: 'boolean' },
      help: { type: 'boolean' },
    },
  });
  if (values.help) {
    console.log(usage);
    return;
  }
  const number = (text?: string) => (text === undefined ? undefined : Number(text));
  const pages = pagesFolder(values.build);
  // First the port: building takes the pages of a desk that runs already.
  const desk = await createDesk({
    at: values.at,
    speed: number(values.speed),
    port: number(values.port),
    pages,
    demoKeys: true,
    sampleArchive: true,
    scene: true,
  });
  await buildPages(values.build);
  console.log(
    `\nQuorvantelis: ${desk.url}\nIt plays ${describeMoment(desk.clock)}. Demo keys, sample files and faults: ${desk.url}/desk\n`,
  );
  if (values.extension) console.log(await offerExtension(pages, desk.url));
}

/** What went wrong, and what to do about it. */
function explain(error: unknown): string {
  const { code, port, message } = error as NodeJS.ErrnoException & { port?: number };
  if (code === 'EADDRINUSE')
    return `Port ${port} is taken: stop what runs there, or add --port ${port! + 1}.`;
  return code?.startsWith('ERR_PARSE_ARGS') || /speed|date and time/.test(message)
    ? `${message}\n\n${usage}`
    : message;
}

start().catch(error => {
  console.error(explain(error));
  process.exit(1);
});
