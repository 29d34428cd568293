import type { Page } from 'playwright-core';

type Area = 'localStorage' | 'sessionStorage';

/** Runs in the page: the product swallows a refused write, so it is told as an error here. */
export function tellRefusedWrites(): void {
  const { setItem } = Storage.prototype;
  Storage.prototype.setItem = function (key, value) {
    try {
      setItem.call(this, key, value);
    } catch (error) {
      if (key !== 'probe') console.error(`"${key}" was not saved: ${error}`);
      throw error;
    }
  };
}

/** The characters that each key takes, the longest first. */
export const storedKeys = (page: Page, area: Area) =>
  page.evaluate(
    area =>
      Object.entries<string>(window[area])
        .map(([key, value]) => ({
          key: key.replace(/^.*[0-9a-f]{64}\./, ''),
          characters: key.length + value.length,
        }))
        .sort((a, b) => b.characters - a.characters),
    area,
  );

export const storedCharacters = async (page: Page, area: Area) =>
  (await storedKeys(page, area)).reduce((sum, { characters }) => sum + characters, 0);

/** How many characters this browser takes, found by filling what is left. */
export async function storageQuota(page: Page): Promise<number> {
  const left = await page.evaluate(() => {
    let fits = 0;
    for (let more = 2 ** 23; more >= 1024; more /= 2)
      try {
        localStorage.setItem('probe', 'x'.repeat(fits + more));
        fits += more;
      } catch {}
    localStorage.removeItem('probe');
    return fits;
  });
  return left + (await storedCharacters(page, 'localStorage'));
}
