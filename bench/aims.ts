import { buildPages } from '../desk/build';
import { measureBiasBacktest } from './aims/bias-backtest';
import type { Job, Measuring } from './aims/job';
import { measureMinuteFiles } from './aims/minute-files';
import { measureOverlays } from './aims/overlays';
import { measureStart } from './aims/start';
import { measureTickFile } from './aims/tick-file';

// Measures what keeps a trader waiting, each job beside an anchor from the same run. Words after the script's name
// choose some of them; with --small they only show that they work. PAGES names a folder that was built before.

const measurements: Record<string, (measuring: Measuring) => Promise<Job[]>> = {
  start: measureStart,
  overlays: measureOverlays,
  'tick-file': measureTickFile,
  'minute-files': measureMinuteFiles,
  backtest: measureBiasBacktest,
};

const words = process.argv.slice(2);
const chosen = words.filter(word => word in measurements);
const pages = process.env.PAGES ?? (await buildPages('bench-aims'));
const jobs: Job[] = [];
for (const [name, measure] of Object.entries(measurements))
  if (!chosen.length || chosen.includes(name))
    jobs.push(...(await measure({ pages, isSmall: words.includes('--small') })));
console.table(jobs);
