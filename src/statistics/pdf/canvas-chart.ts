import type { PdfImage } from './page';

/** The picture of a canvas. JPEG knows no transparency, and the charts are drawn for a dark ground. */
export function canvasChart(canvas: HTMLCanvasElement): PdfImage {
  const { width, height } = canvas;
  const copy = Object.assign(canvas.ownerDocument.createElement('canvas'), { width, height });
  const context = copy.getContext('2d')!;
  context.fillStyle = '#171f2b';
  context.fillRect(0, 0, width, height);
  context.drawImage(canvas, 0, 0);
  const bytes = atob(copy.toDataURL('image/jpeg', 0.94).split(',')[1]);
  const hex = Array.from(bytes, byte => byte.charCodeAt(0).toString(16).padStart(2, '0')).join('');
  return { width, height, hex: `${hex}>` };
}
