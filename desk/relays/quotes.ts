import { companies, dayOf } from '../providers/finviz-companies';

/** The quotes of the Nasdaq-100 as the relay gets them from the broker; `mode` 1 is live. */
export function nasdaqQuotes(time: number) {
  const quote = (price: number, before: number) => ({
    time,
    price: Number(price.toFixed(2)),
    change: Number((price - before).toFixed(2)),
    percent: Number(((100 * (price - before)) / before).toFixed(3)),
    mode: 1,
  });
  return Object.fromEntries(
    companies.map(company => {
      const { price, previousClose } = dayOf(company, time);
      return [company.symbol, quote(price, previousClose)];
    }),
  );
}
