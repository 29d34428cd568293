import { saveHistoricalNq, storedHistoricalNq } from '../../src/recognition/archive/storage/store';
import type { NqMinutes } from '../samples/nq-minutes';

/** Held while the sample is being stored. */
export const sampleLock = 'desk-sample-archive';
/** The market comes first; in ms. Shorter than a second, so that no played speed changes it. */
const headStart = 990;

// On the phone the page puts the app's network in the place of the browser's.
const webFetch = fetch.bind(globalThis);

/** Keeps the sample as an import would. The trader's own archive stays. */
async function store({ name, start, end, count }: NqMinutes, desk: string): Promise<void> {
  const kept = (await storedHistoricalNq())?.file.name;
  if (kept && (kept === name || !kept.includes('simule'))) return;
  await new Promise(done => setTimeout(done, headStart));
  const reply = await webFetch(`${desk}/desk/samples/${name}`);
  if (!reply.ok) throw new Error(`The sample archive answers ${reply.status}.`);
  await saveHistoricalNq({ file: new File([await reply.blob()], name), zone: 'NY', start, end, count });
}

/** Stores the sample in the background; `desk` is the desk's address where it isn't the page's. */
export function storeSampleArchive(sample: NqMinutes, desk = ''): void {
  navigator.locks.request(sampleLock, () => store(sample, desk)).catch(console.warn);
}

/** The source of a worker that starts another one's script once the sample is stored, and loses no request meanwhile. */
const afterSample = (script: string) => `
  const held = [];
  const hold = event => { held.push(event.data); event.stopImmediatePropagation(); };
  addEventListener('message', hold);
  await navigator.locks.request(${JSON.stringify(sampleLock)}, () => {});
  await import(${JSON.stringify(script)});
  removeEventListener('message', hold);
  for (const data of held) dispatchEvent(new MessageEvent('message', { data }));
`;

/**
 * Gives the workstation the sample NQ archive, in the background. The archive's own worker reads it: to the page that
 * one only takes a little longer to start.
 */
export function loadSampleArchive(sample: NqMinutes): void {
  storeSampleArchive(sample);
  globalThis.Worker = new Proxy(Worker, {
    construct(target, [url, options]: [string | URL, WorkerOptions?]) {
      const { href } = new URL(url, location.href);
      if (!href.includes('archive-thread')) return new target(url, options);
      return new target(
        URL.createObjectURL(new Blob([afterSample(href)], { type: 'text/javascript' })),
        options,
      );
    },
  });
}
