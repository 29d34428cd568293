/*
 * Turns raw arguments into the sorted list of reasons for and against a trade. Arguments are first
 * completed and deduplicated, then ranked, then turned into reasons that keep their weight just
 * where it favours their own side, and finally sorted by that weight. The identity made in the
 * first step becomes the id of the reason, which lets a reason be recognised after its values have
 * moved.
 */
import { guard } from '../../shell/guard';
import { presentJournalArgument } from '../arguments/presentation';
import { rankJournalArguments } from '../arguments/ranking';
import type { RankingContext } from '../arguments/types';
import type { VisualCue } from '../types';
import type { JournalTradeReason, ReasonArgument, ReasonSide, TradeReasons } from './types';

/** Closed bars that a regression line needs. */
const regressionBars = 20;

/** Setups whose event is the start of their line. */
const lineEvents: readonly (string | undefined)[] = ['retest', 'BOS', 'CHoCH', 'Liquidity Sweeps'];

const sideNames = new Map([
  [1, 'LONG'],
  [-1, 'SHORT'],
]);

const isPoint = ({ time, price }: { time: number; price: number }) =>
  Number.isFinite(time) && Number.isFinite(price);

/** Whether the chart has anything to draw of a picture. */
export function drawableJournalReason(visual: VisualCue | undefined): visual is VisualCue {
  if (!visual) return false;
  // A single `candle` stands in when `candles` is missing; an empty `candles` list still overrides
  // it.
  const { lines = [], zone, candle, candles = candle ? [candle] : [], pivots = [], averages = [] } = visual;
  const { regression, source, trends, rsiDivergence, candlestick, pattern } = visual;
  // One drawable part is enough. NaN fails these comparisons and sums, so a zone with an unknown
  // edge doesn't count, and averages also need closed bars.
  return (
    lines.some(({ price }) => Number.isFinite(price)) ||
    (zone !== undefined && zone.low <= zone.high) ||
    candles.some(({ time, h, l }) => Number.isFinite(time + h + l)) ||
    pivots.some(isPoint) ||
    (regression != null && regression.bars.length >= regressionBars && Number.isFinite(regression.slope)) ||
    (Boolean(source?.closed.length) && averages.some(({ price }) => Number.isFinite(price))) ||
    Boolean(trends?.length) ||
    (rsiDivergence !== undefined && isPoint(rsiDivergence.first) && isPoint(rsiDivergence.last)) ||
    candlestick !== undefined ||
    (pattern !== undefined &&
      (pattern.bounds.length > 0 || Boolean(pattern.pivots?.length) || Number.isFinite(pattern.level)))
  );
}

/** When the event of an argument took place, as far as its picture tells. */
function anchorTime({ time, key }: ReasonArgument, visual: VisualCue | undefined): number | undefined {
  const { zone, rsiDivergence, candlestick, pattern, lines } = visual ?? {};
  // The first known time wins, so an argument's own time goes before those of its picture. The
  // time of a line counts just for the setups in `lineEvents`; for another key the event stays
  // unknown.
  return (
    time ??
    zone?.time ??
    rsiDivergence?.last.time ??
    candlestick?.last.time ??
    pattern?.time ??
    pattern?.anchorTime ??
    (lineEvents.includes(key) ? lines?.[0]?.time : undefined)
  );
}

/** An argument with its finished picture and its identity. */
interface KnownArgument extends ReasonArgument {
  reason: string;
  side: ReasonSide;
  visual?: VisualCue;
}

/** Completes the arguments that take part, each once. */
function knownArguments(parts: readonly ReasonArgument[]): KnownArgument[] {
  const known = new Map<string, KnownArgument>();
  for (const part of parts) {
    const { direction: side, text, visual: picture, frame, key, kind } = part;
    // Side 0 is a valid neutral argument, whereas a missing direction or a blank text rules the
    // argument out.
    if ((side !== 1 && side !== -1 && side !== 0) || !text?.trim()) continue;
    const visual = typeof picture === 'function' ? guard('journal reason', picture) : picture;
    const event = anchorTime(part, visual) ?? null;
    // A bullish BOS on 5m at time 1 becomes `[1,"5m","BOS",1]`. The text is used just when neither
    // key nor kind is given, so a changed wording doesn't make a new reason as long as one of them
    // is there.
    const reason = JSON.stringify([side, frame ?? visual?.frame, key ?? kind ?? text, event]);
    if (known.has(reason)) continue;
    // An undrawable picture is dropped here, after its frame and time have served the identity.
    known.set(reason, { ...part, reason, side, visual: drawableJournalReason(visual) ? visual : undefined });
  }
  return [...known.values()];
}

function toReason(part: KnownArgument, { technical, metrics }: RankingContext): JournalTradeReason {
  const { reason: id, side, text = '', unit, argumentPriority: priority } = part;
  // Side -1 with a signed contribution of -5 gives 5, a support; with 5 it gives -5. A neutral
  // argument gives 0 and is never a support.
  const isSupport = side * (priority?.signedContribution ?? 0) > 0;
  // The weight is also taken out of what the presentation reads, so the description can't quote a
  // contribution that the reason itself withholds.
  const weighed = isSupport
    ? part
    : {
        ...part,
        argumentPriority: priority && {
          ...priority,
          contribution: undefined,
          signedContribution: undefined,
        },
      };
  const { presentation, visual } = presentJournalArgument(weighed, { technical, metrics, side });
  const cue = typeof visual === 'object' ? visual : undefined;
  const frame = part.frame ?? cue?.frame;
  const name = cue?.unit ?? unit ?? frame;
  const label = name ? `${name} · ${text}` : text;
  return {
    id,
    side,
    frame,
    label,
    contribution: isSupport ? priority?.contribution : undefined,
    description: presentation?.description,
    visual: cue && {
      ...cue,
      title: cue.title ?? text,
      summary: [`${sideNames.get(side) ?? 'Neutre'} · ${label}`, ...(cue.summary ?? [])],
      manual: true,
      fitLevels: true,
    },
  };
}

/**
 * Turns arguments into trade reasons: each once, with what it weighs for its own side, the weightiest first. One that
 * can't be drawn stays as a text.
 */
export function buildJournalTradeReasons(
  parts: readonly ReasonArgument[],
  { ranking, asOf, scope }: Pick<TradeReasons, 'asOf' | 'scope'> & { ranking: RankingContext },
): TradeReasons {
  const ranked = rankJournalArguments(knownArguments(parts), ranking) as KnownArgument[];
  const reasons = ranked.map(part => toReason(part, ranking));
  // A missing weight sorts as -1, below a weight of 0. The sort is stable, so equals keep the
  // order of the ranking.
  reasons.sort((a, b) => (b.contribution ?? -1) - (a.contribution ?? -1));
  return { asOf, scope, reasons };
}
