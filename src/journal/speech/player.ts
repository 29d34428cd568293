import { journalAudioSections, journalSectionInMode } from '../arguments/audio-sections';
import type { DecisionCue, JournalForecast, ShowOnChart } from '../types';
import { createCountdowns } from './countdowns';
import type { SpeechEngine } from './engine';
import { createPartPlayer } from './part-player';
import { createLivePlayer } from './realtime/live-player';
import { importantLivePublication } from './realtime/news';
import { readSection } from './report-list';
import { createReportPlayer } from './report-player';
import { createShownPart } from './shown-part';
import { failureText, type Reading, statusTexts } from './state';
import type {
  JournalAnnouncements,
  JournalReport,
  NewsTranslator,
  ReadingMode,
  ReadingScope,
  ReadingState,
  VoiceSnapshot,
} from './types';

/** Reads the journal aloud, or shows it part by part on the chart. */
export interface JournalPlayer {
  /** Switches to a way of reading, or off when it is the one that runs. */
  toggle(mode: ReadingMode): void;
  /** Takes what a pass has to say; nothing when it knows nothing. */
  take(snapshot: VoiceSnapshot | undefined, at: { now: number; replay: boolean }): void;
  /** Takes the economic events and the news of the moment. */
  announce(announcements: JournalAnnouncements): void;
  togglePause(): void;
  /** Moves to the next part, or to the one before. */
  step(delta: 1 | -1): void;
  /** The trader chose other sections. */
  filterChanged(): void;
  /** Starts again; `news` keeps what waits to be announced. */
  reset(keep?: { news?: boolean; pause?: boolean }): void;
  /** Another speaker takes the voice, or gives it back. */
  suspend(on: boolean): void;
  /** Whether the trader hears or sees a section now. */
  includes(section: string): boolean;
  /** Absent while the player is off. */
  readonly mode?: ReadingMode;
  readonly state: ReadingState;
  /** The trade call and the forecast that were last shown with the reading. */
  readonly decision?: DecisionCue;
  readonly forecast?: JournalForecast;
}

/** What the player needs. */
export interface JournalPlayerNeeds {
  engine: SpeechEngine;
  report: JournalReport;
  show: ShowOnChart;
  /** The trader ticked this section. */
  included(section: string): boolean;
  /** Draws all that shows the player. */
  changed(state: ReadingState): void;
  /** Silences the other speakers. */
  takeAudioFocus?(): void;
  translator?(): NewsTranslator | undefined;
  /** A steady clock, in milliseconds. */
  clock?(): number;
}

