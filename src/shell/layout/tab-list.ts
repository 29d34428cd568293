import { paintAttribute } from '../paint';

/**
 * Makes buttons a list of tabs: a click or an arrow key chooses one. Gives the function that marks the chosen button.
 */
export function connectTabList<Key>(
  buttons: ReadonlyMap<Key, HTMLElement>,
  choose: (key: Key) => void,
): (chosen: Key) => void {
  const keys = [...buttons.keys()];
  keys.forEach((key, index) => {
    const button = buttons.get(key)!;
    const places: Record<string, number> = { Home: 0, End: -1, ArrowLeft: index - 1, ArrowRight: index + 1 };
    button.addEventListener('click', () => choose(key));
    button.addEventListener('keydown', event => {
      if (!Object.hasOwn(places, event.key)) return;
      event.preventDefault();
      const next = keys.at(places[event.key] % keys.length)!;
      choose(next);
      buttons.get(next)!.focus();
    });
  });
  return chosen => {
    for (const [key, button] of buttons) {
      paintAttribute(button, 'aria-selected', String(key === chosen));
      paintAttribute(button, 'tabindex', key === chosen ? '0' : '-1');
    }
  };
}
