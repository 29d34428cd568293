import { expect, test } from 'vitest';
import { assessJournalTradeGrades } from './assess';
import { tradeGradeGeometry } from './card-geometry';
import { caseLine, consensusTexts, durationLine, periodLine, statusLine } from './card-texts';
import { asOf, facts } from './scenario.fixture';

const place = { left: 4, top: 13, now: asOf };

test('the forecast leaves the candles their room and stands on no past view', () => {
  const summary = assessJournalTradeGrades(facts());
  const span = (right: number) => tradeGradeGeometry(summary, { ...place, right })?.span;
  expect([span(195), span(196), span(404), span(1200)]).toEqual([undefined, 82, 156, 156]);
  expect(tradeGradeGeometry(summary, { ...place, right: 800, now: asOf - 1 })).toBeUndefined();
});

test('units stand in pairs, the shortest first, the 100-trade candles last', () => {
  const units = ['tick', '1h', '5m', '15m', '4h'].map(key => ({ key, label: key }));
  const summary = assessJournalTradeGrades(facts({ timeframes: units }));
  const { timeframeRows, consensus, consensusControl, long } = tradeGradeGeometry(summary, {
    ...place,
    right: 800,
  })!;
  expect(timeframeRows.map(row => row.map(({ key }) => key))).toEqual([
    ['5m', '15m'],
    ['1h', '4h'],
    ['tick'],
  ]);
  expect([consensusControl.height, consensus.height]).toEqual([45, 84]);
  expect(long.top).toBe(consensus.top + 92);
});

test('the card says wait whenever there is no order', () => {
  const summary = assessJournalTradeGrades(facts());
  expect(consensusTexts(summary.consensus)).toMatchObject({
    isOpen: true,
    title: { text: 'Consensus · LONG A+' },
  });
  expect(periodLine({ ...summary, durationMs: 450_000 })).toBe('15 min · Trade 7.5 min max');
  const [card] = summary.cards;
  expect([statusLine(card), durationLine(card), caseLine(card)]).toEqual([
    undefined,
    'Durée non estimée',
    '30 min · 100 cas TP/SL',
  ]);
  const { consensus } = assessJournalTradeGrades(facts({ proposal: {} }));
  expect(consensusTexts(consensus)).toMatchObject({
    isOpen: false,
    ground: '#204635',
    title: { text: 'Consensus · ATTENDRE' },
  });
});
