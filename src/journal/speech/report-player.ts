import { journalAudioSection } from '../arguments/audio-sections';
import type { VoicePart } from '../arguments/types';
import type { Countdowns } from './countdowns';
import type { PartPlayer } from './part-player';
import { joinTexts, partIdentity, readSection, reportParts, reportSignature } from './report-list';
import type { ShownPart } from './shown-part';
import { isMarketClosed, partTitle, type Reading, type ReadingPlace, statusTexts } from './state';
import type { JournalReport, ReadingScope, VoiceSnapshot } from './types';

/** The journal's report: spoken once, or walked through in silence. */
export interface ReportPlayer {
  /** Starts a report when one is due; after a change of the filter at once. */
  announce(filterChanged?: boolean): void;
  /** The newest version of a part of the report. */
  newest(key: string): VoicePart | undefined;
  /** Goes on with new data; true when the reading had waited for them. */
  follow(): boolean;
  /** Says a waiting countdown at once when nothing else is being said. */
  interject(): void;
  /** Goes on after a pause, or after another speaker has ended: a part that was cut off is said again. */
  resume(): void;
  /** The voice was taken away. */
  halt(): void;
  /** Moves to the next part that can be reached, or to the one before. */
  step(delta: number): void;
  /** Tells that there is nothing to walk through yet, with what to say while the trader waits. */
  await(text: string): void;
  /** Forgets the report; after a change of the filter the next one starts where this one stood. */
  reset(keepPlace?: boolean): void;
  /** There is a report, and not all of it has been said. */
  readonly unfinished: boolean;
  /** A countdown is being said: the arrows wait for its end. */
  readonly interrupted: boolean;
  /** The report has no part for the trader's choice of sections. */
  readonly empty: boolean;
  place(): ReadingPlace;
}

/** What the report's player shares with the others. */
export interface ReportPlayerNeeds {
  reading: Reading;
  voice: PartPlayer;
  shown: ShownPart;
  report: JournalReport;
  countdowns: Countdowns;
  /** A steady clock for the gaps between reports. */
  clock(): number;
  /** Some section of the mode is ticked. */
  anyIncluded(): boolean;
  changed(): void;
  failed(code: string): void;
}

/** A place in the report to go on from. */
interface Place {
  index: number;
  /** It comes after the end of the report: only the decision is said after it. */
  late?: boolean;
}

const reportGap = 15_000;
const generalGap = 30_000;
const forecastKey = 'recognition-conclusion';
const closingKey = 'closing-trade';

/** How far a report has come. */
interface Told {
  parts: readonly VoicePart[];
  /** The part that is being said or shown; -1 before the first. */
  step: number;
  waiting?: Place;
  started: boolean;
  complete: boolean;
  empty: boolean;
  forecastPending: boolean;
  lastSignature?: string;
  lastStart: number;
}

const nothingTold = (): Told => ({
  parts: [],
  step: -1,
  started: false,
  complete: false,
  empty: false,
  forecastPending: false,
  lastStart: -Infinity,
});

