import type { ReplayData } from '../../replay/data/types';
import type { FollowedReplay, ReplayDialog } from '../../replay/dialog/dialog';
import { createLoads, type Loads } from '../../replay/dialog/loads';
import type { ReplayRequest, ReplaySource } from '../../replay/dialog/types';
import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import type { Panel } from '../panel';

/** The loading of replays as the other features of a window reach it. */
export interface ReplayLoading {
  loads: Loads;
  /** Offers one more source in the dialog; to be called while the panel is built. */
  addSource(source: ReplaySource): void;
  /** Runs something each time the dialog has started a replay. */
  onLoaded(listener: (data: ReplayData, request: ReplayRequest) => void): void;
  /** Sets the dialog's fields to a broker's replay that changed its instrument. */
  follow(source: string, replay: FollowedReplay): void;
}

declare module '../panel' {
  interface Panel {
    replayLoading?: ReplayLoading;
  }
}

/** Connects the replay dialog, whose code is loaded when it is first opened. */
export function wireReplayDialog(panel: Panel): void {
  const { replay } = panel;
  if (!replay) return;
  const element = $<HTMLDialogElement>('replay-dialog')!;
  const loads = createLoads();
  const brokers: ReplaySource[] = [];
  const listeners: Parameters<ReplayLoading['onLoaded']>[0][] = [];
  let made: Promise<ReplayDialog> | undefined;

  async function make(): Promise<ReplayDialog> {
    const { setupReplayDialog } = await import('../../replay/dialog/dialog');
    return setupReplayDialog({
      connection: () => ({
        contract: panel.market?.contract,
        token: panel.token,
        provider: panel.selectedChartFeed,
        lastTime: (panel.market?.last ?? panel.market?.historyQuote)?.time,
      }),
      brokers,
      loads,
      mayStart: () => replay!.mayStart(),
      shown: () => replay!.status()?.data,
      play(data, request) {
        replay!.play(data, request.frame);
        for (const listener of listeners) listener(data, request);
      },
    });
  }

  function withDialog(use: (dialog: ReplayDialog) => void): void {
    made ??= make();
    void made.then(use);
  }

  const openers: Record<string, (dialog: ReplayDialog) => void> = {
    'chart-open-replay': dialog => dialog.open(),
    'open-local-replay': dialog => dialog.open(true),
    'replay-next-expiry': dialog => dialog.openNextExpiry(),
  };
  for (const [id, open] of Object.entries(openers))
    $(id)!.addEventListener('click', () => {
      replay.pause();
      withDialog(open);
    });
  if (!panel.mode.android) makeToolDetachable(element, Object.keys(openers));
  const unit = $<HTMLSelectElement>('chart-frame')!;
  unit.addEventListener('change', () => {
    const key = unit.value;
    if (panel.replayMarket) void made?.then(dialog => dialog.followUnit(key));
  });
  replay.onLeave(() => {
    loads.abort();
    element.close();
  });

  panel.replayLoading = {
    loads,
    addSource: source => void brokers.push(source),
    onLoaded: listener => void listeners.push(listener),
    follow: (source, shown) => withDialog(dialog => dialog.follow(source, shown)),
  };
}
