import { scanReplayTransactions } from '../../replay/data/ticks/scans';
import { type TradeQuestion, type TradeVolumes, tradeCounter } from './trade-volumes';

/** A file of single trades, and how its times are read. */
export interface TradeFile {
  file: File;
  zone: Parameters<typeof scanReplayTransactions>[3];
}

/** Sums the trades of a file. It belongs in a thread, which is ended from outside. */
export async function fileTradeVolumes(
  { file, zone }: TradeFile,
  question: TradeQuestion,
  report: (percent: number) => void,
): Promise<TradeVolumes> {
  const { start, end } = question.window;
  const counter = tradeCounter(question);
  await scanReplayTransactions(file, start, end, zone, undefined, counter.add, report);
  return counter.result();
}
