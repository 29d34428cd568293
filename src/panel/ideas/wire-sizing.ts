import { sizeAudioTrade } from '../../ideas/accounts/size-call';
import type { JournalPass } from '../../journal/pass/record';
import { setupPositionSizing } from '../../journal/sizing/dialog/dialog';
import { createSizingPolicy } from '../../journal/sizing/dialog/policy';
import { readSizing } from '../../journal/sizing/dialog/snapshot';
import type { SizingSettings } from '../../journal/sizing/types';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';
import type { Ideas } from './ideas';

/** The trader's position sizing. */
export interface Sizing {
  /** The settings in force: the same object until they change. */
  policy(): SizingSettings;
  onChange(listener: () => void): void;
}

/** Connects the sizing settings and their dialog to the journal, and sizes the journal's own call. */
export function wireSizing(panel: Panel, ideas: Ideas): Sizing {
  const { journalReaders: readers } = panel;
  const listeners = [panel.scheduleRender];
  const duration = $<HTMLSelectElement>('market-audio-trade-duration');
  let last: JournalPass | undefined;
  const policy = createSizingPolicy(panel.local, () => {
    for (const listener of listeners) guard('sizing settings', listener);
  });
  const dialog = setupPositionSizing(policy, settings =>
    readSizing(last, settings, readers.archive, duration?.selectedOptions[0]?.text),
  );
  listeners.push(dialog.sync);
  panel.journal?.demand('predictions', () => dialog.open);
  panel.journal?.view('position sizing', pass => {
    last = pass;
    dialog.update();
  });
  readers.sizingPolicy = policy.effective;
  readers.sizeTrade = sizeAudioTrade(ideas.accounts, policy.effective);
  return { policy: policy.effective, onChange: listener => void listeners.push(listener) };
}
