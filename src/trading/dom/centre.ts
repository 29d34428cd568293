import type { Contract } from '../../feeds/types';
import { tickPrice } from '../../market-time/levels/price-grid';
import { number } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';
import { parseDomPrice } from './prices';

/**
 * The price around which the ladder stands, with the controls that move and lock it: a locked one, else a chosen one,
 * else the market's. `moved` redraws and scrolls to it.
 */
export function createCentre(calls: { rowCount(): number; moved(): void; recenter(): void }) {
  const field = $<HTMLInputElement>('dom-jump-price')!;
  const status = $('dom-jump-status')!;
  const [go, lockButton, up, down, center] = [
    'dom-jump',
    'dom-lock-price',
    'dom-up',
    'dom-down',
    'dom-center',
  ].map(id => $<HTMLButtonElement>(id)!);
  let contract: Contract | undefined;
  let latestTick: number | undefined;
  let centerTick: number | undefined;
  let lock: { tick: number; contract: Contract } | undefined;

  const priceText = (tick: number) => number(tickPrice(tick, contract!.tickSize));

  function jump(locking: boolean): void {
    const tick = parseDomPrice(field.value, contract?.tickSize);
    if (tick === undefined) {
      paintText(status, 'Saisis le prix à centrer.');
      field.focus();
      return;
    }
    centerTick = tick;
    if (locking || lock) lock = { tick, contract: contract! };
    else paintText(status, `Centré sur ${priceText(tick)}`);
    calls.moved();
  }

  function page(direction: 1 | -1): void {
    if (lock || latestTick === undefined) return;
    centerTick = (centerTick ?? latestTick) + direction * (calls.rowCount() - 1);
    paintText(status, '');
    calls.moved();
  }

  $('dom-jump-form')!.addEventListener('submit', event => {
    event.preventDefault();
    jump(false);
  });
  lockButton.addEventListener('click', () => (lock ? calls.recenter() : jump(true)));
  up.addEventListener('click', () => page(1));
  down.addEventListener('click', () => page(-1));

  /** Drops the chosen price; a lock stays. */
  function dropChoice(): void {
    centerTick = undefined;
    paintText(status, '');
  }
  /** Back to the market's price. */
  function reset(): void {
    lock = undefined;
    dropChoice();
  }

  return {
    tick: () => lock?.tick ?? centerTick ?? latestTick,
    lockedTick: () => lock?.tick,
    /** Follows the market of a redraw and draws the controls. */
    follow(shown: Contract | undefined, referenceTick: number | undefined, byVolume: boolean): void {
      contract = shown;
      latestTick = referenceTick;
      // A market that is loading again has no contract yet: that is no other contract.
      if (lock && shown && (shown.id !== lock.contract.id || shown.tickSize !== lock.contract.tickSize)) {
        reset();
        field.value = '';
      }
      const isLost = latestTick === undefined;
      paintText(lockButton, lock ? 'Déverrouiller' : 'Verrouiller');
      paintAttribute(lockButton, 'aria-pressed', String(Boolean(lock)));
      if (lock && shown) paintText(status, `Verrouillé à ${priceText(lock.tick)}`);
      lockButton.toggleAttribute('disabled', byVolume || !(shown && shown.tickSize > 0));
      for (const control of [field, go]) control.toggleAttribute('disabled', byVolume);
      for (const arrow of [up, down]) arrow.toggleAttribute('disabled', byVolume || Boolean(lock) || isLost);
      center.toggleAttribute('disabled', byVolume || (!lock && isLost));
    },
    dropChoice,
    reset,
  };
}
