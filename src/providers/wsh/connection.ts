/*
 * Ties the corporate calendar to the page: a stored switch, a button that connects and loads, and
 * two places that show the same status. The calendar reads the switch from storage, not from the
 * checkbox.
 */
import { askForLoopback } from '../../feeds/relays/relay-http';
import { calendarDay } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { utcDay } from '../eodhd/news/articles';
import { createCorporateCalendar, type WshNeeds, wshEnabledKey } from './calendar';

function status(message: string): void {
  for (const id of ['wsh-status', 'calendar-wsh-status']) paintText($(id)!, message);
}

/** Makes the corporate calendar with its switch, its button and its two status lines. */
export function setupWshConnection(needs: Omit<WshNeeds, 'status'>) {
  const { local } = needs;
  const calendar = createCorporateCalendar({ ...needs, status });
  const enabled = $<HTMLInputElement>('wsh-enabled')!;
  const button = $<HTMLButtonElement>('wsh-connect')!;
  const save = () => local.set({ [wshEnabledKey]: enabled.checked }).catch(() => {});

  void local.get(wshEnabledKey).then(
    stored => {
      // A value that was never stored counts as on.
      enabled.checked = stored[wshEnabledKey] !== false;
    },
    () => {},
  );
  enabled.addEventListener('change', save);
  button.addEventListener('click', async () => {
    if (!(await askForLoopback())) return status('Accès au relais local non autorisé.');
    // Setting `checked` from code fires no change event, hence the explicit save. It is awaited
    // because the load reads the stored switch and would stop at an old false.
    enabled.checked = button.disabled = true;
    await save();
    const [start, end] = [-7, 90].map(days => utcDay(Date.now() + days * calendarDay));
    await calendar.refreshWshCalendar(start, end, true).catch(() => {});
    button.disabled = false;
  });
  return calendar;
}
