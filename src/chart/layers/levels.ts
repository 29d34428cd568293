import { displayPriceMode } from '../../market-time/candles/bars';
import { sessionOpeningLevels } from '../../market-time/levels/session-levels';
import type { ChartLevel } from '../../market-time/types';
import { number } from '../../shell/formats';
import { dayLevels, defaultDayKinds, type ModeReader, unitLevels } from '../chart-data';
import { regularEquityOpen, regularEquitySession } from '../indicators/equity-day';
import { type ExtendedDay, sessionPoc } from '../indicators/session-poc';
import { palette } from '../palette';
import { knownUntil, studyPulse } from '../series/viewed-time';
import type { ChartInput, ChartLayer, LevelMark } from '../types';
import { ranks } from '../types';
import { writeStatus } from './status-text';

/** What the levels read besides the drawing's own record. */
export interface LevelsContext {
  extendedDay?: ExtendedDay;
}

/** The prices of the session, the day and the chosen units, the last price and the most traded one. */
export function levelsLayer({ extendedDay }: LevelsContext = {}): ChartLayer {
  let status = '';
  return {
    id: 'levels',
    order: 50,

    plan(input) {
      const { overlays, series, levelSources, last } = input;
      const readMode = modeReader(input);
      const daily = series.get('1d');
      const dayKinds = overlays['1d'] ?? defaultDayKinds;
      const poc = dayKinds.includes('POC') ? sessionPoc(input, extendedDay) : undefined;
      status = [poc?.text, ...unitPocTexts(input)].filter(Boolean).join(' | ');

      const marks: LevelMark[] = [];
      const add = (rank: number, levels: readonly ChartLevel[]) =>
        marks.push(...levels.map((level): LevelMark => ({ rank, line: 'under', level })));
      add(ranks.openings, openingLevels(input));
      add(ranks.day, dayLevels(daily?.current ?? daily?.closed.at(-1), dayKinds, readMode));
      add(ranks.units, unitLevels(levelSources, readMode));
      if (last)
        add(ranks.lastPrice, [
          {
            label: 'Dernier prix',
            tag: last.chartTag ?? 'Last',
            price: last.price,
            scalePrice: pressesFlat(last.price, input) ? input.bars.at(-1)?.c : undefined,
            color: palette.cursor,
            kind: 'last-price',
          },
        ]);
      if (poc?.level) add(ranks.poc, [poc.level]);
      return { marks };
    },

    after() {
      writeStatus('chart-poc-status', status);
      // Where something else stands in the chart's place, no plan comes before this and the line hides.
      status = '';
    },
  };
}

/** Today's price may lie far from candles that are years old: a scale with both would show neither. */
function pressesFlat(price: number, { bars, endTime }: ChartInput): boolean {
  if (endTime === undefined) return false;
  const high = Math.max(...bars.map(({ h }) => h));
  const low = Math.min(...bars.map(({ l }) => l));
  return price > high + (high - low) || price < low - (high - low);
}

function modeReader(input: ChartInput): ModeReader {
  const minute = input.series.get('1m');
  return (bar, frame) =>
    input.memo(`level mode ${frame.key}`, [minute, minute?.revision, bar.time, studyPulse(input)], () =>
      displayPriceMode(bar, frame, minute),
    );
}

function openingLevels(input: ChartInput): readonly ChartLevel[] {
  const { bars, series, equity } = input;
  const minute = series.get('1m');
  const last = bars.at(-1);
  if (!last || !minute) return [];
  const reference = knownUntil(input) - 1;
  if (!equity) return sessionOpeningLevels(minute, series.get('1d'), reference);
  const open = regularEquityOpen(minute, regularEquitySession(last.time), reference);
  return open ? [open] : [];
}

/** Where the most traded price of each unit that shows it comes from. */
function unitPocTexts({ levelSources }: ChartInput): string[] {
  return levelSources
    .filter(({ kinds }) => kinds.includes('POC'))
    .map(({ frame, poc }) => {
      if (!poc) return `${frame.label} · données insuffisantes`;
      const source = poc.estimated ? `estimé sur bougies ${poc.sampleUnit}` : 'volume par prix reçu';
      return `${frame.label} · ${number(poc.price)} · ${source}`;
    });
}
