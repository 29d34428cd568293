/*
 * Runs the modal dialog that reads, edits and stores one account's risk settings and starts its
 * two guards. Each opening makes a new Visit, and work that finishes later compares its own Visit
 * with the one on screen, so a late result can't appear under another account's name. On the way
 * in, openRiskSettings shows defaults until the stored profile can fill the fields. On the way
 * out, a button passes through actingVisit, which decides whether it may act, to store, which
 * repaints the guards before and after the write.
 */
import { calendarDay } from '../../../market-time/time/clock';
import { changedMeanwhile, createDraft } from '../../../shell/draft';
import { replayBalanceUSD } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import { formatRiskDuration } from '../../../tables-alerts/timers/duration';
import type { RiskBrokers } from '../brokers';
import { accountRiskReference, defaultRisk } from '../limits/limits';
import { riskPauseExpiry } from '../limits/periods';
import { type RiskProfiles, replayProfile } from '../limits/profiles';
import type { GroupRiskScope, RiskBroker, RiskConfig, RiskGuards } from '../types';
import { type BiasTableNeeds, createRiskFields } from './fields';
import { checkTypedRisk } from './typed-config';

/** When the guard would end that the trader has chosen. */
function chosenGuardEnd(field: keyof RiskGuards, now: number): number | undefined {
  // The value '7' locks for seven calendar days, anything else for one.
  if (field === 'settingsUntil')
    return now + ($<HTMLSelectElement>('risk-settings-length')!.value === '7' ? 7 : 1) * calendarDay;
  const { value } = $<HTMLSelectElement>('risk-pause-length')!;
  return riskPauseExpiry(value === 'session' ? value : Number(value), now);
}

/** What the dialog works with. */
export interface RiskDialogNeeds extends BiasTableNeeds {
  profiles: RiskProfiles;
  brokers: RiskBrokers;
  opened(): void;
  guardStarted(account: string, field: keyof RiskGuards): void;
}

/** One opening of the dialog. Whatever waited compares it with the present one before it writes the page. */
interface Visit {
  account: string;
  broker: RiskBroker;
  group?: GroupRiskScope;
  /** The balance that was read for this opening. */
  openingBalance?: number;
  /** The fields hold the profile. */
  loaded: boolean;
  /**
   * True while store runs a write; actingVisit then turns buttons away.
   */
  saving: boolean;
}

const accountChanged = 'Le compte a changé. Rouvre la gestion du risque.';
const saveFailed = 'Impossible d’enregistrer les réglages de risque.';
const disable = (id: string, disabled: boolean) => $(id)!.toggleAttribute('disabled', disabled);
/**
 * An Error with an empty message, or a thrown value that is no Error, gets the general text.
 */
const failureText = (error: unknown) => (error instanceof Error && error.message) || saveFailed;

function scopeLine({ account, broker }: Visit, brokers: RiskBrokers): string {
  if (broker.kind === 'replay')
    return `Replay · solde de départ ${replayBalanceUSD(broker.balance(account))}`;
  return brokers.label(account).replace(/^IBKR · /, 'Interactive Brokers · ');
}

