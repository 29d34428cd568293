const entity = /&(?:#\d+|#x[\da-f]+|[a-z][a-z\d]*);/gi;
const xmlEntity = /^&(?:#.*|amp|lt|gt|quot|apos);$/;
const inlineMarkup = /<\/?(?:a|b|i|u|em|strong|span|sup|sub|font|small)(?:\s[^<>]*)?>/gi;
const blockMarkup = /<\/?(?:p|br|div|img)(?:\s[^<>]*)?\/?>/gi;

const characterOf = (name: string) =>
  new DOMParser().parseFromString(`<p>${name}`, 'text/html').body.textContent!;

/** A title as it is meant to be read: many feeds write HTML into it. */
export function plainTitle(title: string): string {
  return title
    .replace(inlineMarkup, '')
    .replace(blockMarkup, ' ')
    .replace(entity, characterOf)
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

function parse(text: string): Element | undefined {
  const page = new DOMParser().parseFromString(text, 'application/xml');
  return page.getElementsByTagNameNS('*', 'parsererror').length ? undefined : page.documentElement;
}

/** Escapes what XML doesn't know: HTML's entities, a bare ampersand, control characters. */
const repaired = (text: string) =>
  text
    .replace(/[^\P{Cc}\t\n\r]/gu, '')
    .replace(/<!\[CDATA\[[\s\S]*?\]\]>|&(?:#\d+;|#x[\da-f]+;|[a-z][a-z\d]*;)?/gi, found => {
      if (found[0] === '<' || xmlEntity.test(found)) return found;
      return found === '&'
        ? '&amp;'
        : characterOf(found).replace(/[&<>"]/g, sign => `&#${sign.charCodeAt(0)};`);
    });

/** A feed that came whole but doesn't parse, without the entries that are at fault. */
function withoutBrokenEntries(text: string): Element | undefined {
  const [opening, name] = /<((?:\w+:)?(?:rss|RDF|feed))(?:\s[^>]*)?>/.exec(text) ?? [];
  const closing = `</${name}>`;
  if (!opening || !text.includes(closing)) return undefined;
  const entries = text.match(/<(item|entry)[\s>][\s\S]*?<\/\1>/g) ?? [];
  const sound = entries.slice(0, 200).filter(entry => parse(opening + entry + closing));
  return sound.length ? parse(opening + sound.join('') + closing) : undefined;
}

/** The entries of an RSS, RDF or Atom text; fails for any other. */
export function feedEntries(text: string): Element[] {
  const whole = text.trimStart();
  const root = parse(whole) ?? parse(repaired(whole)) ?? withoutBrokenEntries(repaired(whole));
  if (!root || !['rss', 'RDF', 'feed'].includes(root.localName)) throw new Error('Flux RSS invalide.');
  return ['item', 'entry'].flatMap(name => [...root.getElementsByTagNameNS('*', name)]);
}
