import { counted } from '../../shell/french';
import { clamp } from '../../shell/values/clamp';
import { convertTime } from '../formats';
import { testFrameDurations } from '../frames';
import type { TrackerBar } from '../types';
import { type Candles, candlesBetween, groupCandles, windowSize } from './candles';
import { countWhile } from './search';
import { type TradeReplayWindow, tradeReplaySelection } from './selection';
import type { ChartSubject } from './subject';
import { prepareTickReplay, type TickReplay } from './tick-replay';

/** Where a replay stands: at a candle, or in tick mode at a trade. */
export interface Position {
  index: number;
  time: number;
}

/** A subject, prepared in one unit and one mode. */
export interface Scene {
  subject: ChartSubject;
  selection?: TradeReplayWindow;
  /** Of the unit in ms, 0 for the one that counts trades. */
  span: number;
  candles: Candles;
  /** Only in tick mode. */
  replay?: TickReplay;
  /** Where the replay of the subject begins. */
  origin: number;
}

/** Prepares a subject without holding the page up. */
export async function prepareScene(
  subject: ChartSubject,
  frame: string,
  mode: string,
  signal?: AbortSignal,
): Promise<Scene> {
  const { execution, trade, trades } = subject;
  const selection = trade && tradeReplaySelection(execution.bars, trade);
  const rows = selection?.bars ?? execution.bars;
  const replay = mode === 'ticks' ? await prepareTickReplay(rows, frame, signal) : undefined;
  const candles = replay?.bars ?? (await groupCandles(rows, frame, 'bars', signal));
  const origin = selection?.startTime ?? trades[0]?.entryTime ?? rows.at(0)!.time;
  return { subject, selection, span: testFrameDurations.get(frame)!, candles, replay, origin };
}

/** The position at a trade or a candle, or at the nearest one that exists. */
export function positionOf({ candles, replay }: Scene, wanted: number): Position {
  const steps = replay?.ticks ?? candles;
  const index = clamp(wanted, 0, steps.length - 1);
  return { index, time: steps.at(index)!.time };
}

/** The position at a time. With `endedOnly` its candle shows nothing that came later. */
export function positionAt(scene: Scene, time: number, endedOnly = Boolean(scene.selection)): Position {
  const { candles, replay } = scene;
  if (replay) return { index: replay.atTime(time), time };
  const count = countWhile(candles.length, index => candles.at(index)[endedOnly ? 'end' : 'time'] <= time);
  return positionOf(scene, count - 1);
}

/** The candles to draw, how long each lasts, and the line under them. */
export function sceneView(scene: Scene, { index, time }: Position, overview: boolean, speed: number) {
  const { candles, replay, span } = scene;
  let bars: TrackerBar[] = candles.overview;
  let place = `Vue d’ensemble · ${counted(candles.length, 'bougie')}`;
  if (!overview) {
    bars = replay?.snapshot(index).bars ?? candlesBetween(candles, index + 1 - windowSize, index + 1);
    const count = replay
      ? `Tick ${index + 1}/${replay.ticks.length}`
      : `${index + 1}/${candles.length} bougies`;
    place = `${count} · ${speed}×`;
  }
  const [from, to] = [bars[0].time, bars[bars.length - 1].end];
  return {
    bars,
    interval: (!overview && span) || Math.max(1, (to - from) / bars.length),
    clock: `${convertTime(from)} → ${convertTime(replay && !overview ? time : to)} · ${place}`,
  };
}

/** What the replay is made of. */
export function sourceNote({ replay, selection, subject }: Scene): string {
  if (!replay)
    return subject.execution.config.resolution
      ? 'Source en bougies : aucun tick n’est généré. Importe un fichier de ticks pour activer la lecture tick par tick.'
      : 'Lecture des bougies agrégées depuis les ticks importés.';
  const notes = ['Lecture des ticks importés dans leur ordre d’origine, jusqu’à 100×.'];
  if (selection)
    notes.push(
      `Contexte : ${selection.contextBars}/60 bougies de 5 min disponibles. Départ 5 s avant l’entrée ; arrêt à la sortie.`,
    );
  if (selection && selection.startTime > selection.requestedStart)
    notes.push('Historique trop court : départ au premier tick disponible.');
  return notes.join(' ');
}
