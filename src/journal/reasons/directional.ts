import { rsiVote } from '../analysis/technical-votes';
import { withArgumentFactors } from '../arguments/factors';
import { journalArguments } from '../arguments/journal-arguments';
import type { RankingContext } from '../arguments/types';
import type { JournalRow } from '../types';
import { buildJournalTradeReasons } from './build';
import type { ReasonArgument, TradeReasonSource, TradeReasons } from './types';

/** Lines that only say what was looked for. */
const statusKeys: readonly string[] = ['status', 'rsi-divergence-status'];

/** The factors of setups whose key doesn't name them. */
const factorsByConcept = new Map([
  ['Order Block', 'orderBlock'],
  ['Liquidity Sweeps', 'sweep'],
]);

/** A divergence may vote against the RSI beside it. It has a line of its own: the RSI then speaks for no side. */
function rsiSide({ biasVotes, extremes }: JournalRow): number | undefined {
  const vote = biasVotes?.rsi;
  return vote && rsiVote(extremes?.oscillator ?? Number.NaN) !== vote ? 0 : vote;
}

function unitArguments(row: JournalRow): ReasonArgument[] {
  const { key: frame, label: unit } = row;
  return journalArguments(row)
    .filter(({ key }) => !statusKeys.includes(key))
    .map(choice => {
      const factor = factorsByConcept.get(choice.concept ?? '');
      const direction = (choice.key === 'rsi' ? rsiSide(row) : undefined) ?? choice.direction;
      const part: ReasonArgument = {
        ...choice,
        frame,
        unit,
        direction: direction && Math.sign(direction),
        argument: factor ? { factors: [factor], frame } : choice.argument,
      };
      return withArgumentFactors(part, undefined, frame);
    });
}

/** What the arguments of some units, and others beside them, say for and against a trade. */
export function journalDirectionalReasons(
  rows: readonly JournalRow[],
  {
    others = [],
    ...context
  }: Pick<TradeReasons, 'asOf' | 'scope'> & {
    ranking: RankingContext;
    others?: readonly ReasonArgument[];
  },
): TradeReasons {
  const read = rows.filter(({ bar, partial }) => bar && !partial);
  return buildJournalTradeReasons([...read.flatMap(unitArguments), ...others], context);
}

const models = new WeakMap<TradeReasonSource, TradeReasons>();

/** The reasons of a pass, made when somebody first asks for them. */
export function journalReasonModel(source: TradeReasonSource): TradeReasons {
  let model = models.get(source);
  if (!model) models.set(source, (model = journalDirectionalReasons(source.rows, source)));
  return model;
}
