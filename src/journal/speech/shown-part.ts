import type { VoicePart } from '../arguments/types';
import { spokenPrice } from '../formats';
import { currentPotProjection } from '../statistics/projection/projection';
import type { DecisionCue, JournalForecast, ShowOnChart, VisualCue } from '../types';
import { breachedLevel, decisionStillCurrent, reachedTarget } from './spoken-setup';
import { partCue, snapshotQuote } from './state';
import type { JournalReport, VoiceSnapshot } from './types';

/** What the chart shows of the reading, as long as it is true. */
export interface ShownPart {
  /** The trade call and the forecast that were last shown with the reading. */
  readonly decision?: DecisionCue;
  readonly forecast?: JournalForecast;
  /** A part begins to be heard; a trade call that no longer holds isn't shown. */
  speak(part: VoicePart, snapshot: VoiceSnapshot | undefined): void;
  /** A part is read in silence. */
  point(part: VoicePart, reveal: boolean): void;
  /** Takes the picture away. */
  clear(): void;
  /** Forgets the trade calls and the forecast. */
  forget(): void;
  /** Stops following the trade call that was said. */
  release(): void;
  /** Withdraws what newer data no longer bear out. */
  follow(snapshot: VoiceSnapshot | undefined, time: number | undefined): void;
  /** The notice that the trade call which was said no longer holds, once. */
  breach(snapshot: VoiceSnapshot): VoicePart | undefined;
}

/** What is needed to show parts and to judge them. */
export interface ShownPartNeeds {
  show: ShowOnChart;
  decision: JournalReport['decision'];
  /** The newest version of a part. */
  newest(key: string): VoicePart | undefined;
}

/** Keys of parts that tell what the market does at the moment. */
const isFollowed = (key = '') => key.startsWith('voice') || key === 'report:orderBlock';

/** Keeps the chart in step with the reading. */
export function createShownPart({ show, decision: currentDecision, newest }: ShownPartNeeds): ShownPart {
  let shown: VisualCue | undefined;
  let followed: { key: string; signature?: string } | undefined;
  let decision: DecisionCue | undefined;
  let forecast: JournalForecast | undefined;
  let spoken: { decision: DecisionCue; quoteTime?: number } | undefined;

  function draw(cue: VisualCue | undefined, reveal = false): void {
    if (!cue && !shown) return;
    shown = cue;
    show(cue, reveal);
  }
  function clear(): void {
    followed = undefined;
    draw(undefined);
  }

  return {
    get decision() {
      return decision;
    },
    get forecast() {
      return forecast;
    },
    speak(part, snapshot) {
      const cue = partCue(part);
      const quote = snapshot && snapshotQuote(snapshot);
      if (cue?.decision && snapshot) {
        if (!decisionStillCurrent(cue.decision, currentDecision(snapshot), quote?.price)) return;
        decision = cue.decision;
        spoken = { decision, quoteTime: quote?.time };
      }
      forecast = cue?.forecast ?? forecast;
      const { liveKey: key, signature } = part;
      followed = isFollowed(key) ? { key: key!, signature } : undefined;
      draw(cue);
    },
    point(part, reveal) {
      const cue = partCue(part);
      decision = cue?.decision;
      forecast = cue?.forecast;
      draw(cue && { ...cue, summary: cue.summary ?? [part.text ?? ''], manual: true }, reveal);
    },
    clear,
    forget() {
      decision = undefined;
      forecast = undefined;
      spoken = undefined;
    },
    release() {
      spoken = undefined;
    },
    follow(snapshot, time) {
      const isLive = snapshot !== undefined && !snapshot.sessionOnly;
      const price = snapshot && snapshotQuote(snapshot)?.price;
      if (decision && !(isLive && decisionStillCurrent(decision, currentDecision(snapshot), price)))
        decision = undefined;
      if (forecast && !(isLive && (time === undefined || currentPotProjection(forecast, time))))
        forecast = undefined;
      if ((shown?.decision && !decision) || (shown?.forecast && !forecast)) clear();
      if (!followed || !isLive) return;
      const part = newest(followed.key);
      const isOtherBlock = /orderBlock$/i.test(followed.key) && part?.signature !== followed.signature;
      if (!part || isOtherBlock) clear();
    },
    breach(snapshot) {
      const quote = snapshotQuote(snapshot);
      if (!spoken || !quote || quote.time < (spoken.quoteTime ?? quote.time)) return undefined;
      const said = spoken.decision;
      const level = breachedLevel(said, quote.price);
      if (!level && !reachedTarget(said, quote.price)) return undefined;
      spoken = undefined;
      if (!level) return undefined;
      const title = `Setup ${said.side === 'buy' ? 'Long' : 'Short'} invalidé`;
      const text = `${title}. Le prix a atteint ${level.label} à ${spokenPrice(level.price)}. Je réévalue le scénario.`;
      return { invalidation: true, audioSection: 'trade', text, visual: { title, summary: [text] } };
    },
  };
}
