/*
 * Turns the readings of one unit's row into the sections of the technical report, as text with a
 * picture. A section whose data is missing comes back undefined, which is how the report leaves it
 * out. The functions don't depend on one another's results and may run in any order.
 * journalTechnicalReport calls them after checking that the row has a bar, and levelsSection
 * relies on that check when there is no reference price.
 */
import { patternCue, regressionCue, structureCue, trendCue, visualCue } from '../../analysis/visual-cues';
import { realtimeUnit } from '../../analysis/voice-cues';
import { journalAudioSection } from '../../arguments/audio-sections';
import type { SetupStatement } from '../../arguments/setup-statements';
import { averageCrossChoices } from '../../arguments/unit-choices';
import { journalPercent, ratioFormat, signed, spokenPrice } from '../../formats';
import { patternText } from '../../readings/pattern-text';
import { trendLinesText } from '../../readings/trend-lines';
import type { CueLine, JournalRow, VisualCue } from '../../types';
import { rsiZoneName } from '../../words';
import { joinSentences } from './subject';
import type { ReportMoment, SectionPart } from './technical-report';
import { slopeWord } from './top-down';

/**
 * The sign brings a vote of any size to -1, 0 or 1, and adding 1 makes it an index into the words:
 * a vote of -3 gives index 0, "baissière". A missing vote counts as 0, so changing the order of
 * the words changes their meaning.
 */
const structureVote = ({ biasVotes }: JournalRow) => Math.sign(biasVotes?.structure ?? 0);
const structureWords = ['baissière', 'sans direction nette', 'haussière'] as const;

/** Which way the swings of a unit go. */
export const spokenStructure = (row: JournalRow): string => structureWords[structureVote(row) + 1];

const pivotNames = {
  HH: 'sommet plus haut',
  HL: 'creux plus haut',
  LH: 'sommet plus bas',
  LL: 'creux plus bas',
  EQH: 'sommet égal',
  EQL: 'creux égal',
} as const;

/** A section whose picture is only its text. */
function plainSection(row: JournalRow, title: string, text: string, overlays: VisualCue = {}): SectionPart {
  // The overlays are spread last, so a caller can add lines or replace the summary.
  return { text, visual: visualCue(row, title, { summary: [text], ...overlays }) };
}

export function structureSection(row: JournalRow): SectionPart | undefined {
  // Keeps the high before the low and drops a pivot without a finite price, so one pivot is enough
  // for a section.
  const pivots = [row.structure?.high, row.structure?.low].flatMap(pivot =>
    pivot && Number.isFinite(pivot.price) ? [pivot] : [],
  );
  if (!pivots.length) return undefined;
  const unit = realtimeUnit(row);
  const names = pivots.map(({ label, price }) => `${label}, ${pivotNames[label]} à ${spokenPrice(price)}.`);
  // The text lists the pivots, while the shorter speech gives the direction from the structure
  // vote, not from those pivots.
  return {
    text: `Structure sur ${unit}. ${names.join(' ')}`,
    speech: `Structure ${spokenStructure(row)} sur ${unit}.`,
    visual: structureCue(row),
  };
}

export function trendLinesSection(row: JournalRow): SectionPart | undefined {
  const text = trendLinesText(row.trendLines);
  // The separators become sentence breaks: "A · B" is said as "A. B."
  return text ? { text: `${text.replaceAll(' · ', '. ')}.`, visual: trendCue(row) } : undefined;
}

export function regressionSection(row: JournalRow): SectionPart | undefined {
  const { slope, rSquared } = row.regression ?? {};
  // A slope of 0 passes and is said as horizontal; the fit is optional and just drops its
  // sentence.
  if (slope === undefined || !Number.isFinite(slope)) return undefined;
  const fit = Number.isFinite(rSquared) ? ` R carré ${journalPercent(rSquared)}.` : '';
  return {
    text: `Régression linéaire ${slopeWord(slope)}. Pente ${signed(slope)} point par bougie.${fit}`,
    visual: regressionCue(row),
  };
}

function positionText(price: number, { family, level }: { family: 'SMA' | 'EMA'; level: number }): string {
  // "Au niveau" needs exact equality, as there is no tolerance around the average.
  const place = price > level ? 'au-dessus' : price < level ? 'en dessous' : 'au niveau';
  return `Le prix est ${place} ${family === 'SMA' ? 'de la ' : 'de l’'}${family} 200.`;
}

