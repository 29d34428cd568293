import type { ZirivezAccount } from '../../trading/types';
import { modeLabel } from '../venue/scope';
import type { ExecutionAccount } from './types';

/** The connected accounts of the three brokers, under the names that the list of executions gives them. */
export function executionAccounts(
  zirivez: readonly ZirivezAccount[],
  ibkr: { connected: boolean; mode?: string; accounts: readonly string[] } | undefined,
  rithmic: readonly { key: string; label: string }[],
): ExecutionAccount[] {
  return [
    ...zirivez.map(({ id, name }) => ({
      key: String(id),
      broker: 'zirivez' as const,
      name: `VevozudU · ${name || `#${id}`}`,
    })),
    ...(ibkr?.connected ? ibkr.accounts : []).map(id => ({
      key: `ibkr:${id}`,
      broker: 'ibkr' as const,
      name: `IBKR ${modeLabel(ibkr?.mode)} · ${id}`,
    })),
    ...rithmic.map(({ key, label }) => ({ key, broker: 'rithmic' as const, name: label })),
  ];
}
