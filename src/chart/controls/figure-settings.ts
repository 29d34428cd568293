import { html, nothing, render } from 'lit-html';
import { indicatorFrames } from '../../market-time/time/frames';
import { $ } from '../../shell/lookup';
import { withField } from '../../shell/values/changes';
import { rebase } from '../../shell/values/rebase';
import { candlestickOverlay, candlestickSections, candlestickTypes } from '../detectors/candlestick-patterns';
import { chartPatternOverlay, chartPatternTypes } from '../detectors/chart-pattern-analysis';
import type { FigureTypes } from '../layers/figures';
import { isTextList, type OverlayStore, storedByUnit } from './overlays';

interface FigureGroup {
  name?: string;
  types: readonly { id: string; name: string }[];
}

/** An overlay of which the trader picks the figures, unit by unit. */
interface FigureFamily {
  storage: string;
  groups: readonly FigureGroup[];
  summary: string;
  hint: string;
  /** The figures of a unit can be picked before the overlay is on. */
  everyUnit: boolean;
}

const families: Readonly<Record<string, FigureFamily>> = {
  [chartPatternOverlay]: {
    storage: 'chartPatternSettings',
    groups: [{ types: chartPatternTypes.map(name => ({ id: name, name })) }],
    summary: 'Figures chartistes à tracer',
    hint: 'Traits pointillés en formation. Cassure confirmée à la clôture de l’unité choisie.',
    everyUnit: false,
  },
  [candlestickOverlay]: {
    storage: 'chartCandlestickSettings',
    groups: candlestickSections.map(({ id, name }) => ({
      name,
      types: candlestickTypes.filter(({ section }) => section === id),
    })),
    summary: 'Motifs de chandeliers japonais',
    hint: 'Vert pour une figure haussière, rouge pour une figure baissière, gris pour l’indécision. Les pointillés signalent une confirmation en attente.',
    everyUnit: true,
  },
};

/** The stored settings of the figures. */
export const figureSettingKeys: readonly string[] = Object.values(families).map(({ storage }) => storage);

/** Whether an overlay has figures to pick from. */
export const hasFigures = (overlay: string): boolean => overlay in families;

/** What the figure settings need. */
export interface FigureSettingsContext {
  store: Pick<OverlayStore, 'isChosen'>;
  /** The overlay chosen in the menu. */
  kind(): string;
  /** The indicator unit of the chart. */
  chartUnit(): string;
  save(changes: Record<string, unknown>): void;
  changed(): void;
}

/** Connects the list in which the trader picks the figures to draw, for each unit by itself. */
export function createFigureSettings(context: FigureSettingsContext) {
  const section = $<HTMLDetailsElement>('chart-pattern-settings')!;
  const unit = $<HTMLSelectElement>('chart-pattern-frame')!;
  const types = $('chart-pattern-types')!;
  const choices = new Map<string, Record<string, string[]>>();
  const chosenTypes: FigureTypes = (overlay, unitKey) => choices.get(overlay)?.[unitKey];

  function renderPatternSettings({
    frameKey,
    showPatterns = false,
    keptUnit,
  }: {
    frameKey?: string;
    showPatterns?: boolean;
    /** Stays in the list even when the overlay is off there. */
    keptUnit?: string;
  } = {}): void {
    const overlay = context.kind();
    const family = families[overlay];
    const isOn = (key: string) => context.store.isChosen(key, overlay);
    const isListed = (key: string) => family?.everyUnit || isOn(key) || key === keptUnit;
    const units = family ? indicatorFrames.filter(({ key }) => isListed(key)) : [];
    section.hidden = !units.length;
    if (!family || !units.length) return;
    if (showPatterns) section.open = true;

    const wanted = frameKey ?? (unit.value || context.chartUnit());
    unit.replaceChildren(...units.map(({ key, label }) => new Option(label, key)));
    unit.value = (units.find(({ key }) => key === wanted) ?? units[0]).key;

    $('chart-pattern-summary')!.textContent = family.summary;
    $('chart-pattern-hint')!.textContent = family.hint;
    $('chart-pattern-unit-hint')!.hidden = !family.everyUnit || isOn(unit.value);
    for (const id of ['chart-pattern-all', 'chart-pattern-none']) $(id)!.hidden = !family.everyUnit;
    renderTypes(family, chosenTypes(overlay, unit.value));
  }

  function renderTypes({ groups }: FigureFamily, chosen: readonly string[] | undefined): void {
    const box = ({ id, name }: FigureGroup['types'][number]) => html`
      <label class="chart-overlay-toggle">
        <input type="checkbox" value=${id} .checked=${chosen?.includes(id) ?? true}>${name}
      </label>`;
    render(
      groups.map(
        group => html`
          <fieldset>
            ${group.name ? html`<legend>${group.name}</legend>` : nothing}
            <div class="chart-overlay-list">${group.types.map(box)}</div>
          </fieldset>`,
      ),
      types,
    );
  }

  const boxes = () => [...types.querySelectorAll('input')];
  function savePatternSettings(): void {
    const overlay = context.kind();
    const family = families[overlay];
    if (!family) return;
    const key = unit.value;
    const all = boxes().map(({ value }) => value);
    const known = chosenTypes(overlay, key) ?? all;
    const chosen = boxes().flatMap(({ checked, value }) => (checked ? value : []));
    function change(stored: unknown): string[] {
      const types = rebase<readonly string[]>(isTextList(stored) ? stored : all, known, chosen);
      return all.filter(type => types.includes(type));
    }
    choices.set(overlay, { ...choices.get(overlay), [key]: chosen });
    // Tells the list what the trader did to it: it writes only what has changed since.
    renderTypes(family, chosen);
    context.save({ [family.storage]: withField(key, change) });
    context.changed();
  }

  unit.addEventListener('change', () => renderPatternSettings());
  types.addEventListener('change', savePatternSettings);
  for (const [id, checked] of [
    ['chart-pattern-all', true],
    ['chart-pattern-none', false],
  ] as const)
    $(id)!.addEventListener('click', () => {
      for (const input of boxes()) input.checked = checked;
      savePatternSettings();
    });

  /** Takes over what is stored. */
  function take(stored: Readonly<Record<string, unknown>>): void {
    for (const [overlay, { storage }] of Object.entries(families))
      choices.set(overlay, storedByUnit(stored[storage], isTextList));
  }

  return {
    renderPatternSettings,
    /** The figures picked for an overlay of a unit; nothing while all are drawn. */
    chosenTypes,
    take,
    /** Takes over what another window has stored; who is picking figures here goes on with the same unit. */
    follow(stored: Readonly<Record<string, unknown>>): void {
      take(stored);
      const isPicking = section.open && section.checkVisibility();
      renderPatternSettings({ keptUnit: isPicking ? unit.value : undefined });
    },
  };
}
