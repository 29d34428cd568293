import type { TradeIdeaScope } from '../accounts/types';
import type { TypedIdea } from '../model/types';
import { type PreparedExecution, plainLimit } from '../sending/prepared-execution';

/** What the dialog holds beside its form. */
export interface EditorState {
  /** The way in of the proposal that stands in the form. */
  prepared?: PreparedExecution;
  /** The analysed idea, and the account that was shown then. */
  idea?: TypedIdea;
  scope?: TradeIdeaScope;
  /** Its first count has taken too long. */
  isLate?: boolean;
  manualSize?: number;
  /** The unit whose analysis the trader asked to see. */
  viewed: string;
  /** French texts under the form and under the order. */
  message: string;
  status: string;
}

const withdrawn =
  'Modification manuelle : confirmation au marché retirée. Réévalue une entrée limite avant l’envoi.';

const isMarket = ({ prepared, idea }: EditorState) =>
  prepared?.orderType === 'market' || idea?.orderType === 'market';

/** After any change by hand: a market entry holds for the untouched proposal only. */
export function invalidatePreparedMarket(state: EditorState): EditorState {
  if (!isMarket(state)) return { ...state, prepared: undefined };
  const idea = state.idea && { ...state.idea, ...plainLimit, entryPolicy: undefined, entryNow: undefined };
  return { ...state, prepared: undefined, idea, status: withdrawn };
}

/** After a field of the form changed: what was analysed is no longer what stands there. */
export function edited(state: EditorState): EditorState {
  return { viewed: state.viewed, message: isMarket(state) ? withdrawn : '', status: '' };
}

/** After "Analyser", with the idea of the form or what is wrong with it. */
export function submitted(
  { prepared, viewed }: EditorState,
  idea: TypedIdea | string,
  scope: TradeIdeaScope | undefined,
  units: number,
): EditorState {
  if (typeof idea === 'string') return { prepared, viewed, message: idea, status: '' };
  const message = `Analyse demandée · ${units} unité${units > 1 ? 's' : ''}.`;
  return { prepared, viewed, idea, scope, message, status: '' };
}
