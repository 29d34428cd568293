/*
 * Keeps the last analysed days and shows them in one of two views, by variation band or by
 * weekday. Its own controls redraw from the kept days, so changing the grain or the window needs
 * no new analysis. The returned function replaces the days, or clears the section when called with
 * none.
 */
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { createBandView } from './band-view';
import type { AnalysedDays, DistributionChoice } from './selection';
import { createWeekdayView } from './weekday-view';

const control = (name: string) => $<HTMLInputElement>(`hl-time-distribution-${name}`)!;

/**
 * Turns "09:30" into 570. An empty field gives undefined, which lets the bins fall back to the
 * full day, 0 to 1439.
 */
function chosenMinute(name: string): number | undefined {
  const { value } = control(name);
  return value ? Number(value.slice(0, 2)) * 60 + Number(value.slice(3, 5)) : undefined;
}

function readChoice(): DistributionChoice {
  const side = control('side').value;
  return {
    grain: control('grain').value === 'minute' ? 'minute' : 'hour',
    start: chosenMinute('from'),
    end: chosenMinute('to'),
    sides: side === 'high' || side === 'low' ? [side] : ['high', 'low'],
    hideZeros: control('nonzero').checked,
  };
}

/** Connects the daily distribution, whose own controls redraw it without reading anything. Gives its way to be filled. */
export function createDailyDistribution(): (analysed?: AnalysedDays) => void {
  const section = $<HTMLDetailsElement>('hl-time-distribution')!;
  const status = $('hl-time-distribution-status')!;
  const views = Object.entries({ bands: createBandView(), weekdays: createWeekdayView() });
  let shown: AnalysedDays | undefined;

  function renderDistribution(): void {
    // A closed section isn't drawn; its toggle event draws the kept days once it opens.
    if (!section.open) return;
    for (const [name, view] of views) {
      // Without an analysis the headings would still count the sessions of the one before.
      view.element.hidden = !shown || name !== control('view').value;
      if (shown && !view.element.hidden) paintText(status, view.draw(shown, readChoice()));
    }
  }
  section.addEventListener('toggle', renderDistribution);
  $('hl-time-distribution-filters')!.addEventListener('change', renderDistribution);

  return analysed => {
    shown = analysed;
    paintText(status, '');
    // Both views are cleared, the hidden one too, so neither keeps rows of the former analysis.
    for (const [, view] of views) view.clear();
    renderDistribution();
  };
}
