/*
 * Chooses what the protection dialog is for and supplies the texts that go with it. The context
 * and the requested fields lead to one of the manual, bracket or entry planners, whose result is
 * tagged with a `mode`; a break-even plan is accepted by the text functions but is not produced
 * here. The other functions branch on that `mode` to pick the price fields, the title, the button
 * and the help. Nothing is stored, so the same inputs lead down the same branch.
 */
import { number } from '../../../shell/formats';
import { ibkrProtectionType } from '../order-rules';
import { sentence } from '../sentence';
import type { BrokerChartContext, Planned, RelayScope } from '../types';
import type { BreakEvenPlan } from './break-even';
import { brokerEntryProtectionPlan } from './entry-plan';
import { type Field, fields, fieldTag, ibkrManualProtectionPlan, type ManualPlan } from './fields';
import { type BracketPlan, ibkrPositionBracketPlan } from './position-brackets';

/** What the protection dialog is open for. */
export type DialogPlan =
  | { mode: 'entry'; scope: RelayScope }
  | ({ mode: 'brackets' } & BracketPlan)
  | ({ mode: 'manual' } & ManualPlan)
  | ({ mode: 'break-even' } & BreakEvenPlan);

/** What "Régler TP/SL" opens, or with `requested` the prices of some fields. */
export function dialogPlan(
  context: BrokerChartContext | undefined,
  grouped: boolean,
  requested?: readonly Field[],
): Planned<DialogPlan> {
  // A short position counts as held as well, since -2 is truthy; 0 or a missing position counts as
  // flat.
  const isHeld = Boolean(context?.position?.quantity);
  // Requested fields take the manual plan even when flat, so this test has to come before the
  // other two. Without them, a held Rithmic position comes here too, and one from another provider
  // goes on to the brackets.
  if (requested || (isHeld && context?.provider === 'Rithmic')) {
    const plan = ibkrManualProtectionPlan(context, requested);
    // A failed plan is passed on untouched, so the planner's own error text reaches the caller.
    return plan.error === undefined ? { mode: 'manual', ...plan } : plan;
  }
  if (isHeld) {
    const plan = ibkrPositionBracketPlan(context, grouped);
    return plan.error === undefined ? { mode: 'brackets', ...plan } : plan;
  }
  const plan = brokerEntryProtectionPlan(context, grouped);
  return plan.error === undefined ? { mode: 'entry', ...plan } : plan;
}

/** The fields whose prices the dialog shows. */
export function priceFields(plan: DialogPlan): Field[] {
  if (plan.mode === 'break-even') return ['stop'];
  // Filtering `fields` keeps its order whatever the order of the actions. Entry and bracket plans
  // give an empty list because their levels are distances, not prices.
  return plan.mode === 'manual' ? fields.filter(field => plan.actions[field]) : [];
}

/**
 * There is no default case: under strict null checks, a mode added to DialogPlan without its texts
 * fails to compile.
 */
function modeTexts(plan: DialogPlan): { title: string; send: string; help: string } {
  const isRithmic = plan.scope.provider === 'Rithmic';
  switch (plan.mode) {
    case 'entry':
      return {
        title: 'TP/SL avant l’entrée',
        send: 'Enregistrer TP/SL',
        help: `Les contrats sont répartis entre les niveaux renseignés. Les montants en dollars US se calculent sur la quantité totale avant frais. ${
          isRithmic
            ? 'Rithmic applique les distances en ticks à l’exécution.'
            : 'IBKR fixe les prix de protection à partir du prix d’entrée de référence. Le SL est un Stop Market.'
        }`,
      };
    case 'brackets':
      return {
        title: 'Régler TP/SL',
        send: 'Transmettre TP/SL',
        help: plan.existing.size
          ? 'Les quantités des ordres ouverts sont conservées. Un champ vide garde le niveau existant.'
          : 'Les distances partent du prix moyen. Les contrats sont répartis entre les paliers renseignés. Les $ US se calculent sur la quantité totale avant frais. Le SL est un Stop Market.',
      };
    case 'manual':
      return {
        title: 'Protection',
        send: `Transmettre ${priceFields(plan).map(fieldTag).join('/')}`,
        help: isRithmic
          ? 'Pour un TP et un SL liés, saisis les deux distances au moment d’ouvrir un ordre Rithmic.'
          : 'Indique ou modifie un ou deux prix. Lorsque le TP et le SL sont liés dans TWS, une exécution peut annuler ou réduire l’autre.',
      };
    case 'break-even':
      return {
        title: 'Break-even',
        send: 'Confirmer B/E',
        help: `${plan.stop ? 'Déplacer le stop existant' : 'Placer un stop'} à ${number(plan.price)} pour toute la position.`,
      };
  }
}

/** The fixed texts of the dialog for a plan. */
export function dialogTexts(plan: DialogPlan, account: string) {
  const { title, send, help } = modeTexts(plan);
  // The stop's type decides the label: a TRAIL order gives "Prix SL suiveur". With no stop this is
  // undefined or false, and the label falls back to STP, "Prix SL Market".
  const stop = plan.mode === 'manual' ? plan.actions.stop?.order : plan.mode === 'break-even' && plan.stop;
  return {
    title: `${title} · ${plan.scope.provider}`,
    send,
    help,
    position: sentence(
      account,
      plan.scope.contract.symbol,
      plan.mode === 'entry' ? 'À plat' : `${plan.quantity > 0 ? 'Long' : 'Short'} ${Math.abs(plan.quantity)}`,
      plan.mode === 'brackets' && `Moyenne ${number(plan.average)}`,
    ),
    stopLabel: `Prix ${ibkrProtectionType(stop || { type: 'STP' })}`,
  };
}
