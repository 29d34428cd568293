import { chartFeedNames } from './feed-names';
import type { FeedKey } from './types';

/** The places of the page where the feed is chosen and restarted, and what the choice does. */
export interface ChartFeedControls {
  selects: readonly HTMLSelectElement[];
  buttons: readonly HTMLButtonElement[];
  read(): FeedKey;
  /** The feed can't be changed now. */
  isLocked(): boolean;
  onChange(feed: FeedKey): void;
  onReconnect(): void;
}

const isFeed = (key: string): key is FeedKey => Object.hasOwn(chartFeedNames, key);

/** Keeps all places where the feed is chosen in step. Gives what does so after a change made elsewhere. */
export function setupChartFeedControls(controls: ChartFeedControls): () => void {
  const { selects, buttons, read, isLocked } = controls;

  function sync(): void {
    const locked = isLocked();
    const feed = read();
    for (const select of selects) {
      if (select.value !== feed) select.value = feed;
      select.disabled = locked;
    }
    for (const button of buttons) button.disabled = locked;
  }

  /** The places agree again, also when the change fails. */
  const act = (run: () => void) => {
    try {
      if (!isLocked()) run();
    } finally {
      sync();
    }
  };

  for (const select of selects)
    select.addEventListener('change', () => {
      const { value } = select;
      act(() => isFeed(value) && value !== read() && controls.onChange(value));
    });
  for (const button of buttons) button.addEventListener('click', () => act(controls.onReconnect));
  sync();
  return sync;
}
