/*
 * Checks how arguments are weighed, ordered, presented and sorted into audio sections. The ranking
 * tests share one set of weights and three units, so the expected points follow from that fixture,
 * and a changed weight or vote there moves several results at once. The presentation test feeds a
 * ranked part to the presenter, as the presenter reads the priority that the ranking attaches.
 */
import { expect, test } from 'vitest';
import type { JournalRow } from '../types';
import { journalAudioSection, journalAudioSections, journalSectionInMode } from './audio-sections';
import { presentJournalArgument } from './presentation';
import { rankJournalArguments } from './ranking';
import type { RankingContext, TradeSuccess, VoicePart } from './types';

const row = (biasVotes: JournalRow['biasVotes'], direction?: number): JournalRow => ({
  key: '',
  label: '',
  levels: [],
  biasVotes,
  direction,
});
const technical = { sma: 9, ema: 6, structure: 85, vwap: 0, rsi: 20 };
/**
 * The 1d unit has no direction and drops out despite its weight of 90, which leaves shares of 4/10
 * for 5m and 6/10 for 1h. Votes of 0 still count towards a unit's total: 5m sums 9 + 6 + 85 = 100,
 * while 1h sums 9 + 85 = 94.
 */
const context: RankingContext = {
  technical,
  frames: [
    { key: '5m', weight: 4, row: row({ sma: 1, ema: -1, structure: 0, vwap: 1 }, 1) },
    { key: '1h', weight: 6, row: row({ sma: -1, structure: -1 }, -1) },
    { key: '1d', weight: 90, row: row({ sma: 1 }) },
  ],
};
const argument = (key: string, factors: string[], frame = '5m', success?: TradeSuccess): VoicePart => ({
  key,
  text: key,
  argument: { factors, frame, success },
});

// The repeated sma counts once: 9 - 6 = 3, times the 0.4 share, over 100, gives 1.2 points. The
// structure of 1h gives 100 × 0.6 × -85 / 94 = -54.255. A weight of 0 yields a known 0, whereas a
// missing weight or vote leaves the whole part unknown.
test.each<[string, VoicePart, number | undefined]>([
  ['the votes of its factors', argument('', ['sma', 'ema', 'sma']), 1.2],
  ['nothing with a factor that is switched off', argument('', ['vwap']), 0],
  ['an unknown part without a vote', argument('', ['sma', 'rsi']), undefined],
  ['an unknown part without a weight', argument('', ['bos']), undefined],
  ['an unknown part without a factor', argument('', []), undefined],
  ['an unknown part of a unit without a direction', argument('', ['sma'], '1d'), undefined],
  ['its side of a falling unit', argument('', ['structure'], '1h'), -54.255],
])('an argument moves the bias by %s', (_, part, points) => {
  const [{ argumentPriority }] = rankJournalArguments([part], context);
  // The property itself must be absent, not merely undefined.
  if (points === undefined) expect(argumentPriority).not.toHaveProperty('contribution');
  else expect(argumentPriority!.signedContribution).toBeCloseTo(points, 2);
});

test('arguments change places among themselves, the heaviest first', () => {
  const won = (wins: number, total = 100, horizonMs = 60_000): TradeSuccess => ({
    outcome: 'tp-before-sl',
    side: 1,
    horizonMs,
    wins,
    total,
  });
  const order = (parts: VoicePart[]) => rankJournalArguments(parts, context).map(({ key }) => key);
  const session = { key: 'session', text: 'NY' };
  const light = argument('light', ['ema']);
  const unknown = argument('unknown', []);
  const heavy = argument('heavy', ['structure'], '1h');
  // The session part has no argument and keeps second place. The others fill the remaining places
  // by absolute points: heavy 54.26, light 2.4, then the unknown one.
  expect(order([unknown, session, light, heavy])).toEqual(['heavy', 'session', 'light', 'unknown']);

  const often = argument('often', ['sma'], '5m', won(70));
  const rarely = argument('rarely', ['sma'], '5m', won(40));
  const between = argument('between', ['sma'], '5m');
  // All three weigh 3.6 points. The two with a success swap places by their Wilson lower bound,
  // and the one without keeps the middle.
  expect(order([rarely, between, often])).toEqual(['often', 'between', 'rarely']);
  // Each of these successes is kept out of the comparison: another horizon, fewer than 30 trades,
  // more wins than trades. The input order therefore stands.
  for (const other of [won(90, 100, 120_000), won(29, 29), won(101)])
    expect(order([rarely, argument('other', ['sma'], '5m', other)])).toEqual(['rarely', 'other']);
});

