/*
 * Checks a round trip: trades written with bid and ask must come back from the tick parser with
 * the same time, price and volume.
 */
import { expect, test } from 'vitest';
import { createTickParser } from '../../src/replay/data/ticks/tick-line';
import { newYorkTime } from '../clock';
import { createContracts } from '../market/contracts';
import { Tape } from '../market/tape';
import { nqTickFiles } from './nq-ticks';

test('a file with bid and ask reads back as the trades that it was written from', () => {
  const [tape, now] = [new Tape(), newYorkTime('2026-03-11T09:25')];
  const contracts = createContracts(() => now);
  const file = nqTickFiles(tape, contracts, now).find(({ name }) => name.includes('bid_ask'))!;
  // Takes the first piece alone, which covers five minutes.
  const [lines] = file.content();
  const open = newYorkTime('2026-03-10T09:30');
  // The tape leaves out the start and includes the end, so both bounds move back by 1 ms.
  const trades = tape.trades(contracts.instrument('CON.F.US.ENQ.H26')!, open - 1, open + 5 * 60_000 - 1);
  const read = String(lines).trimEnd().split('\n').map(createTickParser('NY'));
  expect(read).toMatchObject(trades.map(({ time, price, volume }) => ({ time, price, volume })));
});
