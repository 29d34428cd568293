import { changedMeanwhile } from '../../shell/draft';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { paintDisabled, paintHidden, paintText } from '../../shell/paint';
import { createSharedValue } from '../../shell/shared-value';
import { isRecord } from '../../shell/values/records';
import { sameJson } from '../../shell/values/same-json';
import type { StrategyScope } from '../accounts/types';
import { type ChartStrategy, storedStrategy, strategyProblem } from './definition';
import { blankStrategy, createStrategyForm } from './form';
import { createStrategyRunner, type RunnerNeeds } from './runner';

const storageKey = 'zirivezChartStrategy';

/** The strategy of all windows, and whether they run it. */
interface SavedStrategy {
  strategy?: object;
  enabled?: unknown;
}

const savedStrategy = (stored: unknown): SavedStrategy => (isRecord(stored) ? stored : {});

const changedElsewhere = 'Une autre fenêtre a changé la stratégie.';
const stoppedElsewhere = 'Automatisation désactivée : une autre fenêtre a changé la stratégie.';

/** Where automatic orders would go, or why there can be none. */
function scopeText(scope: StrategyScope | undefined, enabled: boolean): string {
  if (!scope) return 'Choisis un compte de trading autorisé ou charge un Replay.';
  const { label, permitted, obstacle = 'Compte ou flux pas encore prêt.' } = scope;
  if (!permitted) return `${label} · ${obstacle}`;
  return enabled ? label : `${label} · Enregistre d’abord la stratégie.`;
}

/** Runs the strategy's switch and dialog, and gives what the market drives it by. The arming is never stored. */
export function setupChartStrategy(storage: StorageArea, needs: Omit<RunnerNeeds, 'say' | 'changed'>) {
  const toggle = $<HTMLInputElement>('chart-strategy-enabled')!;
  const edit = $('chart-strategy-edit')!;
  const badge = $('chart-strategy-armed')!;
  const dialog = $<HTMLDialogElement>('strategy-dialog')!;
  const formElement = $<HTMLFormElement>('strategy-form')!;
  const submit = $<HTMLButtonElement>('strategy-save')!;
  const automatic = $<HTMLInputElement>('strategy-auto')!;
  const scopeLabel = $('strategy-scope')!;
  const status = $('strategy-status')!;

  const say = (text: string) => paintText(status, text);
  const runner = createStrategyRunner({ ...needs, say, changed: () => draw() });
  let form: ReturnType<typeof createStrategyForm> | undefined;
  let strategy: ChartStrategy | undefined;
  let installed: SavedStrategy | undefined;
  const saved = createSharedValue(storage, storageKey, savedStrategy, install);
  /** The stored record is being read or written. */
  let busy = true;

  function draw(): void {
    const { enabled, armed } = runner;
    toggle.checked = enabled;
    automatic.checked = armed;
    paintDisabled(toggle, busy);
    paintDisabled(submit, busy);
    paintHidden(edit, !enabled);
    paintHidden(badge, !armed);
    paintText(edit, armed ? 'Auto actif · Modifier' : 'Modifier la stratégie');
    if (!dialog.open) return;
    const scope = needs.getScope();
    // While it is armed it can always be switched off.
    paintDisabled(automatic, busy || (!armed && !(enabled && scope?.permitted)));
    paintText(scopeLabel, scopeText(scope, enabled));
  }

  function sync(): void {
    if (runner.armed) runner.sync();
    if (dialog.open) draw();
  }

  function open(): void {
    form ??= createStrategyForm(formElement);
    form.open(strategy ?? blankStrategy);
    if (!dialog.open) dialog.showModal();
    sync();
  }

  async function load(): Promise<void> {
    try {
      await saved.load();
    } catch {
      say('Impossible de charger la stratégie.');
    }
    busy = false;
    draw();
  }

  /** Runs what is stored by now. What another window has saved or stopped isn't what was armed here. */
  function install(): void {
    if (!busy && sameJson(saved.value, installed)) return;
    const { strategy: next, enabled } = saved.value;
    strategy = next && storedStrategy(next);
    installed = saved.value;
    if (!busy) say(changedElsewhere);
    runner.stop(stoppedElsewhere);
    runner.run(enabled === true ? strategy : undefined);
    if (dialog.open) form?.follow(strategy ?? blankStrategy);
    draw();
  }

  async function save(change: (before: SavedStrategy) => SavedStrategy): Promise<boolean> {
    if (busy) return false;
    busy = true;
    if (runner.armed) say('Automatisation désactivée.');
    runner.disarm();
    try {
      await saved.commit(change);
      return true;
    } catch {
      say('Impossible d’enregistrer la stratégie.');
      return false;
    } finally {
      busy = false;
      draw();
    }
  }

  toggle.addEventListener('change', async () => {
    const wanted = toggle.checked;
    if (!wanted) {
      // It stops at once, whatever becomes of the write.
      if (runner.armed) say('Automatisation désactivée.');
      runner.run(undefined);
    }
    if (strategy) await save(before => ({ ...before, enabled: wanted }));
    if (wanted) open();
  });
  for (const button of [edit, badge]) button.addEventListener('click', open);
  formElement.addEventListener('submit', async event => {
    event.preventDefault();
    const typed = form!.read();
    const problem = strategyProblem(typed);
    if (problem) say(problem);
    if (problem || !formElement.reportValidity()) return;
    const changes = form!.changes(strategy ?? blankStrategy);
    if (!changes) say(changedMeanwhile);
    else if (
      await save(({ strategy: before }) => ({ strategy: { ...typed, ...before, ...changes }, enabled: true }))
    )
      say('Stratégie enregistrée. Les prochains signaux apparaîtront sur le graphique.');
  });
  automatic.addEventListener('change', () => {
    if (!automatic.checked) {
      runner.disarm();
      say('Automatisation désactivée.');
    } else if (!busy) runner.arm();
    draw();
  });
  void load();

  return { observe: runner.observe, marks: runner.marks, sync, armedOn: runner.armedOn, leave: runner.leave };
}
