import type { MarketState } from '../../feeds/types';
import { indicatorFrames } from '../../market-time/time/frames';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';
import { fieldsOf } from '../../shell/values/records';
import { drawMarketStructure } from './technical-views';

const usualWidth = 5;

/** How the chart marks its swing highs and lows. */
export interface StructureChartOptions {
  visible: boolean;
  /** Bars on each side that a swing must stand out from. */
  left: number;
  right: number;
  /** The kinds that are marked: HH, HL, LH, LL. */
  labels: string[];
}

/** The units of a replay: seconds instead of trades, and whole weeks and months. */
const replayFrames = [
  { key: '1s', label: '1 s' },
  ...indicatorFrames.filter(({ key }) => key !== 'tick'),
  { key: '1w', label: '1 semaine' },
  { key: '1mo', label: '1 mois' },
];

/** Connects the dialog of the market structure; `changed` gets what the trader has changed of the chart's options. */
export function createStructureDialog(
  market: () => MarketState | undefined,
  changed: (change: (stored: unknown) => StructureChartOptions) => void,
) {
  const dialog = $<HTMLDialogElement>('structure-dialog')!;
  const unit = $<HTMLSelectElement>('structure-timeframe')!;
  const visible = $<HTMLInputElement>('structure-visible')!;
  const left = $<HTMLInputElement>('structure-left')!;
  const right = $<HTMLInputElement>('structure-right')!;
  const types = [...dialog.querySelectorAll<HTMLInputElement>('.structure-pivot-types input')];
  const widthOf = (input: HTMLInputElement) => (input.validity.valid ? input.valueAsNumber : usualWidth);

  const options = (): StructureChartOptions => ({
    visible: visible.checked,
    left: widthOf(left),
    right: widthOf(right),
    labels: types.filter(type => type.checked).map(type => type.value),
  });

  function render(): void {
    const state = market();
    const replay = state?.replayTime !== undefined;
    const widths = options();
    paintText(
      $('structure-pivot-help')!,
      replay
        ? `Pivots du replay confirmés avec ${widths.left} bougie(s) à gauche et ${widths.right} à droite, comme sur le graphique.`
        : 'Chaque pivot exige deux bougies clôturées après lui.',
    );
    drawMarketStructure(
      unit.value,
      state?.series ?? new Map(),
      state?.derived ?? new Map(),
      replay ? { ...widths, frames: replayFrames } : undefined,
    );
  }

  unit.add(new Option('Toutes les unités', ''));
  for (const { key, label } of indicatorFrames) unit.add(new Option(label, key));
  unit.addEventListener('change', render);
  /** One choice over what is stored by then, also by other windows. */
  function changeOf(input: HTMLInputElement): (stored: unknown) => StructureChartOptions {
    const chosen = options();
    return stored => {
      const before: StructureChartOptions = { ...chosen, ...fieldsOf(stored) };
      const isMarked = (type: HTMLInputElement) =>
        type === input ? input.checked : before.labels.includes(type.value);
      return {
        visible: input === visible ? chosen.visible : before.visible,
        left: input === left ? chosen.left : before.left,
        right: input === right ? chosen.right : before.right,
        labels: types.filter(isMarked).map(type => type.value),
      };
    };
  }

  for (const input of [visible, left, right, ...types])
    input.addEventListener('change', () => {
      for (const width of [left, right]) width.value = String(widthOf(width));
      if (dialog.open) render();
      changed(changeOf(input));
    });

  return {
    options,
    /** Opens the dialog on a unit, or on all of them. */
    show(key = ''): void {
      unit.value = key;
      render();
      if (!dialog.open) dialog.showModal();
    },
    /** Draws the swings again while the dialog is open. */
    refresh(): void {
      if (dialog.open) render();
    },
    /** Brings back the stored options as far as they make sense. */
    restore(stored: Partial<Record<keyof StructureChartOptions, unknown>>): void {
      visible.checked = stored.visible === true;
      for (const [input, width] of [
        [left, stored.left],
        [right, stored.right],
      ] as const)
        if (Number.isInteger(width) && (width as number) >= 1 && (width as number) <= 50)
          input.value = String(width);
      const { labels } = stored;
      if (Array.isArray(labels)) for (const type of types) type.checked = labels.includes(type.value);
      if (dialog.open) render();
    },
  };
}
