/*
 * Draws the companies as tiles sized by weight, either straight on the map or inside a frame for
 * each sector, and writes the lines above and below. Each draw lays out the rows anew but takes
 * the buttons and frames from two maps that outlive it, and writes a style or title only when it
 * differs. The selection is shared between the clicks and the draws: a click sets it, and the end
 * of each draw repeats the title of its tile below the map. The tiles must be drawn before that,
 * since the title comes from them.
 */
import type { NasdaqRow } from '../../market-time/nasdaq-roster';
import type { MetricDefinition } from '../../providers/fundamentals/metrics';
import { formatFundamental, fundamentalValue } from '../../providers/fundamentals/reading';
import type { FundamentalsRecord } from '../../providers/fundamentals/record';
import { fundamentalScale, type MetricScale } from '../../providers/fundamentals/scale';
import { sectorGroups } from '../../providers/fundamentals/sector';
import { isAndroid } from '../../shell/android';
import { counted } from '../../shell/french';
import { makeElement } from '../../shell/make-element';
import { paintAttribute, paintText } from '../../shell/paint';
import { arrange, keepFocus } from '../paint-rows';
import type { PeriodKey } from '../periods';
import type { NasdaqQuotes } from '../quotes/quote';
import type { SectorModel } from '../sectors/performance';
import { isStale, plain, readTile, signed, type TileReading } from './reading';
import { type WeightTile, weightTiles } from './tiles';

/** What the map is to show. */
export interface HeatmapView {
  /**
   * Those to be drawn, perhaps already filtered. The coverage and the scale of a metric are
   * reckoned from these alone.
   */
  rows: readonly NasdaqRow[];
  quotes: NasdaqQuotes;
  records: ReadonlyMap<string, FundamentalsRecord>;
  period: PeriodKey;
  /** The metric that colours the map, or the unit in which it shows the change of the price. */
  metric: MetricDefinition | 'change-usd' | 'change-pct';
  bySector: boolean;
  /**
   * Gives the frames their change and label; the frames themselves follow from `rows`.
   */
  sectors: SectorModel;
}

/** The elements of the map. */
export interface HeatmapParts {
  map: HTMLElement;
  /** The line above it. */
  coverage: HTMLElement;
  /** The line below it. */
  details: HTMLElement;
}

/**
 * `style` and `title` hold what was last written to the button. The browser rewrites a style in
 * its own form, so comparing with the element itself would find differences where there are none.
 */
interface Tile {
  button: HTMLButtonElement;
  style: string;
  title: string;
}

interface Frame {
  element: HTMLElement;
  name: HTMLElement;
  body: HTMLElement;
  style: string;
}

const priceLabels = { 'change-usd': 'Variation du cours ($ US)', 'change-pct': 'Variation du cours (%)' };
/**
 * A weight that isn't finite counts as zero, since a single NaN would spoil the whole sum.
 */
const weightOf = (rows: readonly NasdaqRow[]) =>
  rows.reduce((sum, [, , weight]) => sum + (Number.isFinite(weight) ? weight : 0), 0);

/**
 * The numbers are per cents of the element around it: the map, or the body of a frame. The last
 * semicolon lets `drawTile` append the colour.
 */
const placeOf = ({ x, y, w, h }: Omit<WeightTile, 'item'>) =>
  `left:${x}%;top:${y}%;width:${w}%;height:${h}%;`;

/** What is written on a tile, as far as it has the room. */
function textsOf({ w, h, item: [symbol] }: WeightTile, { value, stale }: TileReading): string[] {
  // The limits are per cents of the surrounding element. A tile of 10 × 12 shows symbol and value,
  // one of 5 × 6 the symbol alone, one of 3 × 20 nothing. There are two texts in each case, so
  // that an outdated one is cleared.
  if (w >= 8 && h >= 9) return [symbol, value + (stale ? ' *' : '')];
  return [w >= 4 && h >= 5 ? symbol : '', ''];
}

