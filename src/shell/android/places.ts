import { $ } from '../lookup';

/** The chart and the ladder lie in one long page. */
export type Place = 'chart' | 'ladder';

/** As the styles tell a phone that is held sideways. */
const sideways = '(max-width: 1000px) and (max-height: 540px) and (orientation: landscape)';
/** What lies on this line of the screen is what the trader looks at. */
const eyeLevel = '-40% 0px -60% 0px';

const placeOf = {
  chart: () => document.querySelector<HTMLElement>('.chart-canvas-viewport'),
  ladder: () => $('replay-dom-dock'),
};

/** Scrolls a place to the top of the screen. */
export function showPlace(place: Place): void {
  const surface = $('chart-only-surface');
  const expanded = surface?.dataset.expanded && surface;
  // Sideways the candles need all the room, and the account above them is one swipe away.
  const chart = matchMedia(sideways).matches ? placeOf.chart() : $('chart-viewport');
  (place === 'chart' ? expanded || chart : placeOf.ladder())?.scrollIntoView({ block: 'start' });
}

/** Tells which place is in sight, and shows it again after the phone was turned. */
export function followPlaces(changed: (place: Place | undefined) => void): void {
  const inSight = new Set<Place>();
  let seen: Place | undefined = 'chart';
  const observer = new IntersectionObserver(
    entries => {
      for (const { target, isIntersecting } of entries) {
        const place = target === placeOf.chart() ? 'chart' : 'ladder';
        if (isIntersecting) inSight.add(place);
        else inSight.delete(place);
      }
      [seen] = inSight;
      changed(seen);
    },
    { rootMargin: eyeLevel },
  );
  for (const find of Object.values(placeOf)) {
    const element = find();
    if (element) observer.observe(element);
  }
  // It comes before the observer has looked at the turned page.
  matchMedia(sideways).addEventListener('change', () => seen && showPlace(seen));
}

/**
 * Brings the chart into sight once the next touch on it will place a level: the buttons for that lie below it. Until
 * then `data-placing` keeps away what opens by itself.
 */
export function showArmedChart(): void {
  const canvas = $('live-chart');
  let wasArmed = false;
  if (!canvas) return;
  new MutationObserver(() => {
    const isArmed = canvas.matches('.entry-target-ready, .replay-target-ready');
    if (isArmed === wasArmed) return;
    wasArmed = isArmed;
    canvas.closest('main')?.toggleAttribute('data-placing', isArmed);
    if (isArmed) showPlace('chart');
  }).observe(canvas, { attributeFilter: ['class'] });
}

/** The button that enlarges the chart lies far below it: whoever comes back from there wants the chart, not the button. */
export function showLeftChart(): void {
  const observer = new MutationObserver(changes => {
    const hasLeft = changes.some(
      ({ target, oldValue }) => oldValue && !(target as HTMLElement).dataset.expanded,
    );
    if (hasLeft) showPlace('chart');
  });
  for (const id of ['chart-only-surface', 'chart-viewport']) {
    const surface = $(id);
    if (surface) observer.observe(surface, { attributeFilter: ['data-expanded'], attributeOldValue: true });
  }
}
