/*
 * Gathers alerts into a batch and sends them as text messages once the trader has entered his
 * account and granted access. `add` counts repeats under one key and starts a timer, `flush` turns
 * the batch into lines and messages, and `send` hands these over one at a time. Timer and
 * `sending` flag keep a single run going: what arrives during a send waits in the batch, and the
 * end of that send starts the next timer.
 */
import { $ } from '../../shell/lookup';
import { after } from '../../shell/worker-clock';
import type { DeliveredAlert } from './alert-log';
import { isSmsConfig, type SmsConfig, SmsRefusal, sendSms } from './sms';

const batchDelay = 5000;
const messageLimit = 1500;

/** Puts lines together into messages; a line that is too long for one goes alone. */
function smsMessages(lines: readonly string[]): string[] {
  const messages: string[] = [];
  let message = '';
  for (const line of lines) {
    // The 1 stands for the line break. After 900 characters a line of 599 still fits, at exactly
    // 1500; one of 600 would make 1501 and starts a new message.
    if (message && message.length + line.length + 1 > messageLimit) {
      messages.push(message);
      message = '';
    }
    message += (message && '\n') + line;
  }
  return message ? [...messages, message] : messages;
}

/** What the text messages need. */
export interface SmsDeliveryContext {
  /** The trader still wants this alert. */
  isWanted(alert: DeliveredAlert): boolean;
  /** Writes an alert as one line: contract, scope, name, value and time. */
  describe(alert: DeliveredAlert): string;
  /** Asks the trader for access to Twilio; must be called from his click. */
  requestAccess(): Promise<boolean>;
}

/**
 * Sends alerts as text messages through the trader's own Twilio account, put together every five seconds. What he
 * enters stays in memory until the page closes.
 */
export function createSmsDelivery({ isWanted, describe, requestAccess }: SmsDeliveryContext) {
  const smsOn = $<HTMLInputElement>('signal-sms')!;
  const replayOn = $<HTMLInputElement>('signal-replay-sms')!;
  const test = $<HTMLButtonElement>('sms-test')!;
  const status = $('sms-status')!;
  const fields: Record<keyof SmsConfig, HTMLInputElement> = {
    account: $<HTMLInputElement>('sms-account')!,
    key: $<HTMLInputElement>('sms-key')!,
    secret: $<HTMLInputElement>('sms-secret')!,
    from: $<HTMLInputElement>('sms-from')!,
    to: $<HTMLInputElement>('sms-to')!,
  };

  // Set only after the form was valid and access was granted; until then `isOn` is false and `add`
  // drops every alert.
  let config: SmsConfig | undefined;
  const batch = new Map<string, { alert: DeliveredAlert; count: number }>();
  // Also tells that a timer is running, so later alerts join the batch without putting off its
  // sending.
  let stopTimer: (() => void) | undefined;
  let sending = false;

  const isOn = () => Boolean(config) && smsOn.checked;
  const accepts = ({ replay }: DeliveredAlert) => isOn() && (!replay || replayOn.checked);

  function startTimer(): void {
    if (!isOn() || !batch.size || stopTimer || sending) return;
    stopTimer = after(batchDelay, () => {
      // Cleared first, or `startTimer` would take the finished timer for a running one and never
      // start another.
      stopTimer = undefined;
      void flush();
    });
  }

  function empty(): void {
    stopTimer?.();
    stopTimer = undefined;
    batch.clear();
  }

  function add(alert: DeliveredAlert): void {
    if (!accepts(alert)) return;
    const { replay, contract, scope, name } = alert;
    const key = `${replay ? 'replay' : 'live'}/${contract}/${scope}/${name}`;
    // Keeps the newest alert and counts the rest: three of one key give one line with the last
    // value and "(x3)".
    batch.set(key, { alert, count: (batch.get(key)?.count ?? 0) + 1 });
    startTimer();
  }

  async function flush(): Promise<void> {
    if (!isOn() || !batch.size || sending) return;
    const lines = [...batch.values()]
      .filter(({ alert }) => accepts(alert) && isWanted(alert))
      .map(({ alert, count }) => {
        const prefix = alert.replay ? '[Replay] ' : '';
        return `${prefix}${describe(alert)}${count > 1 ? ` (x${count})` : ''}`;
      });
    // Emptied before the wait, so that alerts added during the send belong to the next batch and
    // aren't lost.
    batch.clear();
    await send(smsMessages(lines));
  }

  /** Sends messages one after another, until the trader switches them off. */
  async function send(messages: readonly string[], stopsWhenOff = true): Promise<void> {
    sending = true;
    for (const message of messages) {
      // Looked at before each message: switching off lets the one under way finish and drops those
      // after it.
      if (!config || (stopsWhenOff && !isOn())) break;
      status.textContent = 'Envoi en cours…';
      try {
        await sendSms(config, message);
        status.textContent = 'SMS accepté par Twilio. Livraison par l’opérateur en attente.';
      } catch (error) {
        // A failure ends neither the loop nor the delivery: the next message is still tried, the
        // failed one isn't repeated.
        status.textContent =
          error instanceof SmsRefusal
            ? error.message
            : 'Envoi incertain ou impossible. Vérifie le journal Twilio.';
      }
    }
    sending = false;
    startTimer();
  }

  async function configure(): Promise<void> {
    const entered = Object.fromEntries(
      Object.entries(fields).map(([name, { value }]) => [name, value.trim()]),
    ) as unknown as SmsConfig;
    if (!isSmsConfig(entered)) {
      status.textContent =
        'Vérifie le compte (AC…), la clé API (SK…), le secret et les deux numéros internationaux (+1…).';
      return;
    }
    let granted: boolean;
    try {
      // Nothing is awaited before this call, so it still runs within the trader's click.
      granted = await requestAccess();
    } catch {
      status.textContent = 'Impossible d’autoriser l’accès à Twilio.';
      return;
    }
    if (!granted) {
      status.textContent = 'Autorise l’accès à Twilio dans Chrome pour utiliser les SMS.';
      return;
    }
    config = entered;
    // Alerts gathered under earlier details aren't sent with the new ones.
    empty();
    fields.secret.value = '';
    smsOn.checked = true;
    // Done here because setting `checked` by script doesn't run the change listener that enables
    // the replay switch.
    smsOn.disabled = replayOn.disabled = test.disabled = false;
    status.textContent = 'SMS activés pour cette page.';
  }

  $('sms-form')!.addEventListener('submit', event => {
    event.preventDefault();
    void configure();
  });
  smsOn.addEventListener('change', () => {
    replayOn.disabled = !smsOn.checked;
    if (!smsOn.checked) empty();
  });
  replayOn.addEventListener('change', () => {
    // A Map allows entries to be deleted while it is being walked through.
    if (!replayOn.checked) for (const [key, { alert }] of batch) if (alert.replay) batch.delete(key);
  });
  test.addEventListener('click', () => {
    // The `false` lets the test go out even with text messages switched off; it still needs
    // accepted details and no send under way.
    if (config && !sending) void send(['Quorvantelis - Test des alertes SMS.'], false);
  });

  return { add };
}
