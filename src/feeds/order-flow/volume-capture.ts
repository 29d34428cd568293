import type { StorageArea } from '../../shell/host';
import { withLock } from '../../shell/locks';
import { isCancelled } from '../../shell/net/failures';
import { errorStatus } from '../history-request';
import type { Contract, FeedKey, FeedState, LiveMarketState, VolumeSnapshot } from '../types';
import { post } from '../zirivez/zirivez-rest';
import { type DomSessionVolume, loadDomVolumeGap } from './dom-session-volume';

const saveDelay = 5000;

/** Where the captured session volume of a contract is stored. */
export function volumeStorageKey(id: string, provider: FeedKey = 'zirivez'): string {
  return `domCapturedVolume:${provider === 'zirivez' ? '' : `${provider}:`}${id}`;
}

/** What the session volume needs from the panel. */
export interface VolumeCaptureContext {
  state: FeedState;
  storage: StorageArea;
  requestPanel(): void;
  /** Ends when the panel is built, or has taken too long: its code comes before a session's seconds. */
  untilBuilt?(): Promise<void> | undefined;
  /** Redraws the order book's ladder when it is open and shows the live market. */
  drawLadder?(): void;
}

/** Keeps the session volume of the live market whole: fills its gaps from the history and saves its trades. */
export function createVolumeCapture(context: VolumeCaptureContext) {
  const isLive = (state: LiveMarketState) => context.state.market === state;

  /** Reads the history of the stretches without captured trades, one run at a time. */
  function backfillDomVolume(state: LiveMarketState): Promise<void> | undefined {
    const { sessionVolume: profile, contract } = state;
    if (state.domVolumeLoading || !profile?.nextGap() || !contract || state.feedProvider !== 'zirivez')
      return;
    if (Date.now() >= (state.domVolumeRetryAt ?? 0)) return fillGaps(state, profile, contract);
  }

  async function fillGaps(state: LiveMarketState, profile: DomSessionVolume, contract: Contract) {
    state.domVolumeLoading = true;
    state.domVolumeFailed = false;
    try {
      await context.untilBuilt?.();
      for (let gap = profile.nextGap(); gap && isLive(state); gap = profile.nextGap()) {
        const bars = await loadDomVolumeGap(gap, request =>
          post(
            '/History/retrieveBars',
            { contractId: contract.id, live: false, ...request },
            context.state.token,
            state.abort.signal,
          ),
        );
        if (!isLive(state)) break;
        profile.finishGap(gap, bars);
        context.drawLadder?.();
      }
    } catch (error) {
      if (isLive(state) && !isCancelled(error)) {
        state.domVolumeFailed = true;
        state.domVolumeRetryAt = Date.now() + (errorStatus(error) === 429 ? 30_000 : 15_000);
      }
    } finally {
      state.domVolumeLoading = false;
      if (isLive(state)) context.requestPanel();
    }
  }

  /** Stores the captured trades, unless another window's capture reaches further. Never fails. */
  async function saveMarketVolume(state: LiveMarketState): Promise<void> {
    const snapshot = state.sessionVolume?.snapshot();
    if (!snapshot || !state.contract?.id) return;
    const key = volumeStorageKey(state.contract.id, state.feedProvider);
    try {
      await withLock(key, async () => {
        const stored = (await context.storage.get(key))[key] as VolumeSnapshot | undefined;
        if (!stored || isFuller(snapshot, stored)) await context.storage.set({ [key]: snapshot });
      });
    } catch {
      // The total in memory stays whole; the next trade asks for another save.
    }
  }

  /** Saves 5 s after the first trade of a burst. */
  function scheduleVolumeSave(state: LiveMarketState): void {
    state.volumeSaveTimer ??= setTimeout(() => {
      state.volumeSaveTimer = undefined;
      void saveMarketVolume(state);
    }, saveDelay);
  }

  return { backfillDomVolume, saveMarketVolume, scheduleVolumeSave };
}

export type VolumeCapture = ReturnType<typeof createVolumeCapture>;

/** Whether a capture may replace the stored one: of a later session, or begun as early and reaching further. */
function isFuller(capture: VolumeSnapshot, stored: VolumeSnapshot): boolean {
  if (stored.sessionStart !== capture.sessionStart) return !(stored.sessionStart > capture.sessionStart);
  return !(stored.firstTrade < capture.firstTrade || stored.lastTrade >= capture.lastTrade);
}
