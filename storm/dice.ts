import { Random } from '../desk/random';

/** Chances that depend on nothing but a seed. */
export function createDice(seed: number) {
  const random = new Random(seed, 27);
  return {
    pick: <Item>(items: readonly Item[]): Item => items[Math.floor(random.next() * items.length)],
    chance: (share: number): boolean => random.next() < share,
  };
}

/** One seed's chances. */
export type Dice = ReturnType<typeof createDice>;
