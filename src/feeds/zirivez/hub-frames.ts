/** Ends every frame of the hub protocol, in both directions. */
export const recordSeparator = '\x1e';

/** A frame from the server: an event (type 1), the answer to a request (3), the end (7) or a sign of life. */
export interface HubFrame {
  type?: unknown;
  target?: unknown;
  arguments?: unknown;
  invocationId?: unknown;
  error?: unknown;
}

/** The text of one frame. */
export function writeFrame(frame: object): string {
  return JSON.stringify(frame) + recordSeparator;
}

/** The frames of a message, as texts. */
export function splitFrames(message: string): string[] {
  return message.split(recordSeparator).filter(Boolean);
}

/** Reads one frame; nothing when the text is no JSON record. */
export function readFrame(text: string): HubFrame | undefined {
  try {
    const frame: unknown = JSON.parse(text);
    return frame && typeof frame === 'object' && !Array.isArray(frame) ? frame : undefined;
  } catch {
    return undefined;
  }
}
