/** Money that entered or left an account other than by trading. */
export interface CashFlow {
  amount: number;
}

/** Whether no money came or went: only then is a change of equity a return. */
export const withoutFlows = (flows: readonly CashFlow[]): boolean =>
  Array.isArray(flows) && flows.every(flow => flow?.amount === 0);

/** Whether a value is a finite number above zero. */
export const isPositive = (value: number | undefined): value is number =>
  Number.isFinite(value) && value! > 0;