function metricCoverage(
  metric: MetricDefinition,
  { low, high }: MetricScale,
  rows: readonly NasdaqRow[],
  records: HeatmapView['records'],
  now: number,
): string {
  // A company counts as covered when the metric has a value for it. If two of four rows with the
  // weights 8, 6, 4 and 2 have one, and these are the first two, the line tells 2 of 4 and a
  // weight of 14.
  const covered = rows.filter(
    ([symbol]) => fundamentalValue(records.get(symbol), metric).value !== undefined,
  );
  // Only covered companies count here; an old record without this metric isn't among them.
  const stale = covered.filter(([symbol]) => isStale(records.get(symbol), now)).length;
  const format = (value: number | undefined) => formatFundamental(metric, value);
  return [
    `${metric.label} · ${covered.length}/${counted(rows.length, 'valeur')} · ${plain(weightOf(covered))} % du poids affiché couvert · taille = poids Nasdaq-100.`,
    low !== undefined && `Échelle ${format(low)} → ${format(high)}.`,
    metric.signed ? 'Rouge : négatif ; vert : positif.' : 'Bleu sombre → clair : valeur faible → élevée.',
    'Gris : donnée absente/non comparable. Couleur sans signal d’achat/vente.',
    `${stale} relevé(s) de plus de 7 jours.`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** Makes a map of the index by weight; gives what draws it. A click on a company selects it. */
export function createWeightHeatmap(
  { map, coverage, details }: HeatmapParts,
  onSelectIssuer?: (symbol: string) => void,
): (view: HeatmapView) => void {
  // Nothing is removed from here. A company that the filter hides keeps its button off the page
  // and gets it back, with its pressed state, when it returns.
  const tiles = new Map<string, Tile>();
  const frames = new Map<string, Frame>();
  let selected: string | undefined;

  function select(symbol: string): void {
    selected = symbol;
    // Only the button of a registered tile calls this, so the tile is there.
    paintText(details, tiles.get(symbol)!.title);
    // Goes through all the tiles, also those off the page, so that no earlier selection stays
    // pressed.
    for (const [one, { button }] of tiles) button.ariaPressed = String(one === symbol);
    onSelectIssuer?.(symbol);
  }

  function makeTile(symbol: string): Tile {
    const button = makeElement(
      document,
      'button',
      { type: 'button', ariaPressed: String(symbol === selected) },
      makeElement(document, 'b'),
      makeElement(document, 'span'),
    );
    button.dataset.heatmapSymbol = symbol;
    button.addEventListener('click', () => select(symbol));
    const tile = { button, style: '', title: '' };
    tiles.set(symbol, tile);
    return tile;
  }

  function drawTile(place: WeightTile, reading: TileReading): HTMLElement {
    const [symbol] = place.item;
    const tile = tiles.get(symbol) ?? makeTile(symbol);
    const { button } = tile;
    // Place and colour form one string, so a change of either rewrites the style as a whole.
    const style = `${placeOf(place)}background:${reading.color}`;
    if (tile.style !== style) button.style.cssText = tile.style = style;
    if (tile.title !== reading.title) button.title = tile.title = reading.title;
    // The order of the texts is that of the children made in `makeTile`: first the symbol, then
    // the value.
    for (const [index, text] of textsOf(place, reading).entries()) paintText(button.children[index], text);
    paintAttribute(button, 'data-available', String(reading.available));
    return button;
  }

  function drawFrame(
    place: WeightTile,
    label: string,
    title: string,
    content: readonly Element[],
  ): HTMLElement {
    // For a frame, the first field of the row is the sector and not a symbol.
    const [sector] = place.item;
    let frame = frames.get(sector);
    if (!frame) {
      const name = makeElement(document, 'p');
      const body = makeElement(document, 'div');
      frame = { element: makeElement(document, 'section', {}, name, body), name, body, style: '' };
      frames.set(sector, frame);
    }
    const { element, name, body } = frame;
    const style = placeOf(place);
    if (frame.style !== style) element.style.cssText = frame.style = style;
    paintText(name, label);
    paintAttribute(name, 'title', title);
    arrange(body, content);
    return element;
  }

  return function drawWeightHeatmap({ rows, quotes, records, period, metric, bySector, sectors }) {
    // One time for the whole draw, so that the tiles and the count of old records judge by the
    // same moment.
    const now = Date.now();
    const isPrice = typeof metric === 'string';
    // Only the rows on the map set the scale, so the same company can change its colour when a
    // sector is filtered.
    const scale = isPrice
      ? undefined
      : fundamentalScale(
          rows.map(([symbol]) => records.get(symbol)),
          metric,
        );
    const choice = isPrice ? metric : { metric, scale: scale! };
    const draw = (place: WeightTile) => {
      const [symbol] = place.item;
      return drawTile(
        place,
        readTile(place.item, records.get(symbol), quotes.get(symbol), { choice, period, now }),
      );
    };

    function drawSectors(): void {
      const groups = new Map(sectorGroups(rows, records).map(group => [group.sector, group]));
      // A sector is dressed up as a company's row, with its name in the first two fields and its
      // total weight in the third, so the same layout serves for both.
      const places = weightTiles([...groups.values()].map(({ sector, weight }) => [sector, sector, weight]));
      const drawn = places.map(place => {
        const [sector] = place.item;
        // A sector that the model doesn't know, or whose change isn't known, gets a heading
        // without a number.
        const model = sectors.sectors.find(row => row.sector === sector);
        const change = model?.performance === undefined ? '' : ` ${signed(model.performance)} %`;
        const reading = model?.label ?? 'classification fournisseur / import';
        // The companies of a sector are laid out on their own, so their places and the limits in
        // `textsOf` refer to the frame and not to the whole map.
        const content = weightTiles(groups.get(sector)!.rows).map(draw);
        return drawFrame(place, sector + change, `${sector} · ${reading}`, content);
      });
      arrange(map, drawn);
    }

    // A tile that changes its sector is off the page for a moment.
    if (bySector) keepFocus(map, drawSectors);
    else arrange(map, weightTiles(rows).map(draw));

    // Leaves out weights of zero and those that are no number.
    const weighted = rows.filter(([, , weight]) => weight > 0);
    const label = isPrice ? priceLabels[metric] : metric.label;
    paintAttribute(map, 'aria-label', `Heatmap Nasdaq-100 · ${label}`);
    const priceCoverage = `${plain(weightOf(weighted))} % du poids de l’indice · ${weighted.length}/${counted(rows.length, 'titre pondéré')}`;
    paintText(
      coverage,
      isPrice
        ? priceCoverage + (metric === 'change-usd' && !isAndroid ? ' · Couleur selon la variation en %' : '')
        : metricCoverage(metric, scale!, rows, records, now),
    );
    // The selected tile may be off the page after a filter. Then the invitation stands below the
    // map, but the selection stays and its line returns with the tile.
    const shown = selected !== undefined && tiles.get(selected)?.button.isConnected;
    const invitation = onSelectIssuer
      ? 'Sélectionne une tuile pour ouvrir les fondamentaux Finviz du titre.'
      : 'Sélectionne un titre pour voir sa contribution.';
    paintText(details, shown ? tiles.get(selected!)!.title : invitation);
  };
}
