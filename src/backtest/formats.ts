import { html, type TemplateResult } from 'lit-html';
import { decimal, moment, replayBalanceUSD } from '../shell/formats';

/** Date and time to the second, in New York. */
export const timeNY = moment({ dateStyle: 'short', timeStyle: 'medium', hourCycle: 'h23' });

/** The same, saying where. */
export const convertTime = (time: number): string => `${timeNY(time)} NY`;

/** US dollars. */
export const money = replayBalanceUSD;

/** US dollars with a sign, except for zero. */
export const signedMoney = decimal({ style: 'currency', currency: 'USD', signDisplay: 'exceptZero' });

/** A price; fixed decimals keep a column of them straight. */
export const num = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

/** Points with a sign, except for zero. */
export const signedPoints = decimal({ maximumFractionDigits: 2, signDisplay: 'exceptZero' });

/** A threshold as it was typed. */
export const thresholdFormat = decimal({ maximumSignificantDigits: 16 });

/** The three colours of a figure. */
export type Tone = 'gain' | 'loss' | 'neutral';

/** The tone of a value. */
export function toneOf(value: number): Tone {
  if (value === 0) return 'neutral';
  return value > 0 ? 'gain' : 'loss';
}

/** A text in the colour of a value. */
export const highlighted = (text: string, value: number): TemplateResult =>
  html`<span data-tone=${toneOf(value)}>${text}</span>`;

/** A net amount on a tint of its colour. What is left of a sum below a cent has none. */
export const pnlValue = (net: number): TemplateResult =>
  html`<span class="bt-pill" data-tone=${toneOf(Math.round(net * 100))}>${signedMoney(net)}</span>`;
