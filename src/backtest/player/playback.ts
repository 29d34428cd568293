import { type Position, positionOf, type Scene } from './scene';
import { createTickReplayClock } from './tick-replay';

/** A replay that is playing. */
export interface Playback {
  setSpeed(value: number): void;
  stop(): void;
}

/** Who follows a playback: it has moved, or has come to its end by itself. */
export interface PlaybackWatch {
  moved(position: Position): void;
  ended(): void;
}

const tickStep = 33;
const shortestStep = 4;

/** Plays a scene from a position, in market time multiplied by a speed. */
export function play(scene: Scene, from: Position, firstSpeed: number, watch: PlaybackWatch): Playback {
  const { replay, candles, span, selection } = scene;
  const range = { startTime: from.time, endTime: selection?.endTime };
  const clock = replay && createTickReplayClock(replay, from.index, firstSpeed, undefined, range);
  let position = from;
  let speed = firstSpeed;
  let timer = setTimeout(clock ? nextTicks : nextCandle);

  function nextTicks(): void {
    const { index, time, done } = clock!.advance();
    const isNewSecond = Math.floor(time / 1000) !== Math.floor(position.time / 1000);
    if (done || isNewSecond || index !== position.index) {
      position = { index, time };
      watch.moved(position);
    }
    if (done) watch.ended();
    else timer = setTimeout(nextTicks, tickStep);
  }

  function nextCandle(): void {
    position = positionOf(scene, position.index + 1);
    watch.moved(position);
    if (position.index === candles.length - 1) watch.ended();
    else timer = setTimeout(nextCandle, candleWait());
  }

  function candleWait(): number {
    const lasts = span || positionOf(scene, position.index + 1).time - position.time || 16;
    return Math.max(shortestStep, lasts / speed);
  }

  return {
    setSpeed(value) {
      speed = value;
      if (clock) return clock.setSpeed(value);
      // The wait that began at the old speed may last for hours.
      clearTimeout(timer);
      timer = setTimeout(nextCandle, candleWait());
    },
    stop: () => clearTimeout(timer),
  };
}
