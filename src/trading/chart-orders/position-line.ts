import { html, render, type TemplateResult } from 'lit-html';
import { number, pnlUSD, replaySignedNumber } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { color, paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { sizeText } from '../dangers/contract-holding';
import { providerOf } from './lines';
import { moveSince, shownResult } from './rows/exit-estimate';
import type { ChartPosition } from './types';

const flat: ChartPosition = { source: 'replay', quantity: 0, canClose: false };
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

/** A part of the line that has something to say only now and then. */
const part = (name: string, text = '', tone = '') =>
  html`<span id="replay-position-${name}" class=${tone} ?hidden=${!text}>${text}</span>`;

function valuePart(name: string, value: number, format: (value: number) => string) {
  const shown = shownResult(value);
  return part(name, Number.isFinite(shown) ? format(shown) : '', color(shown));
}

/** The entry and what has become of it at a price. */
function resultParts(position: ChartPosition, mark: number | undefined): TemplateResult {
  const { source, quantity, average = Number.NaN, openNet = Number.NaN, group } = position;
  const move = moveSince((quantity ? mark : undefined) ?? Number.NaN, { quantity, average });
  const { suffix, title } = results[source];
  const net = shownResult(quantity ? openNet : Number.NaN);
  const waits = quantity !== 0 && source === 'ibkr' && !Number.isFinite(mark);
  const result = waits ? 'Cours IBKR en attente' : Number.isFinite(net) ? pnlUSD(net) + suffix : '';
  return html`${part('entry', quantity ? number(average) : '')}
    ${valuePart('points', move.points, value => `${replaySignedNumber(value)} pts`)}
    ${valuePart('percent', move.percent, value => `${replaySignedNumber(value)} %`)}
    <span id="replay-position-result" class=${waits ? '' : color(net)} ?hidden=${!result}
      title=${group ? `${title} · ${group.shown}` : title} data-account=${group?.shown ?? ''}>${result}</span>`;
}

/** What the line goes by, beside the position. */
export interface PositionScene {
  last?: number;
  closing: boolean;
  /** Of when the last price is, once its feed brings no newer one. */
  oldPrice?: string;
  /** The contract that the chart shows of the live account, and whether that holds another one, too. Absent in a replay. */
  live?: { contract?: string; elsewhere?: boolean };
}

/** The line that tells the position, its open result, and closes it. */
export function createPositionLine() {
  const line = $('replay-position-line')!;
  const close = $('replay-position-close')!;
  let shown: ChartPosition | undefined;
  /** What the live account held when the chart last showed it. */
  let left: string | undefined;

  /**
   * Says which open position the chart doesn't show: the account must not look flat. A replay reads no account, so it
   * goes by what was held before it.
   */
  function hiddenPosition(position: ChartPosition | undefined, live: PositionScene['live']) {
    // Beside a simulated position the line may be cut: what is held comes first.
    if (!live) return left && `Réel : ${left} · position laissée ouverte`;
    const held = position?.quantity && [providerOf(position), sizeText(position.quantity), live.contract];
    left = held ? held.filter(Boolean).join(' ') : live.elsewhere ? 'autre contrat' : undefined;
    return live.elsewhere ? 'Position sur un autre contrat' : undefined;
  }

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
  function renderReplayPositionLine(position: ChartPosition | undefined, scene: PositionScene): void {
    shown = position?.quantity || position?.group ? position : undefined;
    const hidden = hiddenPosition(position, scene.live);
    const { source, quantity, average, isOld, mark: own } = shown ?? flat;
    const text = shown ? holdingText(shown) : '';
    const title = quantity ? `${text} · Entrée moyenne ${number(average)}` : text || hidden;
    const mark = source === 'ibkr' || isOld ? own : scene.last;
    const isAtLast = quantity !== 0 && source !== 'ibkr' && mark !== undefined;
    const oldPrice = isAtLast ? scene.oldPrice : undefined;
    paintHidden(line, !shown && !hidden);
    paintHidden(close, !shown);
    paintAttribute(line, 'data-side', quantity ? (quantity > 0 ? 'buy' : 'sell') : '');
    paintAttribute(line, 'title', title ?? '');
    line.toggleAttribute('data-old-price', oldPrice !== undefined);
    render(
      html`<strong id="replay-position-size" ?hidden=${!text}>${text}</strong>
        ${resultParts(shown ?? flat, mark)}${part('price-time', oldPrice)}${part('elsewhere', hidden)}`,
      line,
      { renderBefore: close },
    );
    setPositionCloseBusy(scene.closing);
  }

  return { renderReplayPositionLine, setPositionCloseBusy };
}
