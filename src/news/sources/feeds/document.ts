const entity = /&(?:#\d+|#x[\da-f]+|[a-z][a-z\d]*);/gi;
const xmlEntity = /^&(?:#.*|amp|lt|gt|quot|apos);$/;
// Here and below each search ends where the next could begin: those that went on to the end took half a minute.
const cdataOrEntity = /<!\[CDATA\[(?:(?!<!\[CDATA\[)[\s\S])*?\]\]>|&(?:#\d+;|#x[\da-f]+;|[a-z][a-z\d]*;)?/gi;
const completeEntry = /<(item|entry)[\s>](?:(?!<\1[\s>])[\s\S])*?<\/\1>/g;
const feedOpening = /<((?:\w+:)?(?:rss|RDF|feed))(?:\s[^<>]{0,4000})?>/;
const inlineMarkup = /<\/?(?:a|b|i|u|em|strong|span|sup|sub|font|small)(?:\s[^<>]*)?>/gi;
const blockMarkup = /<\/?(?:p|br|div|img)(?:\s[^<>]*)?\/?>/gi;

// The page that reads a feed also watches the trader's stops: no text, however hostile, may hold it up.
export const longestFeed = 4_000_000;
/** No title and no link is longer. */
export const longestText = 2000;

/** HTML knows some 2,200 names: a text with more of them was made to hold up the page. */
const mostNames = 3000;

/** Stands between the entities that are read together. It is half a character, which none of them can mean. */
const gap = '\uD800';

/** The characters that entities stand for. One document reads them all: each costs its time. */
function charactersOf(entities: readonly string[]): Map<string, string> {
  const names = [...new Set(entities)];
  if (!names.length || names.length > mostNames) return new Map();
  const { body } = new DOMParser().parseFromString(`<p>${names.join(gap)}`, 'text/html');
  const characters = body.textContent!.split(gap);
  return new Map(names.map((name, at) => [name, characters[at]]));
}

/** A title as it is meant to be read: many feeds write HTML into it. One that is too long to be a title is none. */
export function plainTitle(title: string): string {
  if (title.length > longestText) return '';
  const text = title.replace(inlineMarkup, '').replace(blockMarkup, ' ');
  const characters = charactersOf(text.match(entity) ?? []);
  return text
    .replace(entity, name => characters.get(name)!)
    .replace(/\s+/g, ' ')
    .trim();
}

/** The text of a feed, in the encoding that its first bytes, its answer or its declaration name. */
export function feedText(bytes: Uint8Array, contentType: string | null): string {
  const head = String.fromCharCode(...bytes.subarray(0, 200));
  const marked = [
    ['\xef\xbb\xbf', 'utf-8'],
    ['\xff\xfe', 'utf-16le'],
    ['\xfe\xff', 'utf-16be'],
  ].find(([mark]) => head.startsWith(mark))?.[1];
  const served = /charset="?([\w-]+)/i.exec(contentType ?? '')?.[1];
  const declared = /<\?xml[^>]*encoding=["']([\w-]+)/i.exec(head)?.[1];
  for (const encoding of [marked, served, declared, 'utf-8']) {
    try {
      if (encoding) return new TextDecoder(encoding, { fatal: true }).decode(bytes);
    } catch {
      // An unknown or wrong name: the next one may fit.
    }
  }
  return new TextDecoder().decode(bytes);
}

type Parse = (text: string) => Element | undefined;

/** What one feed may cost: two seconds. The largest of real ones takes a quarter of it. */
const mostWork = 4_000_000;

/** For each element the browser looks through all namespaces that stand open, and an element itself costs like eleven. */
function workOf(text: string): number {
  const elements = text.match(/<[^\s!?/]/g)?.length ?? 0;
  return elements * (11 + (text.match(/xmlns/g)?.length ?? 0));
}

/** Reads the texts that one feed is made of; one for which too little time is left gives nothing. */
function createParser(): Parse {
  let left = mostWork;
  return text => {
    // Declared once and used often, a long text would fill the memory.
    if (/<!(?:ENTITY|ATTLIST)/.test(text)) return undefined;
    const work = workOf(text);
    if (work > left) return undefined;
    left -= work;
    const page = new DOMParser().parseFromString(text, 'application/xml');
    return page.getElementsByTagNameNS('*', 'parsererror').length ? undefined : page.documentElement;
  };
}

/** Escapes what XML doesn't know: HTML's entities, a bare ampersand, control characters. */
function repaired(text: string): string {
  const characters = charactersOf((text.match(entity) ?? []).filter(found => !xmlEntity.test(found)));
  return text.replace(/[^\P{Cc}\t\n\r]/gu, '').replace(cdataOrEntity, found => {
    if (found[0] === '<' || xmlEntity.test(found)) return found;
    const character = characters.get(found) ?? found;
    return character.replace(/[&<>"]/g, sign => `&#${sign.charCodeAt(0)};`);
  });
}

/** A feed that came whole but doesn't parse, without the entries that are at fault. */
function withoutBrokenEntries(text: string, parse: Parse): Element | undefined {
  const [opening, name] = feedOpening.exec(text) ?? [];
  const closing = `</${name}>`;
  if (!opening || !text.includes(closing)) return undefined;
  const entries = text.match(completeEntry) ?? [];
  const sound = entries.slice(0, 200).filter(entry => parse(opening + entry + closing));
  return sound.length ? parse(opening + sound.join('') + closing) : undefined;
}

function parseRepaired(text: string, parse: Parse): Element | undefined {
  const mended = repaired(text);
  return parse(mended) ?? withoutBrokenEntries(mended, parse);
}

/** The entries of an RSS, RDF or Atom text; fails for any other. */
export function feedEntries(text: string): Element[] {
  const whole = text.length > longestFeed ? '' : text.trimStart();
  const parse = createParser();
  const root = parse(whole) ?? parseRepaired(whole, parse);
  if (!root || !['rss', 'RDF', 'feed'].includes(root.localName)) throw new Error('Flux RSS invalide.');
  return ['item', 'entry'].flatMap(name => [...root.getElementsByTagNameNS('*', name)]);
}
