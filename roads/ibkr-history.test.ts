import { expect, test } from 'vitest';
import { walk } from './open';

test('the trader opens the whole IBKR history from the chart, and a refused page holds nothing up', () =>
  walk({ at: '2026-03-06T10:31' }, async ({ desk, page, reads }) => {
    await page.waitForFunction(() => globalThis.panel?.market?.historyLoaded);
    await page.selectOption('#chart-data-feed', 'ibkr');
    await reads('chart-data-feed-status', /^IBKR · connecté et stable$/);
    await page.click('#chart-history-max');
    const part = (name: string) => page.locator(`#ibkr-history-dialog [data-archive="${name}"]`);
    const says = (name: string, text: RegExp) => expect.poll(() => part(name).textContent()).toMatch(text);
    await says('title', /^Historique IBKR · MNQH6$/);
    await says('status', /^5 mars 2026, .* au 6 mars 2026, 10 h 3\d NY$/);

    desk.faults.set({ answers: [{ path: '/ibkr-history', status: 500 }] });
    await says('progress', /^Refused\.$/);
    desk.faults.clear();
    await part('resume').click();
    await says('progress', /^Chargement de l’historique complet… · \d/);
    await part('unit').selectOption('1d');
    await says('status', / au 6 mars 2026$/);
    await says('progress', /^Historique disponible chargé · \d+ bougies · jusqu’au .* 2023$/);
  }));
