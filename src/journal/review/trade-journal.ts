/*
 * Gathers the signals and price levels that back a trade idea. Each row gives its arguments and
 * its levels, labelled with its unit, and outlook entries follow only if no argument has the same
 * text. For a whole pass, the news serves as that outlook, and the session, opening tests,
 * background trend and options are placed around the units. Rows without a bar must be removed
 * before their levels are read.
 */
import { priceLinesCue } from '../analysis/visual-cues';
import type { FoundationCue } from '../arguments/foundation-averages';
import { journalArguments } from '../arguments/journal-arguments';
import { vwapForVoice } from '../arguments/vwap-choices';
import type { JournalPass, PassSources } from '../pass/record';
import { sessionBiasChoices } from '../session/session-choices';
import type { ChartChoice, JournalPlan, JournalRow } from '../types';
import { spokenFrame } from '../units';
import type { IdeaLevel, IdeaSignal, TradeJournal } from './types';

/**
 * Takes a row instead of a pass, so the idea's journal can be built with any source of volume
 * levels.
 */
type VolumeLevels = (row: JournalRow) => ReturnType<PassSources['volumeLevels']>;

function unitLevels(row: JournalRow, volumeLevels: VolumeLevels): IdeaLevel[] {
  // The bar must exist: tradeJournal filters its rows for that, while tradeIdeaJournal leaves it
  // to its caller.
  const { o, h, l } = row.bar!;
  // A direction of 1 marks a price as support and -1 as resistance; the open, the Fibonacci and
  // the volume levels stay without one.
  const levels: IdeaLevel[] = [
    { label: 'Ouverture', price: o },
    { label: 'Plus haut', price: h, direction: -1 },
    { label: 'Plus bas', price: l, direction: 1 },
    ...(row.fibonacciContext?.levels ?? []).map(({ label, price }) => ({ label, price })),
    ...(row.priceLevels?.levels ?? []).map(({ field, price }) =>
      field === 'l'
        ? { label: 'Support', price, direction: 1, tested: true }
        : { label: 'Résistance', price, direction: -1, tested: true },
    ),
    ...volumeLevels(row).map(level => ({
      label: level.name,
      price: level.price,
      visual: level.name.startsWith('VWAP') ? vwapForVoice(row, level, row.reference)?.visual : undefined,
    })),
  ];
  // Drops missing prices before a chart cue is built from them.
  return levels
    .filter(({ price }) => Number.isFinite(price))
    .map(level => {
      // Units share names such as "Support", so the row's label is added to tell them apart.
      const label = `${level.label} ${row.label}`;
      // A VWAP keeps the visual found for it; other levels, and a VWAP without one, get a plain
      // price line.
      return { ...level, label, visual: level.visual ?? priceLinesCue(row, label, level.price) };
    });
}

/** The arguments and the levels of an idea's units, followed by the news that they don't tell already. */
export function tradeIdeaJournal(
  rows: readonly JournalRow[],
  outlook: readonly ChartChoice[],
  volumeLevels: VolumeLevels,
): TradeJournal {
  const told = new Set<string | undefined>();
  const signals = rows.flatMap(row =>
    journalArguments(row).map(({ key, text, kind, speech, direction, visual }): IdeaSignal => {
      // Remembers the bare text, before the unit's label is put in front, because the outlook is
      // compared in that form.
      told.add(text);
      // The RSI takes its direction from the row's bias votes, with no fallback to the argument's
      // own, so the signal agrees with the vote.
      return {
        key,
        text: `${row.label} · ${text}`,
        kind,
        visual,
        speech: speech && `${spokenFrame(row.label)}. ${speech}`,
        direction: key === 'rsi' ? row.biasVotes?.rsi : direction,
      };
    }),
  );
  // Must run after the signals are built, since that loop fills the set. Summaries are dropped
  // whether told or not.
  const context = outlook.filter(({ summary, text }) => !summary && !told.has(text));
  return {
    signals: [...signals, ...context.map(({ key, text, direction }) => ({ key, text, direction }))],
    levels: rows.flatMap(row => unitLevels(row, volumeLevels)),
  };
}

/** All that a pass has to say of a trade on some units: the session, the background trend, then the units themselves. */
export function tradeJournal(
  { market, session, bias, context }: JournalPass,
  rows: readonly JournalRow[],
  { foundation, sessionBias }: Pick<JournalPlan, 'sessionBias'> & { foundation?: FoundationCue },
): TradeJournal {
  // These entries carry no summary flag, so only a text already told by a unit can remove one.
  const news = (context.news?.items ?? []).map(({ key, title, pointsLabel, direction }) => ({
    key,
    direction,
    text: `${title} · ${pointsLabel} pts`,
  }));
  const units = tradeIdeaJournal(
    rows.filter(({ bar }) => bar),
    news,
    ({ key }) => market.sources.volumeLevels(key),
  );
  // The empty object lets the fields be read without a foundation; the direction is used again for
  // its levels below.
  const { direction, visual } = foundation ?? {};
  const background = foundation && {
    text: `${foundation.unit} · SMA/EMA 200 High, Close et Low · ${foundation.context}`,
    speech: foundation.text,
    direction,
    visual,
  };
  // The options come from the plan of the pass, not from the plan given as an argument.
  const options = bias.plan.optionsContext;
  const putCall = options && {
    text: options.text,
    speech: options.speech,
    direction: options.direction,
    visual: { title: 'Options · contexte put/call', summary: [options.text] },
  };
  // The order runs from the widest context to the units, with put/call last; absent parts leave no
  // gap in the list.
  return {
    signals: [
      ...sessionBiasChoices(sessionBias),
      ...(bias.plan.openingTests ?? []),
      ...(background ? [background] : []),
      ...units.signals,
      ...(putCall ? [putCall] : []),
    ],
    levels: [
      ...units.levels,
      ...(foundation?.levels ?? []).map(({ label, price }) => ({ label, price, direction, argument: false })),
      ...session.openingTests.map(({ label, price, direction }) => ({ label, price, direction })),
    ],
  };
}
