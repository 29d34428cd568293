/*
 * Draws the candle tables from hand-made bars and checks what each cell says, from a full forming
 * bar to missing data. Each test starts from fresh markup and newly built rows, which `draw` looks
 * up by unit key and fills for a fixed `now`. The expected numbers follow from the shared bars, so
 * a change to those bars moves results in several tests.
 */
import { beforeEach, expect, test } from 'vitest';
import { nextBarStats } from '../../market-time/indicators/next-bar';
import { minute } from '../../market-time/time/clock';
import { sessions } from '../../market-time/time/named-sessions';
import type { Bar } from '../../market-time/types';
import { number, pct, ratio } from '../../shell/formats';
import { drawAverageRow } from './average-tables';
import { buildSessionRows, buildTables, drawRow, type RowSource, type UnitRow } from './candle-table';
import markup from './dom.html?raw';

const now = Date.UTC(2026, 2, 6, 15, 30);
/** Bars that rise by turns, each with a range of 4 and a volume of 100. */
const closed: Bar[] = Array.from({ length: 60 }, (_, i) => ({
  time: now - (61 - i) * minute,
  o: 100,
  h: 102,
  l: 98,
  c: 100 + (i % 2 ? 1 : -1),
  v: 100,
}));
/**
 * It follows the last closed bar directly and spans 100 to 104, so its close at 103 lies three
 * quarters of the way up.
 */
const forming: Bar = { time: now - minute, o: 100, h: 104, l: 100, c: 103, v: 150 };

let rows: Map<string, UnitRow>;
const texts = (nodes: readonly Element[]) => nodes.map(node => node.textContent);
/**
 * The threshold is the ratio from which a volume or a range stands out. The row is returned so
 * that a check can follow in the same line.
 */
const draw = (source: RowSource | undefined, key = '1m', threshold = 1.5) => {
  const row = rows.get(key)!;
  drawRow(row, source, now, threshold);
  return row;
};

beforeEach(() => {
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  rows = new Map(buildTables().map(row => [row.frame.key, row]));
});

test('every row has a cell for every header, and a menu of 29 overlays', async () => {
  buildSessionRows(
    sessions,
    () => {},
    () => {},
  );
  for (const table of document.querySelectorAll('table')) {
    const [head, ...body] = [...table.rows].map(row => row.cells.length);
    // Sets reduce the rows to their distinct cell counts, so one row that differs from the header
    // is enough to fail.
    expect(new Set(body)).toEqual(new Set([head]));
  }
  const menu = rows.get('1h')!.row.querySelector('details')!;
  // The overlay is switched on before the menu opens, and its checkbox must still come up checked.
  rows.get('1h')!.overlays.show('VWAP', true);
  menu.open = true;
  // The check polls because the inputs need not be there at the moment `open` is set.
  await expect.poll(() => menu.querySelectorAll('input')).toHaveLength(29);
  expect(menu.querySelector<HTMLInputElement>(':checked')!.labels![0].textContent).toBe('VWAP');
  expect(rows.get('1h')!.countdown).toBeDefined();
  expect(rows.get('last-1h')!.countdown).toBeUndefined();
});

test('a forming bar is told in full, and drawn again it writes nothing', () => {
  const source = { closed, current: forming, nextBarStats: nextBarStats(closed) };
  const row = draw(source);
  expect(row.state.textContent).toBe('En cours');
  expect(row.trend.cell.className).toBe('trend bg-bull strength-normal');
  expect(row.rangeCell.className).toBe('bg-bull strength-normal');
  expect(row.range.textContent).toBe(`${number(4)} pts · ${pct(4)}`);
  // The close gives (103 - 100) / (104 - 100) = 75 %, and the open lies on the low, at 0 %.
  expect([row.rangeBar.pointer.style.left, row.rangeBar.openPointer.style.left]).toEqual(['75%', '0%']);
  // The price has given back 1 of the 4 points from the high.
  expect(row.retracement.textContent).toBe('Retr. 25 %');
  expect(row.fibLevels[2].price.textContent).toBe(number(102));
  // The last closed bar rose to 101 and the forming one rises too, which makes two; the asterisk
  // marks the count as provisional.
  expect(row.streak.textContent).toBe('↑ 2*');
  // 150 against the usual 100 is a ratio of 1.5, exactly the default threshold, so the alert below
  // must appear.
  expect(texts(row.volume)).toEqual(['150', ratio(1.5)]);
  expect(row.alert.textContent).toBe('Volume anormal');
  // Sixty closed bars make 59 pairs of a bar and its next one.
  expect(row.nextDirection[3].textContent).toBe('n = 59 · tous sens');

  const observer = new MutationObserver(() => {});
  observer.observe(document.body, { subtree: true, childList: true, characterData: true, attributes: true });
  // A copy of the bar has equal values but another identity, so drawing must compare what it
  // writes rather than the objects.
  draw({ ...source, current: { ...forming } });
  // `takeRecords` hands over the pending changes at once, without waiting for the observer's
  // callback.
  expect(observer.takeRecords().map(record => record.attributeName ?? record.type)).toEqual([]);
  observer.disconnect();
});

