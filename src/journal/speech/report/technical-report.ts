import type { FoundationCue, TradeAverages } from '../../arguments/foundation-averages';
import { setupStatements } from '../../arguments/setup-statements';
import type { VoicePart } from '../../arguments/types';
import type { JournalRow, VisualCue } from '../../types';
import { candleSections } from './candle-sections';
import {
  averagesSection,
  bollingerSection,
  levelsSection,
  patternsSection,
  regressionSection,
  rsiSection,
  setupSection,
  structureSection,
  trendLinesSection,
} from './technical-sections';

/** The sections of the technical report in the order in which they are said. */
export const technicalReportSections = [
  ...(['structure', 'trendLines', 'regression', 'averages', 'candles', 'volatility'] as const),
  ...(['candlestick', 'volume', 'levels', 'bos', 'choch', 'fvg', 'ifvg', 'liquidity'] as const),
  ...(['bollinger', 'rsi', 'patterns'] as const),
] as const;

type TechnicalSection = (typeof technicalReportSections)[number];

/** What a section says, with its picture. */
export interface SectionPart extends VoicePart {
  text: string;
  visual: VisualCue;
}

/** The technical report of one unit; a section without data is missing. */
export type TechnicalReport = Partial<Record<TechnicalSection, SectionPart>>;

/** What the report of a unit needs beside its row. */
export interface ReportMoment {
  now: number;
  tickSize?: number;
  equity: boolean;
  /** The averages of 200 closed bars, and the background trend that they make. */
  averages200?: TradeAverages;
  foundation?: FoundationCue;
}

/** Tells what the technical analysis of a unit shows, section by section; nothing without a bar. */
export function journalTechnicalReport(row: JournalRow, moment: ReportMoment): TechnicalReport {
  if (!row.bar) return {};
  const statements = setupStatements(row);
  return {
    structure: structureSection(row),
    trendLines: trendLinesSection(row),
    regression: regressionSection(row),
    averages: averagesSection(row, moment),
    ...candleSections(row, moment),
    levels: levelsSection(row),
    bos: setupSection(row, statements, 'bos'),
    choch: setupSection(row, statements, 'choch'),
    fvg: setupSection(row, statements, 'fvg'),
    ifvg: setupSection(row, statements, 'ifvg'),
    liquidity: setupSection(row, statements, 'liquidity'),
    bollinger: bollingerSection(row),
    rsi: rsiSection(row),
    patterns: patternsSection(row),
  };
}
