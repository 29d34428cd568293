import type { ProposedIdea } from '../model/types';

type Terms = Pick<ProposedIdea, 'side' | 'entry' | 'stop' | 'target' | 'durationMs'>;

/** How an idea is entered. */
export type IdeaExecution = Pick<ProposedIdea, 'orderType' | 'marketImmediate' | 'entryPolicy' | 'entryNow'>;

/** The way in of a proposal, which holds for its very numbers only. */
export interface PreparedExecution extends IdeaExecution {
  fingerprint: string;
}

/** What every idea is unless a proposal says otherwise. */
export const plainLimit: Readonly<IdeaExecution> = { orderType: 'limit', marketImmediate: false };

/** The same text means the same trade in the same contract. */
export function ideaExecutionFingerprint(idea: Terms, contract: string | undefined): string {
  return JSON.stringify([contract, idea.side, idea.entry, idea.stop, idea.target, idea.durationMs]);
}

function copyOf({
  orderType = 'limit',
  marketImmediate,
  entryPolicy,
  entryNow,
}: IdeaExecution): IdeaExecution {
  const execution = { orderType, marketImmediate: marketImmediate === true };
  try {
    return entryPolicy ? { ...execution, entryPolicy: structuredClone(entryPolicy), entryNow } : execution;
  } catch {
    return execution;
  }
}

/** Keeps a proposal's way in, out of the reach of its later changes. */
export function captureIdeaExecution(idea: ProposedIdea, contract: string | undefined): PreparedExecution {
  return { ...copyOf(idea), fingerprint: ideaExecutionFingerprint(idea, contract) };
}

/** The prepared way in while the idea is still the proposal, else a plain limit. */
export function readIdeaExecution(
  idea: Terms,
  contract: string | undefined,
  prepared: PreparedExecution | undefined,
): IdeaExecution {
  return copyOf(prepared?.fingerprint === ideaExecutionFingerprint(idea, contract) ? prepared : plainLimit);
}
