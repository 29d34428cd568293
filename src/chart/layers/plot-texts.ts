import { axisFont } from '../palette';
import { type PlotText, type Surface, slots } from '../types';

type Place = Omit<PlotText, 'text' | 'write'>;

/** Slot in which the names of lines and zones look for a place: those of figures have the first choice. */
export const namesSlot = slots.candlesticks + 5;

/** Behind a text on the plot: dark enough to read it on candles, light enough to see where they begin and end. */
export const textGround = '#17202ea8';
const rowHeight = 12;
/** Share of the plot's width that the name of a line may take. */
const widestName = 0.35;

/** Whether no text stands at a place of the plot. */
export function isFree({ taken }: Pick<Surface, 'taken'>, { left, right, top, bottom }: Place): boolean {
  return !taken.some(
    other => top < other.bottom && bottom > other.top && left < other.right && right > other.left,
  );
}

/**
 * The forms of a name that take no more than a share of the plot's width, the whole one first. Of a name like "Support
 * · 5 min · 3 tests" the unit is the last part to go: with several units it alone tells whose line this is.
 */
export function namesThatFit(
  { left, right, measure }: Surface,
  { text, unit }: Pick<LineName, 'text' | 'unit'>,
  font: string,
  share: number,
): { text: string; width: number }[] {
  const [what] = text.split(' · ');
  const forms = unit ? [text, `${what} · ${unit}`, unit] : [text, what];
  const shortest = forms[forms.length - 1];
  return [...new Set(forms)]
    .map(form => ({ text: form, width: measure(form, font) }))
    .filter(form => form.width <= (right - left) * share || form.text === shortest);
}

/** Takes a place of the plot for a text on a dark ground, readable also on candles. */
export function writeAt(surface: Surface, text: string, place: Place, color: string, font: string): void {
  const { left, right, top, bottom } = place;
  surface.taken.push({
    ...place,
    text,
    write() {
      surface.box(left - 2, top, right - left + 4, bottom - top, textGround);
      surface.text(text, left, bottom - 2, { color, font });
    },
  });
}

/** The name of a line. */
export interface LineName {
  text: string;
  /** Label of the unit that the line belongs to, the second part of the text. */
  unit?: string;
  /** Where it begins or, aligned to the right, where it ends. */
  x: number;
  /** Its baseline, above or below the line. */
  y: number;
  /** The height of the line. */
  line: number;
  color: string;
  align?: 'left' | 'right';
}

/**
 * Writes the name of a line beside it: at the wished place, else across the line, else one row further. Where other
 * texts leave no room for it a shorter form may have some; else the line stands without.
 */
export function nameLine(surface: Surface, name: LineName): void {
  const { top, bottom } = surface;
  const { x, y, line, color, align = 'right' } = name;
  const isBelow = y > line;
  const baselines = [y, line + (isBelow ? -5 : 12), y + (isBelow ? rowHeight : -rowHeight)];
  for (const { text, width } of namesThatFit(surface, name, axisFont, widestName)) {
    const left = align === 'right' ? x - width : x;
    for (const baseline of baselines) {
      const place = { left, right: left + width, top: baseline - 9, bottom: baseline + 2 };
      if (place.top < top || place.bottom > bottom || !isFree(surface, place)) continue;
      writeAt(surface, text, place, color, axisFont);
      return;
    }
  }
}
