import { firstBarFrom } from '../../market-time/candles/bars';
import type { NamedSession } from '../../market-time/types';
import {
  actionTime,
  replayBarAvailableAt,
  replayBarTarget,
  replayDateTarget,
  replaySessionTarget,
} from '../data/jumps';
import type { ReplayData, ReplayTarget } from '../data/types';
import type { SavedReplay } from '../types';
import { createFrameClock, type FrameSource } from './frame-clock';
import type { StartOptions } from './run';
import { createStreamLoad, type StreamLoad } from './stream-load';

/** What the playback drives and reads. */
export interface PlaybackContext {
  startReplay(data: ReplayData, frameKey: string, options?: StartOptions): void;
  /** Reveals the bars up to `count` and sets the clock. */
  advanceReplay(count: number, now: number, rebuilding?: boolean): void;
  /** The chart's unit. */
  getFrame(): string;
  speed(): number;
  getAnimationWindow(): FrameSource;
  /** The trader has moved the replay: he wants to see its last candle. */
  onFollowPlayback(): void;
  onControlChange(): void;
}

/** Where a loaded replay stands. */
export interface Playhead {
  data: ReplayData;
  /** Number of bars revealed. */
  index: number;
  clock: number;
  playing: boolean;
  stream?: StreamLoad;
  /** Why the account or the candles could not take a bar. */
  failure?: string;
}

/** The bars that no step back hides: the first of a file is always shown. */
export const firstIndex = ({ local }: ReplayData): number => (local ? 1 : 0);

/** How far the clock may run. At IBKR it runs on through the hours in which an instrument has no bar. */
export function playbackLimit(data: ReplayData): number {
  const covered = data.provider === 'ibkr' ? (data.buffer?.end ?? data.plannedEnd) : undefined;
  const last = data.bars.at(-1);
  return covered ?? (last ? replayBarAvailableAt(data, last) : data.start);
}

const availableCount = (data: ReplayData, time: number) =>
  firstBarFrom(data.bars, Math.floor(time) - (data.executionPeriod ?? 0) + 1);

/** The clock of a replay: it plays, steps and jumps, and knows no element. */
export function createPlayback(context: PlaybackContext) {
  let head: Playhead | undefined;
  const frames = createFrameClock(context.getAnimationWindow, animate);

  function halt(): void {
    if (head) head.playing = false;
    frames.stop();
  }

  function pause(): void {
    halt();
    context.onControlChange();
  }

  function reveal(at: Playhead, index: number, clock: number, rebuilding = false): void {
    Object.assign(at, { index, clock, failure: undefined });
    try {
      context.advanceReplay(index, Math.max(at.data.start, Math.floor(clock)), rebuilding);
    } catch (error) {
      console.error('replay:', error);
      at.failure = error instanceof Error ? error.message : String(error);
      halt();
    }
  }

  const consumeUntil = (at: Playhead, time: number) =>
    reveal(at, Math.max(at.index, availableCount(at.data, time)), time);

  /** Asks for the next frame. At the limit it waits for more bars, or pauses when none will come. */
  function continuePlayback(): void {
    if (head?.playing) {
      if (head.clock < playbackLimit(head.data)) frames.request();
      else if (head.stream?.expectsMore()) frames.stop();
      else halt();
    }
    context.onControlChange();
  }

  function animate(elapsed: number): void {
    if (!head?.playing) return;
    const limit = Math.max(head.clock, playbackLimit(head.data));
    consumeUntil(head, Math.min(head.clock + elapsed * context.speed(), limit));
    continuePlayback();
  }

  function replaceReplay(data: ReplayData): Playhead {
    head?.stream?.abort();
    const stream = data.buffer && createStreamLoad(data.buffer, continuePlayback);
    head = { data, index: 0, clock: data.start - 1, playing: false, stream };
    return head;
  }

  function begin(frameKey: string): void {
    if (!head) return;
    halt();
    const { data, stream } = head;
    Object.assign(head, { index: 0, clock: data.start - 1, failure: undefined });
    context.startReplay(data, frameKey);
    const shown = data.contexts.get(frameKey);
    const first = data.bars.at(0);
    const isBlank = stream && !shown?.history.length && !shown?.current;
    if (first && (data.local || isBlank)) consumeUntil(head, replayBarAvailableAt(data, first));
    if (!stream?.error) void stream?.load();
    context.onControlChange();
  }

  function moveToTarget(at: Playhead, { index, time }: ReplayTarget, rewind: boolean): void {
    halt();
    const { data } = at;
    const last = index ? data.bars.at(index - 1) : undefined;
    const rewindTo = actionTime(data, index, data.start - 1);
    if (rewind) context.startReplay(data, context.getFrame(), { rewindTo });
    reveal(at, index, last ? Math.max(time, replayBarAvailableAt(data, last)) : time, rewind);
    context.onFollowPlayback();
    context.onControlChange();
  }

  function jump(target: ReplayTarget | undefined): boolean {
    if (head && target) {
      const last = head.data.bars.at(target.index - 1)!;
      const isBack = target.index < head.index || replayBarAvailableAt(head.data, last) < head.clock;
      moveToTarget(head, target, isBack);
    }
    return target !== undefined;
  }

  return {
    head: (): Readonly<Playhead> | undefined => head,
    pause,
    /** The trader keeps the unit that he looks at. */
    restart: () => begin(context.getFrame()),
    syncAnimationWindow: frames.followWindow,
    load(data: ReplayData, frameKey: string): void {
      replaceReplay(data);
      begin(frameKey);
    },
    drop(): void {
      halt();
      head?.stream?.abort();
      head = undefined;
      context.onControlChange();
    },
    togglePlay(): void {
      if (!head || head.playing) {
        pause();
        return;
      }
      head.playing = true;
      context.onFollowPlayback();
      continuePlayback();
    },
    step(): void {
      const next = head?.data.bars.at(head.index);
      if (head && next) moveToTarget(head, { index: head.index + 1, time: next.time }, false);
    },
    moveByBar(direction: -1 | 1, unitKey = ''): void {
      if (!head) return;
      const { data, index, clock } = head;
      const first = firstIndex(data);
      if (direction < 0 ? index <= first : index >= data.bars.length) return;
      const key = data.contexts.has(unitKey) ? unitKey : context.getFrame();
      const target = replayBarTarget(data, key, index, clock, direction);
      const kept = target.index < first ? { index: first, time: data.bars.at(0)!.time } : target;
      moveToTarget(head, kept, direction < 0);
    },
    /** False when the session has no bar in the clock's trading day. */
    jumpToSession: (session: NamedSession): boolean =>
      jump(head && replaySessionTarget(head.data.bars, Math.max(head.data.start, head.clock), session)),
    /** False when the trading date has no bar. */
    jumpToDate: (date: string): boolean => jump(head && replayDateTarget(head.data.bars, date)),
    /** Shows another instrument at the same clock. */
    switchTo(data: ReplayData, previousState?: SavedReplay): void {
      if (!head) return;
      const { clock, playing } = head;
      frames.stop();
      const at = replaceReplay(data);
      const index = availableCount(data, clock);
      const rewindTo = actionTime(data, index, clock);
      context.startReplay(data, context.getFrame(), { previousState, switchInstrument: true, rewindTo });
      at.playing = playing;
      reveal(at, index, clock, true);
      context.onFollowPlayback();
      void at.stream?.load();
      continuePlayback();
    },
  };
}

/** The clock of one panel's replay. */
export type Playback = ReturnType<typeof createPlayback>;
