import { calendarDay, dateText } from '../../src/market-time/time/clock';
import { type Company, exDates } from '../providers/finviz-companies';

/** The dividends of a company that go ex between two dates and have been declared by now. */
export function dividendsOf(company: Company, start: number, end: number, now: number) {
  const notice = 28 * calendarDay;
  return exDates(company, start, Math.min(end, now + notice)).map(date => ({
    date: dateText(date),
    declarationDate: dateText(date - notice),
    recordDate: dateText(date),
    paymentDate: dateText(date + 14 * calendarDay),
    period: 'Quarterly',
    value: company.dividend,
    currency: 'USD',
  }));
}

/** One company in ten splits its shares, in the June of odd years. */
export function splitsOf({ place }: Company, start: number, end: number, now: number) {
  return [2023, 2025, 2027]
    .map(year => Date.UTC(year, 5, 9))
    .filter(date => place % 10 === 0 && date >= start && date <= Math.min(end, now + 21 * calendarDay))
    .map(date => ({ date: dateText(date), split: '4.000000/1.000000' }));
}
