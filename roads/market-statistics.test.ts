/*
 * Walks through the chart's two statistics dialogs in one session, first volatility and then
 * volume, and reads the status that each shows with and without usable data. The steps build on
 * one another, since the same page carries its choices along, and a status is read only after the
 * control that should change it was used.
 */
import { expect, test } from 'vitest';
import { walk } from './open';

test('the volatility and the volume open on the chart, read the packed years, and say what to do without them', () =>
  walk({ at: '2026-03-06T09:40' }, async ({ desk, page, press, reads }) => {
    await press('chart-open-stat-menu');
    await page.click('#chart-open-volatility');
    await reads('volatility-status', /au 2026-03-06 · \d+ période\(s\)/);
    await page.click('#volatility-settings > summary');
    await page.fill('#volatility-from', '2026-03-02');
    await page.selectOption('#volatility-source', 'nq');
    await reads('volatility-status', /^Aucune donnée disponible.*Import données/);
    await page.selectOption('#volatility-duration', '5min');
    // Four days with 1 104 periods of five minutes are 276 a day, or 23 hours of trading.
    await reads('volatility-status', /^NQ historique ajusté · 2026-03-02 au 2026-03-05 · 1\s104 période/);
    // Starts to wait before the click, as the event could otherwise pass unheard.
    const download = page.waitForEvent('download');
    await page.click('#volatility-dialog .dashboard-pdf-export');
    expect((await download).suggestedFilename()).toBe('Volatility-Stat-2026-03-06.pdf');
    await page.keyboard.press('Escape');

    await press('chart-open-stat-menu');
    await page.click('#chart-open-volume-stat');
    await reads('volume-history-summary', /contrats sur .* minutes observées/);
    await page.fill('#volume-history-from', '2026-03-02');
    // The fault comes before the new source, so that the read it causes meets the cut archive.
    desk.faults.set({ market: { packedYears: 'cut' } });
    await page.selectOption('#volume-history-source', 'nq');
    await reads('volume-history-status', /^Archive de volume incomplète\.$/);
    desk.faults.set({ market: { packedYears: 'missing' } });
    await page.selectOption('#volume-history-group', 'all');
    await reads('volume-history-status', /^Historique de volume indisponible pour 2026\. Importe/);

    await page.selectOption('#volume-stat-view', 'trades');
    await page.click('#volume-stat-form button');
    await reads(
      'volume-stat-status',
      /2026-03-05 18:00:00\.000 → .* [1-9][\d\s]* transactions · Volume par unité/,
    );
  }));
