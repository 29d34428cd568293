/** An answer is longer than its reader allows. */
export class TooLong extends Error {}

/**
 * The bytes of an answer, read piece by piece: a packed one may unpack to gigabytes, which must not fill the memory
 * before they are counted. Fails with `TooLong`, and then lets the rest go.
 */
export async function limitedBody(response: Response, most: number): Promise<Uint8Array<ArrayBuffer>> {
  const pieces: Uint8Array<ArrayBuffer>[] = [];
  let length = 0;
  const reader = response.body?.getReader();
  for (let piece = await reader?.read(); piece?.value; piece = await reader!.read()) {
    length += piece.value.length;
    if (length > most) {
      void reader!.cancel().catch(() => {});
      throw new TooLong('Réponse trop volumineuse.');
    }
    pieces.push(piece.value);
  }
  const bytes = new Uint8Array(length);
  let end = 0;
  for (const piece of pieces) {
    bytes.set(piece, end);
    end += piece.length;
  }
  return bytes;
}
