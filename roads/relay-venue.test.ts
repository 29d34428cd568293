/*
 * Trades through relayed brokers from the chart and the ladder, and compares the page with the
 * simulated broker's book. `takeSeat` chooses the account and returns the helpers for the first
 * test; they share the entry price, from which order prices are given as distances in points. That
 * test takes one broker at a time from a protected entry to a close while its account cannot be
 * read. The second links three accounts and lets one broker leave its close unanswered when a loss
 * limit is passed.
 */
import { expect, it } from 'vitest';
import { dragPrice, pointOf } from './chart-pointer';
import { type Road, type RoadOptions, walk } from './open';
import { enterGroup, linkedAccount, sitDown } from './steps';

const world: RoadOptions = { at: '2026-03-06T09:40', demoKeys: 'relays', held: true };
/**
 * `unread` is the path that is made to fail when the account has to become unreadable.
 */
const brokers = [
  { name: 'ibkr', account: 'DU4100112', key: 'ibkr:DU4100112', unread: '/ibkr-account' },
  {
    name: 'rithmic',
    account: 'LT-50K-7781',
    key: 'rithmic:LucidTrading:LT-50K-7781',
    unread: '/rithmic-snapshot',
  },
] as const;

/** Chooses the account on a held market, and gives the trader's hands and the book's truth. */
async function takeSeat(road: Road, { name, account, key }: (typeof brokers)[number]) {
  const { page, desk } = road;
  const entry = await sitDown(road, key);
  const hand = desk.relayBrokers[name];
  /** Clicks what opens a dialog. A relay that is away for a moment, as on a busy machine, opens none: he clicks again. */
  async function opens(dialog: string, id: string): Promise<void> {
    // Turns the wait into a yes or no: after 5 s without the dialog it gives false instead of
    // failing the test, and the loop clicks again. The click's own error is dropped because a
    // dialog that is already open may block it, and this wait then finds that dialog.
    const isShown = () =>
      page
        .locator(`#${dialog}`)
        .waitFor({ timeout: 5000 })
        .then(
          () => true,
          () => false,
        );
    // A dialog that opens late covers the button.
    do await page.click(`#${id}`, { timeout: 5000 }).catch(() => {});
    while (!(await isShown()));
  }
  // A limit 20 points above the entry becomes `limit 20`, a stop 24 points below it `stop -24`.
  // The price is taken from `limit`, or from `stop` where there is no limit.
  const exits = () =>
    hand.openOrders(account).map(order => `${order.kind} ${(order.limit ?? order.stop)! - entry}`);
  return {
    entry,
    /** Waits until the book holds this position and these orders, and the chart shows the same. */
    async holds(quantity: number, orders: string[] = []): Promise<void> {
      // Both lists are sorted as text, so the order in which the book keeps its orders does not
      // matter. `toSorted` leaves the caller's array as it is.
      await expect
        .poll(() => [hand.quantity(account), exits().sort()])
        .toEqual([quantity, orders.toSorted()]);
      const shown = () =>
        page.evaluate(entry => {
          const context = panel.relayVenues!.context();
          // While the relay cannot send or group work is running, the result cannot match. When
          // `holds` returns, the next step therefore meets a page that has come to rest.
          const isIdle = context?.canSend && !panel.trading!.groups.busy();
          const lines = context?.orders.map(
            ({ type, displayPrice }) => `${type === 'LMT' ? 'limit' : 'stop'} ${displayPrice! - entry}`,
          );
          return isIdle && [context.position?.quantity ?? 0, lines?.sort()];
        }, entry);
      await expect.poll(shown).toEqual([quantity, orders.toSorted()]);
    },
    /** Its settings open from the chart's bar, and from the ticket of the ladder once that is there. */
    async setDistances(opener: string, points: Record<string, string>): Promise<void> {
      await opens('ibkr-protection-dialog', opener);
      const rows = page.locator('#ibkr-entry-protection-levels');
      // All four distances are written, with an empty text for a tag that is not given. Values
      // from an earlier call cannot stay behind, and `{}` empties them all.
      for (const tag of ['TP1', 'TP2', 'TP3', 'SL1']) {
        await rows.getByLabel(`${tag} · Distance`).fill(points[tag] ?? '');
        await rows.getByLabel(`${tag} · Unité`).selectOption('points');
      }
      await page.click('#ibkr-protection-send');
      await page.locator('#ibkr-protection-dialog').waitFor({ state: 'hidden' });
    },
    asks: (id: string) => opens('desk-question', id),
    agree: () => page.click('#desk-question [value=yes]'),
    /** Clicks with "Envoi direct" on. It ends when the relay is away, even for the moment in which the machine is overloaded. */
    async pressDirectly(id: string): Promise<void> {
      // The ladder and the chart each have this switch, and the filter takes the one in view.
      // `check` leaves a box that is already ticked alone.
      await page.locator('#dom-ibkr-direct, #ibkr-direct').filter({ visible: true }).check();
      await page.click(`#${id}`);
      // `isVisible` looks once and does not wait, so direct sending goes on at once when no
      // question is open.
      if (await page.locator('#desk-question').isVisible()) await page.click('#desk-question [value=yes]');
    },
  };
}

