/*
 * Turns the result of an execution query into sentences for the status line. Missing prerequisites
 * are checked in turn, and the first one found is the whole answer. Otherwise the row count,
 * loading notice and errors come first, followed by notes on the brokers involved.
 */
import { pnlUSD } from '../../shell/formats';
import { zirivezTradeNet } from '../../trading/open-pnl';
import type { Found } from './query';
import type { ExecutionRow } from './types';

const loading = 'Chargement de l’historique…';

function countText(rows: ExecutionRow[]): string {
  const count = rows.length === 1 ? '1 ligne d’exécution' : `${rows.length} lignes d’exécution`;
  const nets = rows.flatMap(row => ('zirivez' in row ? zirivezTradeNet(row) : []));
  // The length check also protects the sum: reduce has no initial value and would throw on an
  // empty list.
  return nets.length ? `${count} · Net VevozudU ${pnlUSD(nets.reduce((sum, net) => sum + net))}` : count;
}

/** What the status line says of a query, a sentence each. */
export function statusParts(
  { accounts, brokers, rows, pending, errors }: Found,
  connected: boolean,
): string[] {
  if (!connected) return ['Connecte un compte VevozudU, IBKR ou Rithmic pour consulter les transactions.'];
  if (!accounts) return ['Coche au moins un compte, puis clique sur Afficher.'];
  if (!brokers.size) return ['Coche un mois et une année qui couvrent une période écoulée.'];
  const parts = rows.length ? [countText(rows)] : [];
  if (pending) parts.push(loading);
  parts.push(...errors);
  // Must run before the broker notes are added, or the list would not be empty.
  if (!parts.length) parts.push('Aucune exécution pour ces filtres.');
  if (brokers.has('ibkr'))
    parts.push(
      'IBKR · PnL réalisé fourni par TWS, coûts inclus. Le PnL brut par exécution reste indisponible.',
    );
  if (brokers.has('rithmic'))
    parts.push('Rithmic · exécutions fournies par le relais. Frais et PnL par exécution indisponibles.');
  return parts;
}
