/*
 * Lays real buttons and level checkboxes over the scenario cards drawn on the chart, so that the
 * cards can be clicked, focused and read aloud. The caller feeds it in separate steps: `update`
 * sets texts and what is enabled, `place` sets positions, and `draw` sets visibility and the
 * expanded state. Elements are addressed by index, so the order of the buttons in the page, of
 * `sides` and of the long and short geometry must agree. The ticks live in the checkboxes
 * themselves, where `levelSides` reads them.
 */
import { paintAttribute, paintHidden } from '../../shell/paint';
import type { CardBox, TradeGradeGeometry } from '../grades/card-geometry';
import { journalCardHasLevels } from '../grades/card-layer';
import { shownSetupGrade } from '../grades/scale';
import type { ScenarioCard } from '../grades/types';
import { sideName } from '../trade/texts';
import type { TradeSide } from '../trade/types';

/** Which cards can be used, and which one is open in the page. */
export interface CardButtonsState {
  visible: boolean;
  detached: boolean;
  open?: TradeSide;
}

/** The drawn scenario cards as buttons, each with a box for its levels. */
export interface CardButtons {
  update(cards: readonly ScenarioCard[]): void;
  /** Lays the buttons over the drawn cards. */
  place(geometry: Pick<TradeGradeGeometry, 'long' | 'short'>): void;
  draw(state: CardButtonsState): void;
  /** Sides whose levels are ticked and can be drawn. */
  levelSides(): readonly TradeSide[];
  focus(side: TradeSide | undefined): void;
}

/** Least width of a card that has room for the caption of its box. */
const captionWidth = 134;

const sides: readonly TradeSide[] = [1, -1];

function paintBox({ style }: HTMLElement, box: Partial<CardBox>): void {
  for (const [name, value] of Object.entries(box)) {
    const text = `${value}px`;
    // Styles are written just when they differ, which spares the page needless work on repeated
    // calls.
    if (style.getPropertyValue(name) !== text) style.setProperty(name, text);
  }
}

/** Connects the buttons over the cards. */
export function createCardButtons(
  root: HTMLElement,
  { open, changed }: { open(side: TradeSide): void; changed(): void },
): CardButtons {
  const hits = [...root.querySelectorAll<HTMLButtonElement>('.chart-trade-grade-hit')];
  const toggles = [...root.querySelectorAll<HTMLElement>('.chart-trade-grade-levels')];
  // Each toggle must hold an input and a span, as the methods below use both without a check.
  const boxes = toggles.map(toggle => toggle.querySelector('input')!);
  const captions = toggles.map(toggle => toggle.querySelector('span')!);
  for (const [index, hit] of hits.entries()) hit.addEventListener('click', () => open(sides[index]));
  // A tick by the user reports through `changed`; setting `checked` from code fires no change
  // event.
  for (const box of boxes) box.addEventListener('change', changed);

  function describe(index: number, card: ScenarioCard | undefined): void {
    const name = sideName(sides[index]);
    const hit = hits[index];
    const box = boxes[index];
    hit.disabled = !card;
    const help = `Consulter les arguments du Journal pour la carte ${name}`;
    // An unavailable card explains itself with its message; a missing or empty message falls back
    // to the help text.
    paintAttribute(hit, 'title', (!card?.available && card?.message) || help);
    const label = `${name} · note ${shownSetupGrade(card?.grade)}. Ouvrir les arguments haussiers, baissiers et neutres.`;
    paintAttribute(hit, 'aria-label', label);
    // Disabling leaves the tick in place, so the choice returns by itself once the card has levels
    // again.
    box.disabled = !card || !journalCardHasLevels(card);
    const hint = box.disabled ? `TP et SL ${name} en attente` : `Afficher ou masquer le TP et le SL ${name}`;
    paintAttribute(toggles[index], 'title', hint);
  }

  return {
    update(cards) {
      for (const [index, side] of sides.entries())
        describe(
          index,
          cards.find(card => card.side === side),
        );
    },
    place({ long, short }) {
      [long, short].forEach((card, index) => {
        const { left, top, width, height } = card;
        paintBox(hits[index], { left, top, width, height });
        paintBox(toggles[index], { left: left + 5, top: top + 4 });
        // A width of 133 hides the caption, 134 shows it.
        paintHidden(captions[index], width < captionWidth);
      });
    },
    draw({ visible, detached, open: side }) {
      for (const element of [...hits, ...toggles]) paintHidden(element, !visible);
      hits.forEach((hit, index) => {
        if (detached) hit.removeAttribute('aria-controls');
        else paintAttribute(hit, 'aria-controls', 'chart-trade-reasons-panel');
        // An undefined `side` matches neither entry, so both buttons read as collapsed.
        paintAttribute(hit, 'aria-expanded', String(sides[index] === side));
      });
    },
    levelSides: () => sides.filter((_, index) => boxes[index].checked && !boxes[index].disabled),
    focus: side => hits.find((_, index) => sides[index] === side)?.focus({ preventScroll: true }),
  };
}
