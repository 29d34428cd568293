/*
 * Checks that clicks on download links with a blob or data address end in `saveFile`, and that
 * other clicks still reach the link's own listener.
 */
import { expect, test, vi } from 'vitest';
import { installFileSaving } from './save-file';

test('files that the page makes go to the device, other links stay links', async () => {
  const saveFile = vi.fn();
  const ended = vi.fn();
  installFileSaving({ saveFile }, fetch.bind(globalThis), ended);
  const link = document.createElement('a');
  // Prevents the default so that the plain links at the end don't navigate away from the test
  // page.
  const clicked = vi.fn((event: Event) => event.preventDefault());
  link.addEventListener('click', clicked);
  document.body.append(link);

  const address = URL.createObjectURL(new Blob(['é'], { type: 'text/csv' }));
  Object.assign(link, { href: address, download: 'trades.csv' });
  link.click();
  // The blob was looked up during the click itself, so releasing its address now does no harm. "é"
  // is the bytes C3 A9, in base64 "w6k=".
  URL.revokeObjectURL(address);
  await vi.waitFor(() => expect(saveFile).toHaveBeenLastCalledWith('trades.csv', 'text/csv', 'w6k='));

  Object.assign(link, { href: 'data:text/plain,a', download: '' });
  // A dispatched event doesn't go through the replaced `click` method, so this one tests the
  // document's listener.
  link.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true }));
  await vi.waitFor(() =>
    expect(saveFile).toHaveBeenLastCalledWith('Quorvantelis-export', 'text/plain', 'YQ=='),
  );
  expect(clicked).not.toHaveBeenCalled();

  // Released long before the click.
  Object.assign(link, { href: address });
  // The blob is no longer kept and its address can't be fetched, so the save ends with false.
  link.click();
  await vi.waitFor(() => expect(ended.mock.calls).toEqual([[true], [true], [false]]));

  // First a download link to a place in the page, then a data address without `download`: each
  // lacks one of the two marks of an export.
  link.href = '#chart';
  link.click();
  link.removeAttribute('download');
  link.href = 'data:,a';
  link.click();
  expect(clicked).toHaveBeenCalledTimes(2);
  expect(saveFile).toHaveBeenCalledTimes(2);
});
