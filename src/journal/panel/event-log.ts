import { newsClock, number } from '../../shell/formats';
import { makeElement } from '../../shell/make-element';
import { textTone } from '../arguments/tones';
import type { LevelConfluence } from '../outlook/types';
import type { JournalPass } from '../pass/record';
import type { JournalRow } from '../types';
import { type JournalEvent, observedTrend, type UnitMemory, unitEvents, unitMemory } from './unit-events';

const mostLines = 18;
const mostLevels = 5;

/** The running comments of the journal: what changed in each unit, the newest on top. */
export interface EventLog {
  /** Tells what changed since the last live pass. */
  follow(pass: JournalPass): void;
  forget(): void;
}

/** The side of all units together; 0 where they don't agree. */
function commonSide(rows: readonly JournalRow[]): number {
  const sides = new Set(rows.map(({ direction }) => direction).filter(direction => direction !== undefined));
  return sides.size === 1 ? [...sides][0] : 0;
}

const confluenceKey = (zone: LevelConfluence | undefined) =>
  (zone?.levels ?? [])
    .map(({ key, label }) => `${key} ${label}`)
    .sort()
    .join('|');

function confluenceText({ low, high, levels }: LevelConfluence, price: number): string {
  const nearest = levels
    .toSorted((a, b) => Math.abs(a.price - price) - Math.abs(b.price - price))
    .slice(0, mostLevels)
    .map(({ label, frame }) => `${label} ${frame}`);
  return `Attention · Confluence ${number(low)}–${number(high)} · ${nearest.join(' + ')}.`;
}

/** The comments in a list of the page. */
export function createEventLog(list: HTMLElement): EventLog {
  const units = new Map<string, UnitMemory>();
  let zone = '';
  let zoneLine: HTMLLIElement | undefined;

  /** What changed in the units, the first to be read first. */
  function unitChanges(rows: readonly JournalRow[]): readonly JournalEvent[] {
    const events: JournalEvent[] = [];
    const trends: string[] = [];
    for (const row of rows) {
      if (!row.bar) continue;
      const before = units.get(row.key);
      const now = unitMemory(row);
      const { candle, others } = unitEvents(row, now, before);
      events.unshift(...candle);
      events.push(...others);
      const trend = observedTrend(row, before);
      if (trend) trends.push(trend);
      units.set(row.key, now);
    }
    if (!trends.length) return events;
    return [
      { text: `Tendances observées · ${trends.join(' | ')}.`, tone: textTone(commonSide(rows)) },
      ...events,
    ];
  }

  return {
    follow({ market, units: { rows, confluence } }) {
      const { live, quote } = market;
      if (!live || !quote || !Number.isFinite(quote.time)) return;
      const page = list.ownerDocument;
      const makeLine = ({ text, tone }: JournalEvent) => {
        const time = makeElement(page, 'time', {}, `${newsClock(quote.time)} NY · `);
        const line = makeElement(page, 'li', {}, time, text);
        line.dataset.textTone = tone;
        return line;
      };
      const lines = unitChanges(rows).map(makeLine);
      const key = confluenceKey(confluence);
      if (confluence && key !== zone) {
        // The price is near one zone at a time: notices of earlier ones would fill the log within seconds.
        zoneLine?.remove();
        zoneLine = makeLine({ text: confluenceText(confluence, quote.price), tone: 'neutral' });
        lines.unshift(zoneLine);
      }
      zone = key;
      if (lines.length) list.prepend(...lines.slice(0, mostLines));
      while (list.childElementCount > mostLines) list.lastElementChild!.remove();
    },
    forget() {
      units.clear();
      zone = '';
      list.replaceChildren();
    },
  };
}
