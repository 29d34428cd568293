/*
 * Speaks live announcements one at a time and keeps what was said, so that the trader can step
 * back through it. `announce` takes the next call when the voice is free, `record` files it as its
 * speech begins, and the end of the speech calls `announce` again until nothing is due. Market
 * calls need a fresh quote, while news, countdowns and notices don't. The `reading` object is
 * shared with the journal player, which updates time, snapshot and scope before it calls in here.
 */
import { moment } from '../../../shell/formats';
import { journalAudioSection } from '../../arguments/audio-sections';
import type { VoicePart } from '../../arguments/types';
import { realtimeQuoteMaxAge } from '../../trade/realtime-trade';
import type { Countdowns } from '../countdowns';
import type { PartPlayer } from '../part-player';
import type { ShownPart } from '../shown-part';
import { partCue, type Reading, type ReadingPlace, snapshotQuote } from '../state';
import type { LiveReading, PublishedNews } from '../types';
import { currentRealtimeNews } from './news';
import { createRealtimeVoiceCalls } from './queue';

/** Says what happens, one announcement after the other, and keeps them for a review. */
export interface LivePlayer {
  /** Says what is due, if nothing else is being said. */
  announce(): void;
  /** Takes the live market of the newest snapshot. */
  observeMarket(): void;
  observeNews(news: readonly PublishedNews[], now: number): void;
  /** The quote behind the newest snapshot is young enough to judge the market by. */
  isFresh(): boolean;
  /**
   * Below zero goes back, anything else forward; past the newest entry, forward says what is due.
   */
  step(delta: number): void;
  filterChanged(): void;
  /**
   * The history of what was said is dropped in either case; `keepNews` only concerns the calls
   * still waiting.
   */
  reset(keepNews?: boolean): void;
  status(): string;
  place(): ReadingPlace;
}

/** What the real-time player shares with the others. */
export interface LivePlayerNeeds {
  reading: Reading;
  voice: PartPlayer;
  shown: ShownPart;
  countdowns: Countdowns;
  anyIncluded(): boolean;
  /** Stops what is being said. */
  silence(): void;
  changed(): void;
  failed(code: string): void;
}

/** What was said, and when on the market's clock. */
interface LiveAnnouncement {
  text: string;
  title?: string;
  audioSection: string;
  /**
   * Taken from `reading.time`, so in a replay it is the time of the replay.
   */
  spokenAt: number;
}

