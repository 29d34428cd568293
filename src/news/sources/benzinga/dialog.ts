/*
 * Connects the dialog's fields and buttons to the direct stream and to the store that keeps its
 * key. A connection runs from the button through the stream to the store, so a key is saved after
 * it has worked. State flows back through changed, which paints the dialog at once and tells the
 * host a little later. Two guards settle races: operation numbers the connection attempts, and
 * isTouched stops a late restore from undoing what the user did.
 */
import type { ExtensionHost } from '../../../shell/host';
import type { Lookup } from '../../../shell/lookup';
import { paintAttribute, paintDisabled, paintText } from '../../../shell/paint';
import { after } from '../../../shell/worker-clock';
import { leaveBy } from '../subscriptions/relay-watch';
import { createBenzingaKeyStore } from './key';
import { type BenzingaDirectState, type BenzingaStream, createBenzingaDirect } from './stream';

/** Benzinga's direct stream with its dialog. */
export interface BenzingaDirect extends Pick<BenzingaStream, 'read' | 'state'> {
  open(): void;
  /** Settled when the stored key has been taken up. */
  ready: Promise<void>;
}

/**
 * What the host supplies: where keys are stored, and whom to tell.
 */
interface Needs {
  storage: Pick<ExtensionHost['storage'], 'local' | 'session'>;
  /** The stream's state or articles have changed; a burst of messages is told once. */
  onChange(): void;
  /**
   * Handed to the dialog's button that leads to the headlines.
   */
  showNews(): void;
}

const keyHeld = 'Clé disponible · champ masqué';

/** Wires the dialog "Benzinga API directe", and connects again a stream that was left connected. */
export function setupBenzingaDirect(get: Lookup, { storage, onChange, showNews }: Needs): BenzingaDirect {
  const part = (name: string) => get<HTMLInputElement>(`benzinga-direct-${name}`)!;
  const dialog = get<HTMLDialogElement>('benzinga-direct-dialog')!;
  const store = createBenzingaKeyStore(storage);
  // The stream may not call changed before setup has reached isTelling below, which changed reads.
  const stream = createBenzingaDirect(changed);
  let key = '';
  let isTouched = false;
  let operation = 0;
  let isTelling = false;

  const report = (message: string) => paintText(part('status'), message);
  const clearField = (placeholder: string) => Object.assign(part('key'), { value: '', placeholder });
  const notErased = () => report('La clé n’a pas pu être effacée de cet appareil. Réessaie.');

  function changed({ state, message, connected, count, receivedFrames }: BenzingaDirectState): void {
    paintAttribute(dialog, 'data-state', state);
    report(message);
    paintText(part('counts'), `Manchettes ${count} · messages News reçus ${receivedFrames}`);
    paintDisabled(part('show-news'), !connected && !count);
    // The first change starts a 50 ms wait and later ones join it: changes at 0, 10 and 40 ms give
    // one onChange at 50, and one at 60 starts a new wait.
    if (isTelling) return;
    isTelling = true;
    after(50, () => {
      isTelling = false;
      onChange();
    });
  }

  async function connect(): Promise<void> {
    isTouched = true;
    // A disconnect raises operation while this attempt waits; own then differs, and the attempt
    // leaves key, field and button alone.
    const own = ++operation;
    // An empty field means the key already held, as the field is cleared once a connection
    // succeeds.
    const chosen = part('key').value.trim() || key;
    part('connect').disabled = true;
    try {
      await stream.connect({ key: chosen, requestPermission: true });
      if (own !== operation) return;
      key = chosen;
      clearField(keyHeld);
      await store.save(key, part('remember').checked);
    } catch {
      if (own !== operation) return;
      stream.disconnect();
      // Comes after the disconnect, since changed writes to the same status line and could replace
      // this text.
      report('Connexion impossible. Vérifie la clé, les droits et l’autorisation Benzinga.');
    }
    if (own === operation) part('connect').disabled = false;
  }

  function disconnect(): void {
    isTouched = true;
    operation++;
    key = '';
    stream.disconnect();
    clearField('Clé API Benzinga');
    // Done here because an attempt that was overtaken no longer enables the button itself.
    part('connect').disabled = false;
    store.forget().catch(notErased);
  }

  async function restore(): Promise<void> {
    const stored = await store.read();
    // The user may have typed, connected or disconnected during the read; the stored key must not
    // override that.
    if (isTouched || !stored.key) return;
    key = stored.key;
    part('remember').checked = stored.isRemembered;
    clearField(keyHeld);
    // Runs without a click, so it must not ask for a permission.
    if (stored.enabled) await stream.connect({ key, requestPermission: false });
  }

  part('connect').addEventListener('click', connect);
  part('stop').addEventListener('click', disconnect);
  part('key').addEventListener('input', () => {
    isTouched = true;
  });
  part('remember').addEventListener('change', () => {
    // Ticking the box stores nothing by itself; the next connect passes its state to the store.
    if (part('remember').checked) return;
    isTouched = true;
    store.forgetRemembered().catch(notErased);
  });
  leaveBy(get('close-benzinga-direct')!);
  leaveBy(part('show-news'), showNews);
  addEventListener('pagehide', stream.disconnect, { once: true });

  return {
    open: () => void (dialog.open || dialog.showModal()),
    read: stream.read,
    state: stream.state,
    // The stream's state tells of a failure.
    ready: restore().catch(() => {}),
  };
}
