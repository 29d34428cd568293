/** The only data file of an archive. */
export interface DataMember {
  /** As gzip: the browser checks what it unpacks. */
  gzip: Blob;
  /** Size once it is unpacked. */
  size: number;
}

const endSignature = 0x06054b50;
const entrySignature = 0x02014b50;
const localSignature = 0x04034b50;
const endLength = 22;
const longestComment = 65_535;
/** A directory beyond this belongs to no archive of one data file. */
const longestDirectory = 2_000_000;

/** How a member's bytes are kept. */
const [storedMethod, packedMethod] = [0, 8];
const longestBlock = 65_535;

const bytes = async (part: Blob) => new DataView(await part.arrayBuffer());

/** The place of the record that ends the archive. */
function endRecord(tail: DataView): number {
  for (let at = tail.byteLength - endLength; at >= 0; at--)
    if (
      tail.getUint32(at, true) === endSignature &&
      at + endLength + tail.getUint16(at + 20, true) === tail.byteLength
    )
      return at;
  throw new Error('Archive ZIP illisible.');
}

interface Entry {
  flags: number;
  method: number;
  checksum: number;
  packed: number;
  size: number;
  local: number;
}

/** The text and table files that an archive's directory names. */
function dataEntries(directory: DataView): Entry[] {
  const entries: Entry[] = [];
  const names = new TextDecoder();
  let at = 0;
  while (at + 46 <= directory.byteLength && directory.getUint32(at, true) === entrySignature) {
    const nameLength = directory.getUint16(at + 28, true);
    if (at + 46 + nameLength > directory.byteLength) break;
    const name = names.decode(new Uint8Array(directory.buffer, at + 46, nameLength));
    if (/\.(txt|csv)$/i.test(name) && !name.includes('__MACOSX'))
      entries.push({
        flags: directory.getUint16(at + 8, true),
        method: directory.getUint16(at + 10, true),
        checksum: directory.getUint32(at + 16, true),
        packed: directory.getUint32(at + 20, true),
        size: directory.getUint32(at + 24, true),
        local: directory.getUint32(at + 42, true),
      });
    at += 46 + nameLength + directory.getUint16(at + 30, true) + directory.getUint16(at + 32, true);
  }
  return entries;
}

const gzipHeader = Uint8Array.of(0x1f, 0x8b, 8, 0, 0, 0, 0, 0, 0, 255);

/** Bytes that were never packed, in blocks that say so. */
function storedBlocks(content: Blob): BlobPart[] {
  const blocks: BlobPart[] = [];
  for (let from = 0; from === 0 || from < content.size; from += longestBlock) {
    const block = content.slice(from, from + longestBlock);
    const isLast = from + longestBlock >= content.size;
    const length = Uint16Array.of(block.size, ~block.size);
    blocks.push(Uint8Array.of(isLast ? 1 : 0), length, block);
  }
  return blocks;
}

/** The same bytes as gzip, which ends with the checksum and the size of what they hold. */
const asGzip = (content: Blob, { method, checksum, size }: Entry) =>
  new Blob([
    gzipHeader,
    ...(method === packedMethod ? [content] : storedBlocks(content)),
    Uint32Array.of(checksum, size),
  ]);

/** Finds the one data file of a ZIP archive. Only the archive's end and its directory are read. */
export async function unzipOhlcv(archive: Blob): Promise<DataMember> {
  const tail = await bytes(archive.slice(Math.max(0, archive.size - endLength - longestComment)));
  const end = endRecord(tail);
  const length = tail.getUint32(end + 12, true);
  const offset = tail.getUint32(end + 16, true);
  if (length > longestDirectory || offset + length > archive.size)
    throw new Error('Extrais le CSV ou TXT du ZIP avant de l’importer.');
  const entries = dataEntries(await bytes(archive.slice(offset, offset + length)));
  if (entries.length > 1)
    throw new Error('Cette archive contient plusieurs fichiers de données. Choisis le TXT ou CSV voulu.');
  const [entry] = entries;
  if (!entry || entry.flags & 1 || (entry.method !== storedMethod && entry.method !== packedMethod))
    throw new Error('Archive CSV/TXT non prise en charge.');
  const { local, packed, size } = entry;
  const header = await bytes(archive.slice(local, local + 30));
  if (header.byteLength < 30 || header.getUint32(0, true) !== localSignature)
    throw new Error('En-tête du fichier ZIP invalide.');
  const start = local + 30 + header.getUint16(26, true) + header.getUint16(28, true);
  if (start + packed > archive.size) throw new Error('Fichier ZIP incomplet.');
  return { gzip: asGzip(archive.slice(start, start + packed), entry), size };
}
