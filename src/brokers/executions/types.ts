import type { ZirivezTrade } from '../../trading/types';
import type { IbkrExecutions } from '../ibkr/transport';
import type { RithmicConnection } from '../rithmic/connection';

/** An account whose executions can be listed. */
export interface ExecutionAccount {
  key: string;
  broker: 'zirivez' | 'ibkr' | 'rithmic';
  name: string;
}

/** What the dialog reads of the panel at each use. */
export interface ExecutionContext {
  token?: string;
  accounts: ExecutionAccount[];
  chartAccount?: string;
  /** The name of a VevozudU contract. */
  contractName(id: string): string;
  /** The executions of the present session of the chart's VevozudU account. */
  session?: { accountKey: string; trades?: readonly ZirivezTrade[] };
  /** That of the IBKR relay. */
  mode?: string;
  executions(): Promise<Partial<IbkrExecutions>>;
  rithmicFills: RithmicConnection['fills'];
}

/** One account in one New York calendar month. */
export interface ExecutionRange {
  key: string;
  account: ExecutionAccount;
  start: number;
  end: number;
}

interface Placed {
  time: number;
  accountKey: string;
}

/** An execution as a relay tells it. */
export interface RelayExecution extends Placed {
  id: string;
  symbol?: string;
  side?: string;
  quantity?: number;
  price?: number;
  currency?: string;
  commission?: number;
  realized?: number;
  pnlCurrency?: string;
}

/** An IBKR execution as it is stored. */
export interface IbkrRow extends RelayExecution {
  ibkr: true;
  account: string;
  mode: string;
}

/** An execution at any broker. */
export type ExecutionRow =
  (ZirivezTrade & Placed & { zirivez: true }) | (RelayExecution & { rithmic: true }) | IbkrRow;
