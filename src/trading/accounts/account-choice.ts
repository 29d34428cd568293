import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { paintAttribute, paintHidden } from '../../shell/paint';
import type { ZirivezAccount } from '../types';
import { type AccountKey, type Broker, brokers, zirivezKey } from './account-key';
import type { AccountChange, AccountSource } from './types';

/** Shows the picker and the ticket buttons that apply, and has the dock keep that account's room. */
export function showAccountControls(
  replay: boolean,
  /** A session is open or a relay lists accounts. */
  connected: boolean,
  /** The broker of the chart's account. */
  broker: Broker | undefined,
): void {
  paintHidden($('zirivez-chart-account-field')!, replay || !connected);
  paintHidden($('open-selected-ibkr-ticket')!, replay || broker !== 'ibkr');
  paintHidden($('open-rithmic-order')!, replay || broker !== 'rithmic');
  paintAttribute($('dock-head')!, 'data-account', replay ? 'replay' : (broker ?? ''));
}

/** The accounts of the VevozudU session for the picker. The embedded page trades simulated accounts only. */
export function zirivezSource(accounts: () => ZirivezAccount[], embedded: boolean): AccountSource {
  return {
    broker: 'zirivez',
    label: () => 'VevozudU',
    accounts: () =>
      accounts()
        .filter(({ canTrade, simulated }) => !embedded || (canTrade === true && simulated === true))
        .map(({ id, name }) => ({ key: zirivezKey(id), text: name || `Compte #${id}` })),
  };
}

/**
 * The account that the chart trades on, and its picker. `leave` runs a change of the trader's once he knows what it
 * leaves unwatched.
 */
export function createAccountChoice(leave: (go: () => void) => void) {
  const picker = $<HTMLSelectElement>('zirivez-chart-account')!;
  const sources: AccountSource[] = [];
  const listeners: ((change: AccountChange) => void)[] = [];
  let chosen: AccountKey | undefined;
  /** The account that went with its session, its relay or the last page: its position needs its watch back. */
  let interrupted: AccountKey | undefined;
  let offered = new Set<AccountKey>();
  let drawn = '';

  function choose(key: AccountKey | undefined, byTrader: boolean): void {
    picker.value = key ?? '';
    if (key === chosen) return;
    const before = chosen;
    chosen = key;
    interrupted = !byTrader && !key ? before : undefined;
    for (const listener of listeners) guard('account change', () => listener({ key, before, byTrader }));
  }

  function refresh(): void {
    const groups = sources
      .map(source => ({ label: source.label(), accounts: source.accounts() }))
      .filter(({ accounts }) => accounts.length);
    offered = new Set(groups.flatMap(({ accounts }) => accounts.map(({ key }) => key)));
    // New options would close the list under the trader's pointer.
    const signature = JSON.stringify(groups);
    if (signature !== drawn) {
      drawn = signature;
      picker.replaceChildren(
        new Option('Choisir un compte', ''),
        ...groups.map(({ label, accounts }) =>
          makeElement(
            document,
            'optgroup',
            { label },
            ...accounts.map(({ key, text }) => new Option(text, key)),
          ),
        ),
      );
    }
    const wanted = chosen ?? interrupted;
    choose(wanted && offered.has(wanted) ? wanted : undefined, false);
  }

  picker.addEventListener('change', () => {
    const key = picker.value || undefined;
    // Until the trader has answered, the picker names the account that orders go to.
    picker.value = chosen ?? '';
    leave(() => {
      if (!key || offered.has(key)) choose(key, true);
    });
  });

  return {
    chosen: () => chosen,
    hasAccounts: () => offered.size > 0,
    isOffered: (key: AccountKey) => offered.has(key),
    refresh,
    select(key: AccountKey): void {
      if (offered.has(key)) choose(key, false);
    },
    /** The account that is chosen, or will be once it is offered again. */
    remembered: () => chosen ?? interrupted,
    /** Takes up the account of an earlier page as soon as it is offered. */
    resume(key: AccountKey): void {
      if (chosen) return;
      interrupted = key;
      refresh();
    },
    /** The trader has ended the session himself: the next one starts without an account. */
    forgetInterrupted(): void {
      interrupted = undefined;
    },
    onChange: (listener: (change: AccountChange) => void) => void listeners.push(listener),
    addSource(source: AccountSource): void {
      sources.push(source);
      sources.sort((a, b) => brokers.indexOf(a.broker) - brokers.indexOf(b.broker));
      refresh();
    },
  };
}
