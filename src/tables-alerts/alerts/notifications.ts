import { extremeClock } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { alertTone } from './alert-journal';
import type { DeliveredAlert } from './alert-log';
import { createSmsDelivery } from './sms-delivery';
import { createTone } from './tone';

const flashTime = 4500;

const frenchNames: Record<string, string | undefined> = {
  'Nouveau high': 'Nouveau haut',
  'Nouveau low': 'Nouveau bas',
  'Open ↑': 'Open franchi à la hausse',
  'Open ↓': 'Open franchi à la baisse',
};

/** The trader's choice that an alert belongs to. */
function deliveredType({ type, name }: Pick<DeliveredAlert, 'type' | 'name'>): string {
  return type ?? (name.startsWith('RSI · ') ? 'RSI' : name);
}

/** What the delivery of alerts needs of the window. */
export interface NotificationHost {
  /** Asks the trader for access to Twilio; called from his click. */
  requestSmsAccess(): Promise<boolean>;
  /** An order waits for its confirmation in full screen. The browser allows none under anything that covers it. */
  isReviewing(): boolean;
  /** Shows a notification of the Android system; absent on other hosts. */
  notifyMarket?(title: string, text: string, sound: boolean): void;
}

/**
 * Leaves an alert the room between the last tab and the buttons at the row's end. Anchors in its style would follow that
 * room by themselves, but then the browser takes twice as long for each frame.
 */
function placeBetweenTabsAndButtons(flash: HTMLElement): void {
  const tabs = [...($('drawer-tabs')?.querySelectorAll('button') ?? [])];
  const start = Math.max(0, ...tabs.map(tab => tab.getBoundingClientRect().right));
  const { width = 0, left = 0 } = $('drawer-size')?.getBoundingClientRect() ?? {};
  flash.style.setProperty('--room-start', `${start}px`);
  flash.style.setProperty('--room-end', `${width && innerWidth - left}px`);
}

/** Delivers alerts: on the page, by a tone or an Android notification, and by text message. */
export function setupNotifications(
  isEnabled: (scope: string, type: string, replay: boolean) => boolean,
  host: NotificationHost,
) {
  const flash = $('signal-flash')!;
  const visual = $<HTMLInputElement>('signal-visual')!;
  const android = $<HTMLInputElement>('signal-android')!;
  const playTone = createTone($<HTMLInputElement>('signal-sound')!, $('sound-status')!);
  let flashTimer: ReturnType<typeof setTimeout> | undefined;
  let isRaised = false;

  const isWanted = (alert: DeliveredAlert) =>
    isEnabled(alert.scope, deliveredType(alert), Boolean(alert.replay));
  const label = ({ name }: DeliveredAlert) => frenchNames[name] ?? name;

  const sms = createSmsDelivery({
    isWanted,
    describe(alert) {
      const { contract, scope, value, time } = alert;
      return `${contract} ${scope}: ${label(alert)} ${value} ${extremeClock(time)} NY`;
    },
    requestAccess: host.requestSmsAccess,
  });

  function clearFlash(): void {
    clearTimeout(flashTimer);
    flash.hidden = true;
    flash.hidePopover();
  }

  /**
   * Shown anew, it stands above a chart that has filled the screen and above a dialog that was opened meanwhile. That
   * makes the browser work out the page's styles: once is enough for all the alerts of a batch of trades.
   */
  function raiseFlash(): void {
    if (isRaised && !flash.hidden) return;
    flash.hidden = false;
    flash.hidePopover();
    placeBetweenTabsAndButtons(flash);
    flash.showPopover();
    isRaised = true;
    queueMicrotask(() => {
      isRaised = false;
    });
  }

  function showFlash(alert: DeliveredAlert): void {
    const { contract, scope, value, time, replay } = alert;
    flash.dataset.tone = alertTone(alert);
    flash.textContent =
      (replay ? 'Replay · ' : '') + [contract, scope, label(alert), value, extremeClock(time)].join(' · ');
    raiseFlash();
    clearTimeout(flashTimer);
    flashTimer = setTimeout(clearFlash, flashTime);
  }

  /** Delivers one alert if the trader wants it, and tells so; without `showLocally` only text messages go out. */
  function notify(alert: DeliveredAlert, { showLocally = true } = {}): boolean {
    if (!isWanted(alert)) return false;
    if (showLocally) {
      if (visual.checked && !host.isReviewing()) showFlash(alert);
      const { contract, scope, value, time, replay } = alert;
      if (host.notifyMarket && android.checked)
        host.notifyMarket(
          `${replay ? 'Replay · ' : ''}${contract} · ${scope}`,
          `${label(alert)} · ${value} · ${extremeClock(time)} NY`,
          false,
        );
      else playTone();
    }
    sms.add(alert);
    return true;
  }

  visual.addEventListener('change', () => {
    if (!visual.checked) clearFlash();
  });

  return { notify, clearFlash };
}
