import type { StayingWarning } from '../../trading/dangers/dangers';
import type { StrategyScope } from '../accounts/types';

/** What the trader must know with the dialog closed. */
export type Danger = 'uncertain' | 'close late' | 'close missed' | 'disarmed' | 'stopped';

const endings: Record<Danger, string> = {
  uncertain: 'Automatisation désactivée. Vérifie la position et les ordres chez le courtier.',
  'close late': 'La sortie n’est pas encore partie : vérifie la position.',
  'close missed': 'La sortie ne sera pas retentée : vérifie la position et ferme-la toi-même.',
  disarmed: 'Aucun signal ne fermera plus la position : gère-la toi-même.',
  stopped: 'Aucun ordre automatique ne partira plus de cette fenêtre.',
};

/** The strategy's lasting warning lines; each stays until the trader has read it. */
export function createDangers(changed: (raised?: string) => void) {
  const lines = new Map<string, StayingWarning>();
  // The end alone concerns the window: arming it anywhere puts an end to that line.
  const keyOf = (danger: Danger, { label }: StrategyScope) =>
    danger === 'stopped' ? 'strategy stopped' : `strategy ${danger} ${label}`;
  function clear(danger: Danger, scope: StrategyScope): void {
    if (lines.delete(keyOf(danger, scope))) changed();
  }
  return {
    raise(danger: Danger, scope: StrategyScope, reason: string): void {
      const { accountId, label } = scope;
      // No money is at risk in a replay.
      if (accountId === undefined) return;
      const key = keyOf(danger, scope);
      const text = `Stratégie · ${label} · ${reason} ${endings[danger]}`;
      // Without a position no money is at risk.
      const urgent = danger !== 'stopped';
      const actions = [{ label: 'Compris', run: () => clear(danger, scope) }];
      lines.set(key, { key, accountId, text, urgent, actions });
      changed(urgent ? text : undefined);
    },
    clear,
    warnings: (): readonly StayingWarning[] => [...lines.values()],
  };
}

/** The warning lines as the strategy writes them. */
export type Dangers = Pick<ReturnType<typeof createDangers>, 'raise' | 'clear'>;
