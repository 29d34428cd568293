/*
 * Builds the catalogue of market conditions that can forbid an entry. Small factories turn tables
 * of averages, pairs, patterns, ratios and alert signals into conditions when the module loads,
 * and the full list then feeds the map that finds a condition by its stored id. A test reads the
 * model it is given and answers a text, false or undefined. These must stay apart: the decision
 * built on them refuses on a text and also on undefined, while false lets the entry through.
 */
import { isWholeBar } from '../../../market-time/candles/bars';
import { perfectSmaTrend } from '../../../market-time/indicators/average-trend';
import {
  averagePairCrossing,
  closeSmaIndices,
  compareAveragePair,
  emaPairs,
  smaDefinitions,
  smaPairs,
} from '../../../market-time/indicators/averages';
import { bollingerReentry, bollingerTypes } from '../../../market-time/indicators/oscillators';
import { fibonacci, fibonacciPrice } from '../../../market-time/levels/fibonacci';
import { chartPatterns } from '../../../market-time/structure/patterns';
import { fibLabel } from '../../../shell/formats';
import { alertIndicators } from '../../../tables-alerts/alerts/alert-journal';
import { type UnitAlertSignal, unitAlertSignals } from '../../../tables-alerts/alerts/unit-alert-catalogue';
import { unitIndicatorResult } from '../../../tables-alerts/alerts/unit-alert-rules';
import { rulePrice } from '../rule-price';
import type { TechnicalModel } from './model';

/** Something that the market of a unit may do and that then forbids entries. */
export interface TechnicalCondition {
  /** The tab of the dialog. */
  group: string;
  /** Stored with the trader's rules: it never changes. */
  id: string;
  label: string;
  /** The French explanation when it is met, false when it isn't, nothing when the data don't tell. */
  test(model: TechnicalModel): string | false | undefined;
}

const kinds = ['SMA', 'EMA'] as const;
/**
 * The index counts within its own list and starts again at 0 for the EMA pairs. It becomes part of
 * stored ids such as `SMA:0:1`, so moving a pair would give saved rules another meaning.
 */
const pairs = [smaPairs, emaPairs].flatMap(list => list.map((pair, index) => ({ ...pair, index })));

/** The price below and above a level. `read` gives false for a level that doesn't apply. */
export function priceRules(
  group: string,
  key: string,
  label: string,
  read: (model: TechnicalModel) => number | false | undefined,
): [below: TechnicalCondition, above: TechnicalCondition] {
  const rule = (side: string, place: string, direction: number): TechnicalCondition => ({
    group,
    id: `${key}:${side}`,
    label: `Prix ${place}`,
    test(model) {
      const level = read(model);
      // This has to come before the finite check, which would turn false into undefined and so
      // refuse the entry for a level that doesn't apply.
      if (level === false) return false;
      if (!Number.isFinite(level)) return undefined;
      // The direction is -1 for below and 1 for above: at price 999 and level 1000, below gives -1
      // × -1 = 1 and is met. A price exactly on the level gives 0 and meets neither side.
      const met = (model.price - level!) * direction > 0;
      return met && `Le prix ${rulePrice(model.price)} est ${place} ${rulePrice(level)}.`;
    },
  });
  // Contracts the French article: "de le dernier haut clôturé" becomes "du dernier haut clôturé",
  // while "de la" and "de l’" stay as they are.
  const above = `au-dessus de ${label}`.replace(' de le ', ' du ');
  return [rule('below', `sous ${label}`, -1), rule('above', above, 1)];
}

/** A condition that is explained by its label and an ending. */
function plainRule(
  group: string,
  id: string,
  label: string,
  isMet: (model: TechnicalModel) => boolean | undefined,
  ending = '.',
): TechnicalCondition {
  // `&&` hands false and undefined on unchanged, so a condition that can't be read isn't mistaken
  // for one that isn't met.
  return { group, id, label, test: model => isMet(model) && label + ending };
}