it.each(brokers)('trades $name from the chart and the ladder, against the book', broker =>
  walk(world, async road => {
    const { page, desk, reads } = road;
    const { entry, holds, setDistances, asks, agree, pressDirectly } = await takeSeat(road, broker);

    await setDistances('chart-open-ibkr-protection', { TP1: '20', TP2: '30', TP3: '40', SL1: '24' });
    await page.fill('#ibkr-chart-quantity', '3');
    await asks('ibkr-chart-buy');
    // One tick is 0.25 point here: the first target of 20 points reads as 80 ticks, the stop of 24
    // points as 96.
    await reads('desk-question', /Acheter 3 ct au marché.*TP 80 ticks · SL 96 ticks/);
    await agree();
    // Each of the three targets comes with a stop of its own, hence six orders for 3 contracts.
    await holds(3, ['limit 20', 'limit 30', 'limit 40', 'stop -24', 'stop -24', 'stop -24']);
    await asks('ibkr-chart-flat');
    await agree();
    await holds(0);

    await page.click('#open-dom');
    await page.locator('#ibkr-chart-trading').waitFor({ state: 'hidden' });
    await setDistances('dom-ibkr-protect', { TP1: '30', SL1: '24' });
    await page.click('#dom-ibkr-presets [data-quantity="1"]');
    await asks('dom-ibkr-buy');
    await agree();
    await holds(1, ['limit 30', 'stop -24']);
    // Dragging only proposes a price. The book must still have the stop at -24 afterwards, and it
    // moves to -12 only with the confirming click.
    await dragPrice(page, entry - 24, entry - 12);
    await reads('replay-line-buy', /Confirmer le nouveau prix/);
    await holds(1, ['limit 30', 'stop -24']);
    await page.click('#replay-line-buy');
    await holds(1, ['limit 30', 'stop -12']);
    // 5 points on one contract show as +10,00, so a point is worth 2.
    desk.broker.moveTo(entry + 5);
    await reads('replay-position-result', /\+10,00/);
    await reads('chart-trade-duration', /^≈ (\d+ min )?\d+ s$/);
    // Stepping back into the history must disable the buttons that set exits, with a title that
    // sends the trader back to the current chart.
    await page.focus('#chart-history');
    await page.keyboard.press('ArrowLeft');
    for (const id of ['ibkr-chart-attach-tp', 'dom-ibkr-protect', 'dom-ibkr-break-even'])
      await page.locator(`#${id}[title^="Reviens au graphique actuel"]:disabled`).waitFor();
    await page.click('#chart-history-live');
    await page.click('#dom-ibkr-break-even');
    await page.click('#ibkr-protection-send');
    await holds(1, ['limit 30', 'stop 0']);
    // The target goes from 30 above the entry to 6 below it, while the price stands at 5 above. A
    // sell limit there would fill at once, so the page offers a market close instead, which must
    // also cancel the stop.
    await dragPrice(page, entry + 30, entry - 6);
    await reads('replay-line-buy', /Fermer au marché \+ annuler/);
    await page.click('#replay-line-buy');
    await holds(0);

    await setDistances('dom-ibkr-protect', {});
    await pressDirectly('dom-ibkr-buy');
    await holds(1);
    await pressDirectly('dom-ibkr-reverse');
    await holds(-1);
    // The position is now short, so its stop belongs above the price and is a buy order.
    await page.click('#ibkr-chart-attach-sl');
    const { x, y } = await pointOf(page, entry + 30);
    await page.mouse.click(x, y);
    await reads('dom-ibkr-orders', /Achat 1 · SL Market/);
    if (broker.name === 'ibkr') {
      await page.click('#ibkr-chart-add-protected');
      await reads('ibkr-chart-protected-size', /2 ct couverts/);
    }
    await pressDirectly('replay-position-close');
    await holds(0);
    await page.locator('#chart-trade-duration-row').waitFor({ state: 'hidden' });

    await page.click('#hide-replay-dom');
    // `times: 1` rejects a single order, so the second press of the same button below can go
    // through.
    desk.faults.set({ answers: [{ path: `/${broker.name}-order`, answer: 'rejected', times: 1 }] });
    await pressDirectly('ibkr-chart-buy');
    await reads('ibkr-chart-status', /n’est pas en place : .*refusé/);
    const refused = page.locator('#zirivez-warnings p', { hasText: 'n’est pas en place' });
    await refused.getByRole('button', { name: 'Compris' }).click();
    await page.locator('#zirivez-warnings').waitFor({ state: 'hidden' });
    await pressDirectly('ibkr-chart-buy');
    await holds(1);
    desk.faults.set({ answers: [{ path: broker.unread, status: 500 }] });
    await page.waitForFunction(() => !panel.relayVenues!.context()?.canSend);
    await page.click('#ibkr-chart-flat');
    if (broker.name === 'ibkr') await agree();
    // Only the book is asked here: `holds` also waits until the page can send, which it cannot
    // while the account is unreadable.
    await expect.poll(() => desk.relayBrokers[broker.name].quantity(broker.account)).toBe(0);
    await reads('zirivez-warnings', /ne peut pas être lu\. Regarde dans/);
  }),
);

