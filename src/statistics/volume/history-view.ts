/*
 * Turns a finished volume tally into French text and markup: a status line, a summary, one bar per
 * band of volume, a table and a list of the largest periods. The view is created once, which ties
 * the long table to its element, and then called with each result and the selection it came from.
 * A call replaces the content of all four areas before it unhides the results.
 */
import { html, render } from 'lit-html';
import { decimal } from '../../shell/formats';
import { counted, plural } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { createLongTable } from '../long-table';
import { bucketRows, type PeriodSide, type Selection } from '../selection/selection';
import type { SideCounts, VolumeHistoryResult } from './volume-tally';

const figure = decimal({ maximumFractionDigits: 1 });
const sideLabels = { bull: 'Haussière', bear: 'Baissière', neutral: 'Neutre' };
const allSides = Object.keys(sideLabels) as PeriodSide[];

/**
 * A band is a number of digits: band 3 runs from 10 ** 2 to 10 ** 3 - 1, hence "100–999". Band 0
 * holds the volumes below one contract.
 */
const bandLabel = (band: number) => (band ? `${figure(10 ** (band - 1))}–${figure(10 ** band - 1)}` : '< 1');
const sum = ({ bull, bear, neutral }: SideCounts) => bull + bear + neutral;

function bandItems(distribution: VolumeHistoryResult['distribution']) {
  const bands = [...distribution].sort(([a], [b]) => a - b);
  // The fullest band sets the scale, so its segments fill the track. With 20 periods there, a band
  // of 6, 3 and 1 gets segments of 30 %, 15 % and 5 %. Without bands this is -Infinity, but then
  // no bar is drawn.
  const fullest = Math.max(...bands.map(([, counts]) => sum(counts)));
  return bands.map(([band, counts]) => {
    const tooltip = allSides.map(side => `${sideLabels[side]} · ${figure(counts[side])}`).join(' | ');
    // As a property: the page's rules refuse styles in the markup.
    const segments = allSides.map(
      side => html`<span data-side=${side} .style=${`width: ${(100 * counts[side]) / fullest}%`}></span>`,
    );
    return html`<li title=${tooltip}><span>${bandLabel(band)}</span><span class="volume-band-track" aria-hidden="true">${segments}</span><b>${figure(sum(counts))}</b></li>`;
  });
}

function tableRows({ bySide }: VolumeHistoryResult, selection: Selection) {
  const order = bucketRows(selection, bySide, 'Ensemble');
  return allSides.flatMap(side =>
    order.flatMap(([bucket, label]) => {
      // A bucket without a period on this side gets no row, so `tableRow` never divides by a count
      // of zero.
      const tally = bySide[side].get(bucket);
      return tally ? { label, side, ...tally } : [];
    }),
  );
}

function tableRow({ label, side, count, volume, min, max }: ReturnType<typeof tableRows>[number]) {
  return html`<tr><th scope="row">${label}</th><td data-side=${side}>${sideLabels[side]}</td><td>${figure(count)}</td><td>${figure(volume / count)}</td><td>${figure(min)}</td><td>${figure(max)}</td></tr>`;
}

function summaryOf({ minuteVolume, minutes, overall, missing }: VolumeHistoryResult, width = 1): string {
  // Candles are only called minutes from a width of one minute up; a selection without a width
  // counts as one minute.
  return [
    `${figure(minuteVolume)} contrat${plural(minuteVolume)} sur ${counted(minutes, width < 1 ? 'bougie observée' : 'minute observée')}`,
    counted(overall.bull, 'haussière'),
    counted(overall.bear, 'baissière'),
    counted(overall.neutral, 'neutre'),
    ...(missing ? [`${counted(missing, 'bougie')} sans volume ignorée${plural(missing)}`] : []),
  ].join(' · ');
}

/** The status line of a result. */
export function describeVolume(name: string, { first, last, total, missing }: VolumeHistoryResult): string {
  // Without a counted period, `missing` tells candles that lack a volume from a selection that
  // holds no data.
  if (total) return `${name} · ${first} au ${last} · ${counted(total, 'période')}`;
  return missing
    ? 'Les bougies sélectionnées n’ont pas de volume exploitable.'
    : 'Aucune donnée pour cette sélection.';
}

/** Gives what shows the totals, the bands, the table and the most active periods. */
export function createVolumeView() {
  const table = createLongTable($('volume-history-rows')!);
  return (result: VolumeHistoryResult, selection: Selection): void => {
    $('volume-history-summary')!.textContent = summaryOf(result, selection.width);
    render(bandItems(result.distribution), $('volume-history-distribution')!);
    table.show(tableRows(result, selection), tableRow);
    render(
      result.largest.map(
        ({ label, volume, side }) =>
          html`<li>${label} · ${figure(volume)} contrat${plural(volume)} · ${sideLabels[side]}</li>`,
      ),
      $('volume-history-top')!,
    );
    $('volume-history-results')!.hidden = false;
  };
}
