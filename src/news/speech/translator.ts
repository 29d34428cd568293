/*
 * Translates the English headlines inside a spoken part into French. `prepare` creates the device
 * translator in the background; `part` translates the headlines in parallel, trying the memory,
 * then the device, then the online service for public ones, and writes the results into a copy. An
 * empty string means no translation at every stage, so failures leave the original wording and do
 * not reach the voice as errors.
 */
import type { SpeechHeadline } from '../../journal/adjustments/types';
import type { VoicePart } from '../../journal/arguments/types';
import type { NewsTranslator } from '../../journal/speech/types';
import { minute } from '../../market-time/time/clock';
import { untilAborted } from '../../shell/abortable';
import { endpoints } from '../../shell/endpoints';
import { request, type ServiceRequest } from '../../shell/net/request';
import { after } from '../../shell/worker-clock';

const languages = { sourceLanguage: 'en', targetLanguage: 'fr' };

interface DeviceTranslator {
  translate(text: string, options: { signal: AbortSignal }): Promise<unknown>;
}

/** The browser's own translation, which sends nothing anywhere. */
export interface DeviceTranslation {
  availability(pair: typeof languages): Promise<string>;
  create(pair: typeof languages): Promise<DeviceTranslator>;
}

const deviceLimit = 850;
const onlineLimit = 2200;
/**
 * Counted in UTF-8 bytes, not characters: an accented letter takes two.
 */
const onlineBytes = 500;
const quotaWait = 15 * minute;
const mostKept = 256;
const references: Record<string, string> = { amp: '&', quot: '"', lt: '<', gt: '>' };

/**
 * One pass decodes each reference once, so `&amp;lt;` becomes `&lt;` and not `<`. The apostrophe
 * forms are absent from the table and take the fallback.
 */
function cleaned(answer: unknown): string {
  if (typeof answer !== 'string') return '';
  const text = answer.replace(/&(amp|quot|lt|gt|apos|#0?39);/g, (_, name) => references[name] ?? "'");
  return text.trim().slice(0, 600);
}

async function onDevice(translator: DeviceTranslator, title: string): Promise<string> {
  const late = new AbortController();
  const stopClock = after(deviceLimit, () => late.abort());
  try {
    // The race against the signal matters because a translator may ignore it; the wait then still
    // ends after 850 milliseconds.
    return cleaned(await untilAborted(translator.translate(title, { signal: late.signal }), late.signal));
  } catch {
    return '';
  } finally {
    stopClock();
  }
}

/** The online service; it is left alone for a while once its quota is spent. */
function createOnlineTranslation(fetcher: ServiceRequest['fetcher']): (title: string) => Promise<string> {
  let waitUntil = 0;
  async function read(response: Response): Promise<string> {
    // A 429 answer need not carry JSON, so its body is left unread and replaced by the same flag
    // that a spent quota sets.
    const body = response.status === 429 ? { quotaFinished: true } : await response.json();
    const status = Number(body.responseStatus);
    const isSpent = status === 429 || body.quotaFinished === true;
    if (isSpent) waitUntil = Date.now() + quotaWait;
    return response.ok && status === 200 && !isSpent ? cleaned(body.responseData?.translatedText) : '';
  }
  return async title => {
    // During the wait or for an overlong title no request is made.
    if (Date.now() < waitUntil || new TextEncoder().encode(title).length > onlineBytes) return '';
    const query = new URLSearchParams({ q: title, langpair: 'en|fr' });
    return request(`${endpoints.myMemory.url}/get?${query}`, { fetcher, timeout: onlineLimit }, read).catch(
      () => '',
    );
  };
}

function withTranslation(part: VoicePart, title: string, translation: string): VoicePart {
  if (!translation || translation === title) return part;
  // The sentence around the headline keeps its own punctuation.
  const french = /[.!?]$/.test(title) ? translation : translation.replace(/\s*[.!?]$/, '');
  // Splitting and joining replaces each occurrence literally; a replacement string would give a
  // `$&` in the translation a special meaning.
  const replace = <Text>(text: Text) =>
    typeof text === 'string' ? (text.split(title).join(french) as Text) : text;
  const { text, visual } = part;
  const shown = typeof visual === 'object' && {
    visual: { ...visual, summary: visual.summary?.map(replace) },
  };
  return { ...part, text: replace(text), ...shown };
}

/** Translates English headlines for the voice: on the device where it can, online only those that are public. */
export function createNewsTranslator({
  local = (globalThis as { Translator?: DeviceTranslation }).Translator,
  fetcher,
}: Pick<ServiceRequest, 'fetcher'> & { local?: DeviceTranslation } = {}): NewsTranslator {
  const online = createOnlineTranslation(fetcher);
  const known = new Map<string, string>();
  let device: DeviceTranslator | undefined;
  // Keeps a second `prepare` from creating another translator while the first is still under way.
  let creating = false;

  async function create(facility: DeviceTranslation): Promise<void> {
    creating = true;
    try {
      if ((await facility.availability(languages)) !== 'unavailable')
        device = await facility.create(languages);
    } catch {
      // The next start of the voice tries again.
    } finally {
      creating = false;
    }
  }

  async function translate({ title, public: isPublic }: SpeechHeadline): Promise<string> {
    if (known.has(title)) return known.get(title)!;
    // A private headline stops at the device: if that fails or is late, the result is empty and
    // the title goes nowhere.
    const french = (device && (await onDevice(device, title))) || (isPublic ? await online(title) : '');
    // Only successes are remembered, so a failed headline is tried again next time.
    if (french) known.set(title, french);
    // A Map keeps insertion order, so the 257th title pushes out the one stored first, however
    // recently it was used.
    if (known.size > mostKept) known.delete(known.keys().next().value!);
    return french;
  }

  return {
    prepare() {
      if (local && !device && !creating) void create(local);
    },
    part(part) {
      // Without a device, private headlines are dropped here; if none remain, `undefined` tells
      // the caller at once that there is nothing to wait for.
      const headlines = part.speechHeadlines?.filter(headline => headline && (headline.public || device));
      if (!headlines?.length) return undefined;
      return Promise.all(headlines.map(translate)).then(translations =>
        headlines.reduce(
          (result, { title }, place) => withTranslation(result, title, translations[place]),
          part,
        ),
      );
    },
  };
}
