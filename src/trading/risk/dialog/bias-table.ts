import { configuredCommentaryRiskRules } from '../../../journal/outlook/bias-filter';
import type { BiasFilterSettings, BiasReader } from '../../../journal/outlook/types';
import { horizonLabels } from '../../../journal/units';
import { biasStrengthLabels } from '../../../journal/words';
import { $ } from '../../../shell/lookup';
import { makeElement } from '../../../shell/make-element';
import type { ReviewBias } from '../types';

/** What the bias fields need of the panel. */
export interface BiasTableNeeds {
  review: ReviewBias;
  /** The horizon that the journal shows. */
  journalHorizon(): string | undefined;
  /** The biases of the shown market; nothing without a price. */
  shownBias(): BiasReader | undefined;
}

/** The fields of the bias filter: which strengths of which horizons an order may not oppose. */
export function createBiasTable({ review, journalHorizon, shownBias }: BiasTableNeeds) {
  const table = $<HTMLTableElement>('risk-bias-strengths')!;
  const enabled = $<HTMLInputElement>('risk-bias-enabled')!;
  const action = $<HTMLSelectElement>('risk-bias-action')!;
  const strengths = Object.entries(biasStrengthLabels);
  table.rows[0].append(...strengths.map(([, name]) => makeElement(document, 'th', { scope: 'col' }, name)));
  const cells = Object.entries(horizonLabels).flatMap(([horizon, label]) => {
    const row = table.tBodies[0].insertRow();
    row.append(makeElement(document, 'th', { scope: 'row' }, label));
    return strengths.map(([strength, name]) => {
      const ariaLabel = `${label} · Biais ${name.toLowerCase()}`;
      const box = makeElement(document, 'input', { type: 'checkbox', ariaLabel });
      row.insertCell().append(makeElement(document, 'label', {}, box));
      return { horizon, strength, box };
    });
  });

  function selectedRiskBias(): Record<string, string[]> {
    const ticked: Record<string, string[]> = {};
    for (const { horizon, strength, box } of cells) if (box.checked) (ticked[horizon] ??= []).push(strength);
    return ticked;
  }

  function watchedHorizons(): string[] {
    const ticked = Object.keys(selectedRiskBias());
    const shown = journalHorizon() ?? '';
    return ticked.length ? ticked : [Object.hasOwn(horizonLabels, shown) ? shown : '15m'];
  }

  function previewRiskBias(): void {
    const biasOf = shownBias();
    const horizons = watchedHorizons().map(key => ({ label: horizonLabels[key], bias: biasOf?.(key) }));
    const message = 'Aperçu des arguments du Journal pour les horizons surveillés.';
    void review({ message, horizons }, { preview: true });
  }

  $('risk-bias-preview')!.addEventListener('click', previewRiskBias);
  enabled.addEventListener('change', () => {
    if (!enabled.checked) return;
    if (!cells.some(({ box }) => box.checked)) {
      const [usual] = watchedHorizons();
      for (const { horizon, box } of cells) box.checked = horizon === usual;
    }
    previewRiskBias();
  });

  return {
    read: () => ({
      biasStrengths: selectedRiskBias(),
      biasProtectionEnabled: enabled.checked,
      biasProtectionAction: action.value,
    }),
    load(config: BiasFilterSettings): void {
      const rules = configuredCommentaryRiskRules(config);
      enabled.checked = config.biasProtectionEnabled ?? rules.length > 0;
      action.value = config.biasProtectionAction === 'warn' ? 'warn' : 'block';
      for (const { horizon, strength, box } of cells)
        box.checked = rules.some(
          rule => rule.horizon === horizon && rule.strengths.some(one => one === strength),
        );
    },
  };
}
