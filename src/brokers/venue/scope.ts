import type { RelayScope } from './types';

/** Names an account, its relay and a contract. Stored keys are built on it. */
export const scopeKey = ({ provider, id, mode, port, contract }: RelayScope): string =>
  JSON.stringify([provider, id, mode, port, contract.conId]);

/** Both send to the same place from the same load of the market. */
export const sameIbkrChartScope = (a: RelayScope | undefined, b: RelayScope | undefined): boolean =>
  a !== undefined &&
  a.id === b?.id &&
  a.contract.conId === b.contract.conId &&
  a.state === b.state &&
  a.mode === b.mode &&
  a.port === b.port;

/** The tick of the chart's contract. */
export const tickOf = (scope: RelayScope): number => scope.state.contract?.tickSize ?? 0;

/** How the trader calls a mode of TWS. */
export const modeLabel = (mode: string | undefined): string => (mode === 'live' ? 'Réel' : 'Paper');
