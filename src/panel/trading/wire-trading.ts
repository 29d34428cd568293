/*
 * Collects the trading parts in one shared object, which each wiring function reaches through a
 * getter, and gives the panel that object once it is full.
 */
import type { Panel } from '../panel';
import type { Trading } from './trading';
import { wireAccounts } from './wire-accounts';
import { wireChartOrders } from './wire-chart-orders';
import { wireGroups } from './wire-groups';
import { wireLadder } from './wire-ladder';
import { wireLossLimits } from './wire-loss-limits';
import { wireOrderDesk } from './wire-order-desk';
import { wireRisk } from './wire-risk';
import { wireWebOrder } from './wire-web-order';
import { wireZirivez } from './wire-zirivez';

/**
 * Builds trading, the guards first. While it is built a part may use those before it; the later ones only from its
 * callbacks.
 */
export function wireTrading(panel: Panel): void {
  if (panel.mode.detached) return;
  // The cast hides gaps: a part read too early is undefined, without a type error.
  const parts = {} as { -readonly [Name in keyof Trading]: Trading[Name] };
  const trading = () => parts;
  parts.risk = wireRisk(panel, trading);
  parts.accounts = wireAccounts(panel, trading);
  parts.lossLimits = wireLossLimits(panel, trading);
  // Destructures risk, accounts and lossLimits at once, so those three must be set by now.
  parts.zirivez = wireZirivez(panel, trading);
  parts.webOrder = wireWebOrder(panel, trading);
  parts.desk = wireOrderDesk(panel, trading);
  parts.groups = wireGroups(panel, trading);
  parts.chartOrders = wireChartOrders(panel, trading);
  parts.ladder = wireLadder(panel, trading);
  // Comes last because the controllers get no market while this is unset.
  panel.trading = parts;
}
