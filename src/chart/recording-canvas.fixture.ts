/** One call of a drawing context with the colours of that moment. */
export interface DrawCall {
  name: string;
  args: unknown[];
  fill: unknown;
  stroke: unknown;
}

/** A canvas for tests and benchmarks in Node: it draws nothing and lists what it was told. */
export function recordingCanvas(width = 800, height = 600, ratio = 1) {
  const calls: DrawCall[] = [];
  const state: Record<string, unknown> = {};
  const context = new Proxy(state, {
    get(_, name: string) {
      if (name in state) return state[name];
      if (name === 'measureText') return (text: string) => ({ width: text.length * 6 });
      return (...args: unknown[]) => {
        calls.push({ name, args, fill: state.fillStyle, stroke: state.strokeStyle });
      };
    },
  });
  const attributes = new Map<string, string>();
  const canvas = {
    width: 0,
    height: 0,
    clientWidth: width,
    clientHeight: height,
    title: '',
    style: { minHeight: '' },
    parentElement: null,
    ownerDocument: { defaultView: { devicePixelRatio: ratio } },
    closest: () => null,
    getContext: () => context,
    getBoundingClientRect: () => ({ left: 0, top: 0, width, height }),
    getAttribute: (name: string) => attributes.get(name) ?? null,
    setAttribute: (name: string, value: string) => void attributes.set(name, value),
    removeAttribute: (name: string) => void attributes.delete(name),
  };
  return {
    canvas: canvas as unknown as HTMLCanvasElement,
    calls,
    /** The texts written, in order. */
    texts: () => calls.filter(({ name }) => name === 'fillText').map(({ args }) => String(args[0])),
  };
}
