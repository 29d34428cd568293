/*
 * Routes the bytes of a file to a parser that its first text that isn't blank picks: JSON after a
 * bracket or brace, delimited text otherwise. Once the delimited parser reports its layout, later
 * pieces go line by line through a byte reader, and lines it declines fall back to the same
 * decoder and parser.
 */
import { isBreak } from '../../market-time/minute-file/pieces';
import type { Collector } from './collector';
import { csvParser } from './delimited';
import { jsonParser } from './json';
import type { RecordParser } from './record';
import type { RecognitionZone } from './stamps';
import { createUsualCandleReader, type UsualCandleReader } from './usual-candle';

/** Takes the bytes of a candle file, in pieces of any size: what they hold decides how they are read. */
export function contentReader(candles: Collector, zone?: RecognitionZone) {
  const decoder = new TextDecoder();
  let parser: RecordParser | undefined;
  let usual: UsualCandleReader | undefined;
  let isBetweenLines = () => false;

  function parserFor(text: string): RecordParser {
    if (/^[[{]/.test(text)) return jsonParser(candles.add);
    const table = csvParser(candles.add, layout => {
      usual = createUsualCandleReader(layout, zone);
    });
    ({ isBetweenLines } = table);
    return table;
  }

  function feedText(bytes?: Uint8Array): void {
    const piece = decoder.decode(bytes, { stream: Boolean(bytes) });
    // Only the start is trimmed: once a parser exists, leading white space may be a line end or a
    // tab delimiter.
    const text = parser ? piece : piece.trimStart();
    if (!text) return;
    parser ??= parserFor(text);
    parser.feed(text);
  }

  /** Reads usual lines as they are, and makes a text of all others. */
  function readLines(bytes: Uint8Array, lines: UsualCandleReader): void {
    let at = 0;
    while (at < bytes.length) {
      let end = isBetweenLines() ? lines.read(bytes, at) : -1;
      if (end >= 0) candles.take(lines.candle);
      else {
        end = at;
        while (end < bytes.length && !isBreak(bytes[end])) end++;
        // A line cut by the end of the piece goes to the parser too, which then isn't between
        // lines, so its rest follows the same way.
        feedText(bytes.subarray(at, ++end));
      }
      // Skips the second half of a CRLF and blank lines; between quotes a break is text and must
      // reach the parser.
      if (isBetweenLines()) while (isBreak(bytes[end])) end++;
      at = end;
    }
  }

  return {
    feed(bytes: Uint8Array): void {
      if (!usual) feedText(bytes);
      else readLines(bytes, usual);
    },
    finish(): void {
      feedText();
      if (!parser) throw new Error('Le fichier est vide.');
      parser.finish();
    },
  };
}
