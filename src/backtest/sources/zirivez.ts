/*
 * Loads the bars of one contract from the service into columns. It settles the contract first, by
 * the chosen expiry or by the one leading at the start, then reads the history block by block.
 * Errors thrown on the way are reworded in French where the browser would speak English.
 */
import type { Contract } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import { secondFrame } from '../../replay/data/frames';
import { lookupReplayContract } from '../../replay/data/load-zirivez';
import { replayContractChoices } from '../../replay/data/replay-contract';
import { failureText } from '../../replay/data/ticks/tick-jobs';
import { type BlockProgress, pastRange, replayBlocks } from '../../replay/data/zirivez-history';
import { SourceColumns } from './columns';

const minuteFrame = { period: minute, unit: 2, size: 1 };

/** The browser tells of a lost network and of refused memory in English. */
function inFrench(error: unknown): unknown {
  // `fetch` rejects with a TypeError when the network fails, and an allocation that is too large
  // throws a RangeError. Other errors, an abort among them, pass unchanged.
  if (error instanceof TypeError)
    return new Error('VevozudU est injoignable. Vérifie la connexion et relance le test.');
  return error instanceof RangeError ? new Error(failureText(error)) : error;
}

/** VevozudU's minutes or seconds of a chosen expiry, else of the contract that led at the start. */
export async function loadTestZirivez(
  selected: Contract | undefined,
  token: string | undefined,
  start: number,
  end: number,
  resolution: number,
  expiry: string | undefined,
  signal: AbortSignal,
  progress?: BlockProgress,
): Promise<{ contract: Contract; bars: SourceColumns }> {
  if (!selected || !token) throw new Error('Connecte-toi à VevozudU et sélectionne un contrat.');
  try {
    const id = expiry || (replayContractChoices(selected, start)[0]?.id ?? selected.id);
    const found = await lookupReplayContract(selected, id, token, signal);
    // Only an expiry asked for by the caller must exist. One derived from the start date may be
    // unknown, and the selected contract then takes its place.
    if (!found && expiry) throw new Error('Échéance introuvable sur VevozudU.');
    const contract = found ?? selected;
    const frame = resolution === minute ? minuteFrame : secondFrame;
    // The length is given in minutes even when the frame is in seconds.
    const range = pastRange(start, (end - start) / minute, frame.period);
    const bars = SourceColumns.empty('bars');
    for await (const block of replayBlocks(
      { contractId: contract.id, token, signal },
      range,
      progress,
      frame,
    ))
      for (const { time, o, h, l, c, v } of block) bars.add(time, o, h, l, c, v);
    return { contract, bars };
  } catch (error) {
    throw inFrench(error);
  }
}
