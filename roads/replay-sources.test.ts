import { expect, test } from 'vitest';
import { type Road, walk } from './open';

const at = '2026-03-06T09:40';
const fileOf = (name: string, text: string) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(text) });
const tradesFrom = (minute: string, price: number) =>
  Array.from(
    { length: 60 },
    (_, second) => `${minute}:${String(second).padStart(2, '0')},${price + second},1\n`,
  ).join('');
const replayed = ({ page }: Road) => page.evaluate(() => panel.replayMarket?.contract?.name);

async function load(road: Road): Promise<void> {
  await road.press('replay-load-button');
  await road.page.locator('#replay-dialog').waitFor({ state: 'hidden' });
}

test('tick files are kept and replayed expiry after expiry; a bad one is named and changes nothing', () =>
  walk({ at }, async road => {
    const { page, press, reads } = road;
    await press('open-local-replay');
    await reads('replay-tick-coverage', /Importe un fichier/);
    await page.setInputFiles('#replay-tick-files', [
      fileOf(
        'ENQ_2025Z.txt',
        tradesFrom('2025-12-12 09:30', 25_000) + tradesFrom('2025-12-12 15:00', 25_100),
      ),
      fileOf('mes ticks.csv', `${tradesFrom('2025-12-15 09:30', 25_200)}2025-12-15 09:3`),
    ]);
    await reads('replay-tick-coverage', /2 valide\(s\) · 1 pour la sélection.*Rollover CME : 2025-09-15/);
    await reads('replay-tick-remarks', /^mes ticks.csv · Le fichier semble coupé/);
    await page.selectOption('#replay-tick-expiry', { label: 'mes ticks.csv · 1 fichier(s)' });
    await page.fill('#replay-custom-expiry', 'NQH26');
    await press('replay-associate-expiry');
    await reads('replay-tick-expiry', /NQ2026H/);

    await road.reload();
    await press('open-local-replay');
    await reads('replay-tick-rollover-trades', /2025-12-12 09:30:00 NY.*15:00:59 NY/);
    await page.fill('#replay-start', '2025-12-12T12:00');
    await load(road);
    await reads('replay-quote', /Départ ajusté au 2025-12-12 15:00:00 NY/);

    await press('open-local-replay');
    await page.setInputFiles('#replay-tick-files', [
      fileOf('vide.txt', ''),
      fileOf('bougies.csv', 'Date,Open,High,Low,Close\n'),
      fileOf('lettre.txt', 'Bonjour'),
    ]);
    await reads('replay-tick-remarks', /est vide.*contient des bougies.*Aucune transaction reconnue/s);
    await reads(
      'replay-tick-storage',
      /^2 fichier\(s\) enregistré\(s\).* 3 fichier\(s\) importé\(s\) sans tick/,
    );
    await page.keyboard.press('Escape');
    expect(await replayed(road)).toBe('NQ simulé · NQ2025Z');

    await press('replay-next-expiry');
    await reads('replay-tick-rollover-trades', /2025-12-15 09:30:00 NY/);
    await load(road);
    expect(await replayed(road)).toBe('NQ simulé · NQ2026H');
    expect(await page.isHidden('#replay-next-expiry')).toBe(true);
  }));

test('a changed field gives a load up; both brokers replay, IBKR with a change of instrument', () =>
  walk({ at }, async road => {
    const { desk, page, press, reads } = road;
    await page.waitForFunction(() => panel.market?.historyLoaded);
    await press('chart-open-replay');
    await reads('replay-status', /Choisis la plage/);
    await page.fill('#replay-start', '2026-03-05T10:00');
    desk.faults.set({ answers: [{ path: '/History/retrieveBars', status: 429 }] });
    await press('replay-load-button');
    await reads('replay-status', /Limite API · Reprise automatique au bloc 1\/1/);
    await page.selectOption('#replay-duration', '60');
    await reads('replay-status', /^Paramètres modifiés/);
    desk.faults.clear();

    await page.selectOption('#replay-source', 'ibkr');
    await load(road);
    for (let step = 0; step < 3; step++) await press('replay-step');
    await page.selectOption('#replay-ticker', 'QQQ');
    await expect.poll(() => replayed(road)).toBe('QQQ');
    await reads('replay-quote', /10 h 03.* IBKR · 3 \/ 60 bougies de 1 min/);

    await press('chart-open-replay');
    await page.selectOption('#replay-source', 'rithmic');
    await press('replay-connect-provider');
    const codes = await (await fetch(`${desk.url}/relays/codes`)).json();
    await page.fill('#rithmic-connect [name=code]', codes[8766]);
    await page.click('#rithmic-connect button');
    await reads('rithmic-status', /^Connecté/);
    await page.keyboard.press('Escape');
    await load(road);
    await reads('replay-quote', /Rithmic · 0 \/ 60 bougies de 1 min/);
    expect(await page.isHidden('#replay-ticker')).toBe(true);
    expect(await page.evaluate(() => panel.brokerReplay?.miniContext())).toBeUndefined();
  }));
