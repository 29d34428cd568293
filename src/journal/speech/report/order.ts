import { journalAudioSection } from '../../arguments/audio-sections';
import { rankJournalArguments } from '../../arguments/ranking';
import type { RankingContext, VoicePart } from '../../arguments/types';

/** The sections in the order in which the report goes through them. */
const sectionOrder: readonly string[] = [
  ...['trade', 'setup', 'session', 'trend', 'structure', 'trendLines', 'regression', 'averages'],
  ...['candles', 'volatility', 'candlestick', 'volume', 'levels', 'bos', 'choch', 'fvg', 'ifvg'],
  ...['liquidity', 'bollinger', 'rsi', 'patterns', 'swingFailure', 'swingBreaks', 'range'],
  ...['orderBlock', 'retest', 'regime', 'entry', 'fibonacci', 'vwap', 'stretch', 'elliott'],
  ...['squeeze', 'risk', 'news', 'macro', 'recognition', 'forecast', 'intermarket', 'conclusion'],
  ...['confluence', 'closing'],
];

const earlyPlace = sectionOrder.indexOf('setup') + 0.5;

/**
 * Puts the parts of a report in order: the trade first, the decision last, the arguments of a section by what they weigh.
 * With `earlyConsensus` the conclusion follows the grade of the setup.
 */
export function orderJournalReport(
  parts: readonly VoicePart[],
  ranking?: RankingContext,
  { earlyConsensus = false } = {},
): VoicePart[] {
  const placeOf = (part: VoicePart) => {
    const section = journalAudioSection(part);
    return earlyConsensus && section === 'conclusion' ? earlyPlace : sectionOrder.indexOf(section);
  };
  const ranked = ranking ? rankJournalArguments(parts, ranking) : parts;
  return ranked
    .map(part => {
      const { reportLead, frameOrder = Infinity } = part;
      return { part, keys: [placeOf(part), reportLead ? 0 : 1, frameOrder] };
    })
    .sort((a, b) => {
      const differing = a.keys.findIndex((key, index) => key !== b.keys[index]);
      return differing < 0 ? 0 : a.keys[differing] - b.keys[differing];
    })
    .map(({ part }) => part);
}
