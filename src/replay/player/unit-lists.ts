import { $ } from '../../shell/lookup';
import { calendarReplayFrames, replaySecondKeys, secondFrame } from '../data/frames';

const ownFrames = [secondFrame, ...calendarReplayFrames];
const isOwn = (key: string) => ownFrames.some(frame => frame.key === key);

/** Which units the lists of the chart and of the market structure offer. */
export type UnitOffer = 'live' | 'seconds' | 'minutes';

/** Adds or removes the replay's own units, and disables those that it can't show. */
export function syncReplayFrames(offer: UnitOffer): void {
  const chart = $<HTMLSelectElement>('chart-frame')!;
  const structure = $<HTMLSelectElement>('structure-timeframe')!;
  const isOffered = [...chart.options].some(({ value }) => isOwn(value));
  const options = () => ownFrames.map(({ key, label }) => new Option(label, key));

  if (offer === 'live') {
    if (isOwn(structure.value)) structure.value = '';
    for (const option of [...chart.options, ...structure.options]) if (isOwn(option.value)) option.remove();
  } else if (!isOffered) {
    const [second, ...calendar] = options();
    chart.prepend(second);
    chart.append(...calendar);
    structure.append(...options());
  }
  for (const option of [...chart.options, ...structure.options]) {
    if (option.value === 'tick') option.disabled = offer !== 'live';
    else if (replaySecondKeys.has(option.value)) option.disabled = offer === 'minutes';
  }
  if (structure.selectedOptions[0]?.disabled) structure.value = '1m';
}
