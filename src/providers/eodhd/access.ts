import { originPatterns } from '../../shell/endpoints';
import { host } from '../../shell/host';
import { askFor, isAllowed } from '../../shell/net/permission';
import { createSavedCredentials, zurAzirCredentialsKey } from '../api-data/saved-credentials';

const site = () => ({ origins: originPatterns('eodhd') });

/** The key that the trader saved in API Data; nothing when there is none or it can't be read. */
export function eodhdCredential(): Promise<string | undefined> {
  return createSavedCredentials(host().storage.local)
    .read()
    .then(
      ({ eodhd }) => eodhd?.apiKey,
      () => undefined,
    );
}

/** Whether a text can be sent as a key. */
export const isUsableKey = (key: string | undefined): key is string =>
  typeof key === 'string' && key.trim() !== '' && key.length <= 4096 && !/\p{Cc}/u.test(key);

/** Whether the browser lets the workstation reach EODHD. */
export const isEodhdAllowed = (): Promise<boolean> => isAllowed(site(), 'allowed').catch(() => false);

/** Asks the trader to let the workstation reach EODHD; only a click may lead here. */
export const askForEodhd = (): Promise<boolean> => askFor(site(), 'allowed').catch(() => false);

/** Tells when any window saves or erases the EODHD key; other providers' keys don't count. */
export function onEodhdKeyChange(listener: () => void): void {
  const entry = (index: unknown) => JSON.stringify((index as { eodhd?: unknown } | undefined)?.eodhd);
  host().storage.local.onChanged.addListener(({ [zurAzirCredentialsKey]: change }) => {
    if (change && entry(change.oldValue) !== entry(change.newValue)) listener();
  });
}