/** The dialog in which the trader sets an account's limits, its pause and the lock on its settings. */
export function setupRiskDialog(needs: RiskDialogNeeds) {
  const { profiles, brokers } = needs;
  const dialog = $<HTMLDialogElement>('risk-dialog')!;
  const reset = $<HTMLDialogElement>('risk-reset-dialog')!;
  const fields = createRiskFields(needs);
  const draft = createDraft<RiskConfig>({
    read: fields.read,
    // loadRiskFields sets every field, so the parts are laid over what the fields hold now; alone
    // they would reset the rest.
    fill: parts => fields.loadRiskFields({ ...fields.read(), ...parts }),
  });
  // Stays set after the dialog closes, so read it through shown, which also asks whether the
  // dialog is open.
  let latest: Visit | undefined;

  const shown = () => (dialog.open ? latest : undefined);
  const say = (visit: Visit, text: string, id = 'risk-message') =>
    visit === shown() && paintText($(id)!, text);
  // Without a lock this compares undefined with a number, which is false, so the settings count as
  // unlocked.
  const isVisitLocked = ({ account }: Visit) => profiles.profile(account).guards.settingsUntil! > Date.now();
  // The broker's present balance wins, even when it is 0; the one read at opening only stands in
  // for a missing one.
  const balanceOf = ({ account, broker, openingBalance }: Visit) => broker.balance(account) ?? openingBalance;

  /** Fills the dialog anew: whatever was typed is gone. */
  function show(config: RiskConfig): void {
    fields.loadRiskFields(config);
    draft.open(config);
  }

  function riskScopeCurrent({ account, group }: Visit): boolean {
    const current = brokers.currentRiskAccount();
    // A group isn't tied to one current account: it holds as long as it calls itself current and
    // the replay isn't chosen.
    return group ? current !== replayProfile && group.isCurrent() : current === account;
  }

  /** The opening on which a button may act now. */
  function actingVisit(messageId?: string): Visit | undefined {
    const visit = shown();
    // Silent while the profile loads or a write runs; only a changed account gets a message.
    if (!visit?.loaded || visit.saving) return undefined;
    if (riskScopeCurrent(visit)) return visit;
    say(visit, accountChanged, messageId);
    return undefined;
  }

  /** Says how long the guards still hold, and disables what they, or work under way, forbid. */
  function renderRiskGuards(): void {
    const visit = shown();
    if (!visit) return;
    const { ready, damaged, guards, config } = profiles.profile(visit.account);
    const { pauseUntil = 0, settingsUntil = 0 } = guards;
    const now = Date.now();
    // A guard that ends exactly now is over, and a missing one counts as 0, long past.
    const [isPaused, isLocked] = [pauseUntil > now, settingsUntil > now];
    // A damaged profile still opens the fields, so that the trader can type the settings again.
    const isReady = (ready || damaged) && visit.loaded;
    // Before loading, the fields hold defaultRisk and not the profile, so the draft has nothing to
    // follow yet.
    if (isReady && !visit.saving) draft.follow(config);
    disable('risk-settings-fields', !isReady || isLocked);
    for (const id of ['risk-save', 'risk-reset-checks', 'risk-start-settings-lock'])
      disable(id, !isReady || isLocked || visit.saving);
    // The settings lock plays no part here: a pause can be started while the settings are locked.
    disable('risk-start-pause', !isReady || isPaused || visit.saving);
    const left = (until: number) => formatRiskDuration(until - now, true);
    paintText($('risk-pause-status')!, isPaused ? `Pause active · ${left(pauseUntil)}` : '');
    paintText($('risk-settings-status')!, isLocked ? `Réglages verrouillés · ${left(settingsUntil)}` : '');
    const reference = accountRiskReference(config, balanceOf(visit));
    paintText($('risk-reference')!, reference ? replayBalanceUSD(reference) : 'Solde indisponible');
  }

  async function openRiskSettings(group?: GroupRiskScope): Promise<void> {
    const account = group ? String(group.account) : brokers.currentRiskAccount();
    const broker = account === undefined ? undefined : brokers.of(account);
    if (account === undefined || !broker || dialog.open) return;
    const visit: Visit = { account, broker, group, loaded: false, saving: false };
    latest = visit;
    paintText($('risk-scope')!, scopeLine(visit, brokers));
    fields.showFor(broker.kind);
    // Never the figures of the account before under this one's name.
    show(defaultRisk);
    // Must come before the messages below, because say writes nothing while the dialog is closed.
    dialog.showModal();
    say(visit, 'Lecture des réglages…');
    say(visit, '', 'risk-guard-message');
    renderRiskGuards();
    needs.opened();

    // A failed balance read becomes undefined, so it can't keep the profile from being shown.
    const balance = broker.loadBalance?.(account, group !== undefined).catch(() => undefined);
    [visit.openingBalance] = await Promise.all([balance, profiles.load(account)]);
    // The dialog may have been closed, or closed and opened again, during the wait; this result
    // then belongs to nobody.
    if (visit !== shown()) return;
    if (!riskScopeCurrent(visit)) return dialog.close();
    const { ready, damaged, config } = profiles.profile(account);
    if (ready) show(config);
    visit.loaded = ready || damaged;
    const missing = 'Impossible de lire les réglages de risque.';
    say(visit, ready ? '' : damaged ? `${missing} Saisis-les et enregistre-les de nouveau.` : missing);
    renderRiskGuards();
  }

  /** Runs one write at a time, and shows why it failed. */
  async function store(visit: Visit, messageId: string, write: () => Promise<void>): Promise<void> {
    // Set before the repaint, which disables the buttons because of it; the catch below makes sure
    // that it is cleared after a failed write too.
    visit.saving = true;
    say(visit, '', messageId);
    renderRiskGuards();
    await write().catch(error => say(visit, failureText(error), messageId));
    visit.saving = false;
    renderRiskGuards();
  }

  function startGuard(field: keyof RiskGuards): void {
    const visit = actingVisit('risk-guard-message');
    const until = chosenGuardEnd(field, Date.now());
    if (!visit || !until) return;
    const { account, broker } = visit;
    // Only a pause hands the lock a check by the broker.
    const verify = field === 'pauseUntil' ? () => broker.verifyPause(account) : undefined;
    void store(visit, 'risk-guard-message', async () => {
      await profiles.lock(account, field, until, verify);
      // Once locked, the fields can't be saved, so typed changes give way to the stored settings.
      // A pause leaves them alone.
      if (field === 'settingsUntil' && visit === shown()) show(profiles.profile(account).config);
      needs.guardStarted(account, field);
    });
  }

  function save(): void {
    const visit = actingVisit();
    // The disabled button only reflects the last repaint, so the lock is compared with the clock
    // again.
    if (!visit || isVisitLocked(visit)) return;
    const { account, broker } = visit;
    const stored = profiles.profile(account).config;
    draft.follow(stored);
    // Without changes to apply from the draft, nothing is written and the trader reads why.
    if (!draft.changes(stored)) {
      say(visit, changedMeanwhile);
      return;
    }
    const checked = checkTypedRisk(fields.read(), { kind: broker.kind, stored, balance: balanceOf(visit) });
    if (!checked.config) {
      say(visit, checked.problem);
      if (checked.limit) $(`risk-${checked.limit}`)!.focus();
      return;
    }
    void store(visit, 'risk-message', async () => {
      await profiles.save(account, checked.config);
      if (visit === shown()) dialog.close();
      // Gets the settings from before the write and those that the profile holds after it; a
      // failed write never comes this far.
      broker.saved(account, stored, profiles.profile(account).config);
    });
  }

  $('risk-start-pause')!.addEventListener('click', () => startGuard('pauseUntil'));
  $('risk-start-settings-lock')!.addEventListener('click', () => startGuard('settingsUntil'));
  $('risk-form')!.addEventListener('submit', event => {
    event.preventDefault();
    save();
  });
  $('risk-reset-checks')!.addEventListener('click', () => {
    // A dialog keeps its last returnValue, and Escape doesn't replace it, so an old 'confirm'
    // would count again.
    reset.returnValue = '';
    reset.showModal();
  });
  reset.addEventListener('close', () => {
    const visit = reset.returnValue === 'confirm' ? actingVisit() : undefined;
    if (!visit || isVisitLocked(visit)) return;
    // Changes the fields only; the profile stays as it is until the trader saves.
    fields.untickAll();
    say(visit, 'Cases décochées · Clique sur Enregistrer pour appliquer.');
  });
  // The question can't outlive the dialog it belongs to, and 'cancel' keeps its close listener
  // from unticking anything.
  dialog.addEventListener('close', () => reset.close('cancel'));

  return { openRiskSettings, renderRiskGuards, account: () => shown()?.account };
}

/** The risk dialog of a page. */
export type RiskDialog = ReturnType<typeof setupRiskDialog>;
