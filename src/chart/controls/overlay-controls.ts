import { indicatorFrames } from '../../market-time/time/frames';
import { $ } from '../../shell/lookup';
import { type OverlayKind, overlayKinds } from './overlay-kinds';
import { type OverlayStore, overlayUnit, regressionOverlay } from './overlays';

/** What the menu of the indicators needs. */
export interface OverlayControlsContext {
  store: Pick<OverlayStore, 'isChosen' | 'choose'>;
  /** What an overlay is, where its name doesn't say it. */
  describe(kind: OverlayKind): string | undefined;
  /** Puts the button of an overlay's own settings beside its box. */
  addSettings(label: HTMLElement, kind: OverlayKind): void;
  /** Another unit is chosen, or what it shows has changed. */
  unitShown(): void;
  /** Another overlay is chosen to be seen in all units. */
  kindShown(): void;
}

/** The menu in which the trader chooses the overlays of one unit, or the units of one overlay. */
export interface OverlayControls {
  /** The unit whose overlays are listed. */
  readonly unitKey: string;
  /** The overlay whose units are listed. */
  readonly kind: OverlayKind;
  /** Lists the overlays of the chart's unit. */
  followChart(chartKey: string): void;
  showKind(kind: OverlayKind): void;
  /** Brings the boxes in line with the store. */
  syncOverlayControls(): void;
}

/** Builds both lists of the menu. Their boxes stay; only what they stand for changes. */
export function createOverlayControls(context: OverlayControlsContext): OverlayControls {
  const { store } = context;
  const unit = $<HTMLSelectElement>('chart-level-frame')!;
  const kind = $<HTMLSelectElement>('chart-indicator-kind')!;
  unit.append(...indicatorFrames.map(({ key, label }) => new Option(label, key)));
  kind.append(
    ...overlayKinds.map(name => new Option(name === regressionOverlay ? 'Régression linéaire' : name, name)),
  );
  kind.value = regressionOverlay;
  const shownKind = () => kind.value as OverlayKind;

  const kindBoxes = overlayKinds.map(name => {
    const box = overlayCheckbox(name, checked => store.choose(unit.value, name, checked));
    box.label.title = context.describe(name) ?? '';
    $('chart-level-options')!.append(box.label);
    context.addSettings(box.label, name);
    return { name, ...box };
  });
  const unitBoxes = indicatorFrames.map(({ key, label }) => {
    const box = overlayCheckbox(label, checked => store.choose(key, shownKind(), checked));
    $('chart-indicator-frames')!.append(box.label);
    return { key, ...box };
  });

  function syncOverlayControls(): void {
    for (const { name, input } of kindBoxes) input.checked = store.isChosen(unit.value, name);
    for (const { key, input } of unitBoxes) input.checked = store.isChosen(key, shownKind());
    context.unitShown();
  }

  function renderIndicatorUnits(): void {
    const title = context.describe(shownKind()) ?? '';
    for (const { label } of unitBoxes) label.title = title;
    syncOverlayControls();
  }

  unit.addEventListener('change', syncOverlayControls);
  kind.addEventListener('change', () => {
    renderIndicatorUnits();
    context.kindShown();
  });

  return {
    get unitKey() {
      return unit.value;
    },
    get kind() {
      return shownKind();
    },
    followChart(chartKey) {
      unit.value = overlayUnit(chartKey);
      syncOverlayControls();
    },
    showKind(name) {
      kind.value = name;
      renderIndicatorUnits();
    },
    syncOverlayControls,
  };
}

/** A box with its name; `choose` gets its state when the trader changes it. */
function overlayCheckbox(title: string, choose: (checked: boolean) => void) {
  const label = document.createElement('label');
  label.className = 'chart-overlay-toggle';
  const input = document.createElement('input');
  input.type = 'checkbox';
  input.addEventListener('change', () => choose(input.checked));
  label.append(input, title);
  return { label, input };
}
