/*
 * Turns the figures of hlTimeStats into table rows and renders them into three page elements. Both
 * rankings share one row template, while the hours get rows of their own. Without stats each
 * render receives undefined, for which lit-html leaves the element empty.
 */
import { html, render } from 'lit-html';
import { decimal, tradedVolume, whole } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { twoDigits } from '../selection/choices';
import type { HlTimeStats, RankedExtreme } from './periods';
import { hlTimeStamp } from './sessions';

const price = decimal({ maximumFractionDigits: 5 });
/**
 * A move that rounds to zero shows no minus sign: -0.001 reads 0, not -0.
 */
const figure = decimal({ maximumFractionDigits: 2, signDisplay: 'negative' });

/** A part of one as per cent. */
export const share = decimal({ style: 'percent', maximumFractionDigits: 1 });

const move = (points: number, percent: number) => `${figure(points)} pts / ${figure(percent)} %`;
const row = (cells: readonly string[]) => html`<tr>${cells.map(text => html`<td>${text}</td>`)}</tr>`;

const rankedRow = (extreme: RankedExtreme, place: number) =>
  row([
    String(place + 1),
    extreme.key,
    ...hlTimeStamp(extreme),
    price(extreme.price),
    tradedVolume(extreme.volume),
    extreme.precision,
    move(extreme.changePoints, extreme.changePercent),
    move(extreme.rangePoints, extreme.rangePercent),
  ]);

/** Fills the two rankings and the table of hours; without figures it empties them. */
export function drawRankings(stats?: HlTimeStats): void {
  render(stats?.highs.map(rankedRow), $('hl-time-highs')!);
  render(stats?.lows.map(rankedRow), $('hl-time-lows')!);
  // Hours without an extreme are already dropped, so with no kept period this list is empty and
  // nothing is divided by a count of 0. With 12 periods, 3 highs in an hour give a share of 0.25.
  const hours = stats?.hours.map(({ hour, high, low }) =>
    row([
      `${twoDigits(hour)}:00`,
      ...[high, low].flatMap(count => [whole(count), share(count / stats.count)]),
    ]),
  );
  render(hours, $('hl-time-hours')!);
}
