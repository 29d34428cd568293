/*
 * Connects the ladder's filter, volume and text size controls to the callbacks that redraw it. The
 * controls themselves hold most of the state: `rows` and `volume` read them afresh at each call.
 * The price range is the exception, as it changes only when a valid one is submitted. Text size
 * and session are also saved and restored through the settings.
 */
import { newYorkWallTime } from '../../market-time/time/wall-time';
import { $ } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import type { Settings } from '../../shell/settings';
import { ladderFrames } from './levels';
import type { RowOptions } from './model';
import { domPriceValue } from './prices';
import type { VolumeChoice } from './volume';

const textSizes = ['normal', 'compact', 'small'];
const sessionOpenMinute = 18 * 60;

/** What a changed control asks of the ladder. */
export interface ControlCalls {
  draw(): void;
  /** The rows are others, or in another order. */
  refiltered(): void;
  /** The rows take another height. */
  resized(): void;
  volumeChosen(): void;
}

/** Connects the ladder's filters, volume choices and text size. Gives the trader's choices. */
export function createLadderControls(settings: Pick<Settings, 'add' | 'save'>, calls: ControlCalls) {
  const select = (id: string) => $<HTMLSelectElement>(id)!;
  const input = (id: string) => $<HTMLInputElement>(id)!;
  const content = $('dom-content')!;
  const [textSize, sort, indicator, count] = [
    'dom-text-size',
    'dom-sort',
    'dom-indicator-filter',
    'dom-price-count',
  ].map(select);
  const [session, estimates, native] = ['dom-volume-session', 'dom-estimate-volume', 'dom-native-volume'].map(
    input,
  );
  const boundFields = ['dom-min-price', 'dom-max-price'].map(input);
  const rangeStatus = $('dom-price-range-status')!;
  // The last valid bounds. What is being typed has no effect on the rows until it is submitted.
  let range: Pick<RowOptions, 'minPrice' | 'maxPrice'> = {};

  const frameList = $('dom-frames')!;
  // The boxes stand in the order of `ladderFrames`; `rows` pairs the two by index.
  const boxes = ladderFrames.map(({ key, label }) => {
    const box = makeElement(document, 'input', { type: 'checkbox', value: key, checked: true });
    frameList.append(makeElement(document, 'label', {}, box, label));
    return box;
  });
  frameList.addEventListener('change', calls.draw);
  for (const [id, checked] of [
    ['dom-all-frames', true],
    ['dom-no-frames', false],
  ] as const)
    $(id)!.addEventListener('click', () => {
      // Setting `checked` from code fires no change event, so the redraw is asked for explicitly.
      for (const box of boxes) box.checked = checked;
      calls.draw();
    });

  // Gives the text for the status line, empty when the range was applied. On an error the earlier
  // range stays in force and nothing is redrawn.
  function applyRange(): string {
    const [minPrice, maxPrice] = boundFields.map(field => domPriceValue(field.value));
    // A blank field is no error: it means that this side has no limit.
    if (boundFields.some(field => field.value.trim() && domPriceValue(field.value) === undefined))
      return 'Saisis un prix valide pour chaque limite utilisée.';
    // A comparison with undefined is false, so a range with one bound passes. Equal bounds pass
    // too: 100 to 100 keeps a single price.
    if (minPrice! > maxPrice!) return 'Le prix minimum doit être inférieur ou égal au maximum.';
    range = { minPrice, maxPrice };
    calls.refiltered();
    return '';
  }
  $('dom-price-range')!.addEventListener('submit', event => {
    event.preventDefault();
    rangeStatus.textContent = applyRange();
  });
  $('dom-clear-filters')!.addEventListener('click', () => {
    // Clearing the indicator here doesn't trigger its change listener; the refiltering in
    // `applyRange` covers it along with the bounds.
    for (const field of [...boundFields, indicator]) field.value = '';
    rangeStatus.textContent = applyRange();
  });
  sort.addEventListener('change', calls.refiltered);
  indicator.addEventListener('change', calls.refiltered);
  count.addEventListener('change', calls.resized);
  for (const choice of [session, estimates, native]) choice.addEventListener('change', calls.volumeChosen);
  session.addEventListener('change', () => settings.save({ domVolumeSession: session.value }));

  function setTextSize(size: string): void {
    // The data attribute also records that a size has been set, which `restore` checks.
    textSize.value = content.dataset.textSize = size;
    calls.resized();
  }
  textSize.addEventListener('change', () => {
    setTextSize(textSize.value);
    settings.save({ domTextSize: textSize.value });
  });
  settings.add({
    name: 'ladder',
    keys: ['domTextSize', 'domVolumeSession'],
    // Stored values only fill gaps: a session already entered or a size already set wins. A size
    // that isn't in the known list is ignored, and restoring doesn't save again.
    restore({ domTextSize, domVolumeSession }) {
      if (typeof domVolumeSession === 'string' && !session.value) session.value = domVolumeSession;
      const size = textSizes.find(known => known === domTextSize);
      if (size && !content.dataset.textSize) setTextSize(size);
    },
  });

  return {
    // An empty or non-numeric count becomes 0 or NaN, both of which fall back to 201 rows.
    rows: () => ({
      ...range,
      frames: ladderFrames.filter((_, index) => boxes[index].checked),
      count: Number(count.value) || 201,
      byVolume: sort.value === 'volume',
      indicator: indicator.value,
    }),
    volume: (): VolumeChoice => ({
      opening: newYorkWallTime(session.value, sessionOpenMinute),
      estimates: estimates.checked,
      native: native.checked,
    }),
  };
}
