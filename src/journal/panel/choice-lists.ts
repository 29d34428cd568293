import { paintText } from '../../shell/paint';
import type { ChartChoice, ShowOnChart, VisualCue } from '../types';

/** The arguments of one place of the journal. */
export interface ChoiceGroup {
  element: HTMLElement;
  items: readonly ChartChoice[];
}

/**
 * The lists of arguments of the whole journal. An argument with a picture is a button that shows it on the chart; at
 * most one is pressed at a time. An element lives as long as its argument is listed, so that neither a pointer nor the
 * keyboard loses it while values move.
 */
export interface ChoiceLists {
  update(container: HTMLElement, items: readonly ChartChoice[]): void;
  /** Several lists between which an argument may move. */
  updateGroups(container: HTMLElement, groups: readonly ChoiceGroup[]): void;
  /** An argument is pressed: the chart shows it, also while its list is out of sight. */
  readonly isPressed: boolean;
  /** The pressed argument stands in this part of the page. */
  isPressedIn(part: HTMLElement): boolean;
  /** Releases the pressed argument. */
  clear(): void;
  /** Draws the pressed argument again from what it shows by now. */
  refresh(): void;
  /** Presses or releases an argument, as a click on it does. */
  toggle(container: HTMLElement, key: string): void;
  /** Takes the picture of what is being said. */
  speaking(cue: VisualCue | undefined, reveal?: boolean): void;
}

interface Item {
  element: HTMLElement;
  isButton: boolean;
  /** Where the element stands. */
  parent?: HTMLElement;
  /** What the element shows. */
  choice: ChartChoice;
}

const toggleTitle = 'Afficher ou retirer ce repère sur le graphique';

function write(element: HTMLElement, name: string, value: string | undefined): void {
  if (value === undefined) element.removeAttribute(name);
  else element.setAttribute(name, value);
}

const sideOf = ({ direction }: ChartChoice) =>
  direction === 1 || direction === -1 ? String(direction) : undefined;

/** A button that reads as a bare number is named by its picture. */
function nameOf({ text = '', visual }: ChartChoice): string | undefined {
  return typeof visual === 'object' && /^\d/.test(text) ? visual.title : undefined;
}

/** Writes what differs between two states of an argument. */
function drawItem({ element, isButton, choice: before }: Item, choice: ChartChoice): void {
  const follow = (name: string, read: (choice: ChartChoice) => string | undefined) => {
    const value = read(choice);
    if (value !== read(before)) write(element, name, value);
  };
  if (choice.text !== before.text) paintText(element, choice.text ?? '');
  follow('data-direction', sideOf);
  follow('data-candle-alignment', ({ candleAlignment }) => candleAlignment);
  follow('data-level-type', ({ levelType }) => levelType);
  if (isButton) follow('aria-label', nameOf);
}

function makeItem(page: Document, choice: ChartChoice, press: (() => void) | undefined): Item {
  const element = page.createElement(press ? 'button' : 'span');
  element.className = choice.summary ? 'journal-choice journal-choice-summary' : 'journal-choice';
  if (press) {
    Object.assign(element, { type: 'button', title: toggleTitle, ariaPressed: 'false' });
    element.setAttribute('aria-controls', 'live-chart');
    element.addEventListener('click', press);
  }
  return { element, isButton: press !== undefined, choice: { key: choice.key } };
}

/** The lists of a journal whose pictures go to the chart, as soon as somebody there can show them. */
export function createChoiceLists(chart: () => ShowOnChart | undefined): ChoiceLists {
  const lists = new WeakMap<HTMLElement, Map<string, Item>>();
  let pressed: Item | undefined;
  let spoken: VisualCue | undefined;
  let shown: VisualCue | undefined;

  function show(reveal = false): void {
    // What is said wins where the chart must follow it: levels to fit in, or the steps of a forecast.
    const chosen = spoken?.fitLevels || spoken?.forecastKind ? undefined : pressed;
    const picture = chosen ? chosen.choice.visual : spoken;
    const cue = typeof picture === 'function' ? picture() : picture;
    if (cue === shown && !reveal) return;
    shown = cue;
    chart()?.(cue && chosen ? { ...cue, manual: true } : cue, reveal && cue !== undefined);
  }

  function release(): boolean {
    if (!pressed) return false;
    pressed.element.ariaPressed = 'false';
    pressed = undefined;
    return true;
  }

  function press(item: Item): void {
    const was = pressed;
    release();
    if (was !== item) {
      pressed = item;
      item.element.ariaPressed = 'true';
    }
    show(was !== item);
  }

  function updateGroups(container: HTMLElement, groups: readonly ChoiceGroup[]): void {
    const known = lists.get(container) ?? new Map<string, Item>();
    const canShow = chart() !== undefined;
    const listed = new Map<string, Item>();
    const before = known.values();
    let hasMoved = false;

    for (const { element, items } of groups) {
      for (const choice of items) {
        if (!choice.text) continue;
        // Two arguments of one name are both shown.
        let name = choice.key;
        while (listed.has(name)) name += '+';
        const isButton = canShow && choice.visual !== undefined;
        let item = known.get(name);
        if (!item || isButton !== item.isButton) {
          const made = makeItem(container.ownerDocument, choice, isButton ? () => press(made) : undefined);
          item = made;
        }
        drawItem(item, choice);
        item.choice = choice;
        listed.set(name, item);
        hasMoved ||= before.next().value !== item || item.parent !== element;
        item.parent = element;
      }
    }

    lists.set(container, listed);
    if (!hasMoved && listed.size === known.size) return;
    const focused = container.ownerDocument.activeElement as HTMLElement | null;
    for (const [name, item] of known) {
      if (listed.get(name) === item) continue;
      if (item === pressed && release()) show();
      item.element.remove();
    }
    for (const { element } of groups)
      [...listed.values()]
        .filter(({ parent }) => parent === element)
        .forEach(({ element: own }, index) => {
          const there = element.children[index];
          if (there !== own) element.insertBefore(own, there ?? null);
        });
    // An element that moves loses the keyboard.
    if (focused && focused !== container.ownerDocument.activeElement && container.contains(focused))
      focused.focus({ preventScroll: true });
  }

  return {
    update: (container, items) => updateGroups(container, [{ element: container, items }]),
    updateGroups,
    get isPressed() {
      return pressed !== undefined;
    },
    isPressedIn: part => pressed !== undefined && part.contains(pressed.element),
    clear() {
      if (release()) show();
    },
    refresh() {
      if (pressed) show();
    },
    toggle(container, key) {
      const item = lists.get(container)?.get(key);
      if (item?.isButton) press(item);
    },
    speaking(cue, reveal = false) {
      spoken = cue;
      if (cue?.manual) release();
      show(reveal);
    },
  };
}
