/*
 * Catches clicks on links to blob or data addresses that carry `download`, and passes the content
 * to the device as base64. Blobs are remembered when their address is made, since the address may
 * be gone by the time they are read. Clicks come in two ways, by the `click` method and as events,
 * and both lead to `save`, which reports the outcome through `ended`.
 */
import type { AndroidBridge } from './bridge';

function toBase64(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => {
      const address = String(reader.result);
      // Keeps what follows the comma: "data:text/csv;base64,w6k=" gives "w6k=".
      resolve(address.slice(address.indexOf(',') + 1));
    };
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

/** Makes links that download a file made by the page hand it to the device: a web view can't save it by itself. */
export function installFileSaving(
  bridge: Required<Pick<AndroidBridge, 'saveFile'>>,
  webFetch: typeof globalThis.fetch,
  ended: (saved: boolean) => void,
): void {
  const blobs = new Map<string, Blob>();
  const { createObjectURL, revokeObjectURL } = URL;
  URL.createObjectURL = source => {
    const address = createObjectURL.call(URL, source);
    // Other sources, such as a `MediaSource`, have no content to keep. An entry holds its blob in
    // memory until the address is revoked.
    if (source instanceof Blob) blobs.set(address, source);
    return address;
  };
  URL.revokeObjectURL = address => {
    blobs.delete(address);
    revokeObjectURL.call(URL, address);
  };

  const isExport = (link: HTMLAnchorElement) =>
    link.hasAttribute('download') && /^(blob|data):/i.test(link.href);

  async function save({ href, download }: HTMLAnchorElement): Promise<void> {
    try {
      // Callers release the address right after the click.
      const blob = blobs.get(href) ?? (await (await webFetch(href)).blob());
      const data = await toBase64(blob);
      bridge.saveFile(download || 'Quorvantelis-export', blob.type || 'application/octet-stream', data);
      ended(true);
    } catch {
      ended(false);
    }
  }

  const { click } = HTMLAnchorElement.prototype;
  // A link outside the document sends no event through it, so the listener below would miss it. An
  // export fires no click event here, so it isn't saved twice.
  HTMLAnchorElement.prototype.click = function (this: HTMLAnchorElement) {
    if (isExport(this)) void save(this);
    else click.call(this);
  };
  // Listens in the capture phase, to come before the listeners on the link itself; stopping the
  // event there keeps them from running.
  document.addEventListener(
    'click',
    event => {
      const link = event.target instanceof Element && event.target.closest<HTMLAnchorElement>('a[download]');
      if (!link || !isExport(link)) return;
      event.preventDefault();
      event.stopPropagation();
      void save(link);
    },
    true,
  );
}
