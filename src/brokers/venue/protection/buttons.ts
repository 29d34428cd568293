import { number } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { paintAttribute } from '../../../shell/paint';
import { enable } from '../../../trading/dom/tickets/ticket-parts';
import { brokerEntryProtection, pauseOf, type RelayDesk } from '../relay-desk';
import { ibkrBreakEvenPlan, sendBreakEven } from './break-even';
import { dialogPlan, type OpenProtection } from './dialog';
import { preparedText } from './protected-entry';

/** Enables a button, and says what it does or why it can't. */
export function paintButton(button: HTMLElement, isEnabled: unknown, hint: string): void {
  enable(button, isEnabled);
  paintAttribute(button, 'title', hint);
}

/** Draws a "Régler TP/SL". Gives what stands in its way, else what is prepared. */
export function renderIbkrManualProtection(desk: RelayDesk, id: string): string | undefined {
  const [context, pause] = [desk.context(), pauseOf(desk)];
  const { error } = dialogPlan(context, desk.grouped());
  const purpose = context?.position?.quantity
    ? 'Placer ou modifier le TP et le SL de la position.'
    : 'Préparer le TP ou le SL de la prochaine entrée.';
  paintButton($(id)!, !pause && !error && !desk.busy(), pause ?? error ?? purpose);
  const prepared = brokerEntryProtection(desk, context);
  return error ?? (prepared && preparedText(prepared));
}

/** Draws a "B/E". Gives what stands in its way. */
export function renderIbkrBreakEven(desk: RelayDesk, id: string): string | undefined {
  const [context, pause] = [desk.context(), pauseOf(desk)];
  const plan = ibkrBreakEvenPlan(context, desk.breakEvenTicks());
  const hint =
    plan.error === undefined
      ? `${plan.stop ? 'Déplacer' : 'Placer'} le stop B/E à ${number(plan.price)}`
      : plan.error;
  paintButton($(id)!, !pause && !plan.error && !desk.busy(), pause ?? hint);
  return plan.error;
}

/** Makes the "Régler TP/SL" and "B/E" of the chart and of the ladder work. */
export function setupProtectionButtons(desk: RelayDesk, open: OpenProtection): void {
  function applyBreakEven(): void {
    const plan = ibkrBreakEvenPlan(desk.context(), desk.breakEvenTicks());
    if (plan.error === undefined && desk.sendsDirectly())
      void desk.run('entry', wanted => sendBreakEven(desk, plan, wanted));
    else open(plan);
  }
  for (const id of ['chart-open-ibkr-protection', 'dom-ibkr-protect'])
    $(id)!.addEventListener('click', () => open(dialogPlan(desk.context(), desk.grouped())));
  for (const id of ['ibkr-chart-break-even', 'dom-ibkr-break-even'])
    $(id)!.addEventListener('click', applyBreakEven);
  $('ibkr-break-even-settings')!.addEventListener('click', () => $('open-break-even-settings')!.click());
}
