/*
 * Plays each danger at the brokers that know it and expects no fault in how it is told, then plays
 * the harmless scenes and expects silence. Both tables are flattened first, so that each pair of
 * scene and broker becomes a test of its own. A failure prints the command that replays it.
 */
import { expect, test } from 'vitest';
import { brokers } from './brokers';
import { type Danger, dangers, harmless } from './dangers';
import { judgeSilence, judgeTelling } from './dangers.fixture';

const names = ['vevozudu', 'ibkr', 'rithmic'] as const;
const replay = (broker: string, lines: string[]) =>
  `npm run storm -- --broker ${broker} --play '${JSON.stringify(lines)}'`;

const cells = Object.entries(dangers).flatMap(([what, row]) =>
  names.flatMap((broker): [string, string, Danger][] => {
    // Without a cell `own` is undefined and spreads to nothing, so the row is played as it stands.
    const own = row[broker];
    return own === '–' ? [] : [[what, broker, { ...row, ...own }]];
  }),
);

test.each(cells)('%s: %s tells it', async (_, broker, danger) => {
  const faults = await judgeTelling(brokers[broker].play, danger);
  expect(faults, replay(broker, [...danger.cause, ...danger.end])).toEqual([]);
});

const quiet = Object.entries(harmless).flatMap(([what, { lines, brokers: own = names }]) =>
  own.map((broker): [string, string, string[]] => [what, broker, lines]),
);

test.each(quiet)('%s: %s keeps quiet', async (_, broker, lines) => {
  expect(await judgeSilence(brokers[broker].play, lines), replay(broker, lines)).toEqual([]);
});
