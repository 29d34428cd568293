/*
 * Runs the publication reminders on their real markup, with storage in memory and calendars given
 * by each test. Calling openWindow several times puts several windows on one document and one
 * storage area, so a change made in one reaches the others only through that area. The cases
 * follow a reminder from form to storage to notice, hold a notice back until the market is there,
 * and work the fields of an earnings release. Loading and saving are asynchronous, hence the waits
 * before each check that depends on them.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { StorageArea } from '../../shell/host';
import { offerPackedDialogs } from '../../shell/layout/packed-dialogs';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import markup from './dom.html?raw';
import { setupPublicationAlerts } from './publication-alerts';
import type { PublicationReminder } from './publication-reminders';

/** As the page's build packs them. */
const packDialogs = (page: string) =>
  page.replace(/<dialog[\s\S]*?<\/dialog>/g, '<script type="text/html" data-dialog>$&</script>');

/**
 * Replaced before every test, so no reminder is carried over from one case to the next.
 */
let area: StorageArea;

// The template tags are stripped so that their content becomes part of the page; the dialogs are
// packed and offered before any window looks them up.
beforeEach(() => {
  document.body.innerHTML = packDialogs(markup.replaceAll(/<\/?template[^>]*>/g, ''));
  offerPackedDialogs(document);
  area = createMemoryArea();
});

/**
 * Reads the area itself rather than a window's copy, which shows what has really been saved.
 */
const stored = async () =>
  ((await area.get('publicationAlerts')).publicationAlerts ?? []) as PublicationReminder[];

/**
 * Refreshing fails as if offline, so the choices can come only from the publications passed in.
 */
function openWindow(economic: object[] = [], canNotify = () => true) {
  const notify = vi.fn();
  const alerts = setupPublicationAlerts(area, {
    economic: () => economic as never,
    earnings: () => [],
    load: () => Promise.reject(new Error('offline')),
    formatDuration: ms => `${ms / 1000} s`,
    canNotify,
    notify,
  });
  return { notify, ...alerts };
}

test('a reminder set in one window is known to all, and each gives its notice once', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // Three minutes ahead is already inside the five-minute notice, so the reminder is due as soon
  // as it is saved.
  const time = Date.now() + 3 * minute;
  const publications = [
    { title: 'NFP', currency: 'USD', time, impact: 'High' },
    { title: 'Férié', currency: 'USD', time, impact: 'Non-Economic' },
    { title: 'CPI', currency: 'USD', time: time - 10 * minute, impact: 'High' },
  ];
  // This window knows no publications at all; whatever it notifies it has learned from storage.
  const other = openWindow();
  const main = openWindow(publications);
  // The box stays disabled until the saved reminders have been read, and the form refuses to save
  // before that.
  await vi.waitFor(() =>
    expect(main.economicControl(publications[0])?.querySelector('input')?.disabled).toBe(false),
  );
  $('open-publication-alerts')!.click();
  const form = $<HTMLFormElement>('publication-alert-form')!;
  const [, event] = form.elements as unknown as HTMLSelectElement[];
  // The prompt has no separator and gives undefined; the holiday is left out for its impact, and
  // CPI because its time passed seven minutes ago.
  expect([...event.options].map(({ text }) => text.split(' · ')[1])).toEqual([undefined, 'NFP']);
  event.selectedIndex = 1;
  form.requestSubmit();
  expect($('publication-alert-message')!.textContent).toBe('Rappel enregistré.');

  // No tick has been called on the other window: the stored change alone makes it give its notice.
  await vi.waitFor(() => expect(other.notify).toHaveBeenCalledTimes(1));
  await vi.waitFor(async () =>
    expect(await stored()).toMatchObject([{ title: 'USD · NFP', lead: 5, fired: true }]),
  );
  main.tick();
  other.tick();
  expect([main.notify.mock.calls.length, other.notify.mock.calls.length]).toEqual([1, 1]);
  expect($('publication-alert-warning')!.textContent).toMatch(/^Rappel · USD · NFP · Publication prévue à /);

  // A window opened afterwards loads the reminder as fired and must stay silent, even though the
  // publication is still to come.
  const later = openWindow();
  await vi.waitFor(() => expect(later.reminders()).toHaveLength(1));
  later.tick();
  expect(later.notify).not.toHaveBeenCalled();
  $('publication-alert-list')!.querySelector('button')!.click();
  await vi.waitFor(() =>
    expect([main, other, later].map(window => window.reminders().length)).toEqual([0, 0, 0]),
  );
});

test('a notice that is due when the page opens waits for the market', async () => {
  const reminder = { id: 'economic:NFP', title: 'NFP', time: Date.now() + 3 * minute, lead: 5, fired: false };
  await area.set({ publicationAlerts: [reminder] });
  let hasMarket = false;
  const { notify, tick } = openWindow([], () => hasMarket);
  // The reminder is marked as fired in storage although no notice has been given; the window keeps
  // the notice for the first tick that may give it.
  await vi.waitFor(async () => expect(await stored()).toMatchObject([{ fired: true }]));
  expect(notify).not.toHaveBeenCalled();
  hasMarket = true;
  tick();
  tick();
  expect(notify).toHaveBeenCalledTimes(1);
});

test('the fields of a release set, change and remove its reminder, and refuse a past time', async () => {
  const { openEarnings, reminders, tick } = openWindow();
  const date = new Date(Date.now() + 3 * 24 * 60 * minute).toISOString().slice(0, 10);
  // Only the date is known, so the fields have to ask for the hour before a reminder can be set.
  const release = { symbol: 'NVDA', name: 'Nvidia', date, time: 0, dateOnly: true };
  openEarnings(release, 'NVDA\nAMC');
  const control = $('earnings-reminder-control')!;
  const [box, clock, countdown] = control.querySelectorAll('input');
  await vi.waitFor(() => expect(box.disabled).toBe(false));
  // With the hour still empty the click is undone and the clock field carries the reason.
  box.click();
  expect([box.checked, clock.validationMessage]).toEqual([false, 'Indique une heure future à New York.']);
  clock.value = '16:20';
  clock.dispatchEvent(new Event('input', { bubbles: true }));
  box.click();
  expect(reminders()).toMatchObject([{ id: `earnings:NVDA/${date}`, lead: 5, countdown: 0 }]);
  // The countdown is saved by its own change event, without setting the reminder again.
  countdown.value = '10';
  countdown.dispatchEvent(new Event('change', { bubbles: true }));
  expect(control.querySelector('output')!.textContent).toMatch(/^Décompte dans /);
  const next = openWindow();
  await vi.waitFor(async () => expect(await stored()).toMatchObject([{ countdown: 10 }]));
  await vi.waitFor(() => expect(next.reminders()).toHaveLength(1));
  // Unticking the box removes the reminder, first in this window and then in storage.
  box.click();
  tick();
  expect(reminders()).toEqual([]);
  await vi.waitFor(async () => expect(await stored()).toEqual([]));
});
