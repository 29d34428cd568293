/*
 * Assembles finished pages into the text of a PDF and offers the bytes as a download. Objects are
 * collected in one list in which an object's number is its position plus one, and they refer to
 * each other by these numbers. Once the list is complete, it is written out while the start of
 * each object is noted for the closing cross-reference table.
 */
import { colors, type PdfPage, page } from './page';

function footing(target: PdfPage, number: number, count: number): void {
  target.path(
    [
      [page.left, 575],
      [page.right, 575],
    ],
    colors.grid,
  );
  target.text(page.left, 590, 'Quorvantelis', 9, colors.muted);
  target.text(page.right - 57, 590, `Page ${number} / ${count}`, 9, colors.muted);
}

const stream = (dictionary: string, content: string) =>
  `<< ${dictionary}/Length ${content.length} >>\nstream\n${content}\nendstream`;

const font = (name: string) =>
  `<< /Type /Font /Subtype /Type1 /BaseFont /${name} /Encoding /WinAnsiEncoding >>`;

/** Writes the file of finished pages. The same pages always give the same bytes. */
export function encodePages(pages: readonly PdfPage[]): Uint8Array<ArrayBuffer> {
  // Object 2, the page tree, stays empty until the numbers of all pages are known; 3 and 4 are the
  // fonts that the pages call F1 and F2.
  const objects = ['<< /Type /Catalog /Pages 2 0 R >>', '', font('Helvetica'), font('Helvetica-Bold')];
  const add = (object: string) => objects.push(object);
  const kids = pages.map((target, index) => {
    // The footer has to be drawn before `contents()` is taken below.
    footing(target, index + 1, pages.length);
    const images = target.images.map(({ width, height, hex }, place) => {
      const size = `/Width ${width} /Height ${height}`;
      const kind = '/ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter [/ASCIIHexDecode /DCTDecode]';
      const number = add(stream(`/Type /XObject /Subtype /Image ${size} ${kind} `, hex));
      return `/Im${place + 1} ${number} 0 R`;
    });
    const drawn = images.length ? ` /XObject << ${images.join(' ')} >>` : '';
    const resources = `<< /Font << /F1 3 0 R /F2 4 0 R >>${drawn} >>`;
    const box = `[0 0 ${page.width} ${page.height}]`;
    // The page itself comes next and its contents after it: with 4 objects so far, the page is 5
    // and its contents 6. Images must therefore be added before this line.
    const contents = objects.length + 2;
    const number = add(
      `<< /Type /Page /Parent 2 0 R /MediaBox ${box} /Resources ${resources} /Contents ${contents} 0 R >>`,
    );
    add(stream('', target.contents()));
    return `${number} 0 R`;
  });
  objects[1] = `<< /Type /Pages /Count ${pages.length} /Kids [${kids.join(' ')}] >>`;

  const parts = ['%PDF-1.4\n'];
  let length = parts[0].length;
  const places = objects.map((object, index) => {
    // Places are counted in characters but used as byte offsets, so the objects must hold nothing
    // but ASCII.
    const place = length;
    const text = `${index + 1} 0 obj\n${object}\nendobj\n`;
    parts.push(text);
    length += text.length;
    // Each entry must be exactly 20 bytes long, hence the space before the line break.
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const size = objects.length + 1;
  parts.push(`xref\n0 ${size}\n0000000000 65535 f \n`, ...places);
  parts.push(`trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${length}\n%%EOF\n`);
  return new TextEncoder().encode(parts.join(''));
}

/** Offers a file as a download of the window whose page is given. */
export function downloadPdf(bytes: Uint8Array<ArrayBuffer>, filename: string, doc: Document): void {
  const address = URL.createObjectURL(new Blob([bytes], { type: 'application/pdf' }));
  const link = doc.createElement('a');
  link.href = address;
  link.download = filename;
  doc.body.append(link);
  link.click();
  link.remove();
  // The address is kept for a second so that the browser can begin the download.
  setTimeout(() => URL.revokeObjectURL(address), 1000);
}
