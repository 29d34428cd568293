import { type FileRecord, longestRecord, type RecordParser } from './record';

interface Container {
  closer: '}' | ']';
  /** What may come next; after "first" also the closer, after "end" a comma or the closer. */
  state: 'first' | 'key' | 'colon' | 'value' | 'end';
  holdsCandles: boolean;
  key?: unknown;
}

const candleMembers: readonly unknown[] = ['bars', 'candles'];
const deepest = 1000;

function invalid(): never {
  throw new Error('JSON invalide : tableau de bougies ou objet contenant bars/candles attendu.');
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return invalid();
  }
}

/** Cuts text into strings, marks and bare values, also where one of them spans two pieces. */
function tokenizer(take: (token: string) => void): RecordParser {
  const next = /\s*(?:([{}[\],:]|"(?:[^"\\]|\\[\s\S])*")|([^\s{}[\],:"]+))/y;
  let rest = '';

  function read(text: string, isLast: boolean): void {
    let from = 0;
    next.lastIndex = 0;
    for (let found = next.exec(text); found; found = next.exec(text)) {
      const [, whole, bare] = found;
      if (bare && next.lastIndex === text.length && !isLast) break;
      from = next.lastIndex;
      take(whole ?? bare);
    }
    rest = text.slice(from).trimStart();
    if (rest.length > (isLast ? 0 : longestRecord)) invalid();
  }

  return {
    feed(text) {
      for (let at = 0; at < text.length; at += longestRecord)
        read(rest + text.slice(at, at + longestRecord), false);
    },
    finish: () => read(rest, true),
  };
}

/** Hands on the objects of the one candle array of a JSON text, and checks all around it without keeping it. */
export function jsonParser(add: (record: FileRecord) => void): RecordParser {
  const stack: Container[] = [];
  let hasRoot = false;
  let hasCandles = false;
  /** The text of the candle being read, and how many of its brackets are open. */
  let candle = '';
  let depth = 0;

  function collect(token: string): void {
    // The space keeps two bare values from becoming one.
    candle += `${token} `;
    if (candle.length > longestRecord) invalid();
    if (token === '{' || token === '[') depth++;
    if (token === '}' || token === ']') depth--;
    if (depth) return;
    const record = parse(candle) as FileRecord;
    candle = '';
    add(record);
  }

  function enter(token: string, parent?: Container): void {
    const isMember = stack.length === 1 && candleMembers.includes(parent?.key);
    const holdsCandles = token === '[' && (!parent || isMember);
    if ((holdsCandles && hasCandles) || stack.length === deepest) invalid();
    hasCandles ||= holdsCandles;
    stack.push({ closer: token === '{' ? '}' : ']', state: 'first', holdsCandles });
  }

  function takeValue(token: string, parent?: Container): void {
    if (parent) parent.state = 'end';
    else if (hasRoot) invalid();
    hasRoot = true;
    if (parent?.holdsCandles) collect(token === '{' ? token : invalid());
    else if (token === '{' || token === '[') enter(token, parent);
    else parse(token);
  }

  function takeInside(token: string, open: Container): void {
    const { state, closer } = open;
    const isObject = closer === '}';
    if (token === closer && (state === 'first' || state === 'end')) stack.pop();
    else if (state === 'end') open.state = token !== ',' ? invalid() : isObject ? 'key' : 'value';
    else if (state === 'colon') open.state = token === ':' ? 'value' : invalid();
    else if (isObject && state !== 'value') {
      open.key = token.startsWith('"') ? parse(token) : invalid();
      open.state = 'colon';
    } else takeValue(token, open);
  }

  function take(token: string): void {
    if (depth) collect(token);
    else if (stack.length) takeInside(token, stack[stack.length - 1]);
    else takeValue(token);
  }

  const tokens = tokenizer(take);
  return {
    feed: tokens.feed,
    finish() {
      tokens.finish();
      if (stack.length || !hasCandles) invalid();
    },
  };
}
