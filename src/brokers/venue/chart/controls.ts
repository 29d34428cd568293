import { $ } from '../../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import { placementHint } from '../../../trading/chart-orders/target-buttons';
import { setupProtectedAddButton } from '../../ibkr/protection/add-button';
import { paintButton, renderIbkrBreakEven, renderIbkrManualProtection } from '../protection/buttons';
import { fields, fieldTag, ibkrChartProtectionActions, ibkrProtectionContext } from '../protection/fields';
import { pauseOf, type RelayDesk } from '../relay-desk';
import type { ProtectionPick } from './pick';

/** The protection buttons beside the chart. The returned call draws them. */
export function setupChartControls(desk: RelayDesk, pick: ProtectionPick): (isShown: boolean) => void {
  const group = $('ibkr-chart-targets')!;
  const buttons = { target: $('ibkr-chart-attach-tp')!, stop: $('ibkr-chart-attach-sl')! };
  const paintAdd = setupProtectedAddButton(desk);
  for (const field of fields) buttons[field].addEventListener('click', () => pick.press(field));

  return isShown => {
    paintHidden(group, !isShown);
    if (!isShown) return;
    const context = desk.context();
    paintAttribute(group, 'data-provider', context?.provider ?? '');
    const pause = pauseOf(desk);
    const note = renderIbkrManualProtection(desk, 'chart-open-ibkr-protection');
    const actions = context && ibkrProtectionContext(context) ? ibkrChartProtectionActions(context) : {};
    const obstacle =
      context?.provider === 'Rithmic' && context.orders.some(({ protection }) => protection)
        ? 'Le relais Rithmic permet une seule nouvelle protection après l’ouverture de la position.'
        : (note ?? 'Vérifie les protections ouvertes pour ce contrat.');
    for (const field of fields) {
      const [action, button, tag] = [actions[field], buttons[field], fieldTag(field)];
      paintText(button, `${action?.order ? 'Déplacer' : 'Placer'} ${tag}`);
      paintButton(
        button,
        action && !pause && !desk.busy(),
        pause ?? (action ? placementHint(tag) : obstacle),
      );
      paintAttribute(button, 'aria-pressed', String(pick.armed() === field));
    }
    renderIbkrBreakEven(desk, 'ibkr-chart-break-even');
    paintAdd(context);
  };
}
