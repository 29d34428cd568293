/*
 * Fits the form to the chosen source: which fields show, which candle units can be picked, which
 * expiries are on offer and whether the dates can be edited. `refreshSourceFields` does all of it
 * and can be called again at any time, since it works everything out anew from the form, the
 * contract and whether a file period is known. `refreshCandleFilters` also runs alone when another
 * field changes.
 */
import type { Contract } from '../../feeds/types';
import { replayStart } from '../../market-time/time/wall-time';
import { replayContractChoices } from '../../replay/data/replay-contract';
import { supportsFrame } from '../frames';
import { readsFiles, sourceResolution } from '../launch/submission';
import type { BacktestSource } from '../run/types';
import { candleFilterFields, candleFilters } from './candle-filters';
import { control, fillField, showField } from './controls';

/** The fields that only some sources have. */
const shownFor: Record<string, readonly BacktestSource[]> = {
  resolution: ['zirivez'],
  expiry: ['zirivez'],
  files: ['firstrate', 'ticks'],
  instrument: ['firstrate', 'ticks'],
  rollover: ['ticks'],
  rithmicExpiry: ['rithmic'],
  rithmicFirstRate: ['rithmic'],
  rithmicTicks: ['rithmic'],
  zone: ['ticks', 'rithmic'],
};

/** The source that the form names. */
export const chosenSource = (form: HTMLFormElement) => control(form, 'source').value as BacktestSource;

/** Offers the filters only the units that the source can give, and locks those that are off. */
export function refreshCandleFilters(form: HTMLFormElement): void {
  const resolution = sourceResolution(chosenSource(form), control(form, 'resolution').value);
  for (const filter of candleFilters) {
    const frame = control<HTMLSelectElement>(form, `${filter.name}Frame`);
    // Units too fine for the source stay visible but can't be picked.
    for (const option of frame.options) option.disabled = !supportsFrame(option.value, resolution);
    // A unit chosen under an earlier source may no longer be available; 5 minutes takes its place.
    if (!supportsFrame(frame.value, resolution)) frame.value = '5m';
    const isOn = control(form, `${filter.name}Use`).checked;
    // Locked settings drop out of the submitted form data, yet `readStrategy` still stores them.
    for (const name of candleFilterFields(filter)) control(form, name).disabled = !isOn;
  }
}

function refreshExpiries(form: HTMLFormElement, contract: Contract | undefined): void {
  const select = control<HTMLSelectElement>(form, 'expiry');
  // Remembered because replacing the options below loses the selection.
  const chosen = select.value;
  const start = replayStart(control(form, 'start').value);
  // The empty value leaves the expiry to the start date, and is the sole option without a contract
  // or a readable start.
  select.replaceChildren(new Option('Selon la date de départ', ''));
  if (contract && start !== null) {
    const choices = replayContractChoices(contract, start);
    select.append(...choices.map(({ id, name }) => new Option(name, id)));
    // Keeps the current contract on offer when the start date's choices leave it out.
    if (!choices.some(({ id }) => id === contract.id))
      select.append(new Option(`${contract.name} · sélectionné`, contract.id));
  }
  fillField(select, chosen);
}

/** Shows the fields of the chosen source. Files have no period to choose from until they have been read. */
export function refreshSourceFields(
  form: HTMLFormElement,
  contract: Contract | undefined,
  hasFilePeriod: boolean,
): void {
  const source = chosenSource(form);
  for (const [name, sources] of Object.entries(shownFor))
    showField(control(form, name), sources.includes(source));
  // Only hides the box. Showing it is up to the launch, through `offerPartial`.
  if (source !== 'rithmic') showField(control(form, 'rithmicPartial'), false);
  control(form, 'rithmicExpiry').required = source === 'rithmic';
  // A disabled date is neither validated nor submitted, so `required` can't object while the
  // period is unknown.
  for (const name of ['start', 'end']) control(form, name).disabled = readsFiles(source) && !hasFilePeriod;
  refreshCandleFilters(form);
  refreshExpiries(form, contract);
}
