import type { AccountKey } from '../../../trading/accounts/account-key';
import { askQuestion } from '../../../trading/desk/question';
import { rithmicRiskMetrics } from './metrics';
import type { RithmicCore } from './types';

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

/** Whether the relay at a port may be left: at once, unless limits guard a position through it. */
export async function mayLeaveRelay(core: RithmicCore, port: number): Promise<boolean> {
  const served = core.guarded().filter(key => core.state.account(key)?.port === port);
  const lines = unwatchedLimits(core, served);
  return (
    !lines.length ||
    askQuestion({ title: 'Déconnecter ce relais ?', lines, yes: 'Déconnecter', no: 'Rester' })
  );
}
