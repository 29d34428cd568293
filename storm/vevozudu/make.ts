/*
 * Turns dice rolls into one script of text lines, each a wait followed by a command. Set-up
 * commands come first, mostly with a wait of 0, then 6, 10 or 16 random steps, then a tail that
 * tries to close. A step takes its text from `click`, from a price jump or from `fault`, and
 * `click` gets its orders from `entry`. Every choice goes through the `Dice` that is passed in, so
 * adding or moving a roll shifts the rolls after it.
 */
import type { Dice } from '../dice';

const windows = ['A', 'B'];
const sides = ['buy', 'sell'];
/**
 * The sign of a limit's offset. A buy limit gets -1, -3 or -8 and a sell limit the same above
 * zero; a stop takes the opposite sign, so a buy stop gets 2 or 5.
 */
const behind = (side: string) => (side === 'buy' ? -1 : 1);

function entry({ pick, chance }: Dice): string {
  const side = pick(sides);
  const size = pick([1, 1, 2, 3]);
  const levels = pick(['', '', ' tp=40 sl=40', ' tp=80 sl=40', ' tp=400 sl=60']);
  const kind = pick([
    '',
    '',
    '',
    ` limit=${behind(side) * pick([1, 3, 8])}`,
    ` stop=${-behind(side) * pick([2, 5])}`,
  ]);
  // Only an entry with levels and neither limit nor stop can be local, as in `buy 1 tp=40 sl=40
  // local`. In the other cases `chance` isn't rolled at all.
  const local = levels && !kind && chance(0.4) ? ' local' : '';
  return `${side} ${size}${kind}${levels}${local}`;
}

function click(dice: Dice): string {
  const { pick } = dice;
  // The whole list is built before one item is taken, so five entries are rolled even when `close`
  // wins. Repeats serve as weights: entries hold 5 of the 43 places.
  return pick([
    ...Array.from({ length: 5 }, () => entry(dice)),
    `leave ${pick([1, 1, 2])}${pick(['', ' tp=40 sl=40'])}`,
    ...['close', 'close', 'flatten', 'reverse', 'cancel-all', 'cancel 0', 'break-even', 'again'],
    ...['account linked', 'account own', 'account own', 'renew', 'answer yes', 'answer yes', 'answer no'],
    ...['group buy 1', 'group buy 2', 'group sell 1', 'group sell 2', 'group close', 'pause 30'],
    ...['stop 6', 'stop 15', 'target 8', 'disarm', 'reload', 'kill', 'open', 'open'],
    ...['arm', 'arm', 'signal buy', 'signal buy', 'signal sell', 'signal sell', 'idea buy', 'idea sell'],
  ]);
}

/** VevozudU doesn't deny a position that is there. */
const refusal = (what: string, code: string) => `spoil ${what} ${what === 'close' ? 'code6' : code}`;

function fault({ pick }: Dice): string {
  const seconds = pick([3, 12, 20, 40]);
  const answer = pick(['500', '429', 'silence', 'late3000', 'cut', 'malformed', '408']);
  return pick([
    `fail ${pick(['lists', 'lists', 'orders', 'positions'])} ${pick(['500', '429', 'silence'])} ${seconds}`,
    `spoil ${pick(['place', 'cancel', 'close', 'lists'])} ${answer}${pick(['', ' done'])}`,
    refusal(pick(['place', 'cancel', 'close']), pick(['code2', 'code6'])),
    ...['sign-out', 'sign-out', `fail sign-in ${pick(['500', 'late3000'])} ${seconds}`],
    ...[`hush ${seconds}`, 'repeat', `hubs ${pick([2, 10, 30])}`, `mute ${pick([5, 20])}`, `deaf ${seconds}`],
    ...[
      `lag ${pick([0, 1500, 4000])}`,
      `slow ${pick([0, 500, 3000, 8000])}`,
      `events ${pick([0, 500])}`,
      `parts ${pick([0, 1])}`,
    ],
    ...[`way ${pick([20, 20, 200])}`, `clock ${pick([-90, -7, 7, 90])}`],
  ]);
}

/** Makes a run of plain lines: random trading under faults, at whose end the trader wants to get out. */
export function makeVevozudu(dice: Dice): string[] {
  const { pick, chance } = dice;
  const lines: string[] = [];
  // The default wait is rolled only when none is given, and after the text has made its own rolls.
  const add = (text: string, wait = pick([0, 10, 100, 700, 700, 3000])) => lines.push(`${wait} ${text}`);
  if (chance(0.15)) add('asks', 0);
  // The daily pause, or the day that begins after it, comes in the midst of the run.
  const isLate = chance(0.04);
  if (isLate) add(`at 2026-03-05T${pick(['16:59', '17:59'])}`, 0);
  if (chance(0.3)) add(`contracts ${pick([1, 2, 3])}`, 0);
  if (chance(0.3)) add(`daily ${pick([60, 150])} ${pick(['liquidate', 'block'])}`, 0);
  if (isLate) add('price 0', 45_000);
  // A step is a click in 55% of cases; the rest is split evenly, about 22.5% each, between price
  // jumps and faults.
  for (let steps = pick([6, 10, 16]); steps > 0; steps--)
    if (chance(0.55)) add(`${pick(windows)} ${click(dice)}`);
    else if (chance(0.5)) add(`price ${pick([-12, -6, -3, 3, 6, 12])}`);
    else add(fault(dice));
  for (const who of windows) {
    // Both windows are opened and put back on their own account first, as the steps before may
    // have left them killed or on the linked one.
    add(`${who} open`, 0);
    add(`${who} account own`, 0);
  }
  for (let tries = 8; tries > 0; tries--) {
    // New faults can come only before the first five closes (`tries` 8 to 4). The last three get
    // none, though an earlier one may still be running.
    if (tries > 3 && chance(0.25)) add(fault(dice));
    add(`${pick(windows)} close`, pick([1000, 4000, 4000, 7000]));
  }
  return lines;
}
