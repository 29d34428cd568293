import { parseArgs } from 'node:util';
import { buildPages } from './build';
import { describeMoment } from './clock';
import { offerExtension } from './extension/offer';
import { createDesk } from './server';

const usage = 'npm start -- [--at 2026-03-06T09:25] [--speed 4] [--port 4173] [--extension]';

/** Builds the workstation, starts the simulated outside world and says where to look. */
async function start(): Promise<void> {
  const { values } = parseArgs({
    options: {
      at: { type: 'string' },
      speed: { type: 'string' },
      port: { type: 'string' },
      build: { type: 'string' },
      extension: { type: 'boolean' },
    },
  });
  const number = (text?: string) => (text === undefined ? undefined : Number(text));
  const pages = await buildPages(values.build);
  const desk = await createDesk({
    at: values.at,
    speed: number(values.speed),
    port: number(values.port),
    pages,
    demoKeys: true,
    sampleArchive: true,
    scene: true,
  });
  console.log(
    `\nQuorvantelis: ${desk.url}\nIt plays ${describeMoment(desk.clock)}. Demo keys, sample files and faults: ${desk.url}/desk\n`,
  );
  if (values.extension) console.log(await offerExtension(pages, desk.url));
}

start().catch(error => {
  console.error(`${error instanceof Error ? error.message : error}\nUsage: ${usage}`);
  process.exit(1);
});
