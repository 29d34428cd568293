import { ibkrRelaySessionKey } from '../../feeds/relays/relay-http';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import { createOptionsChain, type OptionsChain } from './chain';
import { readChain } from './read-chain';
import { optionsSettingsKey, readOptionsSettings } from './settings';

/** What the options analysis needs of its window. */
export interface OptionsNeeds {
  settings: Settings;
  session: StorageArea;
  android: boolean;
  /** Asks for the panel pass. */
  update(): void;
  /** The shown market has a use for the analysis. */
  needed(): boolean;
}

/** Follows the options chain; its dialog is loaded when the trader first opens it. */
export function setupOptionsAnalysis({
  settings,
  session,
  android,
  update,
  needed,
}: OptionsNeeds): OptionsChain {
  const dialog = $<HTMLDialogElement>('options-analysis-dialog')!;
  let draw: (() => void) | undefined;
  const chain = createOptionsChain({
    read: android ? undefined : readChain,
    isOpen: () => dialog.open,
    needed,
    changed() {
      if (dialog.open) draw?.();
      update();
    },
  });
  const choice = createSharedChoice(settings, {
    name: 'options',
    key: optionsSettingsKey,
    parse: readOptionsSettings,
    changed: chosen => chain.restart(chosen),
  });
  session.onChanged.addListener(changes => {
    if (ibkrRelaySessionKey in changes) chain.restart();
  });

  $('chart-open-options-analysis')!.addEventListener('click', async () => {
    const { setupOptionsDialog } = await import('./dialog');
    draw ??= setupOptionsDialog(chain, choice.change);
    draw();
    if (!dialog.open) dialog.showModal();
    void chain.poll();
  });
  if (!android) makeToolDetachable(dialog, ['chart-open-options-analysis']);
  return chain;
}
