import { hour } from '../../src/market-time/time/clock';
import type { DeskClock } from '../clock';
import { escaped, storyLink } from './feeds';
import { type Press, standing } from './press';

const page = (title: string, body: string) =>
  `<!doctype html><meta charset="utf-8"><title>${title}</title><body style="font: 14px sans-serif; background: #111923; color: #dbe5f0"><h1>${title}</h1>${body}`;

/** A subscriber's page, as a tab that the desk's host can read. One card in four has no time. */
export function subscriberPage(press: Press, { now: readClock, played }: DeskClock): string {
  const now = readClock();
  // The reader in the tab judges the titles' age by the tab's clock.
  const clock = `<script>Date.now = () => ${played.at} + (new Date() - ${played.since}) * ${played.speed}</script>`;
  const cards = standing(press.carried('cnbc-tab', now - 6 * hour)).map(report => {
    const time =
      Number(report.id) % 4 || report.instant
        ? `<time datetime="${new Date(report.at).toISOString()}"></time>`
        : '';
    const link = escaped(storyLink('www.cnbc.com', report));
    return `<li><a href="${link}" onclick="return false" style="color: inherit">${escaped(report.title)}</a>${time}</li>`;
  });
  return page(
    'Simulated subscriber page',
    `<ul>${cards.join('')}</ul>${clock}<script src="/site/tab.js"></script>`,
  );
}

/** The embedded list of public headlines. */
export function widgetPage(press: Press, now: number): string {
  const rows = standing(press.carried('widget', now - 2 * hour)).map(
    ({ title }) => `<p>${escaped(title)}</p>`,
  );
  return page('Simulated headlines', rows.join(''));
}
