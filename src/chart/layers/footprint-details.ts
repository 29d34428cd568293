import type { Bar, FootprintLevel, FootprintLevels } from '../../market-time/types';
import { missing, number, timeFormat, tradedVolume } from '../../shell/formats';
import { plural } from '../../shell/french';
import { paintHidden, paintText } from '../../shell/paint';

/** The candle whose volume by price is told. */
export interface FootprintReading {
  replay: boolean;
  /** Absent while the contract, the unit or the candle is unknown. */
  bar?: Bar;
  levels?: FootprintLevels;
  /** The candle is still forming. */
  open: boolean;
  /** A stock trades in shares. */
  equity?: boolean;
}

/** What is known of the candle's volume, in words. */
function footprintStatus({ replay, bar, open, equity }: FootprintReading, captured: number): string {
  if (replay) return 'Footprint disponible en direct avec les transactions captées.';
  if (!bar) return 'En attente du contrat ou du graphique.';
  if (!captured) return 'Aucun volume capté pour cette bougie. Sélectionne une bougie récente.';
  const isPartial = open || captured !== bar.v;
  const state = isPartial ? ' · Volume capté' : '';
  return `${timeFormat(bar.time)} NY · ${tradedVolume(captured)} ${equity ? 'titre' : 'contrat'}${plural(captured)}${state}`;
}

/** The table of one candle's volume by price. The updater takes nothing while the footprint is off. */
export function setupFootprintDetails(
  panel: HTMLElement,
  status: HTMLElement,
  body: HTMLTableSectionElement,
): (reading: FootprintReading | undefined) => void {
  const scroll = body.closest<HTMLElement>('.footprint-table-scroll')!;
  let known = '';

  return reading => {
    paintHidden(panel, !reading);
    if (!reading) return;
    const levels = [...(reading.levels?.values() ?? [])].sort((a, b) => b.price - a.price);
    const captured = levels.reduce((sum, { total }) => sum + total, 0);
    paintText(status, footprintStatus(reading, captured));
    const now = levels.map(({ price, sell, buy, unknown }) => [price, sell, buy, unknown].join()).join('/');
    if (now === known) return;
    known = now;
    paintHidden(scroll, !captured);
    fill(body, levels);
  };
}

/** Writes the rows in place: while trades come in, most of them stay as they are. */
function fill(body: HTMLTableSectionElement, levels: readonly FootprintLevel[]): void {
  while (body.rows.length > levels.length) body.deleteRow(-1);
  levels.forEach(({ price, sell, buy, unknown, total }, index) => {
    const row = body.rows[index] ?? body.insertRow();
    const texts = [
      number(price),
      tradedVolume(sell),
      tradedVolume(buy),
      unknown ? tradedVolume(unknown) : missing,
      tradedVolume(total),
    ];
    texts.forEach((text, column) => {
      paintText(row.cells[column] ?? row.insertCell(), text);
    });
  });
}
