/*
 * Turns the price-action setups of a unit into statements: break and retest, fair value gaps,
 * structure marks, order blocks and the reactions to them. Each kind has its own builder, which
 * makes a text and a picture and, for most kinds, a spoken sentence with the price or zone. The
 * exported functions gather the results, and a block with a reaction is told through that reaction
 * alone. Marks of liquidity still resting take no side; the other statements carry the direction
 * of their setup.
 */
import type { StructureMark } from '../../chart/detectors/chart-zones';
import type { OrderBlockReaction, OrderBlockZone } from '../../market-time/structure/order-blocks';
import { number, tradeDayClock } from '../../shell/formats';
import { chartChoice, visualCue } from '../analysis/visual-cues';
import type { OrderBlockStatement } from '../analysis/voice-cues';
import { spokenPrice } from '../formats';
import type { BreakRetestSetup, GapZone } from '../readings/setups';
import type { CueLine, JournalRow } from '../types';
import { spokenFrame } from '../units';
import { realtimeTrend } from '../words';

/** An argument about a price-action setup, with the price or the zone where it stands. */
export interface SetupStatement extends OrderBlockStatement {
  price?: number;
  low?: number;
  high?: number;
}

/**
 * Maps the flag to the sign used for directions: 1 for bullish, -1 for bearish.
 */
const sideOf = ({ bullish }: { bullish: boolean }) => (bullish ? 1 : -1);

function retestStatement(row: JournalRow, setup: BreakRetestSetup): SetupStatement {
  const { direction, level, time, retestIndex, retestTime } = setup;
  const side = realtimeTrend(direction);
  const status = retestIndex === undefined ? 'en attente du retest' : 'retest confirmé';
  const visual = visualCue(row, `Break & Retest ${side} · ${number(level)}`, {
    lines: [{ time, price: level }],
  });
  const text = `Break & Retest ${side} à ${number(level)} · ${status}`;
  const statement = chartChoice('retest', text, visual, direction);
  // Without a retest time the plain choice is returned: the sentence below says that the retest is
  // confirmed, which would be untrue while it is awaited.
  if (retestTime === undefined) return statement;
  return {
    ...statement,
    time: retestTime,
    price: level,
    speech: `Cassure et retest ${side} confirmé à ${spokenPrice(level)}`,
  };
}

function locationText(reference: number | undefined, { low, high }: GapZone): string {
  // Without a finite reference price the location is left out instead of guessed.
  if (!Number.isFinite(reference)) return '';
  // Both bounds belong to the zone: for 100 to 105, a reference of 105 is inside and 106 is above.
  if (reference! > high) return ' · prix au-dessus';
  return reference! < low ? ' · prix en dessous' : ' · prix dans la zone';
}

function gapStatement(row: JournalRow, label: 'FVG' | 'IFVG', zone: GapZone): SetupStatement {
  const side = sideOf(zone);
  const name = `${label} ${realtimeTrend(side)}`;
  const bounds = `${number(zone.low)} à ${number(zone.high)}`;
  const text = `${name} de ${bounds}${locationText(row.reference, zone)}`;
  return chartChoice(label, text, visualCue(row, `${name} · ${bounds}`, { zone }), side);
}

/** A mark in its line and in its spoken sentence. */
function markNames({ kind, bullish, end, liquidity }: StructureMark): [heading: string, spoken: string] {
  const side = realtimeTrend(bullish ? 1 : -1);
  // A mark without an end is liquidity that still rests, so it is named by its side and not as an
  // event. The slice swaps the first letter for a capital to open the spoken sentence.
  if (end === undefined) {
    const resting = `liquidité ${bullish ? 'acheteuse' : 'vendeuse'}`;
    return [`${kind} · ${resting}`, `L${resting.slice(1)}`];
  }
  // The swept liquidity is named by its own type, while the trap is named by the direction of the
  // mark: a bullish sweep trapped the sellers.
  if (kind === 'Liquidity Sweeps') {
    const swept = liquidity === 'BSL' ? 'acheteuse' : 'vendeuse';
    return [
      `Sweep ${liquidity} · piège ${bullish ? 'vendeur' : 'acheteur'}`,
      `Balayage de la liquidité ${swept}, suivi d’un rejet`,
    ];
  }
  // Ended marks other than sweeps come down to two names: BOS is a break of structure, and any
  // other kind reads as a change of character.
  const event = kind === 'BOS' ? 'Cassure de structure' : 'Changement de caractère';
  return [`${kind} ${side}`, `${event} ${side}`];
}

function markStatement(row: JournalRow, mark: StructureMark): SetupStatement {
  const { kind, price, time, end, bullish } = mark;
  const [heading, spoken] = markNames(mark);
  // Decides both the colour and the direction. A resting mark gets its own colour and direction 0,
  // whatever its bullish flag says. The statement's time is the end of the mark, or its start
  // while it has none.
  const isResting = end === undefined;
  const color = isResting ? '#9be4ff' : bullish ? '#8aefd1' : '#ff9eab';
  const line: CueLine = { time, end, price, label: heading, color };
  return {
    key: kind,
    text: `${heading} · ${number(price)}`,
    visual: visualCue(row, heading, { lines: [line] }),
    direction: isResting ? 0 : sideOf(mark),
    speech: `${spoken} à ${spokenPrice(price)}`,
    concept: kind,
    price,
    time: end ?? time,
  };
}

