/*
 * Keeps the trader's publication reminders in storage shared by the windows, and gives each notice
 * once per window. Every change goes through the shared value, whose callback runs tick; tick
 * marks what has fired, gives the notices, and redraws the list, the reminder fields and the
 * banners. The owner must also call tick as time passes, since nothing here sets a timer. Until
 * the saved reminders have been read, `ready` holds back notices and saving. The dialog's form and
 * the fields built by controlOf are two ways into the same store.
 */
import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { tradeDayClock } from '../../shell/formats';
import { guard } from '../../shell/guard';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { paintHidden, paintText } from '../../shell/paint';
import { createSharedValue } from '../../shell/shared-value';
import {
  createReminderControl,
  fillLeadOptions,
  type ReminderControl,
  type ReminderStore,
} from './publication-control';
import {
  activeReminders,
  countdownReminder,
  createNoticeBook,
  type EarningsPublication,
  type EconomicPublication,
  earningsSubject,
  economicSubject,
  hasEnded,
  isPublicationLead,
  type PublicationReminder,
  publicationLeadLabel,
  type ReminderSubject,
  readReminders,
  scheduledTime,
  withFired,
  withoutReminder,
  withReminder,
} from './publication-reminders';

/** The two kinds of publications. */
export type PublicationKind = 'economic' | 'earnings';

/** What the reminders need of the calendars and of the panel. */
export interface PublicationCallbacks {
  /**
   * Read again at each refresh of the choices, so the latest calendar can be returned without
   * telling this code.
   */
  economic(): readonly EconomicPublication[];
  earnings(): readonly EarningsPublication[];
  /** Refreshes the publications of a kind, possibly later. */
  load(kind: PublicationKind): unknown;
  /** Writes a duration in ms. */
  formatDuration(duration: number, roundUp: boolean): string;
  /** False while notices must wait, as in the first moments of a page. */
  canNotify(): boolean;
  /** Gives the notice of a reminder. */
  notify(reminder: PublicationReminder, now: number): void;
}

const publicationTime = (time: number | undefined) => `${tradeDayClock(time)} NY`;

/**
 * An empty text hides the banner. One that is absent from the page is skipped, so the calendars'
 * banners are optional.
 */
function paintBanner(id: string, text: string): void {
  const banner = $(id);
  if (!banner) return;
  paintText(banner, text);
  paintHidden(banner, !text);
}

