/*
 * Checks the PDF helpers from single strings up to whole files. Text is compared in its escaped
 * form, drawing operations as the exact lines that `contents()` gives, and an encoded file by
 * following its own cross-reference table back to the objects. The last test goes through
 * `tablePages`, so wrapping, row heights and page breaks are covered together.
 */
import { expect, test } from 'vitest';
import { encodePages } from './file';
import { pageCommands } from './page';
import { tablePages } from './sections';
import { fitText, pdfText, wrap } from './text';

test('texts are escaped, cut and wrapped', () => {
  expect(pdfText('Été (a\\b)\n1 234 − œ ∞ €')).toBe(
    '\\311t\\351 \\050a\\134b\\051 1 234 - \\234 Illimit\\351 ?',
  );
  expect([pdfText(undefined), pdfText('e\u0301😀')]).toEqual(['', '\\351?']);
  // A character counts as 0.6 of the size: 728 / 5.4 gives a limit of 134, hence 133 letters and
  // the ellipsis.
  expect(fitText('x'.repeat(200), 9, 728)).toBe(`${'x'.repeat(133)}…`);
  // Here the factor is 0.56, so the limit is 144 and 300 letters become 144, 144 and 12. Blank
  // paragraphs give no line, and `c` doesn't join the last piece of the cut word.
  expect(wrap(`a b\n\n \n${'w'.repeat(300)} c`, 9, 728).map(line => line.length)).toEqual([
    3, 144, 144, 12, 1,
  ]);
});

test('operations become commands without exponents', () => {
  const page = pageCommands();
  page.text(32, 55, 'A');
  page.rect(195, 100, 4.9e-7, 9, '0 0 0');
  // A single point makes no line, so no command is expected for it.
  page.path([[0, 0]], '0 0 0');
  page.path(
    [
      [0, 12],
      [10.5, 612],
    ],
    '0 0 0',
  );
  expect(page.contents().split('\n')).toEqual([
    'BT /F1 10 Tf 0.10 0.16 0.23 rg 1 0 0 1 32 557 Tm (A) Tj ET',
    '0 0 0 rg 195 503 0.00000049 9 re f',
    '0 0 0 RG 1 w 0.00 600.00 m 10.50 0.00 l S',
  ]);
});

test('every object of a file lies where its table says', () => {
  const pages = [pageCommands(), pageCommands()];
  for (const page of pages) page.image(0, 0, 10, 10, { width: 1, height: 1, hex: 'ffd8>' });
  const text = new TextDecoder().decode(encodePages(pages));
  const place = Number(/startxref\n(\d+)\n%%EOF\n$/.exec(text)![1]);
  const [, size, ...entries] = text.slice(place, text.indexOf('trailer')).split('\n');
  expect([size, entries[0]]).toEqual(['0 11', '0000000000 65535 f ']);
  entries.slice(1, 11).forEach((entry, index) => {
    // Splitting took the line feed away, which leaves 19 of the 20 characters of an entry.
    expect(entry).toHaveLength(19);
    expect(text.slice(Number(entry.slice(0, 10))).startsWith(`${index + 1} 0 obj\n`)).toBe(true);
  });
  expect(text).toContain('/Count 2 /Kids [6 0 R 9 0 R]');
  expect(text).toContain('/XObject << /Im1 8 0 R >> >> /Contents 10 0 R >>');
  for (const [, length, content] of text.matchAll(/\/Length (\d+) >>\nstream\n([\s\S]*?)\nendstream/g))
    expect(content).toHaveLength(Number(length));
});

test('a long table repeats its header on every page', () => {
  // Two lines make a row 27 high; 16 such rows fit under a header that ends at 111, so 40 rows
  // need three pages.
  const rows = Array.from({ length: 40 }, (_, index) => ({ cells: [index, 'a\nb'], tones: [1, -1] }));
  const pages = tablePages('Titre', ['Rang', 'Texte'], rows, undefined, 'Sous-titre').map(page =>
    page.contents(),
  );
  expect(pages).toHaveLength(3);
  expect(pages[0]).toContain('(Sous-titre)');
  expect(pages[2]).toContain('(Sous-titre \\267 Suite \\267 3)');
  for (const page of pages) expect(page).toContain('(Rang)');
  expect(tablePages('Titre', ['Rang'], [])[0].contents()).toContain('Aucun r\\351sultat');
});
