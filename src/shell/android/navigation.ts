import { $ } from '../lookup';
import { makeElement } from '../make-element';
import { followPlaces, showPlace } from './places';

/** The ladder's own button would close an open one: out of sight, as if nothing had happened. */
function showLadder(): void {
  const ladder = $('replay-dom-dock');
  if (ladder?.hidden) $('open-dom')?.click();
  if (!ladder?.hidden) showPlace('ladder');
}

function showReplay(): void {
  const controls = $('replay-controls');
  if (!controls || controls.hidden) {
    $('chart-open-replay')?.click();
    return;
  }
  // What lies behind the orders is in the window, but not in sight.
  controls.style.scrollMarginBottom = `${$('android-mobile-footer')!.offsetHeight}px`;
  controls.scrollIntoView({ block: 'nearest' });
}

/** The ways through the app, at the lower edge of the screen. */
export function makeNavigation(page: Document, openMenu: () => void): HTMLElement {
  const button = (icon: string, label: string, press: () => void, target?: string) => {
    const made = makeElement(
      page,
      'button',
      // The ladder and the replay are offered where the page has them.
      { type: 'button', hidden: target !== undefined && !$(target) },
      makeElement(page, 'span', { ariaHidden: 'true', textContent: icon }),
      label,
    );
    made.addEventListener('click', press);
    return made;
  };
  const chart = button('▥', 'Graphique', () => showPlace('chart'));
  const ladder = button('≋', 'Carnet', showLadder, 'open-dom');
  chart.ariaCurrent = 'page';
  followPlaces(place => {
    chart.ariaCurrent = place === 'chart' ? 'page' : null;
    ladder.ariaCurrent = place === 'ladder' ? 'page' : null;
  });
  return makeElement(
    page,
    'nav',
    { id: 'android-mobile-nav', ariaLabel: 'Navigation Quorvantelis' },
    chart,
    ladder,
    button('▶', 'Replay', showReplay, 'chart-open-replay'),
    button('☰', 'Menu', openMenu),
  );
}
