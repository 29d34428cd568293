import { type ChildProcess, fork } from 'node:child_process';
import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import { readOptions, refuseOption } from '../scripts/read-options';
import { brokers } from './brokers';
import { createDice } from './dice';
import { shrink } from './shrink';

/** What a worker is asked for: the breaches of a seed, or the shortest run that shows one of them. */
interface Task {
  broker: string;
  seed: number;
  /** Without any fault. */
  isCalm?: boolean;
  rule?: string;
}

interface Answer {
  breaches: string[];
  lines?: string[];
}

async function work({ broker, seed, isCalm, rule }: Task): Promise<Answer> {
  const { make, makeCalm, play } = brokers[broker];
  const lines = (isCalm ? makeCalm : make)(createDice(seed));
  if (!rule) return { breaches: (await play(lines)).breaches };
  const short = await shrink(play, lines, rule);
  return { breaches: (await play(short, { until: rule })).breaches, lines: short };
}

/** After so many runs a worker makes room for a new one: what a closed page leaves behind adds up. */
const lifetime = 150;

function ask(worker: ChildProcess, task: Task): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const fail = (code: number | null) =>
      reject(new Error(`A worker ended with ${code} in ${JSON.stringify(task)}.`));
    worker.once('exit', fail).once('message', answer => {
      worker.off('exit', fail);
      resolve(answer as Answer);
    });
    worker.send(task);
  });
}

/** Hands the tasks to all workers. */
async function share(
  tasks: Task[],
  workers: number,
  take: (task: Task, answer: Answer) => void,
): Promise<void> {
  async function empty(): Promise<void> {
    while (tasks.length) {
      const worker = fork(fileURLToPath(import.meta.url), ['--worker']);
      for (let run = 0; run < lifetime && tasks.length; run++) {
        const task = tasks.shift()!;
        take(task, await ask(worker, task));
      }
      worker.kill();
    }
  }
  await Promise.all(Array.from({ length: Math.min(workers, tasks.length) }, empty));
}

const usage = `npm run storm -- [options]

  --broker vevozudu  which of ${Object.keys(brokers).join(', ')}; all of them without it
  --seeds 1000       how many runs
  --from 1           the first seed
  --calm             days on which nothing goes wrong, and nothing may ring
  --shrink 3         how many runs of each kind are shrunk
  --workers 8        how many runs go side by side
  --play '[…]'       plays these lines, as they were printed, and tells all that happened; needs --broker
  --help             prints this`;

const values = readOptions(
  {
    broker: { type: 'string', default: 'all' },
    seeds: { type: 'string', default: '1000' },
    from: { type: 'string', default: '1' },
    workers: { type: 'string', default: String(availableParallelism()) },
    shrink: { type: 'string', default: '3' },
    play: { type: 'string' },
    calm: { type: 'boolean' },
    worker: { type: 'boolean' },
  },
  usage,
);
if (!brokers[values.broker] && (values.broker !== 'all' || values.play))
  refuseOption(`There is no broker "${values.broker}" here.`, usage);

if (values.worker) process.on('message', async (task: Task) => process.send!(await work(task)));
else if (values.play) {
  const { story, breaches } = await brokers[values.broker].play(JSON.parse(values.play), { tell: true });
  console.log([...story, ...breaches].join('\n'));
} else {
  const names = values.broker === 'all' ? Object.keys(brokers) : [values.broker];
  const [from, count, workers, most] = [values.from, values.seeds, values.workers, values.shrink].map(Number);
  let failed = false;
  for (const broker of names) {
    const found = new Map<string, { seed: number; text: string }[]>();
    const tasks = Array.from(
      { length: count },
      (_, index): Task => ({ broker, isCalm: values.calm, seed: from + index }),
    );
    await share(tasks, workers, ({ seed }, { breaches }) => {
      for (const text of breaches) {
        const rule = text.slice(0, text.indexOf(':'));
        found.set(rule, [...(found.get(rule) ?? []), { seed, text }]);
      }
    });
    const broken = [...found.values()].flat().length;
    failed ||= broken > 0;
    console.log(`${broker}: ${count} runs, ${broken} breaches`);
    const shortest: Task[] = [];
    for (const [rule, seeds] of found) {
      console.log(
        `  ${rule}: seeds ${seeds
          .slice(0, 20)
          .map(({ seed }) => seed)
          .join(' ')}${seeds.length > 20 ? ` and ${seeds.length - 20} more` : ''}`,
      );
      shortest.push(...seeds.slice(0, most).map(({ seed }) => ({ broker, isCalm: values.calm, seed, rule })));
    }
    await share(shortest, workers, ({ seed }, { breaches, lines }) =>
      console.log(`\nseed ${seed} · ${breaches.join(' · ')}\n${JSON.stringify(lines)}`),
    );
  }
  process.exitCode = failed ? 1 : 0;
}