/** Reminds the trader of economic publications and earnings releases that he chose. */
export function setupPublicationAlerts(area: StorageArea, callbacks: PublicationCallbacks) {
  const dialog = $<HTMLDialogElement>('publication-alert-dialog')!;
  const form = $<HTMLFormElement>('publication-alert-form')!;
  const message = $('publication-alert-message')!;
  const list = $('publication-alert-list')!;
  const earningsDialog = $<HTMLDialogElement>('earnings-reminder-dialog')!;
  // The fields are found by their name in the form, not by id; the cast is unchecked, so a renamed
  // field would fail only when used.
  const field = <Kind extends HTMLElement>(name: string) => form.elements.namedItem(name) as unknown as Kind;
  const category = field<HTMLSelectElement>('category');
  const publication = field<HTMLSelectElement>('event');
  const clock = field<HTMLInputElement>('time');
  const lead = field<HTMLSelectElement>('lead');

  const duration = (ms: number) => callbacks.formatDuration(ms, true);
  // The book belongs to this window, whereas the fired mark is shared. That is how each window
  // gives its own notice for a reminder that another one has already marked.
  const notices = createNoticeBook();
  // Runs for changes from this window and from others. Before `ready` it does nothing, or a change
  // that arrives during loading could give notices before skipFired has been called.
  const reminders = createSharedValue(area, 'publicationAlerts', readReminders, () => ready && tick());
  // Fields handed out to calendar rows and to the earnings dialog, refreshed by tick for as long
  // as they stand on the page.
  const controls = new Set<ReminderControl>();
  let candidates: ReminderSubject[] = [];
  // The choices last drawn, as JSON; undefined forces the next refresh to rebuild the options.
  let drawnCandidates: string | undefined;
  /** The earnings release whose dialog was opened last. */
  let openEarningsId = '';
  // Set once, after the first load has ended, whether it succeeded or not.
  let ready = false;

  // What the reminder fields work with. They go through the same shared value as the form, so both
  // always see the same reminders.
  const store: ReminderStore = {
    isReady: () => ready,
    find: id => reminders.value.find(reminder => reminder.id === id),
    save: reminder => reminders.change(known => withReminder(known, reminder)),
    remove(id) {
      reminders.change(known => withoutReminder(known, id));
      refreshChoices();
    },
    duration,
  };

  /** Gives the notices that are due and brings everything that shows a reminder up to date. */
  function tick(now: number = Date.now()): void {
    // A clock without a valid time would make every comparison below false, so the whole round is
    // skipped.
    if (!Number.isFinite(now)) return;
    if (ready) {
      // Taken before the change below, which re-enters tick: the due notices are then already in
      // the book and the inner round does not give them again. While canNotify is false they stay
      // out of it, but the reminders are still marked as fired.
      const due = callbacks.canNotify() ? notices.due(reminders.value, now) : [];
      // Compared by identity: withFired has to return the very same array when nothing new has
      // fired, or each tick would save and call itself again.
      if (withFired(reminders.value, now) !== reminders.value) {
        // The change itself comes back here, with these notices in the book.
        reminders.change(known => withFired(known, now));
      }
      // Each notice is guarded alone, so one that throws keeps neither the others nor the redraw
      // below from running.
      for (const reminder of due) guard('publication reminder', () => callbacks.notify(reminder, now));
    }
    if (dialog.open) drawList(now);
    // Controls whose row has been redrawn or whose dialog content was replaced are dropped here;
    // deleting from a Set while looping over it is allowed.
    for (const control of controls)
      if (control.element.isConnected) control.update(now);
      else controls.delete(control);
    drawBanners(now);
  }

  // The countdown shows a single reminder, while the warnings join all the active ones with a bar
  // between them.
  function drawBanners(now: number): void {
    const next = countdownReminder(reminders.value, now);
    paintBanner('publication-alert-countdown', next ? `${next.title} · ${duration(next.time - now)}` : '');
    const active = activeReminders(reminders.value, now);
    const warn = (id: string, isMeant: (reminder: PublicationReminder) => boolean) => {
      const texts = active
        .filter(isMeant)
        .map(({ title, time }) => `Rappel · ${title} · Publication prévue à ${publicationTime(time)}`);
      paintBanner(id, texts.join(' | '));
    };
    // The general banner takes every active reminder, the economic calendar those with its prefix,
    // and the earnings dialog only that of the release it was last opened for.
    warn('publication-alert-warning', () => true);
    warn('economic-calendar-reminder', ({ id }) => id.startsWith('economic:'));
    warn('earnings-calendar-reminder', ({ id }) => id === openEarningsId);
  }

  // Rows are keyed by reminder id, so a redraw at each tick keeps the buttons in place, with their
  // focus, even when the order changes.
  function drawList(now: number): void {
    const row = ({ id, title, time, lead: notice }: PublicationReminder) => html`<li>
      <span>${title} · ${publicationTime(time)} · ${publicationLeadLabel(notice)} avant · <output role="timer">${
        time > now ? duration(time - now) : 'Heure prévue passée'
      }</output></span>
      <button type="button" aria-label="Retirer le rappel · ${title}" @click=${() => store.remove(id)}>Retirer</button>
    </li>`;
    render(
      repeat(reminders.value, ({ id }) => id, row),
      list,
    );
  }

  // The earnings are sorted in a copy because the array belongs to the caller; for the economic
  // ones map has already made a new array. Events that give no subject count as time 0 in the sort
  // and are filtered out before hasEnded sees them.
  function findCandidates(now: number): ReminderSubject[] {
    const subjects =
      category.value === 'earnings'
        ? callbacks
            .earnings()
            .toSorted((a, b) => a.time - b.time)
            .map(earningsSubject)
        : callbacks
            .economic()
            .map(economicSubject)
            .sort((a, b) => (a?.time ?? 0) - (b?.time ?? 0));
    return subjects.filter(subject => subject !== undefined).filter(subject => !hasEnded(subject, now));
  }

  /** Offers the publications to come, while the dialog is open. */
  function refreshChoices(now: number = Date.now()): void {
    if (!dialog.open) return;
    candidates = findCandidates(now);
    const signature = JSON.stringify(candidates);
    // Rebuilding the options would close a list that the trader has open, so it happens only when
    // the candidates differ from those drawn.
    if (signature !== drawnCandidates) {
      drawnCandidates = signature;
      const chosen = publication.value;
      const first = candidates.length ? 'Choisir une publication' : 'Aucune publication chargée';
      publication.replaceChildren(
        new Option(first, ''),
        ...candidates.map(({ id, title, time, date, slot }) => {
          const when = time === undefined ? [date, slot].filter(Boolean).join(' · ') : publicationTime(time);
          return new Option(`${title} · ${when}`, id);
        }),
      );
      // New options reset the selection. The earlier choice is restored if it is still offered;
      // otherwise the prompt with its empty value stays selected.
      if (candidates.some(({ id }) => id === chosen)) publication.value = chosen;
    }
    const subject = candidates.find(({ id }) => id === publication.value);
    // A publication known only by its date needs an hour from the trader. For the others the field
    // is hidden and not required, since a hidden required field would block the form.
    const asksTime = Boolean(subject && subject.time === undefined);
    clock.required = asksTime;
    clock.closest('label')!.hidden = !asksTime;
  }

  // Draws what is already known at once and again when loading has ended. Promise.resolve takes
  // both an immediate answer and a promise.
  function loadChoices(): void {
    drawnCandidates = undefined;
    refreshChoices();
    const kind = category.value === 'earnings' ? 'earnings' : 'economic';
    void Promise.resolve(guard('publications', () => callbacks.load(kind))).then(() => refreshChoices());
  }

  function addReminder(): void {
    // Looked up among the drawn candidates; the prompt matches none of them, and the form then
    // does nothing.
    const subject = candidates.find(({ id }) => id === publication.value);
    if (!subject) return;
    const time = scheduledTime(subject, clock.value);
    const notice = Number(lead.value);
    // Checked again at the moment of saving: the dialog may have stood open until the
    // publication's time went by, and the lead arrives as text from its field.
    if (!ready || time === undefined || time <= Date.now() || !isPublicationLead(notice)) {
      message.textContent = 'Choisis une heure future et un délai valide.';
      return;
    }
    store.save({ id: subject.id, title: subject.title, time, lead: notice });
    message.textContent = 'Rappel enregistré.';
  }

  /** The reminder fields of one publication; undefined when it is past and has no reminder. */
  function controlOf(subject: ReminderSubject | undefined, name: string): HTMLElement | undefined {
    // An ended publication still gets its fields while a reminder for it exists, so that the
    // reminder can be removed.
    const now = Date.now();
    if (!subject || (hasEnded(subject, now) && !store.find(subject.id))) return undefined;
    const control = createReminderControl(subject, name, store);
    control.update(now);
    // From here on tick looks after the control, so the caller has to put it on the page before
    // the next tick or it will no longer be updated.
    controls.add(control);
    return control.element;
  }

  /** Opens the reminder of an earnings release; the first line of `details` repeats its title. */
  function openEarnings(event: EarningsPublication, details: string): void {
    const { symbol, name, date } = event;
    $('earnings-reminder-title')!.textContent = `${symbol} · ${name}`;
    // With 'NVDA\nAMC' the first line is cut off and 'AMC' remains; a text of one line leaves the
    // details empty.
    $('earnings-reminder-details')!.textContent = details.split('\n').slice(1).join('\n');
    const control = controlOf(earningsSubject(event), 'Rappel earnings');
    $('earnings-reminder-control')!.replaceChildren(...(control ? [control] : []));
    // Has to be spelled exactly like the id that earningsSubject gives, for instance
    // earnings:NVDA/ and the date, or the dialog's banner would never match its reminder.
    openEarningsId = `earnings:${symbol}/${date}`;
    // First: the clock lets go of fields that stand on no page.
    if (!earningsDialog.open) earningsDialog.showModal();
    // Fills the banner for the release just opened, which earlier ticks did not look for.
    tick();
  }

  fillLeadOptions(lead);
  $('open-publication-alerts')!.addEventListener('click', () => {
    message.textContent = '';
    if (!dialog.open) dialog.showModal();
    tick();
    loadChoices();
  });
  // The reminder dialog does not outlive the calendar's; closing it when it is not open has no
  // effect.
  $('economic-calendar-dialog')?.addEventListener('close', () => dialog.close());
  category.addEventListener('change', loadChoices);
  // An hour typed for one publication must not be saved for the next one chosen.
  publication.addEventListener('change', () => {
    clock.value = '';
    refreshChoices();
  });
  // Stops the browser's own submission, so the dialog stays open and can show the result.
  form.addEventListener('submit', event => {
    event.preventDefault();
    addReminder();
  });

  // A failed load is swallowed, and the window goes on with the value that it holds.
  void reminders
    .load()
    .catch(() => {})
    .then(() => {
      // The order matters: reminders that had fired before this page opened are put aside first,
      // and only then may tick give notices. The others that are due come up in the tick that
      // follows.
      notices.skipFired(reminders.value);
      ready = true;
      tick();
    });

  // The owner calls tick as time passes and refreshChoices when a calendar has new publications;
  // the latter does nothing while the dialog is closed.
  return {
    tick,
    refreshChoices,
    /** The saved reminders, by time. */
    reminders: (): readonly PublicationReminder[] => reminders.value,
    /** The reminder fields for the calendar's row of an economic publication, if it can have a reminder. */
    economicControl: (event: EconomicPublication) => controlOf(economicSubject(event), 'Alerte économique'),
    openEarnings,
  };
}

/** The publication reminders of a window. */
export type PublicationAlerts = ReturnType<typeof setupPublicationAlerts>;