test('the screen tells what an argument weighs, its narration does not', () => {
  const success: TradeSuccess = { outcome: 'tp-before-sl', side: 1, horizonMs: 60_000, wins: 18, total: 30 };
  const part = {
    ...argument('a', ['sma', 'ema'], '5m', success),
    visual: { title: 'SMA', summary: ['Aligné'] },
  };
  const [ranked] = rankJournalArguments([part], context);
  // The EMA weight is left out on purpose of the test: the label must call it unavailable although
  // the ranking used it. Side -1 against +1.2 points makes an opposition.
  const options = { technical: { sma: 9 }, side: -1, showHistoricalSuccess: true };
  const shown = presentJournalArgument(ranked, options);
  // Formatted numbers may hold special spaces, so each whitespace character becomes a plain one
  // before comparing.
  const plain = (text: string | undefined) => text?.replace(/\s/g, ' ');
  const label =
    'Pondération technique : SMA 9,00 % + EMA indisponible · Unité 5m : 40,00 % · Contribution : 1,20 pts · opposition au sens étudié';
  expect(plain(shown.presentation!.label)).toBe(label);
  expect(plain(shown.presentation!.description)).toBe(
    'Pondération technique : SMA 9,00 % + EMA indisponible. Poids de l’unité 5m : 40,00 %. Contribution au biais : 1,20 points, opposition au sens étudié.',
  );
  const { summary } = shown.visual as { summary: string[] };
  expect(summary.map(plain)).toEqual([label, 'Aligné', expect.stringContaining('60,00 % sur 30 cas')]);
  expect(shown.text).toBe('a');
  expect(presentJournalArgument({ text: 'NY' }, options).presentation).toMatchObject({
    kind: 'context',
    label: 'Contexte · hors pondération directionnelle',
  });
});

// The cases fix the precedence of the clues: a known audio section beats the live key, an unknown
// one yields to it, and an unknown report yields to the part's key. A part with no usable clue
// lands in the trend.
test.each<[VoicePart, string]>([
  [{ audioSection: 'vwap', liveKey: 'trade-call' }, 'vwap'],
  [{ audioSection: 'other', liveKey: 'trade-call' }, 'trade'],
  [{ liveKey: 'report:orderBlock:5m' }, 'orderBlock'],
  [{ liveKey: 'report:other:5m', key: 'BOS' }, 'bos'],
  [{ kind: 'SMA', key: 'BOS' }, 'averages'],
  [{ key: 'range' }, 'range'],
  [{ key: 'block-reaction:12' }, 'orderBlock'],
  [{ key: 'x', visual: { title: '', pivots: [{ price: 1, time: 1 }] } }, 'structure'],
  [{ text: 'x' }, 'trend'],
])('%o belongs to the section %s', (part, section) => {
  expect(journalAudioSection(part)).toBe(section);
});

test('each way of reading offers its sections', () => {
  const offered = (mode?: 'audio' | 'arguments' | 'realtime') =>
    journalAudioSections.filter(key => journalSectionInMode(key, mode)).length;
  // These counts depend on the full list of sections, so adding or removing one means updating
  // them. Reading without a mode offers as many as the arguments mode.
  expect([offered('realtime'), offered('audio'), offered('arguments'), offered()]).toEqual([23, 41, 42, 42]);
});
