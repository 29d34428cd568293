import { androidBridge } from '../shell/android/bridge';
import { createPauseWatch, describePauses, type Pause } from '../shell/android/pauses';
import { $ } from '../shell/lookup';
import type { Panel } from './panel';

/** Alerts that are to reach the trader while he doesn't look at the app. */
const remoteAlerts = ['signal-android', 'signal-sms'];

/** On Android, tells the trader when his alerts may not be watched, and when they were not, also because the app was closed. */
export function wireAndroid(panel: Panel): void {
  if (!panel.mode.android) return;
  const notice = $('android-pause')!;
  const pauses: Pause[] = [];
  const openedAt = Date.now();
  const findPause = createPauseWatch(openedAt);

  function tell(pause: Pause): void {
    pauses.push(pause);
    $('android-pause-text')!.textContent = describePauses(pauses);
    notice.hidden = false;
  }

  function look(): void {
    const pause = findPause(Date.now());
    if (!pause) return;
    tell(pause);
    // What is on screen is from before the pause; the status line must say so at once.
    panel.renderNow();
  }
  panel.ticks.add(1000, 5, 'pauses', look);
  void panel.restart?.previous.then(before => {
    const pause = before?.at ? createPauseWatch(before.at)(openedAt) : undefined;
    if (pause) tell({ ...pause, isClosed: true });
  });

  $('android-pause-read')!.addEventListener('click', () => {
    pauses.length = 0;
    notice.hidden = true;
  });

  document.addEventListener('visibilitychange', () => {
    if (!document.hidden) return look();
    // The last moment at which the app can say anything: Android may put it to sleep without notice.
    if (remoteAlerts.some(id => $<HTMLInputElement>(id)?.checked))
      androidBridge()?.notifyMarket?.(
        'Quorvantelis',
        'En arrière-plan, Android peut arrêter la surveillance. Garde l’application ouverte pour recevoir tes alertes.',
        false,
      );
  });
}
