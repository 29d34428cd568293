/** Names a trading account across the brokers: VevozudU's id in decimal, `ibkr:<id>` or `rithmic:<system>:<id>`. */
export type AccountKey = string;

/** The brokers, in the order in which their accounts are listed. */
export const brokers = ['zirivez', 'ibkr', 'rithmic'] as const;

/** A broker that holds trading accounts. */
export type Broker = (typeof brokers)[number];

/** The key of a VevozudU account. */
export const zirivezKey = (id: number): AccountKey => String(id);

/** The key of an IBKR account. */
export const ibkrKey = (id: string): AccountKey => `ibkr:${id}`;

/** The key of a Rithmic account. Only `accountName` takes it apart again. */
export const rithmicKey = (system: string, id: string): AccountKey =>
  `rithmic:${encodeURIComponent(system)}:${encodeURIComponent(id)}`;

/** The key names an IBKR account. */
export const isIbkrRisk = (key: unknown): boolean => typeof key === 'string' && key.startsWith('ibkr:');

/** The key names a Rithmic account. */
export const isRithmic = (key: unknown): boolean => typeof key === 'string' && key.startsWith('rithmic:');

/** The key names an account that a relay on the trader's computer reaches. */
export const isExternalRisk = (key: unknown): boolean => isIbkrRisk(key) || isRithmic(key);

/** The broker of an account. */
export const brokerOf = (key: AccountKey): Broker =>
  isIbkrRisk(key) ? 'ibkr' : isRithmic(key) ? 'rithmic' : 'zirivez';

/** The id by which IBKR knows the account of this key. */
export const ibkrAccountId = (key: AccountKey): string => key.slice('ibkr:'.length);

/** Names an account that no broker lists any more: its key is nothing for the trader to read. */
export function accountName(key: AccountKey): string {
  const [broker, ...parts] = key.split(':');
  if (isIbkrRisk(key)) return `IBKR · ${ibkrAccountId(key)}`;
  return isRithmic(key) ? ['Rithmic', ...parts.map(decodeURIComponent)].join(' · ') : `Compte #${broker}`;
}

/** The IBKR accounts that may join a group in a mode of the relay: paper accounts begin with "DU". */
export function ibkrEligibleAccounts(ids: readonly string[], mode: string | undefined): string[] {
  if (mode !== 'live' && mode !== 'paper') return [];
  return ids.filter(id => id.startsWith('DU') === (mode === 'paper'));
}
