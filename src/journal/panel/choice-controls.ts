/*
 * Ties the journal's controls on the page to the store of choices, in both directions. A change by
 * the trader goes into the store, and a change that the store reports is written back into the
 * controls. The unit of the indicators is the exception: it isn't stored here but sets the risk's
 * horizon and is announced as a squeeze change. Listeners are attached once, then the controls are
 * filled from the store.
 */
import type { Lookup } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { consensusReferenceFrames } from '../analysis/bias-weights';
import { riskHorizonForUnit } from '../sizing/reward-risk';
import { commentaryFrames } from '../units';
import type { JournalChoiceStore } from './choices';

/** The boxes of the units that the journal analyses, in its order. */
function addUnitBoxes(fieldset: HTMLElement): ReadonlyMap<string, HTMLInputElement> {
  const page = fieldset.ownerDocument;
  const boxes = commentaryFrames.map(({ key, label }) => {
    const box = makeElement(page, 'input', { type: 'checkbox', value: key });
    const name = makeElement(page, 'label', {}, box, ` ${label}`);
    // A disabled box can't be clicked, but its checked state is still read with the others when
    // the units are collected.
    if (consensusReferenceFrames.includes(key)) {
      box.disabled = true;
      name.title = 'Toujours incluse dans le consensus';
    }
    fieldset.append(name);
    return [key, box] as const;
  });
  // The map keeps the order of commentaryFrames, so the chosen units are collected in that order
  // and not in the order of the clicks.
  return new Map(boxes);
}

/** The controls of the journal. */
export interface ChoiceControls {
  /** The risk's horizon follows the unit whose indicators are set. */
  syncRiskUnit(): void;
}

/** Lets the trader make the choices of the journal. */
export function connectChoiceControls($: Lookup, choices: JournalChoiceStore): ChoiceControls {
  // The assertion checks nothing at run time: the page must already hold these elements.
  const select = (id: string) => $<HTMLSelectElement>(id)!;
  const input = (id: string) => $<HTMLInputElement>(id)!;
  const horizon = select('market-outlook-horizon');
  const duration = select('market-audio-trade-duration');
  const rewardRisk = select('market-reward-risk');
  const chartSignals = input('market-bias-chart-signals');
  const elliott = input('market-elliott-enabled');
  const squeeze = input('market-squeeze-enabled');
  const threshold = input('market-squeeze-threshold');
  const indicatorUnit = select('chart-level-frame');
  const unitList = $('market-commentary-options')!;
  const units = addUnitBoxes(unitList);

  function showChoices(): void {
    // Setting value or checked from code fires no change event, so writing the choices back can't
    // start another round through the store.
    const chosen = choices.read();
    horizon.value = chosen.horizon;
    duration.value = String(chosen.tradeMinutes);
    rewardRisk.value = String(chosen.rewardRisk);
    chartSignals.checked = chosen.chartSignals;
    elliott.checked = chosen.elliott;
    squeeze.checked = chosen.squeeze;
    threshold.value = String(chosen.squeezeThreshold);
    for (const [key, box] of units) box.checked = chosen.units.has(key);
  }

  function syncRiskUnit(): void {
    const { value, selectedOptions } = indicatorUnit;
    // A unit without a risk horizon empties the field and shows a hint instead of keeping the
    // minutes of the unit before.
    const minutes = riskHorizonForUnit(value);
    input('market-squeeze-horizon').value = minutes === undefined ? '' : String(minutes);
    $('market-squeeze-unit')!.textContent =
      minutes === undefined
        ? 'Sélectionne une unité temporelle dans les indicateurs.'
        : `Automatique · ${selectedOptions[0]?.label || value}`;
  }

  const onChange = (control: HTMLElement, run: () => void) => control.addEventListener('change', run);
  onChange(horizon, () => choices.selectHorizon(horizon.value, { store: true }));
  // A select gives text, so the numbers are converted here and turned back into text in
  // showChoices.
  onChange(duration, () => choices.set({ tradeMinutes: Number(duration.value) }));
  onChange(rewardRisk, () => choices.set({ rewardRisk: Number(rewardRisk.value) }));
  onChange(chartSignals, () => choices.set({ chartSignals: chartSignals.checked }));
  onChange(elliott, () => choices.set({ elliott: elliott.checked }));
  onChange(squeeze, () => choices.set({ squeeze: squeeze.checked }));
  onChange(threshold, () => {
    // An invalid threshold is not stored, but the change is still announced.
    if (threshold.validity.valid) choices.set({ squeezeThreshold: threshold.valueAsNumber });
    else choices.changed('squeeze');
  });
  onChange(indicatorUnit, () => {
    // The horizon's field is set first, so that whoever reacts to the change finds the new minutes
    // there.
    syncRiskUnit();
    choices.changed('squeeze');
  });
  // Change events bubble, so one listener on the list serves all boxes. The set is rebuilt from
  // every box each time.
  onChange(unitList, () => {
    const checked = [...units].filter(([, box]) => box.checked).map(([key]) => key);
    choices.set({ units: new Set(checked) });
  });

  const toggle = $('market-commentary-toggle')!;
  toggle.addEventListener('click', () => {
    unitList.hidden = !unitList.hidden;
    toggle.ariaExpanded = String(!unitList.hidden);
  });

  // Without this test the stored number would overwrite an invalid entry while it is being
  // corrected. Such a squeeze change skips all controls; other changes refresh them, the threshold
  // included.
  choices.onChange(change => {
    // A threshold that isn't valid stays as the trader typed it.
    if (change !== 'squeeze' || threshold.validity.valid) showChoices();
  });
  showChoices();
  // The horizon comes from the select and not from the store, so showChoices doesn't fill it.
  syncRiskUnit();
  return { syncRiskUnit };
}
