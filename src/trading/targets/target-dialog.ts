/*
 * Lets the trader edit a reference trade in a dialog, freeze its entry at the last price, and see
 * it as lines on the chart. The store for the market on screen holds the plan; buttons and dialog
 * write to it and then request a chart. The returned layer reads the store again for its marks,
 * and its `after` step brings the controls, and a dialog still open, in line with it. A draft
 * guards the dialog's fields against a plan changed elsewhere in the meantime.
 */
import type { ChartLayer } from '../../chart/types';
import type { MarketState } from '../../feeds/types';
import { roundToTick } from '../../market-time/levels/price-grid';
import { changedMeanwhile, createDraft } from '../../shell/draft';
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
  /**
   * Looked up anew at each use, because the market on screen can change while the handlers live
   * on. Undefined means there is nowhere to keep a plan, and the handlers then save nothing.
   */
  store(): TargetPlanStore | undefined;
  averageEntry(): number | undefined;
  warn(text: string): void;
  requestChart(): void;
}

const isReplay = (market: MarketState | undefined) => market?.replayTime !== undefined;

/**
 * Undefined without a contract or a finite last price; callers use that to disable their buttons.
 */
function lastOnGrid(market: MarketState | undefined): number | undefined {
  const price = market?.last?.price;
  return market?.contract && Number.isFinite(price)
    ? roundToTick(price!, market.contract.tickSize)
    : undefined;
}

/** What the dialog's fields hold. The levels count as one thing. */
interface PlanParts extends Pick<TargetPlan, 'side' | 'contracts' | 'levels'> {
  /** Absent while no entry is frozen. */
  entry?: number;
  alerts: boolean;
}

/**
 * An empty number field reads as NaN. Turning it into undefined gives "no entry" one form, whether
 * it comes from the fields or from the store.
 */
const known = (entry: number) => (Number.isFinite(entry) ? entry : undefined);

function partsOf(kept: TargetPlanStore): PlanParts {
  const none = { levels: [], entry: Number.NaN };
  // Later spreads win: a kept plan overrides the defaults, and those override the empty base.
  // Without a plan, live defaults give a long of one contract with no levels and no entry.
  const { side, contracts, levels, entry } = { ...none, ...kept.defaults(), ...kept.plan() };
  return { side, contracts, levels, entry: known(entry), alerts: kept.alerts() };
}

/** Sets up the dialog. Gives what brings it in line with a plan that another window has changed. */
function setupDialog({ market, store, requestChart }: TargetPlanContext): () => void {
  const dialog = $<HTMLDialogElement>('target-settings')!;
  const form = $('target-settings-form')!;
  const side = $<HTMLSelectElement>('target-side')!;
  const [entry, contracts, alerts] = ['entry', 'contracts', 'alerts'].map(
    name => $<HTMLInputElement>(`target-${name}`)!,
  );
  const usePrice = $<HTMLButtonElement>('target-use-price')!;
  const preview = $('target-preview')!;
  const targetRows = buildTargetRows($('target-distance-rows')!, true);

  // Reads the fields as they are, so the numbers may be NaN. `isDrawable` must accept the result
  // before it is saved.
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

  const draft = createDraft<PlanParts>({
    read() {
      const { side, contracts, levels, entry } = readTargetPlan();
      return { side, contracts, levels, entry: known(entry), alerts: alerts.checked };
    },
    // Takes a partial set and leaves fields alone whose part is absent, so that what the trader
    // has typed there survives.
    fill(parts) {
      if (parts.side) side.value = parts.side;
      if (parts.contracts !== undefined) contracts.value = String(parts.contracts);
      // Tested by key, not by value: an entry present but undefined means that it was reset, and
      // must empty the field.
      if ('entry' in parts) entry.value = String(parts.entry ?? '');
      if (parts.alerts !== undefined) alerts.checked = parts.alerts;
      if (parts.levels) fillTargetRows(targetRows, parts.levels);
      // Values set by script fire no input event, so the preview has to be refreshed here.
      updateTargetPreview();
    },
  });

  $('open-target-settings')!.addEventListener('click', () => {
    const kept = store();
    if (!kept) return;
    draft.open(partsOf(kept));
    const last = lastOnGrid(market());
    // Comes after the draft has been opened with the kept plan, so a frozen entry takes
    // precedence. Only a replay proposes its last price for an empty field.
    if (!entry.value && isReplay(market())) entry.value = String(last ?? '');
    usePrice.disabled = last === undefined;
    updateTargetPreview();
    dialog.showModal();
  });
  usePrice.addEventListener('click', () => {
    // The price may have gone since the dialog opened; the field then keeps its text.
    entry.value = String(lastOnGrid(market()) ?? entry.value);
    updateTargetPreview();
  });
  // Input events bubble, so one listener on the form serves the fields inside it.
  form.addEventListener('input', updateTargetPreview);
  form.addEventListener('submit', event => {
    // Stops the browser's own submission, so that a refused plan leaves the dialog open with a
    // message in the preview.
    event.preventDefault();
    const plan = readTargetPlan();
    if (!isDrawable(plan, market()?.contract)) {
      preview.textContent = 'Vérifie le contrat, le prix d’entrée et les distances saisies.';
      return;
    }
    const kept = store();
    // The store is compared again at the last moment. When the draft yields no changes to save,
    // the message replaces the preview and nothing is written.
    if (kept && !draft.changes(partsOf(kept))) {
      preview.textContent = changedMeanwhile;
      return;
    }
    // The origin matters to the live store: only a save from the dialog also stores the alert
    // switch and shows the plan.
    kept?.save(plan, alerts.checked, 'dialog');
    dialog.close();
    requestChart();
  });

  return () => {
    // A closed dialog has nothing to follow, since opening it reads the store afresh.
    const kept = dialog.open && market()?.contract ? store() : undefined;
    if (kept) draft.follow(partsOf(kept));
  };
}

