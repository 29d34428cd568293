import { number } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { refused, unsent } from '../../../trading/action-result';
import { paintMessage, resultMessage } from '../../../trading/desk/message-line';
import { ibkrScopeMatches, pauseOf, type RelayDesk } from '../relay-desk';
import { scopeKey, tickOf } from '../scope';
import { sentence } from '../sentence';
import type { Active, Planned, ProtectionLevels, RelayResult } from '../types';
import { type DialogPlan, dialogTexts, priceFields } from './dialog-plan';
import { createDistanceRows } from './distance-rows';
import { saveBrokerEntryProtection } from './entry-plan';
import { fields, fieldTag, ibkrProtectionEstimate } from './fields';
import { type BracketPlan, existingDistances, ibkrPositionBracketPrices } from './position-brackets';
import { type DistanceStore, restoreIbkrPositionProtection, saveIbkrPositionProtection } from './remembered';
import { movedOnText, sendBreakEven } from './send';
import { submitIbkrManualProtection, submitIbkrPositionBrackets } from './submit';

/** Shows a plan in the dialog with some prices filled in, or says why there is none. */
export type OpenProtection = (plan: Planned<DialogPlan>, prices?: ProtectionLevels) => void;

/** The dialog in which the TP and SL of an entry or of a position are set. */
export function createProtectionDialog(desk: RelayDesk, area: DistanceStore): OpenProtection {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`ibkr-protection-${name}`)!;
  const dialog = part<HTMLDialogElement>('dialog');
  const [send, remember] = [part<HTMLButtonElement>('send'), part<HTMLButtonElement>('remember')];
  const inputs = { target: part<HTMLInputElement>('tp'), stop: part<HTMLInputElement>('sl') };
  const rows = createDistanceRows($('ibkr-entry-protection-levels')!);
  let shown: DialogPlan | undefined;

  const say = (result: RelayResult) => paintMessage(part('status'), resultMessage(result));

  function allocationLines(plan: BracketPlan): string[] {
    const typed = rows.read(plan);
    const priced = typed.error === undefined ? ibkrPositionBracketPrices(plan, typed.levels) : typed;
    if (priced.error !== undefined) return [];
    return priced.levels.map(({ tag, quantity, price }) => `${tag} · ${quantity} ct à ${number(price)}`);
  }

  function showEstimates(): void {
    const plan = shown!;
    const estimates = priceFields(plan).flatMap(field => {
      const price = inputs[field].valueAsNumber;
      return plan.mode !== 'entry' && price > 0
        ? sentence(fieldTag(field), ibkrProtectionEstimate(plan, price))
        : [];
    });
    const allocation = plan.mode === 'brackets' ? allocationLines(plan) : [];
    paintMessage(part('allocation'), { text: allocation.join(' | ') });
    paintMessage(part('estimate'), { text: estimates.join(' | ') });
  }

  function showPrices(plan: DialogPlan, prices: ProtectionLevels): void {
    const asked = priceFields(plan);
    $('ibkr-position-protection-levels')!.hidden = !asked.length;
    $('ibkr-entry-protection-levels')!.hidden = asked.length > 0;
    for (const field of fields) {
      const input = inputs[field];
      const working = plan.mode === 'manual' ? plan.actions[field]?.order?.displayPrice : undefined;
      input.disabled = input.closest('label')!.hidden = !asked.includes(field);
      input.readOnly = plan.mode === 'break-even';
      input.required = asked.length === 1 && !input.readOnly;
      input.step = input.min = String(tickOf(plan.scope));
      input.value = String(plan.mode === 'break-even' ? plan.price : (prices[field] ?? working ?? ''));
    }
  }

  async function showDistances(plan: DialogPlan): Promise<void> {
    const prepared = desk.entryProtections.get(scopeKey(plan.scope));
    if (plan.mode !== 'brackets') return rows.show(prepared ?? []);
    rows.show(existingDistances(plan), plan);
    const fill = rows.fillLater();
    const levels = await restoreIbkrPositionProtection(area, plan, prepared);
    if (shown !== plan || !dialog.open || send.disabled || !ibkrScopeMatches(desk, plan.scope)) return;
    fill(levels);
    showEstimates();
  }

  async function transmit(
    plan: Exclude<DialogPlan, { mode: 'entry' }>,
    wanted: Active,
  ): Promise<RelayResult> {
    if (plan.mode === 'break-even') return sendBreakEven(desk, plan, wanted);
    if (plan.mode === 'manual')
      return submitIbkrManualProtection(
        desk,
        plan,
        { target: inputs.target.valueAsNumber, stop: inputs.stop.valueAsNumber },
        wanted,
      );
    const typed = rows.read(plan);
    if (typed.error !== undefined) return refused(typed.error);
    const result = await submitIbkrPositionBrackets(desk, plan, typed.levels, wanted);
    if (result.outcome !== 'accepted') return result;
    const kept = await saveIbkrPositionProtection(area, plan, typed.levels);
    return { ...result, text: sentence(result.text, kept.outcome !== 'accepted' && kept.text) };
  }

  const endsDialog = ({ outcome, disarm, completed }: RelayResult) =>
    outcome === 'accepted' || disarm || completed;

  async function submit(plan: DialogPlan): Promise<RelayResult> {
    if (plan.mode === 'entry') {
      const result = saveBrokerEntryProtection(desk, plan.scope, rows.read());
      if (result.outcome === 'accepted') desk.report(result);
      return result;
    }
    const pause = pauseOf(desk);
    if (pause || desk.busy()) return unsent(pause ?? movedOnText);
    return desk.run('entry', async wanted => {
      const result = await transmit(plan, wanted);
      // What stays in the dialog needs no second one over it.
      return endsDialog(result) ? result : { ...result, reviewed: true };
    });
  }

  /** Runs what a button does, one thing at a time; the answer is dropped when another plan is shown by then. */
  async function press(
    work: (plan: DialogPlan) => Promise<RelayResult>,
    answer: (result: RelayResult) => void,
  ) {
    const plan = shown;
    if (!plan || send.disabled) return;
    send.disabled = remember.disabled = true;
    const result = await work(plan);
    send.disabled = remember.disabled = false;
    if (shown === plan) answer(result);
  }

  async function rememberTyped(plan: DialogPlan): Promise<RelayResult> {
    const typed = rows.read(plan as BracketPlan);
    return typed.error === undefined
      ? saveIbkrPositionProtection(area, plan as BracketPlan, typed.levels)
      : refused(typed.error);
  }

  part('form').addEventListener('input', showEstimates);
  part('form').addEventListener('submit', event => {
    event.preventDefault();
    void press(submit, result => (endsDialog(result) ? dialog.close() : say(result)));
  });
  remember.addEventListener('click', () => void press(rememberTyped, say));
  part('close').addEventListener('click', () => dialog.close());

  return (plan, prices = {}) => {
    if (plan.error !== undefined) return desk.report(refused(plan.error));
    shown = plan;
    const texts = dialogTexts(plan, desk.context()?.label ?? plan.scope.id);
    part('title').textContent = texts.title;
    part('position').textContent = texts.position;
    part('sl-label').textContent = texts.stopLabel;
    $('broker-protection-link-help')!.textContent = texts.help;
    send.textContent = texts.send;
    remember.hidden = plan.mode !== 'brackets';
    paintMessage(part('status'), { text: '' });
    showPrices(plan, prices);
    void showDistances(plan);
    showEstimates();
    if (!dialog.open) dialog.showModal();
  };
}