function blockStatement(row: JournalRow, zone: OrderBlockZone): SetupStatement {
  const { low, high, confirmed } = zone;
  const side = sideOf(zone);
  const heading = `Order Block ${realtimeTrend(side)}`;
  return {
    key: `block:${side}`,
    text: `${heading} · ${number(low)} à ${number(high)}`,
    visual: visualCue(row, heading, { zone }),
    direction: side,
    speech: `${heading} entre ${spokenPrice(low)} et ${spokenPrice(high)}`,
    concept: 'Order Block',
    time: confirmed,
    low,
    high,
  };
}

/**
 * The testing state names no rejection yet. Of the others, just the confirmed one mentions the
 * close; the rest reads as still forming.
 */
function reactionLabel({ side, state }: OrderBlockReaction): string {
  if (state === 'testing') return 'retest en cours, rejet à confirmer';
  const rejection = `rejet ${realtimeTrend(side)}`;
  return state === 'confirmed' ? `${rejection} confirmé à la clôture` : `${rejection} en formation`;
}

function reactionStatement(row: JournalRow, reaction: OrderBlockReaction): SetupStatement {
  const { zone, side, state, time, bar } = reaction;
  const { low, high } = zone;
  const isBuying = side > 0;
  const action = isBuying ? 'Rachat' : 'Revente';
  const label = reactionLabel(reaction);
  const title = `${action} sur Order Block · ${label}`;
  // "Rachat" is masculine and "Revente" feminine, hence the two endings. Before confirmation the
  // move is merely something to watch.
  const seen = state === 'confirmed' ? (isBuying ? 'observé' : 'observée') : 'à surveiller';
  const sentences = [
    `${action} ${seen} sur l’Order Block ${realtimeTrend(sideOf(zone))}, entre ${spokenPrice(low)} et ${spokenPrice(high)}, sur ${spokenFrame(row.label)}.`,
    `${label}.`,
    `Bougie du ${tradeDayClock(time)}, heure de New York.`,
  ];
  if (state === 'forming') sentences.push('La bougie est encore ouverte.');
  const speech = sentences.join(' ');
  // The line stands at the far bound of the zone: for a block from 100 to 105, a buying reaction
  // is invalidated at 100 and a selling one at 105.
  const invalidation = { price: isBuying ? low : high, label: 'Invalidation OB', color: '#ff9eab' };
  // The direction comes from the reaction, whereas the sentence names the block by its own bullish
  // flag. The state is part of the signature but not of the key, so a reaction keeps its key as it
  // moves from testing to confirmed while its signature changes.
  return {
    key: `block-reaction:${zone.time}:${side}`,
    text: `${title} · ${number(low)} à ${number(high)} · ${row.label}`,
    visual: visualCue(row, title, {
      zone,
      candle: bar,
      fitLevels: true,
      summary: [speech],
      lines: [invalidation],
    }),
    direction: side,
    speech,
    kind: 'orderBlock',
    concept: 'Order Block',
    reactionState: state,
    time,
    low,
    high,
    signature: JSON.stringify([row.key, zone.time, zone.confirmed, side, time, state]),
  };
}

/** What the price does at the order blocks of a unit. */
export function orderBlockReactionStatements(row: JournalRow | undefined): readonly SetupStatement[] {
  // A missing row or one without setups gives an empty list. Once setups exist, their list of
  // reactions must exist too.
  return row?.setups?.orderBlockReactions.map(reaction => reactionStatement(row, reaction)) ?? [];
}

/** The price-action setups of a unit. An order block that the price reacts to is told by its reaction. */
export function setupStatements(row: JournalRow | undefined): readonly SetupStatement[] {
  if (!row?.setups) return [];
  const { breakout, fvg, ifvg, structure, orderBlocks, orderBlockReactions } = row.setups;
  // A block is matched by its time and its bullish flag, not by object identity, so an equal copy
  // inside a reaction still counts as the same block.
  const isTold = ({ time, bullish }: OrderBlockZone) =>
    orderBlockReactions.some(({ zone }) => zone.time === time && zone.bullish === bullish);
  const statements: SetupStatement[] = [];
  if (breakout) statements.push(retestStatement(row, breakout));
  if (fvg) statements.push(gapStatement(row, 'FVG', fvg));
  if (ifvg) statements.push(gapStatement(row, 'IFVG', ifvg));
  // The order is fixed: retest and gaps, then structure marks, then blocks without a reaction, and
  // the reactions last. Filtering the blocks keeps one from being told twice.
  return [
    ...statements,
    ...Object.values(structure).map(mark => markStatement(row, mark)),
    ...orderBlocks.filter(zone => !isTold(zone)).map(zone => blockStatement(row, zone)),
    ...orderBlockReactionStatements(row),
  ];
}