const belowLongAverages: TechnicalCondition = {
  group: 'SMA/EMA 200',
  id: 'sma-ema-200:below',
  label: 'Prix sous les six SMA/EMA 200 High, Close et Low',
  test({ closed, averages, price }) {
    // A shorter history, or one bar among the last 200 that isn't whole, makes the condition
    // unreadable rather than unmet.
    if (closed.length < 200 || !closed.slice(-200).every(isWholeBar)) return undefined;
    const levels = kinds.flatMap(kind => [5, 6, 7].map(i => averages(kind)[i]?.value));
    if (!levels.every(Number.isFinite)) return undefined;
    return (
      levels.every(level => price < level!) && 'Le prix est sous les six SMA et EMA 200 High, Close et Low.'
    );
  },
};

/**
 * The position in `smaDefinitions` is part of the id: `sma:0` is the SMA 10 and `sma:6` the SMA
 * 200 Close. The conversion of older rules writes index 6 itself, so the order of the definitions
 * must hold.
 */
const averageRules = kinds.flatMap(kind =>
  smaDefinitions.flatMap(([, , label], i) =>
    priceRules(
      kind,
      `${kind.toLowerCase()}:${i}`,
      `${kind} ${label}`,
      model => model.averages(kind)[i]?.value,
    ),
  ),
);

const alignments = pairs.flatMap(pair =>
  [1, -1].map(sign => {
    const label = `${pair.kind} ${pair.label.replace(' vs ', sign > 0 ? ' > ' : ' < ')}`;
    return plainRule('Alignement', `${pair.kind}:${pair.index}:${sign}`, label, ({ averages }) => {
      const compared = compareAveragePair(averages(pair.kind), pair);
      // Equal averages match neither sign, so both alignments of the pair are then false;
      // undefined is kept for a pair that can't be compared.
      return compared ? compared.direction === sign : undefined;
    });
  }),
);

const crossings = pairs.flatMap(pair =>
  ['Bull', 'Bear'].map(side => {
    const id = `cross:${pair.kind}:${pair.index}:${side}`;
    const label = `Croisement ${pair.kind} ${pair.label}${side === 'Bull' ? ' · haussier' : ' · baissier'}`;
    return plainRule('Croisements à la clôture', id, label, ({ averages }) => {
      // Compares the pair without the last closed bar and then with it. After sixty closes at
      // 1000, one at 1010 lifts the SMA 10 to 1001 and the SMA 20 to 1000.5, a "Bull" crossing.
      const before = compareAveragePair(averages(pair.kind, true), pair);
      const after = compareAveragePair(averages(pair.kind), pair);
      return before && after ? averagePairCrossing(before, after) === side : undefined;
    });
  }),
);

const stack = (sign: number, label: string) =>
  plainRule('Alignement', `stack:${sign}`, label, ({ averages, price }) => {
    const values = averages('SMA');
    // A missing average must answer undefined here, because the optional chaining below would make
    // it a plain false.
    if (!closeSmaIndices.every(i => Number.isFinite(values[i]?.value))) return undefined;
    return perfectSmaTrend(values, price)?.direction === (sign > 0 ? 'Bull' : 'Bear');
  });

const indicator = (
  id: string,
  label: string,
  figure: 'rsi' | 'volumeRatio' | 'rangeRatio',
  isMet: (value: number) => boolean,
): TechnicalCondition => ({
  group: 'Indicateurs',
  id,
  label,
  test({ metrics }) {
    const value = metrics()?.[figure];
    return Number.isFinite(value) ? isMet(value!) && `${label} · valeur ${rulePrice(value)}.` : undefined;
  },
});

/**
 * Looks at the last closed bar and leaves the forming one out. With fewer than 21 closed bars it
 * can't be read, which refuses the entry.
 */
const reentry = (side: 'bull' | 'bear', label: string) =>
  plainRule(
    'Bollinger',
    `boll:reentry:${side}`,
    label,
    ({ closed }) =>
      closed.length < 21
        ? undefined
        : bollingerReentry(closed, closed.length - 1)?.name === bollingerTypes[side],
    ' à la dernière clôture.',
  );

/**
 * The id is the pattern's position in `chartPatterns`, so that list can't be reordered without
 * changing what stored rules mean.
 */
