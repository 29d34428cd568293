import type { ChartLayer } from '../../chart/types';
import type { MarketState } from '../../feeds/types';
import { roundToTick } from '../../market-time/levels/price-grid';
import { number } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paintHidden, paintText } from '../../shell/paint';
import { chartTargetLevels, isDrawable, planPreview, withoutEntry } from './plan';
import { buildTargetRows, fillTargetRows, readTargetRows } from './target-rows';
import type { TargetPlan, TargetPlanStore } from './types';

/** What the reference trade needs of the panel. */
export interface TargetPlanContext {
  /** The market on screen, and where its plan is kept. */
  market(): MarketState | undefined;
  store(): TargetPlanStore | undefined;
  averageEntry(): number | undefined;
  warn(text: string): void;
  requestChart(): void;
}

const isReplay = (market: MarketState | undefined) => market?.replayTime !== undefined;

function lastOnGrid(market: MarketState | undefined): number | undefined {
  const price = market?.last?.price;
  return market?.contract && Number.isFinite(price)
    ? roundToTick(price!, market.contract.tickSize)
    : undefined;
}

function setupDialog({ market, store, requestChart }: TargetPlanContext): void {
  const dialog = $<HTMLDialogElement>('target-settings')!;
  const form = $('target-settings-form')!;
  const side = $<HTMLSelectElement>('target-side')!;
  const [entry, contracts, alerts] = ['entry', 'contracts', 'alerts'].map(
    name => $<HTMLInputElement>(`target-${name}`)!,
  );
  const usePrice = $<HTMLButtonElement>('target-use-price')!;
  const preview = $('target-preview')!;
  const targetRows = buildTargetRows($('target-distance-rows')!, true);

  function readTargetPlan(): TargetPlan {
    const contract = market()?.contract;
    return {
      contractId: contract?.id,
      side: side.value === 'short' ? 'short' : 'long',
      entry: roundToTick(entry.valueAsNumber, contract?.tickSize ?? 0),
      contracts: contracts.valueAsNumber,
      levels: readTargetRows(targetRows),
    };
  }

  function updateTargetPreview(): void {
    preview.textContent = planPreview(readTargetPlan(), market()?.contract);
  }

  $('open-target-settings')!.addEventListener('click', () => {
    const kept = store();
    if (!kept) return;
    const plan = { ...kept.defaults(), ...kept.plan() };
    const last = lastOnGrid(market());
    side.value = plan.side;
    contracts.value = String(plan.contracts);
    entry.value = String(Number.isFinite(plan.entry) ? plan.entry : ((isReplay(market()) ? last : '') ?? ''));
    alerts.checked = kept.alerts();
    fillTargetRows(targetRows, plan.levels);
    usePrice.disabled = last === undefined;
    updateTargetPreview();
    dialog.showModal();
  });
  usePrice.addEventListener('click', () => {
    entry.value = String(lastOnGrid(market()) ?? entry.value);
    updateTargetPreview();
  });
  form.addEventListener('input', updateTargetPreview);
  form.addEventListener('submit', event => {
    event.preventDefault();
    const plan = readTargetPlan();
    if (!isDrawable(plan, market()?.contract)) {
      preview.textContent = 'Vérifie le contrat, le prix d’entrée et les distances saisies.';
      return;
    }
    store()?.save(plan, alerts.checked, 'dialog');
    dialog.close();
    requestChart();
  });
  $('close-target-settings')!.addEventListener('click', () => dialog.close());
}

/** The chart's reference trade: its dialog, its frozen entry, and the layer that draws it. */
export function setupTargetPlan(context: TargetPlanContext): ChartLayer {
  const { market, store, requestChart } = context;
  const toggle = $<HTMLInputElement>('chart-targets')!;
  const freeze = $('freeze-target-entry')!;
  const frozen = $('frozen-target-entry')!;
  const reset = $('reset-target-entry')!;
  setupDialog(context);

  toggle.addEventListener('change', () => {
    store()?.setVisible(toggle.checked);
    requestChart();
  });
  freeze.addEventListener('click', () => {
    const [kept, contract, entry] = [store(), market()?.contract, lastOnGrid(market())];
    if (!kept || !contract || entry === undefined) return;
    const plan = { ...kept.defaults(), levels: [], ...kept.plan(), contractId: contract.id, entry };
    if (isDrawable(plan, contract)) kept.save(plan, kept.alerts(), 'freeze');
    else context.warn('Le dernier prix ne permet pas de tracer tous les niveaux TP / SL.');
    requestChart();
  });
  reset.addEventListener('click', () => {
    const [kept, contract] = [store(), market()?.contract];
    const plan = kept?.plan();
    if (kept && plan && contract) kept.save(withoutEntry(plan, contract.tickSize), kept.alerts(), 'reset');
    requestChart();
  });

  function renderTargetEntry(): void {
    const entry = store()?.plan()?.entry;
    const isFrozen = Number.isFinite(entry);
    toggle.checked = store()?.visible() ?? false;
    freeze.toggleAttribute('disabled', lastOnGrid(market()) === undefined);
    paintHidden(frozen, !isFrozen);
    paintText(frozen, isFrozen ? `Entrée · ${number(entry)}` : '');
    paintHidden(reset, !isFrozen || !isReplay(market()));
  }

  return {
    id: 'target plan',
    order: 60,
    plan({ contract }) {
      const plan = store()?.visible() && store()?.plan();
      return plan && contract
        ? { marks: chartTargetLevels(plan, contract, context.averageEntry()) }
        : undefined;
    },
    after: renderTargetEntry,
  };
}