/** The player of the report in the modes "audio" and "arguments". */
export function createReportPlayer(needs: ReportPlayerNeeds): ReportPlayer {
  const { reading, voice, shown, report, countdowns, clock, anyIncluded, changed, failed } = needs;
  let told = nothingTold();
  /** The report speaks of the live market: without data it waits. */
  let isLive = false;
  let interrupted = false;
  /** Where the next report starts. */
  let cursor: string | undefined;

  const isSilent = () => reading.scope?.mode === 'arguments';
  const isIncluded = (part: VoicePart) =>
    Boolean(part.invalidation || reading.scope?.includes(journalAudioSection(part)));
  const placeOf = (key: string) => told.parts.findIndex(({ liveKey }) => liveKey === key);

  function newest(key: string): VoicePart | undefined {
    const { snapshot, scope } = reading;
    if (!snapshot || !scope) return undefined;
    if (key === snapshot.sessionOnly?.liveKey) return snapshot.sessionOnly;
    return readSection(key, () => report.part(key, snapshot, scope));
  }

  /** A part as it is now; nothing while it can't be said or shown. */
  function available(stored: VoicePart | undefined): VoicePart | undefined {
    if (!stored || !isIncluded(stored)) return undefined;
    const latest = stored.liveKey ? newest(stored.liveKey) : stored;
    if (!latest?.text || (isSilent() && !latest.visual)) return undefined;
    return { ...stored, ...latest };
  }
  const reachable = () => told.parts.flatMap((part, index) => (available(part) ? [index] : []));
  const presented = (part: VoicePart) => (reading.snapshot ? report.present(part, reading.snapshot) : part);

  function showNothing(text: string): void {
    told.step = -1;
    told.empty = true;
    reading.status = anyIncluded() ? text : statusTexts.nothingTicked;
    shown.clear();
    changed();
  }

  /** Takes another report and starts it where the last one stood. */
  function begin(list: readonly VoicePart[], snapshot: VoiceSnapshot, scope: ReadingScope): void {
    const { notice, paused } = reading;
    isLive = !snapshot.sessionOnly;
    const joined = joinTexts(list);
    const ordered = isLive ? report.order(joined, snapshot, scope) : joined;
    told.parts = [...(notice ? [notice] : []), ...ordered.filter(isIncluded)];
    const start = told.parts.findIndex(part => partIdentity(part) === cursor);
    reading.notice = undefined;
    cursor = undefined;
    told.complete = false;
    told.empty = false;
    if (!reachable().length) {
      told.parts = [];
      told.lastStart = -Infinity;
      showNothing(isSilent() ? statusTexts.noArgument : statusTexts.nothingAvailable);
    } else if (isSilent()) point(Math.max(0, start), true);
    else {
      if (paused) told.step = Math.max(0, start);
      play(Math.max(0, start));
    }
  }

  /** Shows a part in silence, else the nearest that can be shown. */
  function point(index: number, reveal: boolean): void {
    const places = reachable();
    const place = places.find(other => other >= index) ?? places.at(-1) ?? -1;
    const part = available(told.parts[place]);
    if (!part) {
      showNothing(statusTexts.noArgument);
      return;
    }
    told.step = place;
    told.empty = false;
    reading.status = statusTexts.arguments;
    shown.point(presented(part), reveal);
    changed();
  }

  /** Says what the economic calendar announces, then goes on; false when that is nothing. */
  function sayCountdowns(next: () => void): boolean {
    const text = countdowns.take();
    if (!text) return false;
    interrupted = true;
    const ended = () => {
      interrupted = false;
      next();
    };
    voice.say({ text, audioSection: 'news' }, { started() {}, ended, failed });
    changed();
    return true;
  }

  /** The place to go on from while the market gives no data; nothing when the report has to wait for them. */
  function placeWithoutData(index: number): number | undefined {
    if (!isMarketClosed(reading.snapshot)) return undefined;
    // Nothing else of the report will become true again: only its last word is left.
    const closing = placeOf(closingKey);
    return closing >= index ? closing : told.parts.length;
  }

  function play(index: number, late = false): void {
    const list = told.parts;
    const goOn = () => (told.parts === list ? play(index, late) : announce());
    if (!reading.paused && !told.parts[index]?.invalidation && sayCountdowns(goOn)) return;
    const hasData = !isLive || (reading.snapshot !== undefined && !reading.snapshot.sessionOnly);
    const from = hasData ? index : placeWithoutData(index);
    if (reading.paused || from === undefined) {
      told.waiting = { index, late };
      changed();
      return;
    }
    const next = reachable().find(place => place >= from);
    if (next === undefined) finish();
    else say(next, late);
  }

  function say(index: number, late: boolean): void {
    told.step = index;
    told.complete = false;
    const { liveKey } = told.parts[index];
    voice.say(presented(available(told.parts[index])!), {
      begin() {
        told.started ||= isLive;
        return true;
      },
      started(part) {
        reading.status = statusTexts.audio;
        if (liveKey === forecastKey) told.forecastPending = false;
        shown.speak(part, reading.snapshot);
        changed();
      },
      ended() {
        if (!reading.paused) shown.clear();
        const closing = placeOf(closingKey);
        play(late ? (closing > index ? closing : told.parts.length) : index + 1);
      },
      failed,
    });
    changed();
  }

  function finish(): void {
    told.complete = true;
    shown.clear();
    changed();
    announce();
  }

  function announceSession(session: VoicePart, snapshot: VoiceSnapshot, scope: ReadingScope): void {
    if ((told.started && !isMarketClosed(snapshot)) || session.signature === told.lastSignature) return;
    told.lastSignature = session.signature;
    told.lastStart = clock();
    const closing = newest(closingKey);
    begin(closing ? [session, closing] : [session], snapshot, scope);
  }

  /** The chart's forecast was still being computed when its turn came. */
  function announceForecast(): void {
    if (!told.complete || !told.forecastPending || !newest(forecastKey)) return;
    told.forecastPending = false;
    const place = placeOf(forecastKey);
    if (place >= 0) play(place, true);
  }

  function announceReport(snapshot: VoiceSnapshot, scope: ReadingScope): void {
    const list = reportParts(report, snapshot, scope, newest);
    const signature = reportSignature(list);
    if (signature === told.lastSignature) return;
    told.lastSignature = signature;
    told.lastStart = clock();
    told.forecastPending = report.forecastPending?.(snapshot) ?? false;
    begin(list, snapshot, scope);
  }

  function announce(filterChanged = false): void {
    const { scope, snapshot, paused, suspended } = reading;
    if (!scope || !snapshot || (paused && !filterChanged) || voice.busy || told.waiting) return;
    const gap = snapshot.horizon === 'general' ? generalGap : reportGap;
    if (isSilent() ? told.parts.length > 0 : suspended || clock() - told.lastStart < gap) return;
    if (snapshot.sessionOnly) announceSession(snapshot.sessionOnly, snapshot, scope);
    else if (told.started && !filterChanged) announceForecast();
    else announceReport(snapshot, scope);
  }

  return {
    announce,
    newest,
    follow() {
      const { snapshot, paused, suspended } = reading;
      if (isSilent() && told.parts.length) point(Math.max(0, told.step), false);
      if (!told.waiting || paused || suspended || voice.busy) return false;
      if (snapshot?.sessionOnly && !isMarketClosed(snapshot)) return false;
      const { index, late } = told.waiting;
      told.waiting = undefined;
      play(index, late);
      return true;
    },
    interject() {
      if (!voice.busy) sayCountdowns(() => announce());
    },
    resume() {
      if (voice.busy) return;
      const { index, late }: Place = told.waiting ?? { index: Math.max(0, told.step) };
      told.waiting = undefined;
      if (told.parts.length && !told.complete) play(index, late);
      else announce();
    },
    halt() {
      told.waiting = undefined;
      interrupted = false;
    },
    step(delta) {
      const places = reachable();
      const target =
        delta < 0 ? places.findLast(place => place < told.step) : places.find(place => place > told.step);
      if (interrupted || target === undefined) return;
      if (isSilent()) point(target, true);
      else {
        told.waiting = undefined;
        voice.stop();
        shown.clear();
        play(target);
      }
    },
    await(text) {
      reading.status = anyIncluded() ? text : statusTexts.nothingTicked;
      told.empty = true;
    },
    reset(keepPlace = false) {
      const at = keepPlace ? reachable().find(place => place >= told.step) : undefined;
      cursor = at === undefined ? undefined : partIdentity(told.parts[at]);
      told = nothingTold();
    },
    get unfinished() {
      return told.parts.length > 0 && !told.complete;
    },
    get interrupted() {
      return interrupted;
    },
    get empty() {
      return told.empty;
    },
    place() {
      const places = reachable();
      const index = places.indexOf(told.step);
      return {
        index,
        total: places.length,
        hasPrevious: places.some(place => place < told.step),
        hasNext: places.some(place => place > told.step),
        title: index < 0 ? undefined : partTitle(available(told.parts[told.step])),
      };
    },
  };
}
