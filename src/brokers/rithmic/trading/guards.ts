import type { AccountKey } from '../../../trading/accounts/account-key';
import type { Dangers } from '../../../trading/dangers/dangers';
import { createLostLimits } from '../../../trading/dangers/lost-limits';
import { followUnreadPositions } from '../../../trading/dangers/unread-positions';
import { tellWaitingLimit } from '../../../trading/dangers/waiting-limit';
import { askQuestion } from '../../../trading/desk/question';
import { lastSight } from '../../lane/held-elsewhere';
import { awayText } from '../connection';
import type { RithmicCore } from './core';
import { waitingRule } from './liquidation';
import { rithmicRiskMetrics } from './metrics';
import { inTime } from './state';

/** What the trader must know before the watch over these accounts ends. */
export function unwatchedLimits({ state, profiles }: RithmicCore, keys: readonly AccountKey[]): string[] {
  return keys
    .filter(
      key => state.read(key)?.positions.length && profiles.live(key, rithmicRiskMetrics(state, key)).active,
    )
    .map(
      key => `${state.account(key)!.label} : les limites de risque ne liquideront plus la position ouverte.`,
    );
}

/**
 * Makes what has the end of a watch told that a silent relay has ended, with the positions that it hides; it wants the
 * watched accounts each second.
 */
export function followLostLimits(core: RithmicCore, dangers: Pick<Dangers, 'watch'>) {
  const { state, guarded } = core;
  const follow = createLostLimits(dangers);
  const followUnread = followUnreadPositions(dangers, state.isUnread);
  const seen = (key: AccountKey) =>
    (state.read(key)?.positions ?? []).map(({ conId, symbol, quantity }) => ({
      account: key,
      contract: conId,
      about: `${state.account(key)?.label} · ${symbol}`,
      quantity,
      reason: (state.account(key)?.isAway ? awayText : state.read(key)?.error) ?? '',
    }));
  return (keys: readonly AccountKey[]): void => {
    followUnread(keys.flatMap(seen));
    for (const key of keys) {
      tellWaitingLimit(dangers, key, state.account(key)?.label ?? 'Rithmic', () => waitingRule(core, key));
      follow({
        account: key,
        text: `${state.account(key)?.label} · Limites de risque NON surveillées : elles ne fermeront pas la position ouverte. Vérifie le relais et Rithmic Trader Pro.`,
        isWanted: () => guarded().includes(key) && state.account(key) !== undefined,
        isReached: () => state.ready(key),
        lastRead: () => state.read(key)?.begun ?? 0,
        isGuarded() {
          const { positions = [], orders = [], outdated, begun = 0 } = state.read(key) ?? {};
          const isStale = outdated === true || core.sentOrders.isSince(key, begun);
          const mayHold = isStale || positions.length > 0 || orders.length > 0;
          return mayHold && core.profiles.live(key, rithmicRiskMetrics(state, key)).active;
        },
      });
    }
  };
}

/**
 * Whether the relay of these accounts may be left: at once, unless a position would go out of sight with it. The other
 * windows leave it too, so it may be one that only they watch.
 */
export async function mayLeaveRelay(core: RithmicCore, served: readonly AccountKey[]): Promise<boolean> {
  const { state, guarded } = core;
  await Promise.all(served.map(key => inTime(state.refresh(key))));
  const positions = served.flatMap(key =>
    (state.read(key)?.positions ?? []).map(row => lastSight(state.account(key)!.label, row)),
  );
  const limits = unwatchedLimits(
    core,
    served.filter(key => guarded().includes(key)),
  );
  const lines = [...positions, ...limits];
  return (
    !lines.length ||
    askQuestion({ title: 'Déconnecter ce relais ?', lines, yes: 'Déconnecter', no: 'Rester' })
  );
}