test('an alert stays for 30 s and a ratio counts from its limit on', () => {
  const alerts = [
    { name: 'Nouveau high', at: now - 30_000 },
    { name: 'Nouveau low', at: now - 30_001 },
  ];
  const row = draw({ closed, current: { ...forming, v: 200 }, alerts }, '1m', 2);
  // The alert exactly 30 seconds old still shows, and the one a millisecond older is gone. The
  // volume is 200 / 100 = 2, right on the limit of 2.
  expect(row.alert.textContent).toBe('Nouveau high · Volume anormal');
  // The range of 4 equals the usual range, so volatility stays unmarked while the volume is
  // coloured.
  expect([row.volumeCell.className, row.volatility.className]).toEqual(['bg-cyan', '']);
  // A volume of 199 gives 1.99, just under the limit.
  expect(draw({ closed, current: { ...forming, v: 199 } }, '1m', 2).alert.className).toBe('alerts muted');
});

test('what is unknown is said, never guessed', () => {
  const row = draw(undefined);
  expect([row.state.textContent, row.close.textContent]).toEqual(['En attente', '—']);
  expect(draw({ error: true }).state.textContent).toBe('Historique indisponible');

  // With high and low equal there is no range to place a price in, so the track is hidden and the
  // retracement is a dash.
  const flat = { ...forming, h: 100, l: 100, c: 100 };
  draw({ closed, current: flat });
  expect(row.trend.cell.title).toBe('Consensus disponible quand le haut et le bas sont différents');
  expect([row.rangeBar.track.hidden, row.retracement.textContent]).toEqual([true, '—']);

  draw({ closed, current: { ...forming, o: Number.NaN }, nextBarStats: nextBarStats(closed) });
  expect(texts(row.change)).toEqual(['—', '—']);
  // High and low still give 4 points, but the percentage needs the open and is left out.
  expect(row.range.textContent).toBe(`${number(4)} pts`);
  expect([row.rangeBar.openPointer.hidden, row.rangeBar.track.hidden]).toEqual([true, false]);
  // The statistics are supplied here, yet without an open the bar has no direction to look them up
  // by.
  expect(row.nextDirection[3].textContent).toBe('Historique insuffisant');
});

test('a bar that is over counts only when it has closed, a sliding window never', () => {
  // This bar falls to 99 but is neither forming nor among the closed ones, so the run remains that
  // of the last closed bar.
  const over = draw({ closed, current: { ...forming, c: 99 }, inProgress: false });
  expect(over.streak.textContent).toBe('↑ 1');
  const sliding = draw({ closed, current: forming }, 'last-1h');
  expect(texts([sliding.streak, sliding.nextDirection[0], sliding.nextRange[0]])).toEqual(['—', '—', '—']);
  expect(texts(sliding.mode!)).toEqual(['—', '']);
});

test('the averages compare with the last price and count the forming bar', () => {
  const row = rows.get('1m')!;
  const average = { value: 100, change: 0.003, direction: 1, count: 4, capped: true };
  // The second average differs by a billionth, to check that such a gap counts as equal.
  const smas = [average, { ...average, value: 100 + 1e-9, change: 0 }];
  const lines = (price: number | undefined) => {
    drawAverageRow(row.averages.smas, { closed, current: forming, smas }, price);
    return texts(row.averages.smas.averages[0].values);
  };
  // The price is above the average, so the upward run of 4 becomes 5; the plus sign comes from
  // `capped`.
  expect(lines(101)).toEqual([number(100), `Price vs Last  +${pct(1)}`, 'SMA%(5)  +0,003 %', 'Count  ↑ 5+*']);
  expect(lines(99)[3]).toBe('Count  ↓ 1*');
  expect(lines(100).slice(1)).toEqual([`Price vs Last  ${pct(0)}`, 'SMA%(5)  +0,003 %', 'Count  0*']);
  // Without a last price the distance is unknown, but the count goes on with the forming bar's
  // close of 103.
  expect(lines(undefined).slice(1)).toEqual(['Price vs Last  —', 'SMA%(5)  +0,003 %', 'Count  ↑ 5+*']);
  const [near, , far] = row.averages.smas.pairs;
  // Only two averages were given, so the far pair has nothing to compare.
  expect(texts([near.value, far.value])).toEqual(['=', '—']);
  expect(far.line.title).toBe('SMA 50 vs 200 · historique insuffisant');
});
