import { expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import markup from './dom.html?raw';
import { createStructureReplay } from './structure-replay';

test('the market structure walks through a replay with the replay’s own buttons', () => {
  // The markup must be in place before `createStructureReplay`, which looks its elements up at
  // once. Removing the template tags puts their content in the document itself.
  document.body.innerHTML = `${markup.replaceAll(/<\/?template[^>]*>/g, '')}
    <select id="structure-timeframe"><option>15m</option></select>
    <button id="replay-previous-bar" disabled>◀ Bougie préc.</button>
    <button id="replay-play">Pause</button><button id="replay-next-bar">Bougie suiv. ▶</button>`;
  const moveByBar = vi.fn();
  const refresh = vi.fn();
  const played = vi.fn();
  $('replay-play')!.addEventListener('click', played);
  // `market` reads this variable at each call, so assigning it starts the replay.
  let replayTime: number | undefined;
  const sync = createStructureReplay({ market: () => ({ replayTime }) as MarketState, moveByBar, refresh });
  sync();
  expect($('structure-replay')!.hidden).toBe(true);

  replayTime = Date.parse('2026-03-05T10:15:30-05:00');
  sync();
  expect($('structure-replay')!.hidden).toBe(false);
  expect($('structure-replay-time')!.textContent).toMatch(/^Replay · 2026-03-05 10 h 15.*30.* NY$/);
  expect($<HTMLButtonElement>('structure-replay-previous')!.disabled).toBe(true);
  expect($('structure-replay-play')!.textContent).toBe('Pause');

  $('structure-replay-play')!.click();
  $('structure-replay-next')!.click();
  expect(played).toHaveBeenCalledOnce();
  expect(moveByBar.mock.calls).toEqual([[1, '15m']]);
  // Play and next each redraw once; the two direct calls of `sync` redraw nothing.
  expect(refresh).toHaveBeenCalledTimes(2);
});
