/*
 * Follows the panel through one life on the real markup: closed, opened, told of progress, closed
 * again and reopened. The owner is a mock, so the test can count its reads and runs and speak
 * through the run's own `onProgress`.
 */
import { expect, test, vi } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { forecastAt, withErrors } from '../audit/audit.fixture';
import markup from './dom.html?raw';
import { setupModelAnalysis } from './panel';
import type { Backtest } from './types';

test('the analysis reads nothing while closed, runs the archive once, and drops what a stopped run says', async () => {
  // Content of a template element is not part of the document, so the tags are removed to let the
  // lookups find the section.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  const records = [...withErrors(Array(120).fill(2)), forecastAt(1200), forecastAt(1210)];
  const read = vi.fn(() => ({
    records,
    asOf: 1215 * minute,
    revision: 1,
    status: '',
    autoArchiveNeeded: true,
    autoArchiveKey: 'k',
  }));
  // Never settles, so the run stays busy until closing the panel stops it.
  const onBacktest = vi.fn<Backtest>(() => new Promise(() => {}));
  // The number 100 is restored as '100' and cuts the 120 errors to 100 cases. A rolling window of
  // '300' is not offered, so the default of 20 remains.
  const storage = createMemoryArea({ marketModelAnalysisV1: { limit: 100, rolling: '300' } });
  const analysis = setupModelAnalysis($, storage, { read, onBacktest, onRefresh() {} });
  const text = (name: string) => document.querySelector(`[data-part="${name}"]`)!.textContent;
  analysis.refresh();
  expect(read).not.toHaveBeenCalled();

  $('market-model-analysis-button')!.click();
  await vi.waitFor(() => expect(text('cards')).toContain('Cas évalués1001 échéance(s) en attente'));
  expect(text('cards')).toContain('RMSE2,00 pts');
  expect(text('stability')).toContain('deux fenêtres de 20 cas');
  const [{ signal, onProgress }] = onBacktest.mock.calls[0];
  onProgress({ done: 12, total: 48 });
  expect(text('status')).toMatch(
    /^Analyse de l’archive en cours · 12\/48 \(25 %\) 1 échéance\(s\) exclue\(s\)/,
  );

  analysis.close();
  // This late word must not replace the message of the interruption, which is checked below.
  onProgress('trop tard');
  $('market-model-analysis-button')!.click();
  expect(signal.aborted).toBe(true);
  // The key 'k' was remembered at the first opening, so reopening starts no second run.
  expect(onBacktest).toHaveBeenCalledOnce();
  expect(text('status')).toMatch(/^Analyse de l’archive interrompue/);
  expect(document.querySelector<HTMLButtonElement>('[name="start"]')!.disabled).toBe(false);
});
