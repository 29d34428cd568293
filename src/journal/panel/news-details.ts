/*
 * Sums up the news of the bias on a button and lists it in rows once that is pressed. A pass
 * stores the items and repaints the button, while the rows are touched only when the list is open.
 * They are rebuilt when something other than the points or the weight has changed; the scores are
 * rewritten at each draw, so fading points leave links and focus alone.
 */
import { decimal, tradeDayClock } from '../../shell/formats';
import { makeElement } from '../../shell/make-element';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { newsCategoryLabels } from '../adjustments/news-texts';
import type { NewsBias, WeighedNews } from '../adjustments/types';
import { joined } from './bias-lines';

/** The part of the page that tells which news moved the bias. */
export interface NewsDetailsNeeds {
  button: HTMLElement;
  list: HTMLElement;
  /** The address of a piece of news when it may be opened. */
  safeLink(address: unknown): string | undefined;
}

const exposureFormat = decimal({ maximumFractionDigits: 2 });
const toneOf = (direction: number) => (direction > 0 ? 'bull' : direction < 0 ? 'bear' : 'neutral');
const scoreText = ({ pointsLabel }: WeighedNews) => `${pointsLabel} pts sur le score`;

/**
 * Parts that are missing are handed over as `undefined` or `false`, for `joined` to put together
 * the rest. The rank appears only along with an exposure.
 */
function detailText({ category, source, exposure, rank, signalBasis, stars }: WeighedNews): string {
  return joined([
    newsCategoryLabels[category],
    source,
    exposure !== undefined && `Rang ${rank} · ${exposureFormat(exposure)} % de l’indice`,
    signalBasis,
    stars !== undefined && `Importance ${stars}/5`,
  ]);
}

function makeRow(page: Document, item: WeighedNews, link: string | undefined): HTMLElement {
  const title = link
    ? makeElement(page, 'a', { href: link, target: '_blank', rel: 'noopener noreferrer' }, item.title)
    : makeElement(page, 'strong', {}, item.title);
  // `toISOString` throws on an invalid date, so `item.time` must be a valid time.
  const time = makeElement(page, 'time', { dateTime: new Date(item.time).toISOString() });
  time.textContent = joined([`${tradeDayClock(item.time)} NY`, item.timeLabel]);
  // Left empty on purpose: `draw` finds it by its data attribute and fills it in right after the
  // rows are built.
  const score = makeElement(page, 'span');
  score.dataset.newsScore = '';
  const details = detailText(item);
  const row = makeElement(
    page,
    'li',
    {},
    title,
    makeElement(page, 'p', { className: 'detail' }, time, ' · ', details && `${details} · `, score),
  );
  if (item.guidance) {
    const { title: outlook, source } = item.guidance;
    row.append(makeElement(page, 'p', { className: 'detail' }, joined(['Perspectives', outlook, source])));
  }
  row.dataset.biasNewsKey = item.key;
  row.dataset.tone = toneOf(item.direction);
  return row;
}

/** Everything of a piece of news that its row shows, but its points, which fade from minute to minute. */
const signatureOf = ({ points, pointsLabel, weight, ...shown }: WeighedNews) => shown;

/** The news that the bias weighs, behind a button that sums them up. Gives back what draws them. */
export function createNewsDetails({
  button,
  list,
  safeLink,
}: NewsDetailsNeeds): (news: NewsBias | undefined) => void {
  let items: readonly WeighedNews[] = [];
  // The signature of the rows now in the list. It outlives closing, so reopening on the same news
  // reuses them.
  let drawn = '';

  function show(open: boolean): void {
    list.hidden = !open;
    button.ariaExpanded = String(open);
  }

  function rebuild(): void {
    const page = list.ownerDocument;
    // The key must be read before the rows are replaced, because removing the focused link loses
    // the focus.
    const focused = page.activeElement?.closest<HTMLElement>('[data-bias-news-key]');
    const key = focused && list.contains(focused) ? focused.dataset.biasNewsKey : undefined;
    const rows = items.map(item => makeRow(page, item, safeLink(item.link)));
    list.replaceChildren(...rows);
    if (key === undefined) return;
    const link = rows.find(row => row.dataset.biasNewsKey === key)?.querySelector('a');
    // When the news has gone or its new row has no link, the button takes the focus, so that the
    // keyboard isn't thrown back to the start of the page.
    (link ?? button).focus({ preventScroll: true });
  }

  function draw(): void {
    if (list.hidden) return;
    const signature = JSON.stringify(items.map(signatureOf));
    if (signature !== drawn) rebuild();
    drawn = signature;
    // Each row holds one score and the rows follow `items`, which is why the index pairs them. A
    // change in the order alters the signature and rebuilds the rows first.
    list.querySelectorAll('[data-news-score]').forEach((score, index) => {
      paintText(score, scoreText(items[index]));
    });
  }

  button.addEventListener('click', () => {
    if (!items.length) return;
    // The list has to be shown before `draw`, which does nothing while it is hidden.
    show(Boolean(list.hidden));
    draw();
  });

  return news => {
    items = news?.items ?? [];
    paintHidden(button, !items.length);
    if (!news || !items.length) {
      paintText(button, '');
      if (!list.hidden) show(false);
      return;
    }
    const { label, pointsLabel, direction, ceiling } = news;
    const tone = toneOf(direction);
    // A direction of 1 gives "bull-normal", -1 gives "bear-normal" and 0 plain "neutral".
    paintAttribute(button, 'data-text-tone', direction ? `${tone}-normal` : tone);
    // A ceiling that is absent or zero is left out of the sentence.
    const limit = ceiling ? ` · plafond ${ceiling} pts` : '';
    paintText(button, `Nouvelles · biais ${label} · ${pointsLabel} pts sur le score${limit}`);
    draw();
  };
}
