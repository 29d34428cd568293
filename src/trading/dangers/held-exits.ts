import { steadyNow } from '../../shell/steady-clock';
import { after } from '../../shell/worker-clock';
import type { AccountKey } from '../accounts/account-key';
import type { ActionResult } from '../action-result';
import { whileClosed } from '../market-hours';
import type { Danger, Dangers } from './dangers';

/** A position that the trader wants to leave. */
export interface WantedExit {
  account: AccountKey;
  contract: string;
  /** The account and the contract in words. */
  about: string;
  /** The broker's own program, in which the trader can act without this panel. */
  program: string;
  /** As far as anyone knows this very position is still open, and no other danger tells of it. */
  isOpen(): boolean;
  /** The exit leaves, and means the position that is open by now. */
  leaves?(): void;
  /** Nothing can be sold now. */
  isMarketClosed(): boolean;
  /** A read that began after this moment of the steady clock has shown the account. */
  isReadSince(moment: number): boolean;
  /** Has the account read now. */
  read(): void;
}

/** Nothing has been taken off a position yet, though it may have grown unseen. */
export const isUnreduced = (before = 0, now = 0): boolean =>
  before !== 0 && now * Math.sign(before) >= Math.abs(before);

/** What to do about a position whose close won't come by itself. */
const closeIt = (program: string) => `Ferme la position dans ${program}.`;

/** What to do about a position whose close may still wait at the broker: a second one would fill beside it. */
export const lookThenClose = (program: string): string =>
  `Regarde dans ${program} : si la fermeture n’y attend plus, ferme la position. Deux fermetures en ouvriraient une dans l’autre sens.`;

/** What all lines on a position that the trader wants to leave have in common. */
const unclosed = (account: AccountKey, contract: string): Pick<Danger, 'account' | 'undone'> => ({
  account,
  undone: { contract, what: 'close' },
});

/** Tells of what is left of a position that has become smaller than the order which was to take from it. */
export function tellRest(
  { watch }: Pick<Dangers, 'watch'>,
  { account, contract, about }: WantedExit,
  isOpen: () => boolean,
): void {
  const text = `${about} · La sortie n’est pas partie : la position est devenue plus petite que l’ordre. Ce qui en reste est ouvert.`;
  watch({ ...unclosed(account, contract), name: `rest ${contract}`, text, stands: isOpen, isNews: true }, 0);
}

/** Within five seconds the trader hears of an exit that can't leave; dangers are looked at each second. */
export const exitPatience = 3900;
/** So many ms before he hears of one that has left, a last read may show that it went well. */
const lastLook = 500;

/**
 * Runs an exit; while the market is closed none begins, and the stops stay. While its request can't leave, after it came
 * to nothing, and while nobody can see what it did or it has done nothing, a line says so and what to do.
 */
export async function tellHeldExit(
  { watch }: Pick<Dangers, 'watch'>,
  { account, contract, about, program, isOpen, leaves, isMarketClosed, isReadSince, read }: WantedExit,
  run: (left: () => void) => Promise<ActionResult>,
): Promise<ActionResult> {
  const exit = unclosed(account, contract);
  if (isMarketClosed()) {
    const text = `${about} · Position TOUJOURS OUVERTE : la fermeture a été demandée marché fermé. Ferme-la à la réouverture.`;
    watch({ ...exit, name: `closed ${contract}`, text, stands: isOpen, isNews: true }, 0);
    return whileClosed;
  }
  const begun = steadyNow();
  let leftAt: number | undefined;
  const mayBeOpen = () => !isReadSince(begun) || isOpen();
  function tell(name: string, text: string, stands: () => boolean, since = begun): void {
    const danger = { ...exit, name: `${name} ${contract}`, text: `${about} · ${text}`, stands };
    // What came of an exit can be put away, one that still waits can't.
    const isNews = leftAt !== undefined;
    // Another danger may tell of the position for a while.
    const isComing = () => leftAt === undefined;
    watch({ ...danger, isComing, keepsTime: true, isNews }, since + exitPatience - steadyNow());
  }
  const left = () => {
    if (leftAt === undefined) leaves?.();
    leftAt ??= steadyNow();
  };
  const waits = () => leftAt === undefined && mayBeOpen();
  tell('exit', `La fermeture n’a pas encore pu partir. ${closeIt(program)}`, waits);
  const result = await run(left);
  const { outcome, technical, text } = result;
  const isWaiting = leftAt === undefined;
  const isHeld =
    outcome === 'refused' || (isWaiting && outcome !== 'accepted' && (outcome !== 'unsent' || technical));
  // One that never left still means the position, whatever is added to that.
  if (isHeld && isOpen()) leftAt ??= steadyNow();
  else left();
  if (isHeld) tell('exit', `Position NON fermée : ${text} ${closeIt(program)}`, mayBeOpen);
  else if (outcome !== 'unsent') {
    const look = () => mayBeOpen() && read();
    after((leftAt ?? begun) + exitPatience - lastLook - steadyNow(), look);
    tell(
      'sent exit',
      `Fermeture envoyée, mais la position est encore ouverte ou le compte ne peut pas être lu. ${lookThenClose(program)}`,
      mayBeOpen,
      // Where a read could follow it, its effect needs its time from when it left.
      isReadSince(begun) ? leftAt : begun,
    );
  }
  return result;
}

/**
 * Runs a reversal, which is an exit as well: the old position is told of while it stays open behind an order that has
 * left, or behind cancels that came to nothing. What is refused before anything has left is told by its answer alone.
 * `held` gives the contracts that are open by now, below 0 for a short.
 * `run` calls its second argument before it cancels anything.
 */
export async function tellHeldReversal(
  { watch }: Pick<Dangers, 'watch'>,
  { account, contract, about, program, isOpen, leaves, isReadSince, read }: WantedExit,
  held: () => number,
  run: (left: () => void, begins: () => void) => Promise<ActionResult>,
): Promise<ActionResult> {
  const exit = unclosed(account, contract);
  const begun = steadyNow();
  let leftAt: number | undefined;
  let side: number | undefined;
  let isHeld = false;
  let hasBegun = false;
  // The next exit from this position takes these lines over.
  function tell(name: string, text: string, stands = () => true): void {
    side ??= Math.sign(held());
    const since = leftAt ?? begun;
    const mayBeOpen = () => stands() && (!isReadSince(since) || (held() * side! > 0 && isOpen()));
    after(since + exitPatience - lastLook - steadyNow(), () => mayBeOpen() && read());
    const danger = { ...exit, name: `${name} ${contract}`, text: `${about} · ${text}`, stands: mayBeOpen };
    watch({ ...danger, keepsTime: true, isNews: true }, since + exitPatience - steadyNow());
  }
  const result = await run(
    () => {
      leaves?.();
      leftAt = steadyNow();
      const text = `Inversion envoyée, mais l’ancienne position est encore ouverte ou le compte ne peut pas être lu. Regarde dans ${program} si son ordre y attend encore avant de fermer.`;
      tell('sent exit', text, () => !isHeld);
    },
    () => {
      hasBegun = true;
    },
  );
  const { outcome } = result;
  isHeld =
    outcome === 'refused' ? hasBegun || leftAt !== undefined : outcome === 'unknown' && leftAt === undefined;
  if (isHeld) tell('exit', `Position NON inversée : ${result.text} ${closeIt(program)}`);
  return result;
}
