/*
 * Plays short scripts of trades and faults against simulated brokers and checks how many contracts
 * are still held at the end. Each case supplies the broker, its lines and that number, and one
 * shared body plays them; `look` overwrites `held` whenever it is called, so the last look
 * decides.
 */
import { expect, test } from 'vitest';
import { brokers } from './brokers';

const touched = ['3000 A buy 2 tp=400 sl=24 local', '6000 price -7', '5 busy 4000'];
const limited = ['0 daily 60 liquidate', '3000 A buy 2 tp=400 sl=400', '6000 price -40'];

test.each<[what: string, broker: string, lines: string[], left: number]>([
  ['limit closes on a busy computer', 'vevozudu', [...limited, '5 busy 4000'], 0],
  ['local stop closes on a busy computer', 'vevozudu', touched, 0],
  [
    'local stop that leaves late spares the position that has followed its own',
    'vevozudu',
    [...touched, '16500 elsewhere sell 2', '500 elsewhere buy 2'],
    2,
  ],
  ['limit closes behind a slow relay', 'ibkr', [...limited, '5 way 4000'], 0],
  [
    'limit that nobody could judge spares the position later',
    'ibkr',
    ['0 limit trade 60', '3000 A buy 1', '5000 down 90', '10000 price -40', '50000 price 40'],
    1,
  ],
  [
    'limit that was passed before the relay went closes once it is back',
    'ibkr',
    ['0 limit trade 60', '3000 A buy 1', '5000 price -40', '2000 down 90', '50000 price 40'],
    0,
  ],
  [
    'limit that is still passed when the relay is back closes',
    'ibkr',
    ['0 limit trade 60', '3000 A buy 1', '5000 down 90', '10000 price -40', '50000 price 0'],
    0,
  ],
])('a %s', async (_, broker, lines, left) => {
  // Not a number equals no expected quantity, so a run in which `look` was not called fails, even
  // where 0 is expected.
  let held = Number.NaN;
  await brokers[broker].play(['0 B kill', ...lines, '40000 price 0'], {
    look({ book, account, symbol }) {
      held = book.position(account, symbol)?.quantity ?? 0;
    },
  });
  expect(held).toBe(left);
});
