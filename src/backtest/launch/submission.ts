import { readTradeBiasSelection } from '../../journal/bias-table/trade-bias-form';
import { supportsTradeBiasSignal } from '../../journal/bias-table/trade-bias-table';
import { minute } from '../../market-time/time/clock';
import { replayStart } from '../../market-time/time/wall-time';
import type { TestRule } from '../../tables-alerts/conditions/types';
import { biasPrefix } from '../form/markup';
import type { BacktestSource } from '../run/types';

/** The period of the chosen files, and the two texts that were proposed for it. */
export interface FilePeriod {
  first: number;
  last: number;
  end: number;
  startValue: string;
  endValue: string;
}

/** The form as it was when a run started: later edits don't reach it. */
export interface Submission {
  data: FormData;
  entry: TestRule[];
  exit: TestRule[];
  start: number;
  end: number;
}

/** The text of a field. */
export const textOf = (data: FormData, name: string): string => String(data.get(name) ?? '');

/** The chosen source. */
export const sourceOf = (data: FormData) => textOf(data, 'source') as BacktestSource;

/** The time zone of the tick files. */
export const zoneOf = (data: FormData) => textOf(data, 'zone') as 'NY' | 'UTC' | 'EST';

/** How tick files are split into contracts. */
export const fileOptions = (data: FormData) => ({
  rollover: data.has('rollover'),
  instrument: textOf(data, 'instrument') as 'NQ' | 'MNQ',
});

/** The files of a field; an empty field gives one without a name. */
export const filesOf = (data: FormData, name: string): File[] =>
  (data.getAll(name) as File[]).filter(file => file.name);

/** Whether a source is made of the trader's files alone. */
export const readsFiles = (source: BacktestSource): boolean => source === 'firstrate' || source === 'ticks';

/** The length in ms of a source's bars, 0 for trades. Only VevozudU has a choice. */
export function sourceResolution(source: BacktestSource, chosen: string): number {
  if (source === 'zirivez') return Number(chosen);
  return source === 'ticks' ? 0 : minute;
}

/** The submission that a form makes, or what is wrong with it, in French. */
export function checkSubmission(
  data: FormData,
  { entry, exit }: Pick<Submission, 'entry' | 'exit'>,
  period?: FilePeriod,
): Submission | string {
  const text = (name: string) => textOf(data, name);
  const source = sourceOf(data);
  // The fields tell minutes only: untouched, they stand for the very first and last data.
  const found = readsFiles(source) ? period : undefined;
  const start = text('start') === found?.startValue ? found.first : replayStart(text('start'));
  const end = text('end') === found?.endValue ? found.end : replayStart(text('end'));
  if (start === null || end === null || end <= start) return 'Vérifie la période en heure de New York.';
  if (data.has('scale') && !(Number(text('leverage')) > 0 && Number(text('maximum')) > 0))
    return 'Le dimensionnement par levier nécessite un levier maximal et un plafond de contrats.';
  const [from, to] = [text('customStart'), text('customEnd')];
  if ((from || to) && (!from || !to || from === to))
    return 'Indique le début et la fin de la séance personnalisée.';
  if (data.has('biasEntryEnabled')) {
    const side = text('side') === '1' ? 'buy' : 'sell';
    if (!supportsTradeBiasSignal(readTradeBiasSelection(data, biasPrefix), side))
      return 'Coche un biais directionnel compatible avec le sens du trade.';
  } else if (!entry.length) return 'Ajoute au moins une condition d’entrée.';
  const files = filesOf(data, 'files');
  if (readsFiles(source) && !files.length) return 'Sélectionne le fichier du test.';
  if (source === 'firstrate' && files.length > 1) return 'Sélectionne un seul fichier FirstRate par test.';
  return { data, entry, exit, start, end };
}
