/*
 * Runs the data services behind the demo keys through their dialogs, with faults set on the desk
 * between the steps to refuse one route, exhaust a quota or fail a load. The first test goes
 * through the parts that share the EODHD key, the second follows corporate events into the agenda.
 * Faults stay until they are replaced or cleared, so the order of the steps matters.
 */
import { expect, test } from 'vitest';
import { glimpse } from './dialogs';
import { walk } from './open';

const at = '2026-03-06T09:40';

test('the EODHD key serves tests, figures, news and options, and a refused route fails alone', () =>
  walk({ at, demoKeys: true, news: true }, async ({ desk, page, press, reads }) => {
    const apiData = page.locator('#api-data-dialog');
    // Starts from whichever dialog the last step left open, hence the Escape. The placeholder
    // tells that the stored key has been read; the button is pressed only after that.
    async function open(name: string) {
      await page.keyboard.press('Escape');
      await press('open-api-data');
      await apiData.getByRole('button', { name: /^EODHD/ }).click();
      await apiData.getByPlaceholder('Clé enregistrée').waitFor();
      await apiData.getByRole('button', { name }).click();
    }
    await open('Tester la connexion');
    await reads('api-data-dialog', /Compte EODHD reconnu\. /);
    await open('Tester les 5 API');
    await press('eodhd-tests-run');
    await reads('eodhd-tests-status', /5\/5 accès/);
    desk.faults.set({ eodhd: { refused: ['options'] } });
    await press('eodhd-tests-run');
    await reads('eodhd-tests-status', /4\/5 accès/);
    // The count 4/5 doesn't say which route failed; the row marked as an error does.
    expect(await page.locator('#eodhd-tests-rows [data-state=error] th').allTextContents()).toEqual([
      'Options Data · EOD',
    ]);

    desk.faults.set({ eodhd: { refused: [], quotaAfter: 1 } });
    await open('Charger les fondamentaux');
    await reads('eodhd-tests-status', /^Quota EODHD atteint/);
    desk.faults.clear();
    // The status read below belongs to this dialog, whose elements must be on the page before
    // anything can be found in them.
    await glimpse(page, 'chart-open-nasdaq100');
    await page.evaluate(() => panel.loadFundamentals!());
    // One digit before the slash, from 3/101 to 9/101: a few companies are loaded, not the whole
    // index.
    await page.waitForFunction(() =>
      /^[3-9]\/101 relevés/.test(document.querySelector('[data-ndx=source-status]')!.textContent!),
    );
    expect(await page.locator('[data-ndx=source-provider]').inputValue()).toBe('eodhd');

    await open('News / sentiments');
    await press('eodhd-market-connect');
    await reads('eodhd-market-status', /^News : [1-9]\d* titre.*du poids couvert.*[1-9]\d* publication/);
    await open('Options Nasdaq-100');
    await press('options-stock-load');
    await reads('options-stock-summary', /^Échantillon 9 strikes · repère : prix de référence/);
    // The key itself must not show up in the page's markup after all these dialogs.
    expect(await page.content()).not.toContain('demo-eodhd');
  }));

test('WSH events are in the agenda once, also after a second load and a failed one', () =>
  walk({ at, demoKeys: 'relays' }, async ({ desk, page, press, reads }) => {
    const ids = () => page.evaluate(() => panel.agendaCorporate!.read().map(({ id }) => id));
    // The calendar is opened only once the relay's session is in storage, as the events come
    // through it.
    await expect
      .poll(() => page.evaluate(async () => (await panel.session.get('ibkrRelaySession')).ibkrRelaySession))
      .toBeTruthy();
    await press('chart-open-market-calendar');
    await press('market-calendar-month');
    await reads('market-calendar-status', /Sources actualisées|Certaines sources/);
    await reads('calendar-wsh-status', /\d+ annonces de résultats, [1-9]\d* événements/);
    const first = await ids();
    await page.evaluate(() => panel.agendaCorporate!.load('2026-03-01', '2026-03-31'));
    desk.faults.set({ eodhd: { wsh: 'failed' } });
    await press('market-calendar-refresh');
    await reads('calendar-wsh-status', /vérifie l’abonnement API/);
    // The ids now are set against the first ones without repeats: an event that was doubled by the
    // second load or lost by the failed one breaks the match. Order doesn't count.
    expect((await ids()).sort()).toEqual([...new Set(first)].sort());
  }));
