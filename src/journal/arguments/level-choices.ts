/*
 * Turns the price-level reading of one unit into French display arguments: its high-low channel
 * first, if it has one, then one choice for each tested level. When no level was tested, a single
 * placeholder choice says so. A row that is undefined or carries no reading gives an empty list
 * instead of that placeholder.
 */
import { number } from '../../shell/formats';
import { chartChoice, priceLinesCue } from '../analysis/visual-cues';
import { compare } from '../measures';
import type { PriceLevelReading } from '../readings/price-levels';
import type { ChartChoice, JournalRow } from '../types';

type Channel = NonNullable<PriceLevelReading['channel']>;

function channelChoice(row: JournalRow, { slope, low, middle, high, location }: Channel): ChartChoice {
  const trend = slope > 0 ? 'ascendant' : slope < 0 ? 'descendant' : 'horizontal';
  const bounds = `Bas ${number(low)} · Médiane ${number(middle)} · Haut ${number(high)}`;
  return chartChoice(
    'price-channel',
    `Canal H/L ${trend} · ${bounds} · Prix ${location}`,
    priceLinesCue(row, `Canal H/L · ${row.label}`, low, middle, high),
    Math.sign(slope),
  );
}

function testedLevelChoice(
  row: JournalRow,
  { field, price, count, distance }: PriceLevelReading['levels'][number],
): ChartChoice {
  const isSupport = field === 'l';
  const label = `${isSupport ? 'Support' : 'Résistance'} ${number(price)}`;
  // A side of zero puts the level at the price itself; a negative one puts it above the price, a
  // positive one below.
  const side = compare(distance, 1e-8);
  const parts = [label, `${count} tests`];
  if (side)
    parts.push(`${number(Math.abs(distance))} pts ${side < 0 ? 'au-dessus du prix' : 'sous le prix'}`);
  else parts.push('au niveau du prix');
  // A support above the price (side -1) or a resistance below it (side 1) has been crossed. A
  // support with side 1 is still where a support belongs, so it gets no such note.
  if (side === (isSupport ? -1 : 1)) parts.push('niveau franchi en séance');
  return chartChoice(`tested-${field}`, parts.join(' · '), priceLinesCue(row, label, price));
}

/** The price channel of a unit and its tested supports and resistances. */
export function priceLevelChoices(row: JournalRow | undefined): readonly ChartChoice[] {
  if (!row?.priceLevels) return [];
  const { channel, levels } = row.priceLevels;
  const tested = levels.length
    ? levels.map(level => testedLevelChoice(row, level))
    : [chartChoice('no-tested-levels', 'Aucun support ou résistance à 2 tests confirmé')];
  return channel ? [channelChoice(row, channel), ...tested] : tested;
}
