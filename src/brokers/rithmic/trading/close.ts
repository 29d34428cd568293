import type { AccountKey } from '../../../trading/accounts/account-key';
import { type ActionResult, unsent } from '../../../trading/action-result';
import { tellHeldExit, type WantedExit } from '../../../trading/dangers/held-exits';
import { followExit } from '../../lane/followed-exit';
import { heldElsewhere } from '../../lane/held-elsewhere';
import type { Active } from '../../venue/types';
import { type RithmicOrderRequest, rithmicExpiry } from '../rows';
import type { RithmicCore } from './core';
import { holding, onSameRelay } from './state';

const noRelay = 'Le relais Rithmic n’est pas connecté avec accès aux ordres.';

/** The exit from a contract's position, as it is told while it can't leave. */
export function wantedExit(core: RithmicCore, key: AccountKey, symbol: string): WantedExit {
  const { state, hours } = core;
  const contract = rithmicExpiry(symbol)!;
  return {
    ...followExit(core, key, contract, () => holding(state.read(key), contract).position?.quantity ?? 0),
    account: key,
    contract,
    about: `${state.account(key)?.label ?? 'Rithmic'} · ${symbol}`,
    advice: 'Ferme la position dans Rithmic Trader Pro.',
    isMarketClosed: hours.isClosed,
    isReadSince: moment => state.since(key, moment).length > 0,
    read: () => void state.reread(key),
  };
}

/**
 * Cancels a contract's orders and closes its position. The relay trades against what it reads itself, so this leaves
 * whether or not the account can be read here.
 */
export async function closeRithmicPosition(
  core: RithmicCore,
  key: AccountKey,
  symbol: string,
  wanted: Active,
  marks?: Pick<RithmicOrderRequest, 'auto'>,
): Promise<ActionResult> {
  const { state, lanes, mutate, dangers } = core;
  const active = onSameRelay(state, key, wanted);
  const close = (left?: () => void) =>
    lanes.exit(key, active, async turn => {
      const { trading, isAway } = state.account(key) ?? {};
      // A relay that is still signing in doesn't say whether it takes orders: it is asked all the same.
      if (!trading && !isAway) return unsent(noRelay, { technical: true });
      return turn.active()
        ? mutate(key, 'flat', { symbol, ...marks }, left)
        : unsent('Le compte ou l’échéance Rithmic a changé.');
    });
  const contract = rithmicExpiry(symbol);
  // Also of an account that can't be read just now, the last good read tells where its position is.
  const known = state.since(key, Number.NEGATIVE_INFINITY).at(-1);
  const isFlatHere =
    known !== undefined && !core.sentOrders.isSince(key, known.begun) && !holding(known, contract).position;
  // The close that is under way tells of itself.
  const result = await (lanes.exiting(key)
    ? close()
    : tellHeldExit(dangers, wantedExit(core, key, symbol), close));
  if (result.outcome !== 'accepted' || !isFlatHere) return result;
  // The relay takes it all the same, which must not pass for the way out of another contract.
  const others = state.read(key)?.positions.filter(({ conId }) => conId !== contract) ?? [];
  const elsewhere = heldElsewhere(symbol, others);
  return elsewhere ? unsent(elsewhere) : result;
}
