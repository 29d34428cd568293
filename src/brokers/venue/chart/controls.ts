/*
 * Wires and draws the protection buttons beside the chart. Setup attaches the listeners once and
 * returns a painter, which can then run as often as needed and reads the desk anew each time. The
 * buttons for TP and SL only arm a pick; the button for a protected add starts its operation
 * directly. That add shares one flag with its painter, so that a redraw during the sending shows
 * the progress label.
 */
import { plural } from '../../../shell/french';
import { $ } from '../../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import { placementHint } from '../../../trading/chart-orders/target-buttons';
import {
  ibkrProtectedAddAdjustment,
  ibkrProtectedAddCoverage,
  ibkrProtectedAddPlan,
  levelsText,
  startIbkrProtectedAdd,
} from '../../ibkr/protection/protected-add';
import { paintButton, renderIbkrBreakEven, renderIbkrManualProtection } from '../protection/buttons';
import { fields, fieldTag, ibkrChartProtectionActions, ibkrProtectionContext } from '../protection/fields';
import { pauseOf, type RelayDesk } from '../relay-desk';
import { sentence } from '../sentence';
import type { BrokerChartContext } from '../types';
import type { ProtectionPick } from './pick';

/**
 * A state without an entry here, or no adjustment at all, falls back to the covered size.
 */
const stateTexts: Record<string, string> = {
  pending: 'Recalcul en attente',
  adjusting: 'Recalcul en cours',
  review: 'À vérifier dans TWS',
};
const usualLabel = 'Ajouter 1 contrat protégé';

/**
 * An error decides the label before anything else; only a plan without one is told apart by
 * whether its levels will be recentred on the new average price.
 */
function looks(plan: ReturnType<typeof ibkrProtectedAddPlan>): { label: string; hint: string } {
  if (plan.error !== undefined)
    return { label: plan.update ? 'Vérifier le relais IBKR' : usualLabel, hint: plan.error };
  return plan.rebase
    ? {
        label: usualLabel,
        hint: 'Ajouter un contrat protégé au marché, puis recentrer les niveaux TP et SL sur le prix moyen confirmé.',
      }
    : {
        label: 'Ajouter 1 contrat · TP/SL actuels',
        hint: 'Ajout protégé Paper aux prix actuels du TP et du SL. Le recalcul du prix moyen nécessite la mise à jour du relais.',
      };
}

function paintCoverage(output: HTMLElement, context: BrokerChartContext | undefined): void {
  const [coverage, adjustment] = [ibkrProtectedAddCoverage(context), ibkrProtectedAddAdjustment(context)];
  paintHidden(output, !coverage && !adjustment);
  // Relies on the hidden property having been set just above. The text is left as it was, since
  // nobody sees it.
  if (output.hidden) return;
  // Coverage comes first, then the adjustment. The sign is dropped, so a quantity of -2 reads as 2
  // ct.
  const size = Math.abs(coverage?.quantity ?? adjustment?.quantity ?? 0);
  const covered = `${size} ct couvert${plural(size)}`;
  paintText(output, `TP/SL · ${stateTexts[adjustment?.state ?? ''] ?? covered}`);
  paintAttribute(output, 'title', sentence(coverage && levelsText(coverage), adjustment?.message));
}

/** The chart's button that adds a protected contract. The returned call draws it. */
function setupProtectedAddButton(desk: RelayDesk): (context: BrokerChartContext | undefined) => void {
  const button = $('ibkr-chart-add-protected')!;
  const output = $('ibkr-chart-protected-size')!;
  // Lives outside the painter because the button is redrawn while the add is still running.
  let isSending = false;

  // Handed to the add, which calls it when the sending begins. Until then, for instance while a
  // question is open, the button keeps its usual label.
  function sending(): void {
    isSending = true;
    desk.changed();
  }
  button.addEventListener('click', async () => {
    await startIbkrProtectedAdd(desk, { direct: true, openUpdate: true, sending });
    isSending = false;
    desk.changed();
  });

  return context => {
    // Needs a position other than zero, on a contract that is not an equity, and no grouped desk.
    const isShown =
      context?.provider === 'IBKR' && context.position?.quantity && !context.equity && !desk.grouped();
    paintHidden(button, !isShown);
    // Passing undefined hides the size as well, so it can't outlast the button.
    paintCoverage(output, isShown ? context : undefined);
    if (!isShown) return;
    const plan = ibkrProtectedAddPlan(context, desk);
    const { label, hint } = looks(plan);
    paintText(button, isSending ? 'Ajout en cours…' : label);
    // A plan whose error calls for an update of the relay keeps the button enabled: the click is
    // then the way to that update. Any other error disables it and shows as the hint.
    paintButton(button, !desk.busy() && (!plan.error || plan.update), hint);
  };
}

/** The protection buttons beside the chart. The returned call draws them. */
export function setupChartControls(desk: RelayDesk, pick: ProtectionPick): (isShown: boolean) => void {
  const group = $('ibkr-chart-targets')!;
  const buttons = { target: $('ibkr-chart-attach-tp')!, stop: $('ibkr-chart-attach-sl')! };
  const paintAdd = setupProtectedAddButton(desk);
  // Attached here and not in the painter, which would add another listener at every drawing.
  for (const field of fields) buttons[field].addEventListener('click', () => pick.press(field));

  return isShown => {
    paintHidden(group, !isShown);
    if (!isShown) return;
    const context = desk.context();
    paintAttribute(group, 'data-provider', context?.provider ?? '');
    const pause = pauseOf(desk);
    // Draws the manual protection and also returns a note, used below to explain why no button is
    // available.
    const note = renderIbkrManualProtection(desk, 'chart-open-ibkr-protection');
    // Without a readable protected position there are no actions, so both buttons end up disabled.
    const actions = context && ibkrProtectionContext(context) ? ibkrChartProtectionActions(context) : {};
    // Shown only where a button has no action. On Rithmic a protection already present outranks
    // the note.
    const obstacle =
      context?.provider === 'Rithmic' && context.orders.some(({ protection }) => protection)
        ? 'Le relais Rithmic permet une seule nouvelle protection après l’ouverture de la position.'
        : (note ?? 'Vérifie les protections ouvertes pour ce contrat.');
    for (const field of fields) {
      const [action, button, tag] = [actions[field], buttons[field], fieldTag(field)];
      paintText(button, `${action?.order ? 'Déplacer' : 'Placer'} ${tag}`);
      // A pause replaces any other hint. A busy desk disables the button but leaves the hint
      // alone, as that state soon passes.
      paintButton(
        button,
        action && !pause && !desk.busy(),
        pause ?? (action ? placementHint(tag) : obstacle),
      );
      // Tells assistive technology which of the two picks is armed.
      paintAttribute(button, 'aria-pressed', String(pick.armed() === field));
    }
    renderIbkrBreakEven(desk, 'ibkr-chart-break-even');
    paintAdd(context);
  };
}
