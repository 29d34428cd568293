import { calendarDay, globexSession, inNewYork, isWeekend, minute } from '../../src/market-time/time/clock';
import { leadIndexMonth } from '../../src/market-time/time/lead-month';
import type { Listing } from '../broker/tape-market';
import type { Execution } from '../broker/types';
import type { Tape } from '../market/tape';
import { Random } from '../random';

/** The other accounts have no past. */
const tradedAccount = '4101';
const pastDays = 92;

/** A fill of a position: contracts with it (above 0) or against it, and the earlier fills that it closes. */
interface Step {
  size: number;
  /** One index for each closed contract; -1 for one whose entry is older than all that the broker tells. */
  closes?: number[];
  voided?: boolean;
}

const plain: Step[] = [{ size: 2 }, { size: -2, closes: [0, 0] }];
const shapes: Record<string, Step[]> = {
  plain,
  partial: [{ size: 3 }, { size: -1, closes: [0] }, { size: -2, closes: [0, 0] }],
  scaledIn: [{ size: 1 }, { size: 1 }, { size: -2, closes: [0, 1] }],
  newestFirst: [{ size: 1 }, { size: 1 }, { size: -1, closes: [1] }, { size: -1, closes: [0] }],
  voided: [{ size: 1 }, { size: -1, closes: [0], voided: true }, { size: -1, closes: [0] }],
};
/** One of them ends each Wednesday and Thursday. */
const reversal: Step[] = [{ size: 1 }, { size: -2, closes: [0] }, { size: 1, closes: [1] }];
const orphan: Step[] = [{ size: -1, closes: [-1] }];

function leadContract(time: number): string {
  const month = leadIndexMonth(time);
  return `CON.F.US.MNQ.${'HMUZ'[Number(month.slice(4)) / 3 - 1]}${month.slice(2, 4)}`;
}

/** When the positions of a trading date are opened, with the pause in ms between their fills. */
function planDay(date: number, random: Random) {
  const all = Object.values(shapes);
  const plans = Array.from({ length: 1 + Math.floor(random.next() * 4) }, (_, index) => ({
    steps: all[Math.floor(random.next() * all.length)],
    start: inNewYork(date, 575 + index * 70) + random.next() * 15 * minute,
    pause: 6000 * 150 ** random.next(),
  }));
  const weekday = new Date(date).getUTCDay();
  // Over midnight UTC, in the evening that begins the session.
  if (weekday === 2) plans.unshift({ steps: plain, start: date - 3 * minute, pause: 7 * minute });
  if (weekday === 3 || weekday === 4)
    plans.push({ steps: weekday === 3 ? reversal : orphan, start: inNewYork(date, 900), pause: 4 * minute });
  return plans;
}

/** A reader of three months of made-up trading before the played session, at prices and times of the tape's trades. */
export function createPastExecutions(
  tape: Tape,
  start: number,
  list: (symbol: string) => Listing | undefined,
) {
  const today = globexSession(start).date;
  const days = new Map<number, Execution[]>();

  function tradeDay(date: number): Execution[] {
    const number = date / calendarDay;
    const random = new Random(4101, number);
    const symbol = leadContract(inNewYork(date, 600));
    const { instrument, pointValue, fee, commission } = list(symbol)!;
    const day: Execution[] = [];
    for (const { steps, start, pause } of planDay(date, random)) {
      const way = random.next() < 0.55 ? 1 : -1;
      const prints = steps.map((_, index) => tape.last(instrument, Math.round(start + index * pause)));
      // A holiday, or a hole in the tape.
      if (prints[0].time < start - 2 * minute) continue;
      steps.forEach(({ size, closes, voided }, index) => {
        const { time, price } = prints[index];
        const sign = Math.sign(size) * way;
        const points = closes?.reduce(
          (sum, entry) => sum + ((prints[entry]?.price ?? price + 8) - price) * sign,
          0,
        );
        // Far from the ids of the book.
        const id = 1e9 + number * 100 + day.length;
        const contracts = Math.abs(size);
        day.push({
          id,
          orderId: id,
          account: tradedAccount,
          symbol,
          time,
          price,
          voided,
          side: sign > 0 ? 'buy' : 'sell',
          size: contracts,
          pnl: points === undefined ? null : points * pointValue,
          fee: +(fee * contracts).toFixed(2),
          commission: +(commission * contracts).toFixed(2),
        });
      });
    }
    return day;
  }

  /** The executions of an account, at least those since a time. */
  return (account: string, since: number): Execution[] => {
    if (account !== tradedAccount) return [];
    const found: Execution[] = [];
    for (let date = today - pastDays * calendarDay; date < today; date += calendarDay) {
      if (isWeekend(date) || inNewYork(date, 1020) < since) continue;
      if (!days.has(date)) days.set(date, tradeDay(date));
      found.push(...days.get(date)!);
    }
    return found;
  };
}
