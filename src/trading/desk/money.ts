import { pnlUSD } from '../../shell/formats';
import { color } from '../../shell/paint';

const withoutDust = (amount: number | undefined) => (Math.abs(amount!) < 0.005 ? 0 : amount);

/** An amount with its sign; less than half a cent is 0. */
export const signedMoney = (amount: number | undefined): string => pnlUSD(withoutDust(amount));

/** The colour class of an amount. */
export const moneyColor = (amount: number | undefined): string => color(withoutDust(amount));
