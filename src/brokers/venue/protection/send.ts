import { refused, unsent } from '../../../trading/action-result';
import { holds } from '../order-rules';
import { ibkrProtectionPrice } from '../quotes';
import { contextOf, pauseOf, type RelayDesk } from '../relay-desk';
import type { Active, ProtectionContext, ProtectionLevels, RelayResult } from '../types';
import { type BreakEvenPlan, ibkrBreakEvenPlan } from './break-even';
import {
  fields,
  ibkrChartProtectionActions,
  ibkrProtectionContext,
  validIbkrProtectionLevel,
} from './fields';

/** Why a protection no longer leaves. */
export const movedOnText = 'Le compte ou la position a changé ou une action est en cours.';

/** Why a Rithmic protection would be executed at once. */
export const wrongSideText = 'Place la protection du bon côté du dernier prix.';

/** Rithmic takes one protection at a time, and a second price for the same field moves it. */
async function sendToRithmic(
  desk: RelayDesk,
  position: ProtectionContext,
  levels: ProtectionLevels,
  active: Active,
) {
  const [field, another] = fields.filter(field => Number.isFinite(levels[field]));
  if (!field || another) return refused('Sélectionne une seule protection pour la position ouverte.');
  const price = levels[field]!;
  if (!validIbkrProtectionLevel(position, field, price)) return refused(wrongSideText);
  const action = ibkrChartProtectionActions(desk.context()!)[field];
  if (!action) return refused('Vérifie les ordres du contrat avant de placer la protection Rithmic.');
  const broker = desk.broker('Rithmic');
  const reference = () => ibkrProtectionPrice(desk.context());
  return action.order
    ? broker.move(position.scope, action.order, price, active, reference)
    : broker.protect(position, { [field]: price }, active, reference);
}

/** Sends new protections for the position that the trader saw. It runs inside an operation of the desk. */
export async function sendIbkrProtection(
  desk: RelayDesk,
  { scope, quantity, average }: ProtectionContext,
  levels: ProtectionLevels,
  verify: Active,
): Promise<RelayResult> {
  const pause = pauseOf(desk);
  if (pause) return unsent(pause);
  const context = contextOf(desk, scope);
  if (!context || !verify()) return unsent(movedOnText);
  const position = ibkrProtectionContext(context);
  if (!position || !holds(context, quantity, average))
    return unsent(`La position ${scope.provider} ou la cotation a changé.`);
  const active = () => verify() && holds(contextOf(desk, scope), quantity, average);
  if (scope.provider === 'Rithmic') return sendToRithmic(desk, position, levels, active);
  return desk.broker('IBKR').protect(position, levels, active, () => ibkrProtectionPrice(desk.context()));
}

/** Sends a break-even stop for as long as the plan is the one that the trader saw. */
export async function sendBreakEven(
  desk: RelayDesk,
  seen: BreakEvenPlan,
  wanted: Active,
): Promise<RelayResult> {
  function change(): string | undefined {
    const plan = ibkrBreakEvenPlan(desk.context(), desk.breakEvenTicks());
    if (plan.error !== undefined) return plan.error;
    const isSame =
      plan.price === seen.price &&
      plan.stop?.id === seen.stop?.id &&
      plan.stop?.displayPrice === seen.stop?.displayPrice;
    return isSame
      ? undefined
      : 'Le stop ou le niveau B/E a changé. Vérifie la position puis clique de nouveau sur B/E.';
  }
  const changed = change();
  if (changed) return unsent(changed);
  return sendIbkrProtection(desk, seen, { stop: seen.price, breakEven: true }, () => wanted() && !change());
}