const figures = chartPatterns.map(({ name }, i) =>
  plainRule(
    'Figures chartistes',
    `pattern:${i}`,
    name,
    ({ closed, patterns }) => (closed.length < 10 ? undefined : patterns().includes(name)),
    ' confirmé à la dernière clôture.',
  ),
);

/**
 * A bar without a finite open is unreadable, but a ratio for which `fibonacciPrice` gives nothing
 * becomes false: that level doesn't apply and blocks nobody.
 */
const retracements = fibonacci.flatMap(ratio =>
  priceRules('Fibonacci', `fib:${ratio}`, `Fibo ${fibLabel(ratio * 100)} %`, ({ bar }) =>
    bar && Number.isFinite(bar.o) ? (fibonacciPrice(bar, ratio) ?? false) : undefined,
  ),
);

/**
 * Keyed by the type of the signal's rule. A type that isn't listed needs 0 bars here, so its own
 * evaluation has to cope with a short history.
 */
const fewestBars: Readonly<Record<string, number>> = { 'rsi-divergence': 20, candlestick: 11 };

function signalRule({ id, label: name, rule, indicator: family }: UnitAlertSignal): TechnicalCondition {
  const label = ['mode', 'poc', 'vwap', 'trend-lines', 'channel'].includes(family)
    ? `Prix · ${name}`
    : name.replace('retour dans la zone', 'retour du prix dans la zone');
  return {
    group: alertIndicators.find(([key]) => key === family)?.[1] ?? family,
    id,
    label,
    // Works on the source alone: the price of the order isn't passed on, unlike in the price
    // rules.
    test({ source }) {
      if (!source || source.closed.length < (fewestBars[rule.type] ?? 0)) return undefined;
      const { matched, value } = unitIndicatorResult(rule, source);
      return matched && `${label} confirmé à la dernière clôture${value ? ` · ${value}` : ''}.`;
    },
  };
}

/** All conditions, in the order of the dialog. */
export const technicalRiskConditions: readonly TechnicalCondition[] = [
  ...priceRules('Prix', 'open', 'l’ouverture', ({ bar }) => bar?.o),
  ...priceRules('Prix', 'high', 'le dernier haut clôturé', ({ closed }) => closed.at(-1)?.h),
  ...priceRules('Prix', 'low', 'le dernier bas clôturé', ({ closed }) => closed.at(-1)?.l),
  belowLongAverages,
  ...averageRules,
  ...alignments,
  ...crossings,
  stack(1, 'Alignement SMA haussier fort'),
  stack(-1, 'Alignement SMA baissier fort'),
  indicator('rsi:70', 'RSI ≥ 70', 'rsi', value => value >= 70),
  indicator('rsi:30', 'RSI ≤ 30', 'rsi', value => value <= 30),
  indicator('volume:2', 'Volume ≥ 2× la moyenne', 'volumeRatio', value => value >= 2),
  indicator('range:2', 'Volatilité ≥ 2× la moyenne', 'rangeRatio', value => value >= 2),
  priceRules('Bollinger', 'boll:upper', 'la bande haute', ({ bands }) => bands()?.upper)[1],
  priceRules('Bollinger', 'boll:lower', 'la bande basse', ({ bands }) => bands()?.lower)[0],
  reentry('bull', 'Bollinger · Réintégration Bull'),
  reentry('bear', 'Bollinger · Réintégration Bear'),
  ...figures,
  ...retracements,
  ...priceRules('Mode', 'level:mode', 'Mode', ({ level }) => level('mode')),
  ...priceRules('POC', 'level:poc', 'POC', ({ level }) => level('poc')),
  ...priceRules('VWAP', 'level:vwap', 'VWAP', ({ level }) => level('vwap')),
  ...unitAlertSignals.map(signalRule),
];

/**
 * A repeated id would silently keep the later condition, so ids must be unique across all the
 * factories.
 */
const byId = new Map(technicalRiskConditions.map(condition => [condition.id, condition]));

/** The condition of a stored id, while the catalogue has it. */
export const technicalCondition = (id: string): TechnicalCondition | undefined => byId.get(id);
