import { endpoints, originPatterns } from '../../../shell/endpoints';
import { $ } from '../../../shell/lookup';
import { askFor } from '../../../shell/net/permission';
import { paintText } from '../../../shell/paint';
import type { MacroLoadRequest, MacroLoads } from '../series/macro-loads';
import type { FxMacroKey } from './key';

/** What the dialog changes. */
export interface KeyDialogParts {
  key: FxMacroKey;
  loads: MacroLoads;
  /** The key is another one, or gone. */
  onKeyChange(): void;
  drawReceived(): void;
}

/** The window in which the trader gives his FXMacroData key. */
export interface KeyDialog {
  open(): void;
  /** A remembered key was found. */
  showRemembered(): void;
  /** Loads with the question for the permission and the key that was typed. */
  loadByClick(request: MacroLoadRequest): Promise<void>;
  /** Lists the newest values, while the trader looks at them. */
  showReceived(): void;
  /** Says how the loads of the macro series go. */
  showLoad(message: string): void;
  /** Says how the live connection stands. */
  showStream(message: string): void;
}

/** Connects the controls of the dialog. */
export function setupKeyDialog({ key, loads, onKeyChange, drawReceived }: KeyDialogParts): KeyDialog {
  const dialog = $<HTMLDialogElement>('fxmacrodata-api-dialog')!;
  const field = $<HTMLInputElement>('market-fxmacro-key')!;
  const remember = $<HTMLInputElement>('market-fxmacro-remember')!;
  const received = $<HTMLDetailsElement>('market-fxmacro-received')!;
  const status = $('market-fxmacro-status')!;
  const stream = $('market-fxmacro-stream-status')!;
  const site = $<HTMLAnchorElement>('market-fxmacro-source')!;
  site.href = endpoints.fxMacroData.url;

  const say = (message: string) => paintText(status, message);

  async function loadByClick(request: MacroLoadRequest): Promise<void> {
    const typed = field.value;
    if (typed) key.edited();
    let remembered = true;
    const { skipped } = await loads.load({
      ...request,
      // Asked at once: the browser only asks the trader while his click is handled.
      permission: askFor({ origins: originPatterns('fxMacroData') }, 'allowed'),
      async takeKey() {
        remembered = await key.take(typed, remember.checked);
        if (field.value === typed) field.value = '';
        field.placeholder = (await key.read()) ? 'Clé disponible' : '';
        onKeyChange();
      },
    });
    if (!remembered && !skipped) say(`Impossible de modifier la mémorisation. ${status.textContent}`);
  }

  $('market-fxmacro-access')!.addEventListener('submit', event => {
    event.preventDefault();
    void loadByClick({ force: true });
  });

  const showReceived = () => void (dialog.open && received.open && drawReceived());
  received.addEventListener('toggle', showReceived);

  $('market-fxmacro-forget')!.addEventListener('click', async () => {
    loads.stop();
    field.value = '';
    field.placeholder = '';
    remember.checked = false;
    const forgotten = key.forget().then(
      () => 'Clé effacée. Les prochaines requêtes utiliseront l’accès gratuit USD.',
      () => 'Impossible d’effacer la clé mémorisée.',
    );
    onKeyChange();
    say(await forgotten);
  });

  remember.addEventListener('change', async () => {
    key.edited();
    if (remember.checked) return;
    await key.forgetRemembered().catch(() => say('Impossible de modifier la mémorisation.'));
  });
  field.addEventListener('input', () => key.edited());

  return {
    open() {
      if (!dialog.open) dialog.showModal();
      field.focus();
      showReceived();
    },
    showRemembered() {
      field.placeholder = 'Clé mémorisée';
      remember.checked = true;
    },
    loadByClick,
    showReceived,
    showLoad: say,
    showStream: message => paintText(stream, message),
  };
}