/** The player of the journal, switched off. */
export function createJournalPlayer(needs: JournalPlayerNeeds): JournalPlayer {
  const { engine, report: source, included, clock = () => performance.now() } = needs;
  const { supported } = engine;
  const reading: Reading = {
    paused: false,
    suspended: false,
    replay: false,
    status: supported ? '' : statusTexts.unsupported,
  };
  let horizon: string | undefined;

  const voice = createPartPlayer(engine, part => needs.translator?.()?.part(part));
  const countdowns = createCountdowns();
  const shown = createShownPart({
    show: needs.show,
    decision: source.decision,
    newest: key => report.newest(key),
  });
  const isIncluded = (section: string, mode?: ReadingMode) =>
    journalSectionInMode(section, mode) && included(section);
  const anyIncluded = () => journalAudioSections.some(section => isIncluded(section, reading.scope?.mode));
  const shared = { reading, voice, shown, countdowns, anyIncluded, changed, failed: switchOffFor };
  const report = createReportPlayer({ ...shared, report: source, clock });
  const live = createLivePlayer({ ...shared, silence });

  const isRealtime = () => reading.scope?.mode === 'realtime';
  const hasSound = () => reading.scope !== undefined && reading.scope.mode !== 'arguments';
  const announce = () => (isRealtime() ? live.announce() : report.announce());
  const scopeOf = (mode: ReadingMode): ReadingScope => ({
    mode,
    includes: section => isIncluded(section, mode),
  });

  function canPause(): boolean {
    if (!engine.canPause || !hasSound() || reading.suspended) return false;
    return isRealtime() || voice.busy || reading.paused || report.unfinished;
  }

  function readState(): ReadingState {
    const { scope, paused, suspended, snapshot, status } = reading;
    const place = isRealtime() ? live.place() : report.place();
    const hasPlace = place.total > 0 || paused || snapshot !== undefined || report.empty;
    const isBlocked = paused || (hasSound() && suspended) || report.interrupted;
    return {
      ...place,
      mode: scope?.mode,
      active: scope !== undefined && (isRealtime() || hasPlace),
      paused,
      canPause: canPause(),
      disabled: isBlocked,
      supported,
      title: place.title ?? (scope && (isRealtime() || !place.total) ? status : ''),
      status,
    };
  }
  function changed(): void {
    needs.changed(readState());
  }

  function silence(): void {
    voice.stop();
    report.halt();
    shown.clear();
  }

  function reset({ news = false, pause = false } = {}): void {
    report.reset();
    live.reset(news);
    shown.forget();
    engine.forgetVoice();
    reading.snapshot = undefined;
    reading.notice = undefined;
    if (!news) {
      reading.time = undefined;
      countdowns.clear();
    }
    // A countdown may end: it is true whatever the report says.
    if (!news || isRealtime() || !report.interrupted) silence();
    if (pause) return;
    reading.paused = false;
    voice.resume();
  }

  /** Starts afresh with what is known of the market. */
  function startAgain(scope: ReadingScope | undefined, status: string): void {
    const { snapshot, time } = reading;
    reset();
    Object.assign(reading, { snapshot, time, scope, status });
  }

  function switchOffFor(code: string): void {
    startAgain(undefined, failureText(code, reading.scope?.mode));
    changed();
  }

  /** Says that the report comes with the first data. */
  function announceWait(): void {
    report.await(statusTexts.waitingAudio);
    if (!anyIncluded()) return;
    voice.say(
      { text: statusTexts.waitingAudio },
      { started() {}, ended: () => announce(), failed: switchOffFor },
    );
  }

  /** Takes the voice from whoever has it. */
  function takeVoice(scope: ReadingScope): void {
    readSection('lecture précédente', () => needs.takeAudioFocus?.());
    reading.suspended = false;
    if (scope.includes('news'))
      readSection('traduction des nouvelles', () => needs.translator?.()?.prepare());
    engine.wake();
  }

  function toggle(mode: ReadingMode): void {
    if (mode !== 'arguments' && !supported) return;
    const isOn = reading.scope?.mode === mode;
    const scope = isOn ? undefined : scopeOf(mode);
    startAgain(scope, '');
    if (scope) start(scope);
    changed();
  }

  function start(scope: ReadingScope): void {
    const { mode } = scope;
    try {
      if (mode !== 'arguments') takeVoice(scope);
    } catch {
      switchOffFor('synthesis-unavailable');
      return;
    }
    reading.status = mode === 'realtime' ? live.status() : statusTexts[mode];
    if (reading.snapshot || mode === 'realtime') announce();
    else if (mode === 'arguments') report.await(statusTexts.waitingArguments);
    else announceWait();
  }

  /** Whether the report in silence must be built anew for another session. */
  function isOtherSession(before: VoiceSnapshot | undefined, after: VoiceSnapshot | undefined): boolean {
    if (reading.scope?.mode !== 'arguments' || !before || !after) return false;
    const sessionOf = ({ pass }: VoiceSnapshot) => pass.session.cue?.signature;
    return !before.sessionOnly !== !after.sessionOnly || sessionOf(before) !== sessionOf(after);
  }

  function take(
    snapshot: VoiceSnapshot | undefined,
    { now, replay }: { now: number; replay: boolean },
  ): void {
    const wentBack = replay && now < (reading.time ?? now);
    if (replay !== reading.replay || wentBack) {
      if (reading.scope) reset({ pause: true });
      reading.time = undefined;
    }
    reading.replay = replay;
    // A live clock that is set back by a moment is no step into the past.
    reading.time = replay ? now : Math.max(now, reading.time ?? now);
    if ((snapshot && snapshot.horizon !== horizon) || isOtherSession(reading.snapshot, snapshot))
      reset({ news: true, pause: true });
    horizon = snapshot?.horizon ?? horizon;
    reading.snapshot = snapshot;
    if (!reading.scope) return;
    if (isRealtime()) live.observeMarket();
    shown.follow(snapshot, reading.time);
    const notice = snapshot && (!isRealtime() || live.isFresh()) ? shown.breach(snapshot) : undefined;
    if (notice) {
      if (!isRealtime()) reset({ news: true, pause: true });
      Object.assign(reading, { snapshot, notice, status: notice.text });
      announce();
      changed();
    } else if (!snapshot) missData();
    else if (isRealtime() || !report.follow()) announce();
  }

  function missData(): void {
    if (reading.scope?.mode === 'arguments') {
      if (report.unfinished) reset({ news: true, pause: true });
      report.await(statusTexts.waitingArguments);
    } else if (isRealtime()) live.announce();
    changed();
  }

  return {
    toggle,
    take,
    announce(announcements) {
      const { scope, replay, paused, suspended } = reading;
      const { time, news = [] } = announcements;
      if (!scope || !hasSound() || !Number.isFinite(time)) return;
      if (isRealtime()) {
        // In a replay only what was known at its very time counts.
        if (announcements.replay !== replay || (replay && time !== reading.time)) return;
        if (!replay) reading.time = Math.max(time, reading.time ?? time);
        if (scope.includes('news')) live.observeNews(news, time);
      }
      const isHeld = paused || suspended;
      if (scope.includes('news')) {
        // What comes up meanwhile is taken afterwards, if it is still ahead.
        const events = isHeld ? [] : announcements.events;
        countdowns.check({ ...announcements, events }, isRealtime() ? importantLivePublication : undefined);
      }
      if (isHeld) return;
      if (isRealtime()) live.announce();
      else report.interject();
    },
    togglePause() {
      if (!canPause()) return;
      reading.paused = !reading.paused;
      if (reading.paused) {
        voice.pause();
        reading.status = statusTexts.paused;
      } else {
        reading.status = reading.notice?.text ?? (isRealtime() ? live.status() : statusTexts.audio);
        voice.resume();
        if (isRealtime()) live.announce();
        else report.resume();
      }
      changed();
    },
    step(delta) {
      const { scope, paused, suspended } = reading;
      if (!scope || paused || (hasSound() && suspended)) return;
      if (isRealtime()) live.step(delta);
      else report.step(delta);
    },
    filterChanged() {
      const { scope, snapshot, paused } = reading;
      if (!scope) return;
      const { mode } = scope;
      reading.scope = scopeOf(mode);
      if (mode === 'realtime') {
        live.filterChanged();
        return;
      }
      report.reset(true);
      silence();
      shown.forget();
      reading.notice = undefined;
      if (!reading.scope.includes('news')) countdowns.clear();
      reading.status = paused ? statusTexts.paused : statusTexts[mode];
      if (snapshot) report.announce(true);
      else if (mode === 'arguments') report.await(statusTexts.waitingArguments);
      changed();
    },
    reset(keep) {
      reset(keep);
      changed();
    },
    suspend(on) {
      if (on === reading.suspended) return;
      reading.suspended = on;
      if (!hasSound()) return;
      if (on) silence();
      else if (!reading.paused) {
        if (isRealtime()) live.announce();
        else report.resume();
      }
      changed();
    },
    includes: section => isIncluded(section, reading.scope?.mode),
    get mode() {
      return reading.scope?.mode;
    },
    get state() {
      return readState();
    },
    get decision() {
      return shown.decision;
    },
    get forecast() {
      return shown.forecast;
    },
  };
}
