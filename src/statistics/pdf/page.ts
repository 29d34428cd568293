import { pdfText } from './text';

/** The page in points, lying on its side. Places are given from the top left corner. */
export const page = { width: 792, height: 612, left: 32, right: 760, inside: 728 } as const;

/** The colours of the reports, as parts of red, green and blue. */
export const colors = {
  ink: '0.10 0.16 0.23',
  muted: '0.32 0.39 0.48',
  blue: '0.10 0.32 0.55',
  green: '0.09 0.38 0.27',
  red: '0.67 0.16 0.20',
  grid: '0.84 0.88 0.92',
  pale: '0.94 0.96 0.98',
  white: '1 1 1',
} as const;

/** The colour of a gain, a loss or neither. */
export function toneColor(value: number | undefined): string {
  return value! > 0 ? colors.green : value! < 0 ? colors.red : colors.ink;
}

/** A picture as a PDF holds it: the bytes of a JPEG in hexadecimal, closed by ">". */
export interface PdfImage {
  width: number;
  height: number;
  hex: string;
}

/** A page under construction. Each operation adds to what is drawn already. */
export interface PdfPage {
  readonly images: readonly PdfImage[];
  /** Writes a text whose line begins at the place. */
  text(
    x: number,
    top: number,
    value: string | number | null | undefined,
    size?: number,
    color?: string,
    bold?: boolean,
  ): void;
  rect(x: number, top: number, width: number, height: number, color: string): void;
  /** Draws a line through the points. */
  path(points: readonly (readonly [x: number, top: number])[], color: string, weight?: number): void;
  image(x: number, top: number, width: number, height: number, image: PdfImage): void;
  contents(): string;
}

/** A number without an exponent, which PDF doesn't know. */
function plain(value: number): string {
  const [digits, exponent] = String(value).split('e-');
  if (!exponent) return digits;
  const [, sign, whole, fraction = ''] = /^(-?)(\d)\.?(\d*)$/.exec(digits)!;
  return `${sign}0.${'0'.repeat(Number(exponent) - 1)}${whole}${fraction}`;
}

/** Begins an empty page. */
export function pageCommands(): PdfPage {
  const commands: string[] = [];
  const images: PdfImage[] = [];
  const up = (top: number) => page.height - top;
  return {
    images,
    text(x, top, value, size = 10, color = colors.ink, bold = false) {
      const font = bold ? 'F2' : 'F1';
      const place = `1 0 0 1 ${plain(x)} ${plain(up(top))} Tm`;
      commands.push(`BT /${font} ${plain(size)} Tf ${color} rg ${place} (${pdfText(value)}) Tj ET`);
    },
    rect(x, top, width, height, color) {
      const box = [x, up(top) - height, width, height].map(plain).join(' ');
      commands.push(`${color} rg ${box} re f`);
    },
    path(points, color, weight = 1) {
      if (points.length < 2) return;
      const steps = points.map(
        ([x, top], index) => `${x.toFixed(2)} ${up(top).toFixed(2)} ${index ? 'l' : 'm'}`,
      );
      commands.push(`${color} RG ${plain(weight)} w ${steps.join(' ')} S`);
    },
    image(x, top, width, height, image) {
      images.push(image);
      const [w, h, left, bottom] = [width, height, x, up(top) - height].map(plain);
      commands.push(`q ${w} 0 0 ${h} ${left} ${bottom} cm /Im${images.length} Do Q`);
    },
    contents: () => commands.join('\n'),
  };
}
