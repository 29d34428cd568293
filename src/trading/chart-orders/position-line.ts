import { number, pnlUSD, replaySignedNumber } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { color, paint, paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { sizeText } from '../dangers/contract-holding';
import { providerOf } from './lines';
import { moveSince, shownResult } from './rows/exit-estimate';
import type { ChartPosition } from './types';

const gross = { suffix: ' brut', title: 'PnL ouvert brut estimé en dollars américains' };

const results = {
  zirivez: gross,
  rithmic: gross,
  replay: { suffix: '', title: 'PnL ouvert total en dollars américains, frais inclus' },
  ibkr: {
    suffix: ' latent estimé',
    title:
      'PnL latent estimé au dernier cours IBKR vérifié. Le prix d’exécution et le PnL réalisé figurent dans Transactions.',
  },
} as const;

function holdingText(position: ChartPosition): string {
  const { group, quantity, isOld } = position;
  const own = quantity ? [providerOf(position), sizeText(quantity), isOld && 'non actualisée'] : [];
  return [group && `Multi-comptes · ${group.accounts} comptes`, ...own].filter(Boolean).join(' · ');
}

function closeTitle(position: ChartPosition): string {
  const { group, source } = position;
  if (group)
    return `Liquider le contrat affiché sur les ${group.accounts} comptes cochés et annuler leurs ordres`;
  if (source === 'replay') return 'Fermer la position au marché';
  if (source === 'zirivez') return 'Fermer la position et annuler tous les ordres ouverts du contrat';
  return `Fermer la position ${providerOf(position)} de ce compte et annuler ses ordres du contrat`;
}

function paintValue(node: HTMLElement, value: number, format: (value: number) => string): void {
  const shown = shownResult(value);
  paintHidden(node, !Number.isFinite(shown));
  paint(node, Number.isFinite(shown) ? format(shown) : '', color(shown));
}

/** What the line says beside the position. */
export interface PositionNotes {
  /** Of when the last price is, once its feed brings no newer one. */
  oldPrice?: string;
  /** What the account holds and the chart doesn't show. */
  hidden?: string;
}

function paintNote(node: HTMLElement, text = ''): void {
  paintHidden(node, !text);
  paintText(node, text);
}

/** The line that tells the position, its open result, and closes it. */
export function createPositionLine() {
  const [line, size, entry, points, percent, result, priceTime, elsewhere, close] = [
    'line',
    'size',
    'entry',
    'points',
    'percent',
    'result',
    'price-time',
    'elsewhere',
    'close',
  ].map(name => $(`replay-position-${name}`)!);
  let shown: ChartPosition | undefined;

  function setPositionCloseBusy(busy: boolean): void {
    if (!shown) return;
    const closing = shown.source !== 'replay' && (busy || Boolean(shown.closing));
    const title = closing ? 'Fermeture en cours' : closeTitle(shown);
    paintText(close, closing ? '…' : '×');
    close.toggleAttribute('disabled', closing || !(shown.group || shown.canClose));
    paintAttribute(close, 'aria-busy', String(closing));
    paintAttribute(close, 'title', title);
    paintAttribute(close, 'aria-label', title);
  }

  /** Writes the line of the chart's position: a live account's, too, despite the name. */
  function renderReplayPositionLine(
    position: ChartPosition | undefined,
    last: number | undefined,
    busy: boolean,
    notes: PositionNotes,
  ) {
    shown = position?.quantity || position?.group ? position : undefined;
    paintHidden(line, !shown && !notes.hidden);
    paintNote(elsewhere, notes.hidden);
    paintHidden(close, !shown);
    if (!shown) {
      for (const node of [size, entry, points, percent, result, priceTime]) paintNote(node);
      paintAttribute(line, 'data-side', '');
      paintAttribute(line, 'title', notes.hidden ?? '');
      line.removeAttribute('data-old-price');
      return;
    }
    const { source, quantity, average = Number.NaN, openNet = Number.NaN } = shown;
    const text = holdingText(shown);
    paintNote(size, text);
    paintAttribute(line, 'data-side', quantity ? (quantity > 0 ? 'buy' : 'sell') : '');
    paintAttribute(line, 'title', quantity ? `${text} · Entrée moyenne ${number(average)}` : text);
    paintHidden(entry, !quantity);
    paintText(entry, number(average));

    const mark = source === 'ibkr' || shown.isOld ? shown.mark : last;
    const move = moveSince((quantity ? mark : undefined) ?? Number.NaN, { quantity, average });
    paintValue(points, move.points, value => `${replaySignedNumber(value)} pts`);
    paintValue(percent, move.percent, value => `${replaySignedNumber(value)} %`);
    const { group } = shown;
    const { suffix, title } = results[source];
    paintAttribute(result, 'title', group ? `${title} · ${group.shown}` : title);
    paintAttribute(result, 'data-account', group?.shown ?? '');
    if (quantity && source === 'ibkr' && !Number.isFinite(mark)) {
      paintHidden(result, false);
      paint(result, 'Cours IBKR en attente');
    } else paintValue(result, quantity ? openNet : Number.NaN, value => pnlUSD(value) + suffix);
    const isAtLast = quantity !== 0 && source !== 'ibkr' && mark !== undefined;
    paintNote(priceTime, isAtLast ? notes.oldPrice : undefined);
    line.toggleAttribute('data-old-price', isAtLast && notes.oldPrice !== undefined);
    setPositionCloseBusy(busy);
  }

  return { renderReplayPositionLine, setPositionCloseBusy };
}
