import { $ } from '../../../shell/lookup';
import { buildTargetRows, fillTargetRows, readTargetRows } from '../../../trading/targets/target-rows';
import { applyReplayBracket, bracketSettingsError } from '../protection/brackets';
import type { AccountHost } from '../types';

/** The dialog of the levels that simulated entries get. */
export function createBracketDialog(host: AccountHost) {
  const dialog = $<HTMLDialogElement>('replay-targets-dialog')!;
  const [enabled, average] = ['enabled', 'average'].map(
    name => $<HTMLInputElement>(`replay-targets-${name}`)!,
  );
  const [form, help, status] = ['form', 'help', 'status'].map(name => $(`replay-targets-${name}`)!);
  const rows = buildTargetRows($('replay-target-distance-rows')!);
  const close = () => dialog.close();

  function renderReplayTargetMode(): void {
    for (const { tag, label, unitLabel } of rows) {
      label.hidden = average.checked && !tag.endsWith('1');
      unitLabel.hidden = label.hidden;
    }
    help.textContent = average.checked
      ? 'TP1 et SL1 couvrent toute la position. Ils sont recalculés après chaque ajout exécuté. Les distances en dollars s’appliquent à la position entière, avant frais.'
      : 'Chaque entrée reçoit ses propres niveaux à son prix d’exécution. Les montants en dollars s’appliquent à cette entrée, avant frais.';
  }

  function openReplayTargets(): void {
    const settings = host.running()?.bracketSettings;
    if (!settings || dialog.open) return;
    fillTargetRows(rows, settings.levels);
    enabled.checked = settings.enabled;
    average.checked = settings.average;
    status.textContent = '';
    renderReplayTargetMode();
    dialog.showModal();
  }

  for (const id of ['dom-replay-targets', 'replay-bracket-status'])
    $(id)!.addEventListener('click', openReplayTargets);
  $('close-replay-targets')!.addEventListener('click', close);
  average.addEventListener('change', renderReplayTargetMode);
  form.addEventListener('submit', event => {
    event.preventDefault();
    const state = host.running();
    if (!state) return;
    const settings = { enabled: enabled.checked, average: average.checked, levels: readTargetRows(rows) };
    status.textContent = bracketSettingsError(state, settings) ?? '';
    if (status.textContent) return;
    applyReplayBracket(state, settings);
    close();
    host.refresh();
  });
  return { openReplayTargets, close };
}
