/*
 * Draws two tables, one for rising and one for falling sessions, that show how often the high and
 * the low fell in each hour or minute, with a group of columns per band of change. A draw writes
 * the title and the period, sorts the days into bands once and hands the same result to both
 * tables. Heads and rows walk the bands and then the sides in the same order, which keeps each
 * figure under its heading. The text that draw returns is the status line for the caller to show.
 */
import { html, render } from 'lit-html';
import { decimal, missing, whole } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { createLongTable } from '../long-table';
import { twoDigits } from '../selection/choices';
import { bandThresholds, type DailyExtreme, hlTimeVariationBands, type VariationBand } from './bins';
import { share } from './rankings';
import { clockLabel, type DistributionChoice, type DistributionView } from './selection';

const directions = {
  bull: { name: 'haussières', sign: '+', beyond: '≥' },
  bear: { name: 'baissières', sign: '−', beyond: '≤' },
};
type Direction = keyof typeof directions;

const threshold = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

/**
 * The slice leaves the band's lower bound first and its upper bound second. For rising sessions
 * band 1 runs from +0.5 to +1, while band 4 finds only +2 and no upper bound, so it is written as
 * open-ended.
 */
function bandHeading(direction: Direction, band: number): string {
  const { sign, beyond } = directions[direction];
  const [lower, upper] = ['0', ...bandThresholds.map(value => sign + threshold(value))].slice(band);
  return upper ? `${lower} à ${upper} %` : `${beyond} ${lower} %`;
}

/**
 * Expects the first minute of a full hour. The modulo closes the last hour of the day at 0: minute
 * 1380 runs from 23 to 0, not to 24.
 */
const hourLabel = (minute: number) => `${twoDigits(minute / 60)} h–${twoDigits((minute / 60 + 1) % 24)} h`;
/**
 * Rotates the clock so that a session's rows start at its opening: 18:00 is minute 1080 and gives
 * 0, midnight gives 360.
 */
const sinceOpening = (minute: number) => (minute + 360) % 1440;

/**
 * The first and the last entry are taken as the span, so the days must come in date order.
 */
function periodLine(days: readonly DailyExtreme[]): string {
  const sessions = days.length
    ? `${days[0].date} au ${days.at(-1)!.date} · ${counted(days.length, 'séance')} Globex`
    : 'Aucune séance Globex';
  return `${sessions} · 18 h–17 h, heure de New York`;
}

function createDirectionTable(direction: Direction) {
  const id = `hl-time-bands-${direction}`;
  const table = createLongTable($(id)!);

  function drawHead(bands: readonly VariationBand[], { sides }: DistributionChoice): void {
    const sessions = bands.reduce((sum, { count }) => sum + count, 0);
    paintText($(`${id}-title`)!, `Séances ${directions[direction].name} · ${counted(sessions, 'séance')}`);
    const headings = bands.map(
      ({ count }, band) =>
        html`<th scope="colgroup" colspan=${sides.length}>${bandHeading(direction, band)} · n = ${whole(count)}</th>`,
    );
    render(html`<th scope="col" rowspan="2">Heure NY</th>${headings}`, $(`${id}-columns`)!);
    const extremes = sides.map(side => html`<th scope="col">${side === 'high' ? 'High' : 'Low'}</th>`);
    render(
      bands.flatMap(() => extremes),
      $(`${id}-extremes`)!,
    );
  }

  function drawRows(bands: readonly VariationBand[], { sides, grain, hideZeros }: DistributionChoice): void {
    const columns = bands.flatMap(({ count: sessions, bins }) =>
      sides.map(side => {
        // Entry 0 of a bin's counts covers all weekdays together; the entries after it are for
        // single days.
        const counts = bins.map(bin => bin[side][0]);
        return { sessions, counts, peak: Math.max(...counts) };
      }),
    );
    // Every band is binned with the same options, so the first one supplies the rows for all. The
    // place is noted before filtering and sorting because the counts stay in the original bin
    // order. Hour 17 is left out, as it lies between the close at 17:00 and the opening at 18:00.
    const rows = bands[0].bins
      .map(({ minute }, place) => ({ minute, place }))
      .filter(({ minute }) => Math.floor(minute / 60) !== 17)
      .filter(({ place }) => !hideZeros || columns.some(({ counts }) => counts[place]))
      .sort((a, b) => sinceOpening(a.minute) - sinceOpening(b.minute));
    table.show(rows, ({ minute, place }) => {
      const cells = columns.map(({ sessions, counts, peak }) => {
        const count = counts[place];
        // Zero is tested first: in a column without any extreme the peak is 0 too, and each of its
        // cells would be marked as the peak.
        const tone = !count ? 'hl-time-band-none' : count === peak ? 'hl-time-band-peak' : '';
        // A band without sessions shows the missing sign, which avoids dividing 0 by 0.
        return html`<td class=${tone}>${sessions ? `${whole(count)} · ${share(count / sessions)}` : missing}</td>`;
      });
      return html`<tr><th scope="row">${(grain === 'minute' ? clockLabel : hourLabel)(minute)}</th>${cells}</tr>`;
    });
  }

  return {
    clear: table.clear,
    draw(bands: Record<Direction, VariationBand[]>, choice: DistributionChoice): void {
      drawHead(bands[direction], choice);
      drawRows(bands[direction], choice);
    },
  };
}

/** The extremes of each hour or minute, for rising and for falling sessions, by the size of their change. */
export function createBandView(): DistributionView {
  const element = $('hl-time-distribution-bands')!;
  const tables = [createDirectionTable('bull'), createDirectionTable('bear')];
  return {
    element,
    clear() {
      for (const table of tables) table.clear();
    },
    draw({ days, symbol }, choice) {
      const title = `Fréquence ${choice.grain === 'minute' ? 'par minute' : 'horaire'} du High et du Low of Day`;
      paintText($('hl-time-report-title')!, symbol ? `${symbol} | ${title}` : title);
      paintText($('hl-time-report-period')!, periodLine(days));
      element.dataset.grain = choice.grain;
      const bands = hlTimeVariationBands(days, choice);
      for (const table of tables) table.draw(bands, choice);

      // Flat sessions belong to no band, so they are taken off the total and named apart: 250 days
      // with 3 flat ones give 247 classed.
      const flat = days.filter(({ changePercent }) => changePercent === 0).length;
      const classed = counted(days.length - flat, 'séance classée');
      return flat ? `${classed} · ${whole(flat)} sans variation exclue(s)` : classed;
    },
  };
}
