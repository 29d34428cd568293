import type { Danger } from './dangers';
import { patience } from './judge/eyes';
import type { Play, StormWindow, Told } from './types';

/** What stood on the screens when so many lines had been played. */
interface Look {
  time: number;
  played: number;
  lines: ReturnType<StormWindow['warnings']>;
}

interface Ring extends Told {
  /** The window that rang. */
  name: string;
}

/** Plays lines and notes all that the windows tell. */
async function listen(play: Play, lines: readonly string[]) {
  const looks: Look[] = [];
  let windows: StormWindow[] = [];
  const { breaches } = await play(lines, {
    look(court, played) {
      windows = court.windows;
      const open = windows.filter(({ owner }) => owner.alive);
      looks.push({ time: court.time.now(), played, lines: open.flatMap(window => window.warnings()) });
    },
  });
  const rings: Ring[] = windows.flatMap(({ name, alarms }) => alarms.map(alarm => ({ ...alarm, name })));
  return { breaches, looks, rings: rings.sort((one, other) => one.time - other.time) };
}

const seconds = (from: number, to: number) => `${((to - from) / 1000).toFixed(1)} s`;

/** It rings in time, once in each window, and from then on a line stands. */
function judgeAlarm({ says, within }: Danger, begins: number, looks: Look[], rings: Ring[]): string[] {
  const first = rings.find(({ text }) => says.test(text));
  if (!first) return ['is silent'];
  const isLate = first.time - begins > (within ? Number(within) * 1000 : patience);
  const gap = looks.find(({ time, lines }) => time > first.time && !lines.some(({ urgent }) => urgent));
  const again = rings.filter(
    ({ name, text }, index) => rings.findIndex(other => other.name === name && other.text === text) !== index,
  );
  return [
    ...(isLate ? [`rings after ${seconds(begins, first.time)}`] : []),
    ...(gap ? [`has no line after ${seconds(begins, gap.time)}`] : []),
    ...again.map(({ name, time, text }) => `rings again in ${name} after ${seconds(begins, time)}: ${text}`),
  ];
}

/** It has a line, which stays, and doesn't ring. */
function judgeLine({ says }: Danger, looks: Look[], rings: Ring[]): string[] {
  const isTold = ({ lines }: Look) => lines.some(({ text }) => says.test(text));
  const first = looks.findIndex(isTold);
  const stays = first >= 0 && looks.slice(first).every(isTold);
  return [...(stays ? [] : ['has no lasting line']), ...rings.map(({ text }) => `rings: ${text}`)];
}

/** Plays a danger. Gives what is wrong with how it is told while it stands, and what doesn't end with it. */
export async function judgeTelling(play: Play, danger: Danger): Promise<string[]> {
  const { cause, end, within } = danger;
  const { looks, rings } = await listen(play, [...cause, ...end]);
  const begins = looks.findLast(({ played }) => played < cause.length)!.time;
  const standing = looks.filter(({ played }) => played === cause.length);
  const ends = standing.at(-1)!.time;
  const told = rings.filter(({ time }) => time >= begins && time <= ends);
  const late = rings.filter(({ time }) => time > ends);
  const left = looks
    .at(-1)!
    .lines.filter(({ urgent, text }) => urgent || (within === 'quiet' && danger.says.test(text)));
  return [
    ...(within === 'quiet' ? judgeLine(danger, standing, told) : judgeAlarm(danger, begins, standing, told)),
    ...late.map(({ time, text }) => `rings ${seconds(ends, time)} after its end: ${text}`),
    ...left.map(({ text }) => `keeps its line: ${text}`),
  ];
}

/** Plays what only looks like a danger. Gives what rings or stands on a screen as one, and what did go wrong. */
export async function judgeSilence(play: Play, lines: readonly string[]): Promise<string[]> {
  const { breaches, looks, rings } = await listen(play, lines);
  const urgent = looks.flatMap(look => look.lines.filter(line => line.urgent));
  return [...breaches, ...new Set([...rings, ...urgent].map(({ text }) => text))];
}
