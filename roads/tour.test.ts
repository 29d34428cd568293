/*
 * Walks through the product as a reader would, finding controls by their visible names instead of
 * their ids. It trades live, steps and plays a replay, then runs a backtest, and each stage leaves
 * the page ready for the next.
 */
import { expect, test } from 'vitest';
import { walk } from './open';
import { sendSurely } from './steps';

const asStarted = { at: '2026-03-06T09:10', demoKeys: true, sampleArchive: true, scene: true, news: true };

test('the README’s tour can be followed by the names on the screen', () =>
  walk(asStarted, async ({ desk: { broker }, page, reads }) => {
    const click = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
    const field = (name: string | RegExp) => page.getByLabel(name).locator('visible=true').first();

    // Both clicks are handed over together, because a repeated attempt needs the order and its
    // confirmation again.
    const send = (name: string) =>
      sendSurely(page, async () => {
        await click(name);
        await click('Confirmer sur VevozudU');
      });

    await field(/^Compte/).selectOption({ label: 'PRACTICE-4102' });
    await send('Acheter 1 Market');
    await reads('dom-zirivez-status', /Long 1 @/);
    expect(broker.quantity(4102)).toBe(1);
    await send('Fermer + annuler');
    await reads('dom-zirivez-status', /Aucune position active/);
    expect(broker.quantity(4102)).toBe(0);

    await click('Replay');
    await field('Début · New York').fill('2026-03-05T09:30');
    await field(/^Durée/).selectOption({ label: '1 jour' });
    await click('Charger');
    await reads('chart-title', /Replay$/);
    await click('Bougie suiv. ▶');
    // One minute candle after 09:30 the clock stands at 09:31:00.
    await reads('replay-quote', /09 h 31 min 00 s/);
    await click('Lecture');
    // Seconds other than 00 show that playback moves within a minute, not just from candle to
    // candle.
    await reads('replay-quote', /09 h 3\d min (?!00)/);
    await click('Retour au direct');
    await reads('chart-title', /^Graphique en direct/);

    await page.getByText('Outils', { exact: true }).click();
    await click('Backtesting');
    await field(/^Source/).selectOption({ label: 'VevozudU' });
    await field('Du · New York').fill('2026-03-02T00:00');
    await field('Au · New York').fill('2026-03-05T16:00');
    await click('Lancer le backtest');
    // The first digit can't be 0, so an empty backtest fails here.
    await reads('bt-summary', / [1-9]\d* trades · PnL net/);
    await click('Graphique des trades filtrés');
    await page.locator('#backtest-trade-dialog canvas').first().waitFor();
  }));
