import { hour } from '../../../market-time/time/clock';
import { fieldsOf } from '../../../shell/values/records';
import type { NewsArticle } from '../../types';
import { clockTolerance } from '../recent';
import { articleHosts, hostedLink, isInDomain } from '../sites';

/** What one message of the stream does to an article. */
export type BenzingaFrame =
  { action: 'deleted'; id: string } | { action: 'created' | 'updated'; id: string; article: NewsArticle };

/** How long Benzinga's articles count. */
export const benzingaWindow = 48 * hour;

const clean = (value: unknown) => (typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '');
const listOf = (list: unknown): readonly unknown[] => (Array.isArray(list) ? list : []);
/** Channels come as texts or as records with a name. */
const nameOf = (one: unknown) => clean(typeof one === 'string' ? one : fieldsOf(one).name);
/** The stream has two forms: this one, and an older one without a version. */
const kinds: readonly unknown[] = ['News/v1', 'news'];

function timeOf(value: unknown): number | undefined {
  const text = clean(value);
  return (/(Z|[+-]\d\d:?\d\d|GMT|UTC)$/i.test(text) && Date.parse(text)) || undefined;
}

/** Reads a message of the stream. It comes only once, so one dated a little ahead of the computer's clock is kept. */
export function benzingaNewsFrame(payload: unknown, now: number): BenzingaFrame | undefined {
  const { kind, data } = fieldsOf(payload);
  const event = fieldsOf(data);
  const content = fieldsOf(event.content);
  const action = clean(event.action).toLowerCase();
  const given = event.id ?? content.id;
  const id = typeof given === 'string' || Number.isSafeInteger(given) ? String(given) : '';
  if (!kinds.includes(kind) || !id || id.length > 160) return undefined;
  if (action === 'deleted') return { action, id };
  if (action !== 'created' && action !== 'updated') return undefined;

  const headline = clean(content.title);
  const created = content.created_at ?? content.created;
  const time = timeOf(created);
  const updatedAt = timeOf(content.updated_at ?? content.updated ?? event.timestamp);
  if (!headline || headline.length > 2000 || !time || time < now - benzingaWindow) return undefined;
  const knownAt = Math.max(now, time, updatedAt ?? 0);
  if (!(knownAt <= now + clockTolerance)) return undefined;
  const symbols = [
    ...listOf(content.securities).map(one => clean(fieldsOf(one).symbol)),
    ...listOf(content.stocks).map(nameOf),
  ]
    .map(name => name.toUpperCase())
    .filter(name => /^[A-Z][A-Z\d.-]{0,9}$/.test(name));
  const link = hostedLink(content.url, host => isInDomain(host, articleHosts.benzinga));
  const isMacro = listOf(content.channels).some(one => /econom|macro|fed|central bank/i.test(nameOf(one)));
  const article: NewsArticle = {
    id,
    provider: 'Benzinga API',
    sourceKind: 'benzinga-direct',
    licensed: true,
    public: false,
    headline,
    time,
    ...(updatedAt && { updatedAt }),
    knownAt,
    timePrecision: /\d\d:\d\d:\d\d/.test(clean(created)) ? 'second' : 'minute',
    symbols: [...new Set(symbols)],
    ...(link && { link }),
    ...(isMacro && { publicCategory: 'macro' }),
  };
  return { action, id, article };
}
