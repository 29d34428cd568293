import { ServiceError } from './service-error';

/** One event of a server-sent event stream. */
export interface SseFrame {
  event: string;
  id?: string;
  data: string;
}

function readFrame(block: string): SseFrame | undefined {
  const frame: Omit<SseFrame, 'data'> = { event: 'message' };
  const data: string[] = [];
  for (const line of block.split(/\r?\n/)) {
    const [, name, value = ''] = line.match(/^([^:]*)(?::\u0020?(.*))?$/s)!;
    if (name === 'event') frame.event = value;
    else if (name === 'data') data.push(value);
    else if (name === 'id' && !value.includes('\0')) frame.id = value;
  }
  return data.length ? { ...frame, data: data.join('\n') } : undefined;
}

/**
 * Cuts the text of an event stream into frames: the function that it gives takes the next piece of text and hands over
 * each frame that it completes. Fails with `tooLarge` on a frame that doesn't end.
 */
export function createSseParser(
  onFrame: (frame: SseFrame) => void,
  { maximumBuffer = 1_048_576, tooLarge }: { maximumBuffer?: number; tooLarge: string },
): { push(text: string): void } {
  let pending = '';
  return {
    push(text) {
      pending += text;
      if (pending.length > maximumBuffer) throw new ServiceError('invalid', tooLarge);
      for (let end: RegExpExecArray | null; (end = /\r?\n\r?\n/.exec(pending)); ) {
        const block = pending.slice(0, end.index);
        pending = pending.slice(end.index + end[0].length);
        const frame = readFrame(block);
        if (frame) onFrame(frame);
      }
    },
  };
}
