import type { Journal } from '../../journal/pass/journal';
import { createTradeReview, type ReadIdeaArchive } from '../../journal/review/snapshot';
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { guard } from '../../shell/guard';
import type { Panel } from '../panel';

/** The journal as ideas and automation follow it. */
export interface Review {
  /** Hears of each pass of the journal; without a snapshot for a stock and while no market is shown. */
  onSnapshot(name: string, listener: (snapshot: TradeIdeaSnapshot | undefined) => void): void;
  latest(): TradeIdeaSnapshot | undefined;
  /** Has the journal read these units itself, also those that it doesn't show. */
  wantUnits(keys: () => Iterable<string>): void;
  readArchiveWith(read: ReadIdeaArchive): void;
  /** The journal is about to speak. */
  onAudioFocus(stop: () => void): void;
}

/** Hands each pass of the journal to those who judge trades by it. */
export function wireReview(panel: Panel, journal: Journal): Review {
  const { journalReaders: readers } = panel;
  const listeners: { name: string; listener(snapshot: TradeIdeaSnapshot | undefined): void }[] = [];
  const units: (() => Iterable<string>)[] = [];
  const speakers = readers.takeAudioFocus ? [readers.takeAudioFocus] : [];
  let readArchive: ReadIdeaArchive | undefined;
  let latest: TradeIdeaSnapshot | undefined;
  const snapshotOf = createTradeReview({
    readers,
    readArchive: (...question) => readArchive?.(...question),
    refresh: panel.scheduleRender,
  });
  journal.view('trade ideas', pass => {
    latest = snapshotOf(pass);
    for (const { name, listener } of listeners) guard(name, () => listener(latest));
  });
  readers.ideaUnits = () => units.flatMap(keys => [...keys()]);
  readers.takeAudioFocus = () => {
    for (const stop of speakers) guard('audio focus', stop);
  };
  return {
    onSnapshot: (name, listener) => void listeners.push({ name, listener }),
    latest: () => latest,
    wantUnits: keys => void units.push(keys),
    readArchiveWith: read => void (readArchive = read),
    onAudioFocus: stop => void speakers.push(stop),
  };
}