export function averagesSection(
  row: JournalRow,
  { averages200, foundation }: ReportMoment,
): SectionPart | undefined {
  const { price, sma, ema } = averages200 ?? {};
  // NaN marks a missing average, so the filter drops missing and invalid levels in one step.
  const averages = [
    { family: 'SMA' as const, level: sma ?? Number.NaN, color: '#ffd776' },
    { family: 'EMA' as const, level: ema ?? Number.NaN, color: '#c7adff' },
  ].filter(({ level }) => Number.isFinite(level));
  const crossings = averageCrossChoices(row);
  // Crossings alone are enough for the section; the heading then speaks of moving averages without
  // the 200.
  if (!averages.length && !crossings.length) return undefined;

  // Without a price, the sentences that place it against the averages are left out, but the rest
  // is still said.
  const text = joinSentences([
    `${averages.length ? 'Moyennes 200' : 'Moyennes mobiles'} sur ${realtimeUnit(row)}.`,
    ...(price === undefined ? [] : averages.map(average => positionText(price, average))),
    ...crossings.map(({ speech }) => speech),
  ]);
  const lines = averages.map(({ family, level, color }): CueLine => {
    return { label: `${family} 200`, price: level, color };
  });
  // The picture is chosen in order: that of the first crossing, the foundation's if it belongs to
  // this unit, then lines drawn from the averages. Without the check of the frame, another unit's
  // chart could illustrate this row.
  const crossed = crossings[0]?.visual;
  const own = foundation?.visual.frame === row.key ? foundation.visual : undefined;
  const visual =
    typeof crossed === 'object'
      ? crossed
      : (own ?? visualCue(row, 'SMA et EMA 200', { lines, fitLevels: true }));
  // Whichever picture was chosen, its summary is replaced by the text of this section.
  return {
    text,
    visual: { ...visual, summary: [text] },
    argument: { factors: averages.length ? ['sma', 'ema'] : [], frame: row.key },
  };
}

export function levelsSection(row: JournalRow): SectionPart | undefined {
  const { priceLevels, reference, bar } = row;
  const price = reference ?? bar!.c;
  // Takes at most one level for each field. The filter makes a new array, so sorting doesn't
  // reorder the row's own levels. With a price of 100, lows at 90 and 95 give 95, and a field
  // without levels adds nothing.
  const nearest = (['l', 'h'] as const).flatMap(field => {
    const [level] = (priceLevels?.levels ?? [])
      .filter(tested => tested.field === field)
      .sort((a, b) => Math.abs(a.price - price) - Math.abs(b.price - price));
    return level ?? [];
  });
  if (!nearest.length) return undefined;
  const nameOf = (field: 'l' | 'h') => (field === 'l' ? 'Support' : 'Résistance');
  const summary = nearest.map(
    ({ field, price, count }) =>
      `${nameOf(field)} ${field === 'l' ? 'testé' : 'testée'} à ${spokenPrice(price)}${Number.isFinite(count) ? `, ${count} tests` : ''}.`,
  );
  const lines = nearest.map(({ field, price }): CueLine => {
    return { label: nameOf(field), price, color: field === 'l' ? '#79e4ba' : '#ff9eab' };
  });
  return {
    text: summary.join(' '),
    visual: visualCue(row, 'Supports et résistances', { summary, lines }),
  };
}

const setupTitles = {
  bos: 'BOS',
  choch: 'CHoCH',
  fvg: 'FVG',
  ifvg: 'IFVG',
  liquidity: 'Balayage de liquidité',
} as const;

export function setupSection(
  row: JournalRow,
  statements: readonly SetupStatement[],
  section: keyof typeof setupTitles,
): SectionPart | undefined {
  // The first matching statement wins. A liquidity statement also needs a direction, otherwise the
  // search goes on to the next one.
  const statement = statements.find(
    each => journalAudioSection(each) === section && (section !== 'liquidity' || each.direction),
  );
  if (!statement) return undefined;
  const title = setupTitles[section];
  const { speech, text = '', visual } = statement;
  const told = `${title}. ${(speech ?? text).replaceAll(' · ', '. ')}.`;
  // The statement's other fields are kept; the text gains the title, and a visual that isn't an
  // object gives way to a plain picture.
  return {
    ...statement,
    text: told,
    visual: typeof visual === 'object' ? visual : plainSection(row, title, told).visual,
  };
}

/**
 * Indexed by bandSide + 1: -1 is below the bands, 0 between them and 1 above. A missing side is
 * read as 0.
 */
const bandPlaces = ['Prix sous les bandes.', 'Prix entre les bandes.', 'Prix au-dessus des bandes.'] as const;

export function bollingerSection(row: JournalRow): SectionPart | undefined {
  const { bands, bandSide = 0 } = row.extremes ?? {};
  if (!bands) return undefined;
  const { lower, upper } = bands;
  const text = `Bandes de Bollinger. Bande basse ${spokenPrice(lower)}, bande haute ${spokenPrice(upper)}. ${bandPlaces[bandSide + 1]}`;
  const lines = [{ price: lower }, { price: upper }];
  return { ...plainSection(row, 'Bandes de Bollinger', text, { lines }), key: 'bollinger' };
}

export function rsiSection(row: JournalRow): SectionPart | undefined {
  const { oscillator = null, rsiSide } = row.extremes ?? {};
  // The default turns a missing reading into null, so one test covers both, while an oscillator of
  // 0 is still reported.
  if (oscillator === null) return undefined;
  const text = `RSI 14 à ${ratioFormat(oscillator)}. ${rsiZoneName(rsiSide)}.`;
  return { ...plainSection(row, 'RSI 14', text), key: 'rsi' };
}

export function patternsSection(row: JournalRow): SectionPart | undefined {
  // The first pattern of the row speaks for the unit; later ones are not said.
  const pattern = row.patterns?.[0];
  if (!pattern) return undefined;
  return { text: `Figure chartiste. ${patternText(pattern, true)}`, visual: patternCue(row, pattern) };
}
