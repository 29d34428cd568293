import { ServiceError } from '../../shell/net/service-error';
import { sameJson } from '../../shell/values/same-json';
import { type AnswerRow, answerRows, isNumber, isRow, plainText } from './answer-values';

/** The query of a request. */
export type FxQuery = Record<string, string | number | boolean | undefined>;

/** An answer of the service that carries rows, whole or up to some page. */
export type FxDataset = AnswerRow & { data: AnswerRow[] };

/** A stored answer with what it was asked for. */
export interface FxRawDataset {
  payload: FxDataset;
  parameters?: FxQuery;
  fetchedAt: number;
  /** No further page was announced. */
  complete: boolean;
  /** The number of pages received; on what is saved between two pages. */
  pages?: number;
}

/** One request; gives the parsed answer. */
export type FxGet = (path: string, query: FxQuery) => Promise<unknown>;

const pageSize = 100;

/** An answer as a dataset; undefined for one without rows. */
export function asDataset(payload: unknown): FxDataset | undefined {
  const data = answerRows(payload);
  return data && { ...(payload as AnswerRow), data };
}

/** A stored answer with rows that wasn't written by a wrong clock. */
export function storedDataset(stored: unknown): FxRawDataset | undefined {
  if (!isRow(stored) || !isNumber(stored.fetchedAt) || stored.fetchedAt > Date.now()) return undefined;
  const payload = asDataset(stored.payload);
  const parameters = (isRow(stored.parameters) ? stored.parameters : {}) as FxQuery;
  return payload && { ...(stored as unknown as FxRawDataset), payload, parameters };
}

/** What an answer says about its further pages. */
export function paginationOf({ pagination }: AnswerRow): AnswerRow {
  return isRow(pagination) ? pagination : {};
}

const isStated = (value: unknown) => value !== undefined && value !== null;

/** Whether two answers contradict one another in one of some members. */
function differ(a: AnswerRow, b: AnswerRow, members: readonly string[]): boolean {
  return members.some(name => isStated(a[name]) && isStated(b[name]) && a[name] !== b[name]);
}

const series = ['currency', 'indicator', 'selected_series_id'];

/** Whether what was saved up to some page is still the beginning of what the service serves now. */
function continues(saved: FxDataset, firstPage: FxDataset): boolean {
  const { next_offset, total_count } = paginationOf(saved);
  return (
    isStated(saved.dataset_version) &&
    ['dataset_version', ...series].every(name => saved[name] === firstPage[name]) &&
    saved.data.length >= firstPage.data.length &&
    next_offset === saved.data.length &&
    Number.isSafeInteger(total_count) &&
    total_count === paginationOf(firstPage).total_count &&
    sameJson(saved.data.slice(0, firstPage.data.length), firstPage.data)
  );
}

/** What a caller wants of a paged read. */
export interface PagingOptions {
  signal?: AbortSignal;
  /** Hears of each page with everything received so far: what it saves is where a later read goes on. */
  onPage?(progress: {
    payload: FxDataset;
    pages: number;
    rows: number;
    complete: boolean;
  }): Promise<void> | void;
  resume?: FxRawDataset;
}

/** How far a read came that failed. */
export interface ReceivedSoFar {
  receivedRows?: number;
}

/** Reads every page of a dataset; fails rather than leave a gap or mix two versions. */
export async function fxAllPages(
  get: FxGet,
  path: string,
  parameters: FxQuery,
  { signal, onPage, resume }: PagingOptions = {},
): Promise<FxDataset> {
  signal?.throwIfAborted();
  const saved = asDataset(resume?.payload);
  if (resume?.complete && saved) {
    const { has_more, total_count } = paginationOf(saved);
    if (has_more === false && total_count === saved.data.length) return saved;
  }

  let first: FxDataset | undefined;
  let rows: AnswerRow[] = [];
  let pages = 0;
  const asked = new Set<number>();
  for (let offset = 0; ; ) {
    signal?.throwIfAborted();
    if (asked.has(offset))
      throw new ServiceError('coverage', 'Pagination FXMacroData répétée ; chargement incomplet.');
    asked.add(offset);
    let answer: unknown;
    try {
      answer = await get(path, { ...parameters, limit: pageSize, offset });
    } catch (error) {
      throw Object.assign(error as Error, { receivedRows: rows.length } satisfies ReceivedSoFar);
    }
    const page = asDataset(answer);
    if (!page) throw new ServiceError('invalid', 'Données FXMacroData incompatibles avec la pagination.');
    first ??= page;
    if (differ(first, page, [...series, 'dataset_version']))
      throw new ServiceError(
        'coverage',
        'La série ou sa version a changé entre deux pages ; les pages ne sont pas mélangées.',
      );
    let pagination = paginationOf(page);
    let received = page.data.length;
    if (!received && pagination.has_more === true)
      throw new ServiceError('coverage', 'Page vide avec une suite annoncée ; chargement incomplet.');

    if (!offset && saved && continues(saved, page)) {
      rows = [...saved.data];
      pages = resume?.pages ?? Math.ceil(rows.length / pageSize);
      pagination = paginationOf(saved);
      received = rows.length;
    } else {
      rows.push(...page.data);
      pages++;
    }

    const { has_more, total_count } = pagination;
    const more = typeof has_more === 'boolean' ? has_more : received === pageSize;
    const next = Number(pagination.next_offset ?? offset + received);
    if (!more && Number.isSafeInteger(total_count) && total_count !== rows.length)
      throw new ServiceError('coverage', 'Nombre total d’observations non confirmé ; chargement incomplet.');
    const payload: FxDataset = {
      ...first,
      data: [...rows],
      pagination: { ...pagination, has_more: more, next_offset: more ? next : null },
    };
    await onPage?.({ payload, pages, rows: rows.length, complete: !more });
    if (!more) return payload;
    if (!Number.isSafeInteger(next) || next <= offset)
      throw new ServiceError('coverage', 'Prochain offset FXMacroData invalide ; chargement incomplet.');
    offset = next;
  }
}

const identityOf = ({ observation_id, announcement_id, id, ...row }: AnswerRow) =>
  plainText(observation_id) ||
  plainText(announcement_id) ||
  plainText(id) ||
  JSON.stringify([row.date, row.announcement_datetime, row.selected_series_id]);

/** A stored dataset with the rows of a new answer, the latest first. Fails when the series is no longer the same. */
export function fxMergeDataset(previous: FxDataset | undefined, incoming: FxDataset): FxDataset {
  if (!previous) return incoming;
  if (differ(previous, incoming, [...series, 'dataset_version', 'unit']))
    throw new ServiceError(
      'coverage',
      'La série, son unité ou sa version a changé ; le relevé sauvegardé est conservé. Un rechargement intégral est nécessaire.',
    );
  const rows = new Map([...previous.data, ...incoming.data].map(row => [identityOf(row), row]));
  const data = [...rows.values()].sort((a, b) => {
    const [dateA, dateB] = [plainText(a.date), plainText(b.date)];
    if (dateA !== dateB) return dateA < dateB ? 1 : -1;
    return Number(b.announcement_datetime ?? 0) - Number(a.announcement_datetime ?? 0);
  });
  return {
    ...previous,
    ...incoming,
    data,
    pagination: {
      ...paginationOf(incoming),
      offset: 0,
      has_more: false,
      next_offset: null,
      total_count: data.length,
    },
  };
}
