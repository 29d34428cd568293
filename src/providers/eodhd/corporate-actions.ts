/*
 * Turns EODHD's dividend and split rows into checked actions, keeps them in stored shared state
 * and offers them as agenda entries. Parsing stands apart from storage: the caller passes parsed
 * rows to `add`, which merges them with the known ones. `entries` builds its drafts anew from the
 * value held at that moment, so it reflects what has been loaded or added so far.
 */
import type { EntryDraft } from '../../calendar-macro/calendar/markets/entries';
import { frenchFigures } from '../../calendar-macro/calendar/values';
import type { StorageArea } from '../../shell/host';
import { ServiceError } from '../../shell/net/service-error';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';
import { dayOf, present, textOf } from './answers';

/** A dividend or a split. */
export interface EodhdCorporateAction {
  symbol: string;
  kind: 'dividend' | 'split';
  /** Of a dividend: its ex-date. */
  date: string;
  source: 'EODHD';
  declarationDate?: string;
  recordDate?: string;
  paymentDate?: string;
  value?: number;
  currency?: string;
  period?: unknown;
  /** The ratio as the provider writes it. */
  split?: string;
}

/** The dividends or splits of a stock in an answer. */
export function parseEodhdCorporateActions(
  payload: unknown,
  symbol: string,
  kind: EodhdCorporateAction['kind'],
): EodhdCorporateAction[] {
  // An answer that isn't a list fails, so it can't pass for a stock without dividends or splits.
  if (!Array.isArray(payload))
    throw new ServiceError('invalid', 'Opérations sur titres EODHD : format incompatible.');
  return payload.map(fieldsOf).flatMap(row => {
    const date = dayOf(row.date);
    // The date is part of an action's identity, so a row without a real one is dropped.
    if (!date) return [];
    const action = { symbol, kind, date, source: 'EODHD' } as const;
    if (kind === 'split') return present({ ...action, split: textOf(row.split) });
    // An amount counts only as a number: 0.26 is kept, the text "0.26" is left out.
    return present({
      ...action,
      declarationDate: dayOf(row.declarationDate),
      recordDate: dayOf(row.recordDate),
      paymentDate: dayOf(row.paymentDate),
      value: Number.isFinite(row.value) ? Number(row.value) : undefined,
      currency: textOf(row.currency),
      period: row.period,
    });
  });
}

/**
 * A split gives one entry. A dividend gives one for its ex-date and a second when its payment date
 * is known; the name in the id keeps the two apart even on the same day.
 */
function agendaEntries(action: EodhdCorporateAction): EntryDraft[] {
  const { symbol, kind, date, split, value, currency = '', declarationDate, paymentDate } = action;
  const entry = (name: string, day: string, title: string, details?: string): EntryDraft => ({
    id: `eodhd:${name}:${symbol}:${day}`,
    date: day,
    type: kind === 'split' ? 'corporate' : 'dividend',
    title: `${symbol} · ${title}`,
    details,
    symbol,
    source: 'EODHD',
    dateOnly: true,
    importance: 45,
    tone: 'neutral',
    importanceBasis: 'Événement sur titre, importance estimée',
  });
  if (kind === 'split') return [entry('split', date, `Split ${split || 'ratio non fourni'}`)];
  const amount = `Montant ${frenchFigures(String(value ?? 'non fourni'))} ${currency}`;
  return [
    entry('ex-div', date, 'Ex-dividende', `${amount} · déclaré ${declarationDate ?? 'date non fournie'}`),
    ...(paymentDate ? [entry('payment', paymentDate, 'Paiement du dividende', amount)] : []),
  ];
}

/**
 * Rows are checked one by one, so a damaged one is lost without taking the others along.
 */
function readStored(stored: unknown): EodhdCorporateAction[] {
  if (!Array.isArray(stored)) return [];
  return stored.filter(row => row?.source === 'EODHD' && typeof row.symbol === 'string' && dayOf(row.date));
}

/** Keeps the dividends and splits that the trader's tests brought, for the agenda. */
export function createCorporateActions(local: StorageArea, changed: () => void) {
  const actions = createSharedValue(local, 'eodhdCorporateSampleV1', readStored, changed);
  // A failed load is swallowed here, as nobody awaits it.
  void actions.load().catch(() => {});
  return {
    entries: (): EntryDraft[] => actions.value.flatMap(agendaEntries),
    add(rows: readonly EodhdCorporateAction[]): void {
      // Symbol, kind and date identify an action. A new row with the same three replaces the known
      // one but keeps its place in the list; a split and a dividend of the same day both stay.
      actions.change(known => [
        ...new Map([...known, ...rows].map(row => [[row.symbol, row.kind, row.date].join(), row])).values(),
      ]);
    },
  };
}
