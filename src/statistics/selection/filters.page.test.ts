/*
 * Drives the filters through a small form in the page. The steps build on one another, because the
 * group and the ticked boxes carry over from one `read` to the next.
 */
import { expect, test } from 'vitest';
import { $ } from '../../shell/lookup';
import { setupStatisticsFilters } from './filters';

test('the grouping and the start minutes follow the duration; a reset keeps both choices', () => {
  document.body.innerHTML = `<select id="x-duration"><option value=""></option></select><select id="x-group"></select>
    <div id="x-filters"></div><input id="x-from"><input id="x-to"><p id="summary"></p>`;
  const { read, reset } = setupStatisticsFilters('x', $('summary')!);
  const minutes = () => document.querySelectorAll<HTMLInputElement>('[name="minute"]');
  function pick(duration: string) {
    $<HTMLSelectElement>('x-duration')!.value = duration;
    return `${read().group} ${minutes().length}`;
  }
  // Gaining a width turns `hour` into `slot`, and losing it turns it back.
  expect(['', '5s', '', '15min'].map(pick)).toEqual(['hour 0', 'slot 60', 'hour 0', 'slot 4']);
  minutes()[2].checked = true;
  $<HTMLInputElement>('x-to')!.value = '2024-01-02';
  // The boxes are 0, 15, 30 and 45, so the third is 30.
  expect(read().filters.minute).toEqual(new Set([30]));
  expect($('summary')!.textContent).toBe('15 min · Créneau NY · 1 case(s) cochée(s) · … à 2024-01-02');
  reset();
  read();
  expect($('summary')!.textContent).toBe('15 min · Créneau NY');
  // `all` suits an hour too, so it stays.
  expect(['1d', '1h'].map(pick)).toEqual(['all 0', 'all 0']);
});
