import { pause } from '../../../shell/abortable';
import { steadyNow } from '../../../shell/steady-clock';
import type { IbkrRelaySnapshot } from '../snapshot';
import { ibkrPromise } from '../times';
import type { IbkrCore } from '../types';

const times = (count: number, ms: number): number[] => Array(count).fill(ms);

/** The waits in ms before each read of a loop. */
export const delays = {
  cancel: [0, ...times(12, 250)],
  /** The same three seconds, with the first reads sooner: a position is without its stop meanwhile. */
  close: [0, 50, 100, 200, 250, ...times(8, 300)],
  margin: [0, 50, 100, 200, ...times(13, 250), 150],
  confirmation: [0, ...times(6, 350)],
  detail: [0, ...times(5, 200)],
} as const;

/** Reads an account after each wait until `test` gives something; nothing when it never does. */
export async function readUntil<Value>(
  { accounts }: IbkrCore,
  { account, symbol }: { account: string; symbol?: string },
  waits: readonly number[],
  test: (snapshot: IbkrRelaySnapshot, isLast: boolean) => Value | undefined | Promise<Value | undefined>,
): Promise<Value | undefined> {
  const begun = steadyNow();
  for (const [index, wait] of waits.entries()) {
    await pause(wait);
    const isLast = index === waits.length - 1;
    const snapshot = await accounts.syncSnapshot(account, symbol).catch(error => {
      // Once the cancels before a close have left, a single lost read must not end it.
      if (isLast || steadyNow() - begun > ibkrPromise.lostReads) throw error;
    });
    const value = snapshot && (await test(snapshot, isLast));
    if (value !== undefined) return value;
  }
  return undefined;
}

/** Reads an account; for one in another currency, it waits a moment for the detail that holds its rate. */
export async function riskSnapshot(core: IbkrCore, account: string): Promise<IbkrRelaySnapshot | undefined> {
  return readUntil(core, { account }, delays.detail, (snapshot, isLast) => {
    const currency = snapshot.summary?.[account]?.NetLiquidation?.currency ?? 'USD';
    return currency === 'USD' || snapshot.earlierDetails?.has(account) || isLast ? snapshot : undefined;
  });
}