it('ends a group of three brokers flat at its loss limits while one of them hangs', () =>
  walk(world, async road => {
    const { page, desk, reads, press } = road;
    const { ibkr, rithmic } = desk.relayBrokers;
    // The order is fixed as account 4101, ibkr, rithmic, and the triples below are read in it.
    const held = () => [
      desk.broker.quantity(4101),
      ibkr.quantity('DU4100112'),
      rithmic.quantity('LT-50K-7781'),
    ];
    await sitDown(road, brokers[0].key);
    await press('ibkr-multi');
    // Each account gets a daily limit of its own, so the dialog is opened, saved and seen to close
    // before the next row is touched.
    for (const key of ['4101', ...brokers.map(({ key }) => key)]) {
      const row = linkedAccount(page, key);
      await row.locator('[type="checkbox"]').check();
      await row.getByText('Gestion du risque').click();
      await page.fill('#risk-daily', '200');
      await page.click('#risk-save');
      await page.locator('#risk-save').waitFor({ state: 'hidden' });
    }
    await page.click('#ibkr-multi-apply');
    await page.fill('#ibkr-chart-quantity', '2');
    await enterGroup(page, '#ibkr-chart-buy', '#ibkr-chart-flat');
    await expect.poll(held).toEqual([2, 2, 2]);
    await reads('multi-trading-status', /(2 ct · .*){3}/);

    // The silence must be in place before the loss, so that it meets the close. A loss of 260 at
    // ibkr passes its limit of 200, and account 4101 has to go flat along with it, while rithmic
    // stays at 2.
    desk.faults.set({ answers: [{ path: '/rithmic-flat', answer: 'silence' }] });
    ibkr.lose('DU4100112', 260);
    await expect.poll(held).toEqual([0, 0, 2]);
    // Once the broker answers again its 2 contracts must be closed too, without another click from
    // the test.
    desk.faults.set({ answers: [] });
    await expect.poll(held).toEqual([0, 0, 0]);
  }));
