import { calendarDay, dateText } from '../../src/market-time/time/clock';
import { Random } from '../random';

/** From one wave of results to the next. */
export const quarter = 91 * calendarDay;
const firstWave = Date.UTC(2023, 0, 20);

/** One quarterly result of a company. */
export interface Result {
  date: number;
  quarterEnd: string;
  time: 'pre-market' | 'post-market';
  estimate: number;
  reported: number;
}

/** The results of a company by date: it reports in the same week of every wave. */
export function resultsOf(company: number, start: number, end: number): Result[] {
  const habits = new Random(31, company);
  const inWave = Math.floor(habits.next() ** 1.5 * 30);
  // Some close their quarters a month later: no month goes without results.
  const delay = (company % 6 === 2 ? 30 + ((company * 7) % 37) : inWave) * calendarDay;
  const time = habits.next() < 0.4 ? 'pre-market' : 'post-market';
  const level = 0.4 + 4 * habits.next() ** 2;
  const results: Result[] = [];
  for (let wave = 0; ; wave++) {
    let date = firstWave + wave * quarter + delay;
    const weekday = new Date(date).getUTCDay();
    if (weekday % 6 === 0) date += (weekday ? 2 : 1) * calendarDay;
    if (date > end) return results;
    if (date < start) continue;
    const random = new Random(32, company, wave);
    const estimate = level * 1.02 ** wave * (1 + 0.04 * random.normal());
    const surprise = 1 + 0.02 + 0.05 * random.normal();
    const day = new Date(date);
    const quarterEnd = Date.UTC(day.getUTCFullYear(), Math.floor(day.getUTCMonth() / 3) * 3, 0);
    results.push({ date, quarterEnd: dateText(quarterEnd), time, estimate, reported: estimate * surprise });
  }
}