/** The chart's reference trade: its dialog, its frozen entry, and the layer that draws it. */
export function setupTargetPlan(context: TargetPlanContext): ChartLayer {
  const { market, store, requestChart } = context;
  const toggle = $<HTMLInputElement>('chart-targets')!;
  const freeze = $('freeze-target-entry')!;
  const frozen = $('frozen-target-entry')!;
  const reset = $('reset-target-entry')!;
  const followPlan = setupDialog(context);

  toggle.addEventListener('change', () => {
    store()?.setVisible(toggle.checked);
    requestChart();
  });
  freeze.addEventListener('click', () => {
    const [kept, contract, entry] = [store(), market()?.contract, lastOnGrid(market())];
    if (!kept || !contract || entry === undefined) return;
    // Order matters: the kept plan overrides the defaults and the empty levels, while the contract
    // and the entry come last and replace its own.
    const plan = { ...kept.defaults(), levels: [], ...kept.plan(), contractId: contract.id, entry };
    // A plan with a level that has no price is not saved; the trader gets a warning and the
    // earlier plan stays.
    if (isDrawable(plan, contract)) kept.save(plan, kept.alerts(), 'freeze');
    else context.warn('Le dernier prix ne permet pas de tracer tous les niveaux TP / SL.');
    requestChart();
  });
  reset.addEventListener('click', () => {
    const [kept, contract] = [store(), market()?.contract];
    const plan = kept?.plan();
    // Levels set as prices become distances from the old entry, so they can move with the next
    // one.
    if (kept && plan && contract) kept.save(withoutEntry(plan, contract.tickSize), kept.alerts(), 'reset');
    requestChart();
  });

  function renderTargetEntry(): void {
    // Runs on each render, which is how a change from another window reaches an open dialog.
    followPlan();
    const entry = store()?.plan()?.entry;
    const isFrozen = Number.isFinite(entry);
    toggle.checked = store()?.visible() ?? false;
    freeze.toggleAttribute('disabled', lastOnGrid(market()) === undefined);
    paintHidden(frozen, !isFrozen);
    paintText(frozen, isFrozen ? `Entrée · ${number(entry)}` : '');
    // The reset button shows only in a replay, and only while an entry is frozen.
    paintHidden(reset, !isFrozen || !isReplay(market()));
  }

  return {
    id: 'target plan',
    order: 60,
    // A hidden plan draws nothing but stays stored, so the switch can bring it back. The
    // position's average is passed along to keep two lines off the same price.
    plan({ contract }) {
      const plan = store()?.visible() && store()?.plan();
      return plan && contract
        ? { marks: chartTargetLevels(plan, contract, context.averageEntry()) }
        : undefined;
    },
    after: renderTargetEntry,
  };
}
