/** A stream of random numbers that depends on nothing but its keys. */
export class Random {
  private state: number;
  private own?: { random: Random; share: number };

  constructor(...keys: number[]) {
    let state = 0x9e3779b9;
    for (const key of keys) {
      state = Math.imul(state ^ key, 0x85ebca6b);
      state = Math.imul(state ^ (state >>> 13), 0xc2b2ae35);
      state ^= state >>> 16;
    }
    this.state = state;
  }

  /** From 0 (included) to 1 (excluded). */
  next(): number {
    this.state = (this.state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  }

  /** About a standard normal number, never beyond 3.5: enough for a market, and free of slow functions. */
  normal(): number {
    const common = (this.next() + this.next() + this.next() + this.next() - 2) * 1.7320508;
    if (!this.own) return common;
    const { random, share } = this.own;
    return share * common + Math.sqrt(1 - share * share) * random.normal();
  }

  /** Lets the normal numbers follow this stream only so far, from -1 to 1, and another one for the rest. */
  mixedWith(random: Random, share: number): this {
    this.own = { random, share };
    return this;
  }
}
