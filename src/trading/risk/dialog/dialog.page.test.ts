import { beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../../shell/lookup';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import { createRiskBrokers, riskAccountKind } from '../brokers';
import { defaultRisk } from '../limits/limits';
import { createRiskProfiles } from '../limits/profiles';
import { createBiasOrderDialog } from '../orders/bias-order-dialog';
import type { RiskBroker, RiskConfig } from '../types';
import { setupRiskDialog } from './dialog';
import markup from './dom.html?raw';

beforeEach(() => {
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});

const field = (name: string) => $<HTMLInputElement>(`risk-${name}`)!;
const press = (text: string) =>
  [...document.querySelectorAll('button')].findLast(({ textContent }) => textContent === text)!.click();
const says = (name: string, text: string | RegExp) =>
  vi.waitFor(() => expect(field(name).textContent).toMatch(text));

async function open(id: string, config?: Partial<RiskConfig>, more?: Partial<RiskBroker>) {
  const area = createMemoryArea({ [`tradingRisk:${id}`]: { config } });
  const profiles = createRiskProfiles(area, () => {});
  const brokers = createRiskBrokers();
  const saved = vi.fn();
  const broker: RiskBroker = {
    kind: riskAccountKind(id),
    chartAccount: () => id,
    name: () => undefined,
    balance: () => 50_000,
    verifyPause: async () => {},
    saved,
    ...more,
  };
  brokers.add(broker);
  const dialog = setupRiskDialog({
    profiles,
    brokers,
    review: createBiasOrderDialog(() => document).review,
    opened() {},
    guardStarted() {},
    journalHorizon: () => '1h',
    shownBias: () => undefined,
  });
  await dialog.openRiskSettings();
  async function save(): Promise<RiskConfig> {
    press('Enregistrer');
    await vi.waitFor(() => expect(saved).toHaveBeenCalled());
    return profiles.profile(id).config;
  }
  /** Opens the dialog again, saves these fields, and waits until it has closed. */
  async function saveAs(values: Record<string, string>): Promise<RiskConfig> {
    await dialog.openRiskSettings();
    for (const [name, value] of Object.entries(values)) field(name).value = value;
    press('Enregistrer');
    await vi.waitFor(() => expect($<HTMLDialogElement>('risk-dialog')!.open).toBe(false));
    return profiles.profile(id).config;
  }
  return { area, profiles, dialog, broker, save, saveAs };
}

test('all that is stored comes back from a save, but for a condition that no longer exists', async () => {
  const config = {
    ...defaultRisk,
    trade: { value: 1, unit: 'percent' as const },
    tradeAction: 'liquidate-block',
    dailyAction: 'liquidate',
    reference: 40_000,
    referenceSource: 'account' as const,
    duration: 90_061_000,
    weeklyTrades: 9,
    zirivezMllMode: 'automatic' as const,
    zirivezMllAction: 'liquidate',
    blockLosingAdds: true,
    biasStrengths: { '5m': ['weak'] },
    biasProtectionAction: 'warn',
  };
  const { save } = await open('7', {
    ...config,
    technical: [{ timeframe: '1h', buy: ['gone'], sell: ['rsi:30'] }],
  });
  document.querySelector<HTMLInputElement>('[value="open:below"]')!.click();
  expect(field('technical-summary').textContent).toBe(
    '1 condition(s) bloquant les Long · 1 unité(s) configurée(s)',
  );
  field('conditional-sell').click();
  expect(await save()).toMatchObject({
    ...config,
    biasProtectionEnabled: true,
    technical: [{ timeframe: '1h', buy: ['open:below'], sell: ['rsi:30'] }],
    conditionalEntries: {
      buy: { enabled: false },
      sell: { enabled: true, conditions: [{ frame: expect.any(String) }] },
    },
  });
});

test('a loss limit needs a balance that it doesn’t exceed, and the account that it was typed for', async () => {
  const { broker, save } = await open('ibkr:DU1');
  expect(field('scope').textContent).toBe('Interactive Brokers · DU1');
  expect(field('cap-dailyTrades').checkVisibility()).toBe(false);
  field('daily').value = '60000';
  press('Enregistrer');
  await says('message', 'La limite de perte quotidienne ne peut pas dépasser 100 % du compte.');
  expect(document.activeElement).toBe(field('daily'));
  broker.balance = () => undefined;
  press('Enregistrer');
  await says('message', 'Vérifie les limites');
  Object.assign(broker, { balance: () => 70_000, chartAccount: () => 'ibkr:DU2' });
  press('Enregistrer');
  await says('message', 'Le compte a changé');
  broker.chartAccount = () => 'ibkr:DU1';
  expect(await save()).toMatchObject({ reference: 70_000, referenceSource: 'account', gainAction: 'block' });
});

test('a total loss that was reached stays reached when its limit is taken away and set again', async () => {
  const { broker, dialog, profiles, saveAs } = await open('7');
  await saveAs({ maximum: '2000' });
  broker.balance = () => 47_900;
  await saveAs({ maximum: '0' });
  expect(await saveAs({ maximum: '2000' })).toMatchObject({ reference: 50_000 });
  const readings = { available: true, session: 1, accountBalance: 47_900, equity: 47_900, dailyPnl: 0 };
  expect(profiles.live('7', readings).reason).toBe('Perte totale maximale atteinte.');
  await saveAs({ maximum: '0' });
  await dialog.openRiskSettings();
  field('trade').value = '60000';
  press('Enregistrer');
  await says('message', 'La limite de perte par trade ne peut pas dépasser 100 % du compte.');
});

test('a limit that another window sets outlives the save of a dialog that was open before', async () => {
  const { area, profiles, dialog, save } = await open('7', { ...defaultRisk, contracts: 3 });
  const other = createRiskProfiles(area, () => {});
  await other.load('7');
  async function setElsewhere(value: number): Promise<void> {
    await other.save('7', { ...other.profile('7').config, daily: { value, unit: 'usd' } });
    await vi.waitFor(() => expect(profiles.profile('7').config.daily.value).toBe(value));
  }
  field('cap-contracts').value = '2';
  await setElsewhere(300);
  dialog.renderRiskGuards();
  expect([field('daily').value, field('cap-contracts').value]).toEqual(['300', '2']);
  field('daily').value = '400';
  await setElsewhere(200);
  press('Enregistrer');
  await says('message', 'Une autre fenêtre a changé ces réglages');
  expect(await save()).toMatchObject({ contracts: 2, daily: { value: 400 } });
});

test('a limit that can’t be stored says so in French, and one that is damaged is typed anew', async () => {
  const { area, save } = await open('7', 'damaged' as Partial<RiskConfig>);
  await says('message', 'Saisis-les et enregistre-les de nouveau.');
  const { set } = area;
  area.set = () => Promise.reject(new Error('Quota'));
  field('daily').value = '300';
  press('Enregistrer');
  await says('message', 'Impossible d’enregistrer les réglages de risque. Quota');
  area.set = set;
  expect(await save()).toMatchObject({ daily: { value: 300 } });
});

test('a refused pause says why; a lock drops the edits and leaves only the pause', async () => {
  await open('7', {}, { verifyPause: () => Promise.reject(new Error('Annule d’abord.')) });
  press('Activer la pause de trading');
  await says('guard-message', 'Annule d’abord.');
  field('daily').value = '5';
  press('Verrouiller les réglages');
  await says('settings-status', /^Réglages verrouillés · (1 j|23 h)/);
  expect(field('daily').value).toBe('0');
  const disabled = ['daily', 'save', 'start-pause'].map(name => field(name).matches(':disabled'));
  expect(disabled).toEqual([true, true, false]);
});

test('the bias filter begins with the journal’s horizon, and the reset unticks all', async () => {
  const { save } = await open('replay', { technical: [{ timeframe: '1m', buy: ['rsi:70'], sell: [] }] });
  field('bias-enabled').click();
  expect(document.querySelector('#risk-bias-review h3')!.textContent).toBe('1 h · Analyse indisponible');
  expect(field('bias-strengths').querySelectorAll(':checked')).toHaveLength(3);
  press('Fermer');
  press('Tout décocher');
  press('Confirmer');
  await says('message', 'Cases décochées');
  const { technical, biasStrengths, biasProtectionEnabled } = await save();
  expect([technical, biasStrengths, biasProtectionEnabled]).toEqual([[], {}, false]);
});

test('only a confirmed warning lets an order pass', async () => {
  const { review, dismiss } = createBiasOrderDialog(() => document);
  const warning = { mode: 'warn', message: 'Biais haussier.' };
  const endings: [() => void, boolean][] = [
    [() => press('Annuler l’ordre'), false],
    [() => dismiss('7'), false],
    [() => dispatchEvent(new Event('pagehide')), false],
    [() => [dismiss(8), press('Passer cet ordre')], true],
  ];
  for (const [end, passes] of endings) {
    const answer = review(warning, { account: 7 });
    expect(await review(warning)).toBe(false);
    end();
    expect([await answer, $('risk-bias-review')]).toEqual([passes, null]);
  }
  const blocked = review({ ...warning, mode: 'block' });
  $<HTMLDialogElement>('risk-bias-review')!.close('confirm');
  expect(await blocked).toBe(false);
});

test('a limit in dollars beyond the balance that the dialog shows is refused, and fixes no reference', async () => {
  const { profiles, saveAs } = await open('7');
  field('trade').value = '9999999';
  press('Enregistrer');
  await says('message', 'La limite de perte par trade ne peut pas dépasser 100 % du compte.');
  await saveAs({ trade: '500' });
  expect(profiles.profile('7').config.reference).toBeUndefined();
});
