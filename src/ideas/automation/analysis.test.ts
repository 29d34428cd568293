/*
 * Runs the analysis on a made-up market and checks when it offers an entry or a close, and when an
 * offer lapses. `scanned` builds the world, applies one change and makes the first pass; a test
 * then alters the same world and calls `update` for the next pass. An offer is judged again
 * against the current world, so it can lapse without a new scan.
 */
import { expect, test } from 'vitest';
import type { SizedIdea } from '../model/types';
import { createAnalysis } from './analysis';
import { sampleOf, testWorld, type World } from './market.fixture';
import { prepareAutomationProposal } from './offers';
import { automationSettings } from './rules/settings';
import type { EntryOffer } from './types';

type Change = (world: World) => unknown;

/**
 * The change comes before the first pass, so it shapes the first scan. `offer` stays the one of
 * that scan, while `row()` reads the latest.
 */
function scanned(change?: Change) {
  const { world, snapshot, needs } = testWorld();
  const analysis = createAnalysis(needs);
  analysis.configure(automationSettings({ horizons: [15], rr: 1 }));
  change?.(world);
  const update = () => analysis.update(snapshot());
  update();
  const row = () => analysis.state.rows[0];
  return { world, snapshot, analysis, update, row, offer: row()?.offer as EntryOffer };
}

const badNews: Change = world =>
  world.headlines.push({ id: 'n', headline: 'Choc', time: world.now - 1000, importance: 80, tone: 'bear' });

test('proposes a waiting limit within the budget, whose entry the ticket finds again', () => {
  const { offer, analysis, snapshot, world, row } = scanned();
  expect(row().diagnostic).toBeUndefined();
  const { idea, quantity } = offer;
  expect(idea.entry).toBeLessThan(snapshot().price!);
  // Each contract risks twice the stop distance plus 2.27. A stop 10 away costs 22.27, so 4
  // contracts (89.08) fit in 100 and 5 (111.35) don't.
  expect(quantity * ((idea.entry - idea.stop) * 2 + 2.27)).toBeLessThanOrEqual(100);
  const prepared: SizedIdea[] = [];
  prepareAutomationProposal(offer, analysis.stillCurrent, each => prepared.push(each));
  expect(prepared[0].entryNow!(snapshot(), snapshot().price!, world.now).entry).toBe(idea.entry);
});

test('later bars of a replay change no proposal', () => {
  expect(scanned(world => (world.holdsLaterBars = true)).offer).toEqual(scanned().offer);
});

test.each<[string, Change]>([
  ['Biais directionnel non confirmé', world => (world.plan = { direction: 0 })],
  ['Épuisement ou divergence', world => (world.plan.extreme = true)],
  ['non concordants', world => (world.plan = { direction: -1 })],
  ['ancien biais suspendu', badNews],
  ['drawdown disponible inconnu', world => (world.account.cushion = undefined)],
  ['Aucune archive', world => (world.answer = { error: 'Aucune archive' })],
  ['ne passe pas le contrôle', world => (world.answer = { sample: sampleOf([160, 200], [50, 100]) })],
])('proposes nothing: %s', (text, change) => {
  // Equality on the whole row also proves that it carries no offer and isn't pending.
  expect(scanned(change).row()).toEqual({ minutes: 15, diagnostic: expect.stringContaining(text) });
});

test.each<[string, Change]>([
  ['the price reaches the limit', world => (world.move = -20)],
  ['the bias turns', world => (world.plan = { direction: -1 })],
  ['the cushion shrinks', world => (world.account.cushion = 100)],
  ['a position is opened', world => (world.position = { quantity: 1 })],
  ['another account is chosen', world => (world.account.key = 'b')],
  ['news speak against it', badNews],
])('an offer lapses when %s', (_, change) => {
  const { offer, analysis, world, update } = scanned();
  // Without this check, an offer that was never valid would pass the test too.
  expect(analysis.stillCurrent(offer)).toBe(true);
  change(world);
  update();
  expect(prepareAutomationProposal(offer, analysis.stillCurrent, () => {})).toBe(false);
});

test('an offer lapses with its quote, also when no pass comes', () => {
  const { offer, analysis, world } = scanned();
  // No `update` follows: `stillCurrent` reads the clock anew, so time alone ends the offer.
  world.now += 91_000;
  expect(analysis.stillCurrent(offer)).toBe(false);
});

test('asks a slow archive the same question until it answers', () => {
  const { world, analysis, update, row } = scanned(each => (each.answer = { pending: true }));
  // Time and price both move before the archive answers, so a question built anew would differ
  // from the first.
  Object.assign(world, { now: world.now + 2000, move: 0.25, answer: testWorld().world.answer });
  expect(analysis.archiveAnswered()).toBe(true);
  update();
  expect(row().offer?.action).toBe('entry');
  // One distinct price and time over all requests shows that the second scan repeated the first
  // question.
  expect(new Set(world.asked.map(({ price, time }) => `${price}/${time}`)).size).toBe(1);
});

test('a closing needs more than the opposite bias, and goes as soon as the price is back', () => {
  const { world, snapshot, analysis, update, row } = scanned(each =>
    Object.assign(each, { plan: { direction: -1 }, position: { quantity: 2 } }),
  );
  expect(row().offer).toBeUndefined();
  // The stop lies 10 below the price, and the move of -10 then takes the price down to it.
  world.position.stop = snapshot().price! - 10;
  world.move = -10;
  // The next scan isn't due yet, so it is asked for.
  analysis.scanSoon();
  update();
  expect(row().offer).toMatchObject({ action: 'close', quantity: 2, idea: { side: -1 } });
  // No `scanSoon` is needed here: a closing offer that no longer holds makes the pass scan at
  // once.
  world.move = 0;
  update();
  expect(row().offer).toBeUndefined();
});
