import { createSseParser, type SseFrame } from '../../../shell/net/event-stream';

/** Cuts the text of FXMacroData's event stream into frames. */
export const createFxSseParser = (
  onFrame: (frame: SseFrame) => void,
  limits: { maximumBuffer?: number } = {},
) => createSseParser(onFrame, { ...limits, tooLarge: 'Trame FXMacroData trop volumineuse.' });
