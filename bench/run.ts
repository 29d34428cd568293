/*
 * Runs the benchmarks one after the other as child processes, sharing this terminal, and stops at
 * the first that fails, passing its exit status on to the caller.
 */
import { spawnSync } from 'node:child_process';
import { readOptions } from '../scripts/read-options';

readOptions(
  {},
  'npm run bench\n\n  Measures everything, one thing after the other: a quarter of an hour on a quiet machine.',
);

const programs = [
  'npx vitest bench --run --project rules',
  'node --expose-gc --import tsx bench/trade-road.ts',
  ...['page', 'ladder', 'replay', 'backtest', 'aims'].map(name => `npx tsx bench/${name}.ts`),
];
for (const program of programs) {
  const { status } = spawnSync(program, { stdio: 'inherit', shell: true });
  if (status) process.exit(status);
}
