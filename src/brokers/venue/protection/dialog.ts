/*
 * Runs the dialog in which protections are typed, estimated, sent or remembered. Opening it with a
 * plan stores that plan as the one shown, paints the texts and fills either the price fields or
 * the distance rows. Pressing a button reads the fields back and hands them to the function for
 * the plan's mode, and the result closes the dialog or appears in its status line. Slow work
 * compares its plan with the one shown when it returns, so an answer for an earlier plan is not
 * painted over a later one.
 */
import { number } from '../../../shell/formats';
import type { StorageArea } from '../../../shell/host';
import { $ } from '../../../shell/lookup';
import { type ActionResult, refused, unsent } from '../../../trading/action-result';
import { paintMessage, resultMessage } from '../../../trading/desk/message-line';
import { buildTargetRows, fillTargetRows, readTargetRows } from '../../../trading/targets/target-rows';
import { ibkrProtectionType } from '../order-rules';
import { ibkrScopeMatches, pauseOf, type RelayDesk } from '../relay-desk';
import { scopeKey, tickOf } from '../scope';
import { sentence } from '../sentence';
import type { Active, BrokerChartContext, Planned, ProtectionLevels } from '../types';
import { type BreakEvenPlan, sendBreakEven } from './break-even';
import {
  type Field,
  fields,
  fieldTag,
  ibkrManualProtectionPlan,
  ibkrProtectionEstimate,
  type ManualPlan,
} from './fields';
import {
  type BracketPlan,
  existingDistances,
  ibkrPositionBracketPlan,
  ibkrPositionBracketPrices,
  isLocked,
} from './position-brackets';
import {
  brokerEntryProtectionPlan,
  checkDistances,
  type EntryPlan,
  saveBrokerEntryProtection,
} from './protected-entry';
import { restoreIbkrPositionProtection, saveIbkrPositionProtection } from './remembered';
import { movedOnText, submitIbkrManualProtection, submitIbkrPositionBrackets } from './send';

/** What the protection dialog is open for. */
type DialogPlan = EntryPlan | BracketPlan | ManualPlan | BreakEvenPlan;

/** Shows a plan in the dialog with some prices filled in, or says why there is none. */
export type OpenProtection = (plan: Planned<DialogPlan>, prices?: ProtectionLevels) => void;

/** What "Régler TP/SL" opens. */
export function dialogPlan(context: BrokerChartContext | undefined, grouped: boolean): Planned<DialogPlan> {
  // Flat means preparing the next entry. With a position, the provider decides between single
  // prices and distances from the average.
  if (!context?.position?.quantity) return brokerEntryProtectionPlan(context, grouped);
  return context.provider === 'Rithmic'
    ? ibkrManualProtectionPlan(context)
    : ibkrPositionBracketPlan(context, grouped);
}

/** The fields whose prices the dialog shows. */
function priceFields(plan: DialogPlan): Field[] {
  if (plan.mode === 'break-even') return ['stop'];
  // Entry and bracket plans have no price fields, and this empty list is what makes showPrices
  // reveal the distance rows instead.
  return plan.mode === 'manual' ? fields.filter(field => plan.actions[field]) : [];
}

