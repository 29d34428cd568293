import { ServiceError } from '../../../shell/net/service-error';
import { type AnswerRow, isIndicator, isRow } from '../answer-values';
import type { FxGet } from '../datasets';

/** The service's list of releases: what is published, not the values. */
export interface FxReleaseCatalogue {
  definitions: AnswerRow[];
  /** The number of definitions that the service announced. */
  total: number;
  revision?: unknown;
  complete: true;
}

const isCount = (value: unknown, least: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least;

const isUsdRelease = ({ id, data_type, currency, currencies }: AnswerRow) =>
  typeof id === 'string' &&
  data_type === 'Release Calendar' &&
  (currency === 'USD' || (Array.isArray(currencies) && currencies.includes('USD')));

/** Reads the whole list of US releases; fails rather than leave a gap. */
export async function fxReleaseCatalogue(get: FxGet, signal?: AbortSignal): Promise<FxReleaseCatalogue> {
  const definitions = new Map<unknown, AnswerRow>();
  let revision: unknown;
  for (let page = 1; ; page++) {
    signal?.throwIfAborted();
    const answer = await get('/v1/catalogue', {
      currency: 'USD',
      data_type: 'Release Calendar',
      sort: 'relevance',
      page,
      page_size: 50,
    });
    const { results, total, pages, page: answered, revision: stated } = isRow(answer) ? answer : {};
    if (!Array.isArray(results) || !isCount(total, 0) || !isCount(pages, 1) || answered !== page)
      throw new ServiceError('invalid', 'Pagination du catalogue Release Calendar non confirmée.');
    revision ??= stated;
    if (stated !== undefined && stated !== null && stated !== revision)
      throw new ServiceError('coverage', 'Le catalogue a changé pendant sa lecture. Relance le chargement.');
    for (const item of results.filter(isRow).filter(isUsdRelease)) definitions.set(item.id, item);
    if (page >= pages) {
      if (definitions.size !== total)
        throw new ServiceError('coverage', 'Le catalogue ne contient pas toutes les définitions annoncées.');
      return { definitions: [...definitions.values()], total, revision, complete: true };
    }
    if (!results.length) throw new ServiceError('coverage', 'Page vide avant la fin annoncée du catalogue.');
  }
}

/** A data catalogue: what the service offers of one currency, by series. */
export type FxCatalogue = Record<string, AnswerRow>;

/** The catalogue that an answer carries; undefined when it is no record. */
export function catalogueOf(payload: unknown): FxCatalogue | undefined {
  const catalogue = isRow(payload) ? (payload.catalogue ?? payload) : undefined;
  return isRow(catalogue) ? (catalogue as FxCatalogue) : undefined;
}

/** The series that a data catalogue answer describes. */
export function fxCatalogueEntries(payload: unknown): FxCatalogue {
  const catalogue = catalogueOf(payload);
  if (!catalogue) throw new ServiceError('invalid', 'Catalogue des indicateurs FXMacroData incompatible.');
  return Object.fromEntries(
    Object.entries(catalogue).filter(
      ([indicator, member]) => isIndicator(indicator) && isRow(member) && typeof member.name === 'string',
    ),
  );
}

/** Whether the service offers a series; undefined where the catalogue doesn't say. */
export function isAvailable(member: unknown): boolean | undefined {
  const available = isRow(member) && isRow(member.coverage) ? member.coverage.available : undefined;
  return typeof available === 'boolean' ? available : undefined;
}
