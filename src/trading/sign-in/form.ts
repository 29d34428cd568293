import { $ } from '../../shell/lookup';
import type { StatusTone } from '../../shell/status-tone';
import type { ZirivezLoginStore } from '../login-store';
import type { SavedLogin, ZirivezCredentials } from '../types';

/** The form of the sign-in dialog: its fields, its message line and the switch that remembers the key. */
export function createSignInForm(
  store: Pick<ZirivezLoginStore, 'save'>,
  status: (message: string, tone?: StatusTone) => void,
) {
  const userName = $<HTMLInputElement>('username')!;
  const apiKey = $<HTMLInputElement>('api-key')!;
  const remember = $<HTMLInputElement>('remember-key')!;
  const connect = $<HTMLButtonElement>('connect')!;
  const message = $('zirivez-login-status')!;

  const busy = (active: boolean) => {
    connect.disabled = remember.disabled = active;
  };

  // The key is forgotten at once, but remembered only by the next sign-in that succeeds with it.
  remember.addEventListener('change', async () => {
    if (remember.checked) return;
    busy(true);
    try {
      await store.save({ userName: userName.value.trim() }, { rememberKey: false });
    } catch {
      remember.checked = true;
      status('Impossible de modifier la mémorisation de la clé.', 'warn');
    }
    busy(false);
  });

  return {
    busy,
    keepKey: () => remember.checked,
    clearKey() {
      apiKey.value = '';
    },
    credentials: (): ZirivezCredentials => ({
      userName: userName.value.trim(),
      apiKey: apiKey.value.trim(),
    }),
    /** Fills the form from the remembered sign-in. */
    prefillLogin(login?: SavedLogin) {
      userName.value = login?.userName ?? '';
      apiKey.value = login?.apiKey ?? '';
      remember.checked = login?.rememberKey !== false;
    },
    /** Writes the dialog's message line, and the status line along with it. */
    reportZirivezLogin(text: string, tone: StatusTone = '') {
      message.textContent = text;
      message.hidden = !text;
      message.classList.toggle('warning', tone === 'warn');
      if (text) status(text, tone);
    },
  };
}

/** The sign-in form of a window. */
export type SignInForm = ReturnType<typeof createSignInForm>;
