import { candlestickSections, candlestickTypes } from '../../chart/detectors/candlestick-patterns';
import { chartPatternTypes } from '../../chart/detectors/chart-pattern-analysis';
import { bearishOrderBlock, bullishOrderBlock } from '../../market-time/structure/order-blocks';
import { conditionType } from '../conditions/catalog';
import type { UnitCondition } from '../conditions/types';

/** A signal that the trader can switch on for each unit. */
export interface UnitAlertSignal {
  /** Key of the trader's choice and type of the alerts; it is stored and never changes. */
  id: string;
  label: string;
  rule: UnitCondition;
  /** Indicator family by which the choices and the log are filtered. */
  indicator: string;
  /** It alerts at each closed bar on which it holds; a state alerts when it begins, until it ends. */
  event: boolean;
}

/** Signals under a common title. */
export interface UnitSignalGroup {
  title: string;
  signals: UnitAlertSignal[];
}

const sides = [1, -1] as const;
const arrow = (side: number) => (side > 0 ? '↑' : '↓');

function event(key: string, label: string, rule: UnitCondition): UnitAlertSignal {
  return { id: `unit:${key}`, label, rule, indicator: conditionType(rule.type)!.indicator!, event: true };
}

function state(key: string, label: string, rule: UnitCondition): UnitAlertSignal {
  return { ...event(key, label, rule), event: false };
}

/** The two directions of an event. */
const bothWays = (type: string, name: string) =>
  sides.map(direction => event(`${type}:${direction}`, `${name} ${arrow(direction)}`, { type, direction }));

/** The formation of a zone and the return into it. */
function zone(name: string, rule: UnitCondition, suffix = ''): UnitAlertSignal[] {
  const { type } = rule;
  return [
    event(`${type}:created${suffix}`, `${name} · formation`, { ...rule, event: 'created' }),
    state(`${type}:touch${suffix}`, `${name} · retour dans la zone`, { ...rule, event: 'touch' }),
  ];
}

const gaps = (name: string, type: string) =>
  sides.flatMap(direction =>
    zone(`${name} ${direction > 0 ? 'haussier' : 'baissier'}`, { type, direction }, `:${direction}`),
  );

const liquidity = (name: string, type: string) => [
  event(`${type}:created`, `${name} · nouveau niveau`, { type, event: 'created' }),
  event(`${type}:touch`, `${name} · niveau atteint`, { type, event: 'touch' }),
];

const tests = { length: 2, threshold: 10 };

/** Every signal that the trader can switch on for a unit, by group, in the order of the menus. */
export const unitAlertGroups: readonly UnitSignalGroup[] = [
  { title: 'Mode', signals: bothWays('mode', 'Mode · franchissement') },
  { title: 'POC', signals: bothWays('poc', 'POC · franchissement') },
  { title: 'VWAP', signals: bothWays('vwap', 'VWAP · franchissement') },
  { title: 'FVG', signals: gaps('FVG', 'fvg') },
  { title: 'IFVG', signals: gaps('IFVG', 'ifvg') },
  {
    title: bullishOrderBlock,
    signals: zone(bullishOrderBlock, { type: 'bull-block', direction: 1 }),
  },
  {
    title: bearishOrderBlock,
    signals: zone(bearishOrderBlock, { type: 'bear-block', direction: -1 }),
  },
  { title: 'BOS', signals: bothWays('bos', 'BOS') },
  { title: 'CHoCH', signals: bothWays('choch', 'CHoCH') },
  { title: 'Liquidity Sweeps', signals: bothWays('sweep', 'Liquidity Sweeps') },
  { title: 'BSL', signals: liquidity('BSL', 'bsl') },
  { title: 'SSL', signals: liquidity('SSL', 'ssl') },
  {
    title: 'Lignes de tendance',
    signals: bothWays('trend-line', 'Ligne de tendance · franchissement'),
  },
  {
    title: 'Régression linéaire',
    signals: sides.map(direction =>
      state(`regression:${direction}`, `Régression · pente ${arrow(direction)}`, {
        type: 'regression',
        direction,
      }),
    ),
  },
  {
    title: 'Canal H/L',
    signals: Object.entries({ top: 'haut', middle: 'milieu', bottom: 'bas' }).flatMap(([level, name]) =>
      sides.map(direction =>
        event(`channel:${level}:${direction}`, `Canal · ${name} franchi ${arrow(direction)}`, {
          type: 'channel',
          level,
          direction,
        }),
      ),
    ),
  },
  {
    title: 'Support / Résistance',
    signals: [
      state('support:rebound', 'Support · rebond (2 tests, ≤ 10 ticks)', {
        type: 'support',
        direction: 1,
        ...tests,
      }),
      state('resistance:rejection', 'Résistance · rejet (2 tests, ≤ 10 ticks)', {
        type: 'support',
        direction: -1,
        ...tests,
      }),
      event('support:break', 'Support · cassure ↓', {
        type: 'support-break',
        direction: -1,
        ...tests,
      }),
      event('resistance:break', 'Résistance · cassure ↑', {
        type: 'support-break',
        direction: 1,
        ...tests,
      }),
    ],
  },
  {
    title: 'Divergences RSI / prix',
    signals: Object.entries({ regular: 'divergence', 'non-confirmation': 'non-confirmation' }).flatMap(
      ([divergence, name]) =>
        sides.map(direction =>
          event(`rsi-divergence:${divergence}:${direction}`, `RSI · ${name} ${arrow(direction)}`, {
            type: 'rsi-divergence',
            direction,
            divergence,
          }),
        ),
    ),
  },
  {
    title: 'Figures chartistes · toutes les figures du graphique',
    signals: chartPatternTypes.map(pattern =>
      event(`pattern:${pattern}`, pattern, { type: 'pattern', pattern, direction: 0 }),
    ),
  },
  ...candlestickSections.map(group => ({
    title: `Chandeliers japonais · ${group.name}`,
    signals: candlestickTypes
      .filter(({ section }) => section === group.id)
      .map(({ id, name }) =>
        event(`candlestick:${id}`, name, {
          type: 'candlestick',
          candlePattern: id,
          direction: 0,
        }),
      ),
  })),
];

/** The signals of all groups, in the order of the menus. */
export const unitAlertSignals: readonly UnitAlertSignal[] = unitAlertGroups.flatMap(({ signals }) => signals);
