import { decimal, moment } from '../shell/formats';

const signDisplay = 'exceptZero';
const twoDecimals = { minimumFractionDigits: 2, maximumFractionDigits: 2 } as const;

/** A share in per cent: 0.62 is written 62,00 %. */
export const journalPercent = decimal({ style: 'percent', ...twoDecimals });

/** The share of past cases in the reasons of an entry. */
export const entryShare = decimal({ style: 'percent', maximumFractionDigits: 1 });

/** A value that already is in per cent; the sentence around it names the unit. */
export const journalPercentNumber = decimal(twoDecimals);

/** Like `journalPercent`, with a sign except for zero. */
export const journalSignedPercent = decimal({ style: 'percent', signDisplay, ...twoDecimals });

/** Like `journalPercentNumber`, with a sign except for zero. */
export const journalSignedPercentNumber = decimal({ signDisplay, ...twoDecimals });

/** A multiple, a reward for a risk or an RSI. */
export const ratioFormat = decimal({ minimumFractionDigits: 1, maximumFractionDigits: 2 });

/** Signed points: the body of a candle, the distance of a level. */
export const signed = decimal({ maximumFractionDigits: 2, signDisplay });

const smallPrice = decimal({ useGrouping: false, maximumFractionDigits: 6 });
const largePrice = decimal({ useGrouping: false, maximumFractionDigits: 2 });

/** A price in a spoken sentence. Of a large one that was computed nobody wants to hear the millionths. */
export const spokenPrice: typeof smallPrice = price =>
  Math.abs(price ?? 0) >= 1000 ? largePrice(price) : smallPrice(price);

/** Any other number in a spoken sentence. */
export const audioNumber = decimal({ maximumFractionDigits: 2 });

/** The New York clock in a spoken sentence. */
export const spokenNewsTime = moment({ hour: 'numeric', minute: '2-digit' });

/** Prices, signed points and signed per cents of broken swings and of sessions. */
export const swingPrice = decimal({ maximumFractionDigits: 6 });
export const swingPoints = decimal({ maximumFractionDigits: 6, signDisplay });
export const swingPercent = decimal({
  style: 'percent',
  minimumFractionDigits: 2,
  maximumFractionDigits: 4,
  signDisplay,
});

/** The same per cents in a spoken sentence. */
export const swingSpokenPercent = decimal({ maximumFractionDigits: 4 });

/** The share of an opening gap. */
export const gapPercent = decimal({ style: 'percent', maximumFractionDigits: 1 });

/** A move in points, and in per cent of its base where there is one: +21 pts (+0,10 %). */
export function swingBreakMove(points: number, base: number): string {
  const move = `${swingPoints(points)} pts`;
  return base ? `${move} (${swingPercent(points / Math.abs(base))})` : move;
}
