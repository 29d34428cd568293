/*
 * Turns the playhead into what the controls show: one caption made of joined facts, and flags for
 * the moves still open. Nothing is kept between calls, so both have to be worked out again after a
 * step or a loaded block. Times in the caption are New York times, and the clock shown never
 * precedes the start.
 */
import { minute } from '../../market-time/time/clock';
import { timeFormat } from '../../shell/formats';
import { counted } from '../../shell/french';
import { replayBarAvailableAt } from '../data/jumps';
import { nyText } from '../data/times';
import type { ReplayData } from '../data/types';
import { firstIndex, type Playhead, playbackLimit } from './playback';

const providerNames = { ibkr: 'IBKR', rithmic: 'Rithmic' } as const;

/** The unit of the execution bars. */
export const executionUnit = ({ executionPeriod }: ReplayData): string =>
  executionPeriod === minute ? '1 min' : '1 s';

/** The clock as it is shown: before the first step it stands at the start. */
export const shownTime = ({ data, clock }: Playhead): number => Math.max(data.start, Math.floor(clock));

function sourceName({ local, fileCount, provider }: ReplayData): string {
  if (!local) return provider ? providerNames[provider] : 'VevozudU';
  return fileCount ? `Ticks locaux · ${counted(fileCount, 'fichier')} de l’échéance` : 'Ticks locaux';
}

function coverage(data: ReplayData): string | undefined {
  const [first, last] = [data.bars.at(0), data.bars.at(-1)];
  // Only provider data with at least one bar has bounds to tell; the last bar counts up to
  // `replayBarAvailableAt`, not to its own time.
  if (!data.provider || !first || !last) return undefined;
  const time = (value: number) => nyText(value, data.executionPeriod !== minute);
  return `Données du ${time(first.time)} au ${time(replayBarAvailableAt(data, last))} NY`;
}

function loadingText({ data, stream, playing, clock }: Playhead): string | undefined {
  // An error comes before any loading text; `load()` clears it when loading resumes.
  if (stream?.error !== undefined) return `Chargement en arrière-plan interrompu. ${stream.error}`;
  if (!stream?.loading) return undefined;
  return playing && clock >= playbackLimit(data)
    ? 'En attente du prochain bloc IBKR…'
    : 'Suite en cours de chargement…';
}

/** The line under the controls. */
export function progressText(head: Playhead): string {
  const { data, index } = head;
  const { start, bars, buffer, requestedStart, plannedEnd, unavailable, notices = [] } = data;
  // Absent facts arrive as undefined, false or, with nothing unavailable, the number 0;
  // `filter(Boolean)` drops them before the join, so no empty separators appear.
  return [
    `${timeFormat(shownTime(head))} NY`,
    sourceName(data),
    `${index} / ${bars.length} bougies de ${executionUnit(data)}${buffer && !buffer.done ? ' chargées' : ''}`,
    requestedStart !== undefined && `Départ ajusté au ${nyText(start)} NY`,
    plannedEnd !== undefined && `Fin demandée le ${nyText(plannedEnd)} NY`,
    coverage(data),
    loadingText(head),
    unavailable.length && `Historique indisponible\u2009: ${unavailable.join(', ')}`,
    ...notices,
  ]
    .filter(Boolean)
    .join(' · ');
}

/** Which moves are left. */
export function possibleMoves({ data, index, clock, playing, stream }: Playhead) {
  // Play stays open at the end of the loaded bars while the stream expects more. With 100 bars
  // loaded and `index` at 100, forward is closed even then.
  return {
    play: playing || clock < playbackLimit(data) || Boolean(stream?.expectsMore()),
    forward: index < data.bars.length,
    back: index > firstIndex(data),
    restart: index > 0 || playing || clock >= data.start,
  };
}