const historyLength = 50;
const announcementTime = moment({ day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' });

/** The player of the mode "realtime". */
export function createLivePlayer(needs: LivePlayerNeeds): LivePlayer {
  const { reading, voice, shown, countdowns, anyIncluded, silence, changed, failed } = needs;
  // Looks the scope up on every call, because the journal player replaces it when the sections
  // change.
  const includes = (section: string) => reading.scope?.includes(section) ?? false;
  const calls = createRealtimeVoiceCalls(part => includes(journalAudioSection(part)));
  let history: LiveAnnouncement[] = [];
  // The place in the history. It stays after the speech has ended, unlike `saying`, and is
  // compared by identity, so entries must not be copied.
  let current: LiveAnnouncement | undefined;
  /** What is being said comes from the history, or from now. */
  let saying: LiveAnnouncement | undefined;

  // NaN when there is no quote, when its price isn't positive, or when its time lies after the
  // pass that carries it.
  const quoteTime = () => {
    const quote = reading.snapshot && snapshotQuote(reading.snapshot);
    return quote && quote.price > 0 && quote.time <= reading.snapshot!.pass.market.now
      ? quote.time
      : Number.NaN;
  };
  // A NaN quote time makes this comparison false, so a missing or unusable quote counts as old.
  const isFresh = () => reading.time! - quoteTime() <= realtimeQuoteMaxAge;
  const liveReading = (): LiveReading | undefined => (isFresh() ? reading.snapshot?.live : undefined);

  function status(): string {
    const prefix = reading.replay ? 'Audio temps réel · Replay' : 'Audio temps réel actif';
    if (!anyIncluded()) return `${prefix} · aucune annonce cochée.`;
    if (liveReading()) return `${prefix}.`;
    return `${prefix} · en attente de cotations et de données techniques à jour.`;
  }

  /** A publication that waited for its translation or for the end of a pause may have grown old. */
  function record(part: VoicePart): boolean {
    const now = reading.time!;
    const { time } = part;
    const audioSection = journalAudioSection(part);
    // Only news with a time of its own can be refused here; a countdown has none and passes. A
    // refused part never enters the history.
    if (audioSection === 'news' && time !== undefined && !currentRealtimeNews({ time }, now)) return false;
    current = { text: part.text!, title: partCue(part)?.title, audioSection, spokenAt: now };
    saying = current;
    history = [...history, current].slice(-historyLength);
    changed();
    return true;
  }

  function say(part: VoicePart, begin: (part: VoicePart) => boolean): void {
    // Stays empty until the voice really begins, since a part may still wait or be refused.
    saying = undefined;
    voice.say(part, {
      begin,
      started: said => shown.speak(said, reading.snapshot),
      ended() {
        saying = undefined;
        // During a pause the cue is left on the chart.
        if (!reading.paused) shown.clear();
        // Keeps the chain going: `announce` does nothing while the voice is busy, so the next call
        // has to be fetched here.
        announce();
      },
      failed,
    });
  }

  // Takes the call out of its queue, so it may be asked only when the result will be said. A
  // notice goes first, then news, countdowns and the market.
  function nextCall(now: number): VoicePart | undefined {
    if (reading.notice) {
      const { notice } = reading;
      reading.notice = undefined;
      return notice;
    }
    const news = calls.nextNews(now);
    if (news) return news;
    const text = includes('news') ? countdowns.take() : undefined;
    if (text) return { text, audioSection: 'news', visual: { title: 'Annonce économique', summary: [text] } };
    return liveReading() && calls.nextTechnical(now);
  }

  // Tells whether `nextCall` would find something, without taking it. The conditions of the two
  // must stay alike, or the forward arrow would promise something that isn't there.
  function hasCall(): boolean {
    const { time: now, notice } = reading;
    if (now === undefined) return false;
    if (notice || calls.hasNews(now) || (includes('news') && countdowns.waiting)) return true;
    return liveReading() !== undefined && calls.hasTechnical(now);
  }

  function announce(): void {
    const { scope, paused, suspended, time, notice } = reading;
    if (scope && !paused && !suspended && !voice.busy) {
      reading.status = notice?.text ?? status();
      const call = time === undefined ? undefined : nextCall(time);
      if (call) say(call, record);
    }
    // Runs even when nothing is said, because the status or the arrows may have changed.
    changed();
  }

  /** An old announcement is told with its time; its levels and its trade call stay in the past. */
  function review(entry: LiveAnnouncement): void {
    current = entry;
    const { audioSection, title = 'Annonce du Journal' } = entry;
    const text = `Annonce du ${announcementTime(entry.spokenAt)}, heure de New York. ${entry.text}`;
    // The callback doesn't go through `record`, so hearing an entry again neither adds it to the
    // history nor checks its age.
    say({ text, audioSection, visual: { title, summary: [text] } }, () => {
      saying = entry;
      return true;
    });
    changed();
  }

  // Positions are looked up in the whole history, so the arrows still work when the current
  // entry's section is hidden. With a, b, c and a hidden b as current, the index is -1, the
  // previous entry a and the next one c.
  function place() {
    const visible = history.filter(({ audioSection }) => includes(audioSection));
    const index = current ? visible.indexOf(current) : -1;
    const at = current ? history.indexOf(current) : -1;
    const previous = visible.findLast(entry => history.indexOf(entry) < at);
    const next = visible.find(entry => history.indexOf(entry) > at);
    return { visible, index, previous, next };
  }

  return {
    announce,
    // Old quotes pass undefined on, so the queue learns that there is no live reading at the
    // moment.
    observeMarket: () => calls.observeMarket(liveReading(), reading.time ?? 0),
    observeNews: calls.observeNews,
    isFresh,
    step(delta) {
      const { previous, next } = place();
      const target = delta < 0 ? previous : next;
      if (!target && (delta < 0 || !hasCall())) return;
      // The voice must be free first, or `announce` would leave the due call where it is.
      silence();
      if (target) review(target);
      else announce();
    },
    filterChanged() {
      if (!includes('news')) {
        countdowns.clear(true);
        // A part that still waits in the voice hasn't set `saying` yet, so the check further down
        // would miss it.
        if (voice.waiting) silence();
      }
      // Without the trade section, the shown call is let go and a withdrawal not yet said is
      // dropped with it.
      if (!includes('trade')) {
        shown.release();
        reading.notice = undefined;
      }
      if (saying && !includes(saying.audioSection)) silence();
      announce();
    },
    reset(keepNews) {
      calls.reset(keepNews);
      history = [];
      current = undefined;
      saying = undefined;
    },
    status,
    place() {
      const { visible, index, previous, next } = place();
      // An index of -1 finds no entry, which leaves title and time undefined.
      const entry = visible[index];
      return {
        index,
        total: visible.length,
        hasPrevious: previous !== undefined,
        hasNext: next !== undefined || hasCall(),
        title: entry?.title ?? entry?.text,
        time: entry?.spokenAt,
      };
    },
  };
}
