/*
 * Writes random runs as lines of text, each a wait and a command. `entry`, `click` and `fault`
 * draw their command from lists in which a repeated choice weighs more. `makeRelayRun` strings
 * these together: first settings, then a mix of clicks, price moves and faults, and at the end the
 * closing of positions from both windows.
 */
import type { Dice } from '../dice';

const windows = ['A', 'B'];

function entry({ pick }: Dice): string {
  const side = pick(['buy', 'sell']);
  // Offsets count in points from the last price, a limit behind it and a stop beyond it. With 3
  // drawn, a buy gets `limit=-3` and a sell `limit=3`; with 5 drawn, a buy gets `stop=5`.
  const behind = side === 'buy' ? -1 : 1;
  const kind = pick(['', '', '', ` limit=${behind * pick([1, 3, 8])}`, ` stop=${-behind * pick([2, 5])}`]);
  return `${side} ${pick([1, 1, 2, 3])}${kind}${pick(['', '', ' tp=40 sl=40', ' tp=400 sl=60'])}`;
}

function click(dice: Dice): string {
  const { pick } = dice;
  return pick([
    ...Array.from({ length: 5 }, () => entry(dice)),
    ...['leave 1', 'leave 2', 'close', 'close', 'reverse', 'cancel-all', 'cancel 0', 'stop 6', 'stop 15'],
    ...['reload', 'kill', 'open', 'open', 'link', 'chart next', 'chart lead', 'chart lead'],
    ...['account linked', 'account own', 'account own'],
    ...[`group ${entry(dice)}`, `group ${entry(dice)}`, 'group close'],
    ...['arm', 'arm', 'signal buy', 'signal buy', 'signal sell', 'signal sell'],
  ]);
}

function fault({ pick }: Dice, relay: string): string {
  const answer = pick([
    '500',
    '429',
    '408',
    'silence',
    'cut',
    'malformed',
    'uncertain',
    'rejected',
    'late3000',
  ]);
  const own = relay === 'ibkr' ? `cancels ${pick([0, 1500, 5000, 30000])}` : `flats ${pick([0, 300, 3000])}`;
  return pick([
    `fail lists ${pick(['500', '429', 'silence', 'cut'])} ${pick([3, 12, 20, 40])}`,
    `spoil ${pick(['place', 'cancel', 'close', 'lists', 'preview'])} ${answer}${pick(['', ' done'])}`,
    ...[
      own,
      own,
      `parts ${pick([0, 1])}`,
      `down ${pick([3, 15, 30])}`,
      'restart',
      `slow ${pick([0, 500, 3000])}`,
    ],
    ...[`unlist ${pick([3, 20, 40])}`, `fail preview ${pick(['503', 'silence'])} ${pick([12, 40])}`],
    ...[`way ${pick([10, 10, 200])}`, `clock ${pick([-90, -7, 7, 90])}`],
  ]);
}

/** Makes what makes the runs at a relay: random trading under faults, at whose end the trader wants to get out. */
export function makeRelayRun(relay: string) {
  return (dice: Dice): string[] => {
    const { pick, chance } = dice;
    const lines: string[] = [];
    const add = (text: string, wait = pick([0, 10, 100, 700, 700, 3000])) => lines.push(`${wait} ${text}`);
    if (chance(0.3)) add(`contracts ${pick([1, 2, 3])}`, 0);
    if (chance(0.3)) add(`daily ${pick([60, 150])} ${pick(['liquidate', 'block'])}`, 0);
    // A step is a click in 55 of 100 cases, a price move in 18 (0.45 times 0.4) and a fault in the
    // other 27.
    for (let steps = pick([6, 10, 16]); steps > 0; steps--)
      if (chance(0.55)) add(`${pick(windows)} ${click(dice)}`);
      else if (chance(0.4)) add(`price ${pick([-12, -6, -3, 3, 6, 12])}`);
      else add(fault(dice, relay));
    // Earlier lines such as `kill`, `chart next` or `account linked` may have left a window
    // elsewhere, and `close` acts on what the chart shows, so both windows are brought back first.
    for (const who of windows) {
      add(`${who} open`, 0);
      add(`${who} link`, 0);
      add(`${who} chart lead`, 0);
      add(`${who} account own`, 0);
    }
    for (let tries = 8; tries > 0; tries--) {
      // The last three tries bring no new fault, though an earlier one may still last.
      if (tries > 3 && chance(0.25)) add(fault(dice, relay));
      add(`${pick(windows)} close`, pick([1000, 4000, 4000, 7000]));
    }
    return lines;
  };
}
