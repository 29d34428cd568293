import { plotLeft } from '../../chart/geometry';
import { type ChartLayer, type LevelMark, ranks, slots } from '../../chart/types';
import type { TradeSide } from '../trade/types';
import { drawTradeGrades } from './card-drawing';
import { type TradeGradeGeometry, tradeGradeGeometry } from './card-geometry';
import { areGradesFresh } from './fresh';
import type { GradedCard, ScenarioCard, TradeGradeSummary } from './types';

/** The forecast as it stands on the chart. */
export interface ShownGrades {
  summary: TradeGradeSummary;
  geometry: TradeGradeGeometry;
}

/** What the forecast beside the candles needs. */
export interface GradesCardNeeds {
  /** The grades of this chart pass, while they are to be shown. */
  read(): TradeGradeSummary | undefined;
  /** Sides whose stop and target the trader wants to see. */
  levelSides(): Iterable<TradeSide>;
  /** Called after each drawing, with nothing where no forecast stands. */
  placed(shown: ShownGrades | undefined): void;
}

/** Least height of the plot beside the forecast. */
const leastPlot = 220;

/** Whether a scenario has a stop and a target that can be drawn. */
export function journalCardHasLevels(card: ScenarioCard): card is GradedCard {
  if (!card.available) return false;
  const { side, entry, stop, target } = card;
  return entry > 0 && stop > 0 && target > 0 && (entry - stop) * side > 0 && (target - entry) * side > 0;
}

function levelMarks({ name, stop, target }: GradedCard): LevelMark[] {
  const mark = (tag: string, price: number, color: string): LevelMark => ({
    rank: ranks.journalCard,
    line: 'over',
    level: { label: `${tag} ${name}`, tag: `${tag} ${name}`, price, color, kind: 'journal-trade-level' },
  });
  return [mark('TP', target, '#87e5ba'), mark('SL', stop, '#ffacb9')];
}

/** The journal's forecast at the left of the candles. The sides that it holds back get no other signal. */
export function tradeGradesLayer({ read, levelSides, placed }: GradesCardNeeds): ChartLayer {
  let drawn: TradeGradeSummary | undefined;
  return {
    id: 'journal grades',
    order: 10,
    writes: ['blockedSides'],
    plan({ bars, endTime, now }, facts) {
      const summary = read();
      const isShown = summary && bars.length > 0 && endTime === undefined && areGradesFresh(summary, now);
      drawn = isShown ? summary : undefined;
      if (!drawn) return undefined;
      const { cards, accessibleLabel } = drawn;
      facts.blockedSides = new Set(cards.filter(card => card.entryBlocked).map(({ side }) => side));
      const chosen = new Set(levelSides());
      const place = (right: number, top = 0) =>
        tradeGradeGeometry(summary!, { left: plotLeft, right, top, now });
      return {
        marks: cards
          .filter(journalCardHasLevels)
          .filter(({ side }) => chosen.has(side))
          .flatMap(levelMarks),
        left: ({ right }) => place(right)?.candleLeft ?? plotLeft,
        priceHeight: ({ right }) => (place(right) ? leastPlot : 0),
        sideHeight({ right }) {
          const height = place(right)?.height;
          return height ? height + 6 : 0;
        },
        label: accessibleLabel,
        paint: [
          [
            slots.card,
            surface => {
              const geometry = place(surface.right, surface.sideTop);
              if (geometry) drawTradeGrades(surface, summary!, geometry);
            },
          ],
        ],
      };
    },
    after(layout, { now }) {
      const geometry =
        drawn &&
        layout &&
        tradeGradeGeometry(drawn, { left: plotLeft, right: layout.right, top: layout.sideTop, now });
      placed(geometry ? { summary: drawn!, geometry } : undefined);
    },
  };
}
