/*
 * Builds the small form that sets, changes or removes the reminder of one publication, and keeps
 * it in line with what is stored. A change in the form is checked and handed to the store. The
 * stored reminder comes back through `update`, which the caller runs with the current time to
 * refresh fields, locks and timer text. The form holds no copy of the reminder, so the store stays
 * the one source for whether it exists. Nothing is written or removed until the store says it is
 * ready.
 */
import { minuteClock } from '../../shell/formats';
import { paintText } from '../../shell/paint';
import {
  defaultPublicationLead,
  hasEnded,
  isPublicationLead,
  type PublicationReminder,
  publicationLeadLabel,
  publicationLeads,
  type ReminderSubject,
  reminderTimerText,
  scheduledTime,
} from './publication-reminders';

/** Fills a select with the notice times. */
export function fillLeadOptions(select: HTMLSelectElement): void {
  // Replacing the children lets a select be filled again without doubled options.
  select.replaceChildren(
    ...publicationLeads.map(lead => {
      // The flag goes in twice, as the default selection and as the current one, so a form reset
      // also returns to 5 minutes.
      const chosen = lead === defaultPublicationLead;
      return new Option(publicationLeadLabel(lead), String(lead), chosen, chosen);
    }),
  );
}

/** The saved reminders as a control changes them. */
export interface ReminderStore {
  /** The stored reminders have been read. */
  isReady(): boolean;
  find(id: string): PublicationReminder | undefined;
  /**
   * `fired` is left out because a form can't know whether the notice was given; whoever stores the
   * reminder has to work it out.
   */
  save(reminder: Omit<PublicationReminder, 'fired'>): void;
  remove(id: string): void;
  duration(ms: number): string;
}

/** The reminder fields of one publication. */
export interface ReminderControl {
  element: HTMLElement;
  /** Writes the reminder as it is now saved. */
  update(now: number): void;
}

/**
 * Wraps the control in its label, so the text names it and a click on the text reaches it. The
 * control comes back with its own type, so calls can be chained on it.
 */
function field<Kind extends HTMLElement>(
  parent: HTMLElement,
  control: Kind,
  before: string,
  after = '',
): Kind {
  const label = document.createElement('label');
  label.className = 'reminder-field';
  label.append(before, control, after);
  parent.append(label);
  return control;
}

function input(type: string): HTMLInputElement {
  const control = document.createElement('input');
  control.type = type;
  return control;
}

/** Builds the fields by which a reminder for this publication is set, changed and removed on the spot. */
export function createReminderControl(
  subject: ReminderSubject,
  name: string,
  store: ReminderStore,
): ReminderControl {
  const { id, title } = subject;
  const element = document.createElement('div');
  element.className = 'economic-reminder-fields';

  const box = input('checkbox');
  box.setAttribute('aria-label', `Rappel · ${title}`);
  field(element, box, '', name);

  // A clock exists only while the publication's time is unknown; `save` and `update` both have to
  // allow for its absence.
  const clock = subject.time === undefined ? input('time') : undefined;
  if (clock) {
    clock.required = true;
    field(element, clock, 'Heure estimée (New York) ');
    // A custom validity message stays until it is cleared, so without this the field would remain
    // invalid after the trader corrects the time.
    clock.addEventListener('input', () => clock.setCustomValidity(''));
  }

  const countdown = input('number');
  // The bounds match the range that `isPublicationLead` accepts, and `required` gives the browser
  // something to report when the field is empty.
  Object.assign(countdown, { min: '0', max: '1440', step: '0.5', required: true, value: '0' });
  countdown.title = '0 affiche le décompte dès l’activation du rappel.';
  countdown.setAttribute('aria-label', `Décompte à partir de · ${title}`);
  field(element, countdown, 'Décompte à partir de ', ' (min)');

  const lead = document.createElement('select');
  fillLeadOptions(lead);
  lead.setAttribute('aria-label', `Avis avant · ${title}`);
  field(element, lead, 'Avis avant ');

  const timer = document.createElement('output');
  // It changes every second: nobody wants that read aloud.
  timer.setAttribute('role', 'timer');
  element.append(timer);

  /** Saves what the fields say; false when they don't make a reminder. */
  function save(): boolean {
    const notice = Number(lead.value);
    // An empty number field gives NaN, which `isPublicationLead` refuses.
    const shownFrom = countdown.valueAsNumber;
    const time = scheduledTime(subject, clock?.value ?? '');
    if (!isPublicationLead(shownFrom) || !isPublicationLead(notice)) {
      countdown.reportValidity();
      return false;
    }
    // A time equal to now is refused too. Where the subject brings its own time there is no clock
    // to complain on, and the save just fails.
    if (time === undefined || time <= Date.now()) {
      clock?.setCustomValidity('Indique une heure future à New York.');
      clock?.reportValidity();
      return false;
    }
    store.save({ id, title, time, lead: notice, countdown: shownFrom });
    return true;
  }

  // Change events bubble, so one listener serves all the fields. Editing a field while the box is
  // unchecked stores nothing.
  element.addEventListener('change', ({ target }) => {
    if (!store.isReady()) return;
    if (box.checked) {
      // After a failed save the box shows what is stored: a new reminder is unchecked again, while
      // an existing one stays checked with its earlier values.
      if (!save()) box.checked = Boolean(store.find(id));
    } else if (target === box) store.remove(id);
  });

  /** A field keeps what the trader is typing. */
  function show(control: HTMLInputElement | HTMLSelectElement, value: number): void {
    if (control === control.ownerDocument.activeElement || Number(control.value) === value) return;
    // A select can't show a value it has no option for. A stored notice of 20 minutes, for
    // example, isn't among those offered, so it gets an option first.
    if (control instanceof HTMLSelectElement && !publicationLeads.includes(value))
      control.add(new Option(publicationLeadLabel(value), String(value)));
    control.value = String(value);
  }

  return {
    element,
    update(now) {
      const reminder = store.find(id);
      const ended = hasEnded(subject, now);
      box.checked = Boolean(reminder);
      // A reminder for a past publication can still be removed, so its box stays usable while the
      // other fields are locked.
      box.disabled = !store.isReady() || (ended && !reminder);
      for (const control of [clock, countdown, lead])
        if (control) control.disabled = !store.isReady() || ended;
      if (reminder) {
        // Only an empty clock is filled, so a time being entered survives the repeated updates.
        if (clock && !clock.value) clock.value = minuteClock(reminder.time);
        show(countdown, reminder.countdown ?? 0);
        show(lead, reminder.lead);
      }
      const text = reminder ? reminderTimerText(reminder, now, store.duration) : '';
      paintText(timer, text);
      timer.hidden = !text;
    },
  };
}
