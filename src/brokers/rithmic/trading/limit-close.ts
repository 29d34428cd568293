import type { AccountKey } from '../../../trading/accounts/account-key';
import type { ActionResult } from '../../../trading/action-result';
import type { Danger, Dangers } from '../../../trading/dangers/dangers';
import { tellHeldExit } from '../../../trading/dangers/held-exits';
import type { RiskLiquidation } from '../../../trading/risk/types';
import type { RithmicCore } from './core';
import { wantedExit } from './exits';

/** One attempt of a limit to close a contract, for the line that tells of it. */
export interface LimitClose {
  /** Its request is on its way. */
  left(): void;
  /** What came of it; the first answer counts. */
  ended(result: ActionResult): void;
}

/**
 * Has a limit's close told as a click is, from now on: it may have to wait for its turn. One line tells of all attempts: it
 * names the limit, stays for as long as that goes on trying, and doesn't ring anew with each.
 */
export function followLimitClose(
  core: RithmicCore,
  key: AccountKey,
  symbol: string,
  { label }: RiskLiquidation,
): LimitClose {
  const { dangers } = core;
  const { about, ...exit } = wantedExit(core, key, symbol);
  const name = `sent exit ${exit.contract}`;
  const watch: Dangers['watch'] = (danger, wait) => {
    // Until this attempt has its answer, the line says what came of the last one.
    if (danger.isComing?.() && dangers.tells(key, name)) return;
    // A limit closes, and tells, anew after a start.
    dangers.watch({ ...danger, name, isNews: false, undone: undefined }, wait);
  };
  const close: LimitClose = { left() {}, ended() {} };
  const result = new Promise<ActionResult>(resolve => {
    close.ended = resolve;
  });
  void tellHeldExit({ watch }, { ...exit, about: `${about} · ${label}` }, left => {
    close.left = left;
    return result;
  });
  return close;
}

/**
 * Has the other lines on an exit that came to nothing name a reached limit: where they tell of its close, they take the
 * place of its own.
 */
export function namingLimits<Lines extends Pick<Dangers, 'watch'>>(
  dangers: Lines,
  reached: (account: AccountKey) => string | undefined,
): Lines {
  return {
    ...dangers,
    watch(danger: Danger, wait?: number): void {
      const limit = /^(sent exit|bare) /.test(danger.name) && reached(danger.account);
      dangers.watch(limit ? { ...danger, text: `${danger.text} ${limit}.`, isNews: false } : danger, wait);
    },
  };
}
