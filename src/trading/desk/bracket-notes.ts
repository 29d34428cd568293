/*
 * Keeps the notes at the ladder's bracket box in step with how the next entry is protected.
 * createBracketNotes looks its elements up once and returns the box's state, a way to clear it and
 * a painter. The painter gets the source on each call, and at most one of the three notes shows.
 */
import { endpoints } from '../../shell/endpoints';
import { missing, number } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paintDisabled, paintHidden, paintText } from '../../shell/paint';
import { zirivezOrderPrice } from '../zirivez/orders/wire';
import { zirivezProtectionOrders } from '../zirivez/protection/protection';
import type { BrokerView } from '../zirivez/types';
import type { ProtectionSource } from './types';

function platformNote(view: BrokerView): string {
  // This check comes before the one for a position, so a stale view isn't reported as having none.
  if (view.stale || !view.orders || !view.canProtect)
    return 'Position Brackets · Vérification des ordres VevozudU en attente.';
  if (!view.position) return 'Position Brackets · Aucune position ouverte sur ce contrat.';
  // Several orders under one tag are joined by commas; with none the join is empty and the missing
  // sign takes its place.
  const prices = (tag: string) =>
    zirivezProtectionOrders(view, tag)
      .map(order => number(zirivezOrderPrice(order)))
      .join(', ') || missing;
  return `Position Brackets · Ordres ouverts · TP ${prices('TP1')} · SL ${prices('SL1')}`;
}

/** The ladder's box "Bracket order" and the notes on how the next entry is protected. */
export function createBracketNotes(changed: () => void) {
  const box = $<HTMLInputElement>('dom-zirivez-bracket')!;
  const [oco, local, platform] = ['oco', 'local', 'platform'].map(name => $(`dom-zirivez-${name}-note`)!);
  for (const part of [oco, $('zirivez-targets-dialog')!])
    for (const link of part.querySelectorAll<HTMLAnchorElement>('a[data-zirivez-settings]'))
      link.href = `${endpoints.vevozuduWeb.url}/settings`;
  box.addEventListener('change', changed);

  return {
    isTicked: () => box.checked,
    untick(): void {
      // Setting this from code fires no change event, so changed isn't called.
      box.checked = false;
    },
    renderZirivezPlatformBrackets(
      view: BrokerView | undefined,
      source: ProtectionSource | undefined,
      grouped: boolean,
    ): void {
      // A group asks to untick the box, so it must stay within reach.
      paintDisabled(box, source === 'platform' && !grouped);
      // The extension and local notes need the tick as well; the platform's shows without it.
      paintHidden(oco, !(source === 'extension' && box.checked));
      paintHidden(local, !(source === 'local' && box.checked));
      paintHidden(platform, source !== 'platform');
      if (view && source === 'platform') paintText(platform, platformNote(view));
    },
  };
}
