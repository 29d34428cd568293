/*
 * Moves a replay's clock across a release and checks both the text in the list and the event
 * handed to the chart.
 */
import { expect, test, vi } from 'vitest';
import type { TimedEvent } from '../types';
import { createEventList } from './event-list';

test('in a replay neither the list nor the chart behind it tells a result of later', () => {
  const release = Date.parse('2026-03-06T13:30:00Z');
  const payrolls: TimedEvent = {
    time: release,
    title: 'Payrolls',
    currency: 'USD',
    impact: 'High',
    kind: 'High',
    source: 'Forex Factory',
    category: '3',
    actual: '122K',
  };
  // One minute before the release, although the event already carries its result.
  let replayTime = release - 60_000;
  const list = document.createElement('ul');
  const showChart = vi.fn();
  const events = createEventList(list, { showChart, replayTime: () => replayTime });
  const told = () => {
    events.show([payrolls], { text: '' });
    list.querySelector('button')!.click();
    return [list.querySelector('.economic-event-result')!.textContent, showChart.mock.lastCall![0].actual];
  };
  expect(told()).toEqual(['Résultat À venir', undefined]);
  // Exactly at the release the result counts as known, since only a time after the clock is
  // hidden.
  replayTime = release;
  expect(told()).toEqual(['Résultat 122K', '122K']);
});
