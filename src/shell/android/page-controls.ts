/*
 * Fits the page to the Android app: it marks the body, reveals the controls meant for Android and
 * closes the WSH ones. Ticking the notification box asks the bridge for permission, and the answer
 * comes in through a function on the global object, which writes the status and unticks the box on
 * a refusal.
 */
import type { AndroidBridge } from './bridge';

const calendarNeedsRelay =
  'WSH / IBKR indisponible sur Android : relais ordinateur requis. Alpha Vantage et imports restent disponibles.';

/** Shows the controls that only Android has and closes those that need the trader's computer. */
export function setupPageControls(bridge: AndroidBridge): void {
  const find = (id: string) => document.getElementById(id);
  const write = (id: string, text: string) => {
    const element = find(id);
    if (element) element.textContent = text;
  };
  const show = (id: string) => {
    const element = find(id);
    if (element) element.hidden = false;
  };

  document.body.classList.add('android-app');
  show('android-platform-note');

  const notify = find('signal-android') as HTMLInputElement | null;
  // Setting `checked` from code fires no change event, so a refusal that unticks the box doesn't
  // start another request.
  function androidNotificationPermission(granted: boolean): void {
    if (!granted && notify) notify.checked = false;
    write(
      'android-notification-status',
      granted
        ? 'Notifications Android autorisées.'
        : 'Autorise les notifications dans les paramètres Android.',
    );
  }
  Object.assign(globalThis, { androidNotificationPermission });
  function askPermission(): void {
    try {
      bridge.requestNotifications?.();
    } catch {
      // No answer will come, and a ticked box would promise notifications.
      androidNotificationPermission(false);
    }
  }
  notify?.addEventListener('change', () => {
    if (notify.checked) askPermission();
  });
  find('android-test')?.addEventListener('click', () => {
    // With the box unticked, this press just ticks it and asks for permission; the test
    // notification needs a further press. The change listener stays silent here, hence the direct
    // call.
    if (notify && !notify.checked) {
      notify.checked = true;
      askPermission();
    } else bridge.notifyMarket?.('Quorvantelis', 'Notification sonore de test.', true);
  });
  show('android-notification-settings');

  for (const id of ['wsh-connect', 'wsh-enabled']) {
    const control = find(id) as HTMLInputElement | HTMLButtonElement | null;
    if (!control) continue;
    control.disabled = true;
    control.title = 'WSH nécessite le relais IBKR sur ordinateur.';
    // A button has no `checked`. A box is cleared too, as the trader can't untick it once it is
    // disabled.
    if (control instanceof HTMLInputElement) control.checked = false;
  }
  write('wsh-status', calendarNeedsRelay);
  write('calendar-wsh-status', calendarNeedsRelay);
}