function textsOf(plan: DialogPlan): { title: string; send: string; help: string } {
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

/** The dialog in which the TP and SL of an entry or of a position are set. */
export function createProtectionDialog(desk: RelayDesk, area: StorageArea): OpenProtection {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`ibkr-protection-${name}`)!;
  const dialog = part<HTMLDialogElement>('dialog');
  const [send, remember] = [part<HTMLButtonElement>('send'), part<HTMLButtonElement>('remember')];
  const inputs = { target: part<HTMLInputElement>('tp'), stop: part<HTMLInputElement>('sl') };
  const rows = buildTargetRows($('ibkr-entry-protection-levels')!);
  // The plan on screen. It is compared by identity, so opening a new plan cuts off work begun for
  // the previous one, even if both have the same contents.
  let shown: DialogPlan | undefined;

  const say = (result: ActionResult) => paintMessage(part('status'), resultMessage(result));
  // Disabled rows are left out, so a locked level is not read as something typed. For brackets the
  // existing levels go along, for the check to take into account.
  const typedDistances = (plan: DialogPlan) =>
    checkDistances(
      readTargetRows(rows.filter(({ input }) => !input.disabled)),
      plan.mode === 'brackets' ? plan.existing : undefined,
    );

  function allocationLines(plan: BracketPlan): string[] {
    const typed = typedDistances(plan);
    // An error from the typing is carried through to the next line, so one test covers both
    // failures.
    const priced = typed.error === undefined ? ibkrPositionBracketPrices(plan, typed.levels) : typed;
    // Half-typed distances simply show no allocation; the reason is given when a button is
    // pressed.
    if (priced.error !== undefined) return [];
    return priced.levels.map(({ tag, quantity, price }) => `${tag} · ${quantity} ct à ${number(price)}`);
  }

  function showEstimates(): void {
    const plan = shown!;
    const estimates = priceFields(plan).flatMap(field => {
      const price = inputs[field].valueAsNumber;
      // An empty field reads as NaN, and NaN > 0 is false, so it adds no estimate, like zero or a
      // negative price.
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
    // The two groups exclude each other: with any price field asked for, the distance rows are
    // hidden, and the reverse.
    $('ibkr-position-protection-levels')!.hidden = !asked.length;
    $('ibkr-entry-protection-levels')!.hidden = asked.length > 0;
    for (const field of fields) {
      const input = inputs[field];
      const working = plan.mode === 'manual' ? plan.actions[field]?.order?.displayPrice : undefined;
      // Hiding alone would leave the input subject to the browser's validation; a disabled one
      // can't block the form.
      input.disabled = input.closest('label')!.hidden = !asked.includes(field);
      input.readOnly = plan.mode === 'break-even';
      // With two fields either may stay empty, but a lone one must be filled. A break-even price
      // is fixed by the plan, so nothing is asked of it.
      input.required = asked.length === 1 && !input.readOnly;
      // The tick is both the smallest price and the step: with a tick of 0.25, 100.25 is valid and
      // 100.10 is not.
      input.step = input.min = String(tickOf(plan.scope));
      // A price given by the caller wins over that of the working order. `??` falls through on
      // null or undefined, so a 0 would be kept.
      input.value = String(plan.mode === 'break-even' ? plan.price : (prices[field] ?? working ?? ''));
    }
  }

  // Fills the rows at once with what is known, then for a bracket plan adds the remembered levels
  // when they arrive.
  async function showDistances(plan: DialogPlan): Promise<void> {
    const prepared = desk.entryProtections.get(scopeKey(plan.scope));
    const held = plan.mode === 'brackets' ? plan : undefined;
    for (const { tag, input, select } of rows) {
      input.disabled = select.disabled = held !== undefined && isLocked(held, tag);
      // A level already open has no lower bound, so its distance may be negative; a new one starts
      // from 0.
      input.min = held?.existing.has(tag) ? '' : '0';
      const percent = select.querySelector<HTMLOptionElement>('[value="percent"]')!;
      percent.hidden = percent.disabled = held !== undefined;
    }
    fillTargetRows(rows, held ? existingDistances(held) : (prepared ?? []), 'ticks');
    // Other modes end here, before the first wait, so the rows are complete when the opener goes
    // on to the estimates.
    if (!held) return;
    // A number input gives an empty value for text it can't parse. badInput tells that apart from
    // a blank row, which would otherwise look untouched.
    const contents = () =>
      rows.map(({ input, select }) => `${input.value} ${select.value} ${input.validity.badInput}`);
    // Taken before the wait; a row that differs afterwards was edited by the trader.
    const before = contents();
    const levels = await restoreIbkrPositionProtection(area, held, prepared);
    // During the wait the dialog may have been closed or given another plan, a press may have
    // begun, or the desk may have changed scope. In each case the remembered levels no longer
    // belong in the rows.
    if (shown !== plan || !dialog.open || send.disabled || !ibkrScopeMatches(desk, plan.scope)) return;
    // What the trader has typed meanwhile stays.
    const now = contents();
    const isKnown = (tag: string) => levels.some(level => level.tag === tag);
    fillTargetRows(
      rows.filter(({ tag }, index) => isKnown(tag) && now[index] === before[index]),
      levels,
    );
    // Filling inputs from code fires no input event, so the estimates have to be refreshed here.
    showEstimates();
  }

  async function transmit(plan: Exclude<DialogPlan, EntryPlan>, wanted: Active): Promise<ActionResult> {
    // Sent before the inputs are read, because the price comes from the plan.
    if (plan.mode === 'break-even') return sendBreakEven(desk, plan, wanted);
    const prices = { target: inputs.target.valueAsNumber, stop: inputs.stop.valueAsNumber };
    if (plan.mode === 'manual') return submitIbkrManualProtection(desk, plan, prices, wanted);
    const typed = typedDistances(plan);
    if (typed.error !== undefined) return refused(typed.error);
    const result = await submitIbkrPositionBrackets(desk, plan, typed.levels, wanted);
    // Levels are remembered only once the broker side has accepted them. If saving then fails, the
    // outcome stays accepted and the failure is added to its text.
    if (result.outcome !== 'accepted') return result;
    const kept = await saveIbkrPositionProtection(area, plan, typed.levels);
    return { ...result, text: sentence(result.text, kept.outcome !== 'accepted' && kept.text) };
  }

  const endsDialog = ({ outcome, disarm, completed }: ActionResult) =>
    outcome === 'accepted' || disarm || completed;

  async function submit(plan: DialogPlan): Promise<ActionResult> {
    // An entry's protection is saved for later, so it skips the pause and busy tests and desk.run.
    // It is reported to the desk here because an accepted result closes the dialog and its status
    // line.
    if (plan.mode === 'entry') {
      const result = saveBrokerEntryProtection(desk, plan.scope, typedDistances(plan));
      if (result.outcome === 'accepted') desk.report(result);
      return result;
    }
    const pause = pauseOf(desk);
    // A pause gives its own text; a desk that is merely busy gives the general one.
    if (pause || desk.busy()) return unsent(pause ?? movedOnText);
    return desk.run('entry', async wanted => {
      const result = await transmit(plan, wanted);
      // What stays in the dialog needs no second one over it.
      return endsDialog(result) ? result : { ...result, reviewed: true };
    });
  }

  /** Runs what a button does, one thing at a time; the answer is dropped when another plan is shown by then. */
  async function press(
    work: (plan: DialogPlan) => Promise<ActionResult>,
    answer: (result: ActionResult) => void,
  ) {
    const plan = shown;
    // The disabled state of the send button is the lock for both buttons, and showDistances reads
    // it too.
    if (!plan || send.disabled) return;
    send.disabled = remember.disabled = true;
    const result = await work(plan);
    send.disabled = remember.disabled = false;
    if (shown === plan) answer(result);
  }

  async function rememberTyped(plan: DialogPlan): Promise<ActionResult> {
    const typed = typedDistances(plan);
    // The cast holds because the opener hides this button for every mode but brackets.
    return typed.error === undefined
      ? saveIbkrPositionProtection(area, plan as BracketPlan, typed.levels)
      : refused(typed.error);
  }

  part('form').addEventListener('input', showEstimates);
  part('form').addEventListener('submit', event => {
    // Without this the browser would submit the form itself, before the result is known.
    event.preventDefault();
    void press(submit, result => (endsDialog(result) ? dialog.close() : say(result)));
  });
  remember.addEventListener('click', () => void press(rememberTyped, say));

  return (plan, prices = {}) => {
    // A plan that failed leaves the dialog as it was; the reason goes to the desk.
    if (plan.error !== undefined) return desk.report(refused(plan.error));
    // Set before the painting below: showEstimates reads it, and showDistances compares it after
    // its wait.
    shown = plan;
    const { provider, id, contract } = plan.scope;
    const texts = textsOf(plan);
    const stop = plan.mode === 'manual' ? plan.actions.stop?.order : plan.mode === 'break-even' && plan.stop;
    part('title').textContent = `${texts.title} · ${provider}`;
    part('position').textContent = sentence(
      desk.context()?.label ?? id,
      contract.symbol,
      plan.mode === 'entry' ? 'À plat' : `${plan.quantity > 0 ? 'Long' : 'Short'} ${Math.abs(plan.quantity)}`,
      plan.mode === 'brackets' && `Moyenne ${number(plan.average)}`,
    );
    part('sl-label').textContent = `Prix ${ibkrProtectionType(stop || { type: 'STP' })}`;
    $('broker-protection-link-help')!.textContent = texts.help;
    send.textContent = texts.send;
    remember.hidden = plan.mode !== 'brackets';
    paintMessage(part('status'), { text: '' });
    showPrices(plan, prices);
    void showDistances(plan);
    // Comes after both fills, since it reads the values they have put in the inputs.
    showEstimates();
    // An open dialog is repainted in place, as calling showModal on it again can throw.
    if (!dialog.open) dialog.showModal();
  };
}
