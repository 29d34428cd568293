/*
 * Reduces evidence from several sources to one item for each measurement. Each item gets an
 * identity from its title and unit, and a time to compare by. selectMacroEvidence groups items on
 * these and lets a later item replace the kept one only when it is strictly ahead. An item without
 * an identity or a time can't be matched with a rival, so it passes through and follows the
 * grouped ones in the result.
 */
import { calendarDate } from '../../market-time/time/wall-time';
import type { MacroEvidence } from './types';

type Item = Partial<MacroEvidence> & { seriesIdentity?: string };

const plain = (text: string | null | undefined) =>
  (text ?? '').normalize('NFKD').replace(/\p{M}/gu, '').toLowerCase();

/** How much a source is preferred: 0 is the best. */
export function macroSourceRank({ provider = '', source = '' }: Pick<Item, 'provider' | 'source'>): number {
  const name = `${provider} ${source}`;
  // The order of the patterns is the order of preference: a name with FRED in it gets 1, and one
  // that fits no pattern gets 3.
  const rank = [/fxmacrodata/i, /fred|federal reserve/i, /alpha/i].findIndex(words => words.test(name));
  return rank < 0 ? 3 : rank;
}

/** What an item measures, whoever tells it; nothing when that can't be said. */
export function macroSeriesIdentity(item: Item): string | undefined {
  if (item.seriesIdentity) return item.seriesIdentity;
  const title = plain(item.title);
  const unit = plain(item.unit);
  const both = `${title} ${unit}`;
  const other = item.key ? `other:${item.key}:${unit}` : undefined;
  // The rules below hold for percentages only. An index level of the same title keeps its own
  // identity, such as other:x:index:number, and so can't displace a rate.
  if (!/%\s*$/.test(String(item.actual)) && !/percent|%/.test(unit))
    return other && `${other}:${typeof item.actual}`;
  if (/unemployment rate|taux de chomage/.test(title)) return 'unemployment-rate:percent';

  const yearly = /y\/y|yoy|sur un an/.test(both) ? 'yoy' : undefined;
  if (/cpi|ipc|consumer price|inflation/.test(title) && !/ppi|producer|pce|hicp|rpi/.test(title)) {
    const change = yearly ?? (/m\/m|mom/.test(both) && 'mom');
    if (change) return `${/core|sous.jacent/.test(title) ? 'core' : 'headline'}-cpi:${change}:percent`;
  }
  if (/gdp|pib|gross domestic product/.test(title)) {
    const change = /q\/q|qoq|trimestrielle/.test(both) ? 'qoq' : yearly;
    // The French negation contains the word it negates, so it is tested first: "PIB réel ·
    // croissance trimestrielle non annualisée" gives real-gdp:qoq:none:percent.
    const isAnnualised = !title.includes('non annualis') && /saar|annualis/.test(both);
    if (change) return `real-gdp:${change}:${isAnnualised ? 'saar' : 'none'}:percent`;
  }
  if (!/funds|policy|interest rate|taux directeur|taux des fonds/.test(title)) return other;
  if (/moyenne mensuelle|monthly average/.test(title)) return 'effective-funds-rate:monthly-average:percent';
  const isDecision = /policy|interest rate|rate decision|taux directeur|federal funds rate/.test(title);
  return isDecision ? 'policy-rate:decision:percent' : undefined;
}

function comparisonTime({ timeBasis, time, observationPeriod = '' }: Item): number | undefined {
  if (timeBasis !== 'observation') return Number.isFinite(time) ? time : undefined;
  const month = /^(\d{4}-\d\d)(-\d\d)?$/.exec(observationPeriod)?.[1];
  return month ? calendarDate(`${month}-01`) : undefined;
}

const knownTime = (item: Item) => item.knownAt ?? item.fetchedAt ?? item.time ?? 0;

/** Lets one measurement count once: the newest period wins, then the better source, then what was known last. */
export function selectMacroEvidence<Evidence extends Item>(evidence: readonly Evidence[]): Evidence[] {
  const kept = new Map<string, Evidence>();
  const independent: Evidence[] = [];
  for (const item of evidence) {
    const identity = macroSeriesIdentity(item);
    const time = comparisonTime(item);
    if (identity === undefined || time === undefined) {
      independent.push(item);
      continue;
    }
    // Items dated by observed period and items dated by publication stay apart, since their times
    // can't be compared.
    const key = [item.country, item.pillar, identity, item.timeBasis === 'observation'].join('|');
    const rival = kept.get(key);
    // A difference of 0 passes on to the next criterion. On a full tie the item that came first
    // stays.
    const lead =
      !rival ||
      (time - comparisonTime(rival)! ||
        macroSourceRank(rival) - macroSourceRank(item) ||
        knownTime(item) - knownTime(rival)) > 0;
    if (lead) kept.set(key, item);
  }
  return [...kept.values(), ...independent];
}
