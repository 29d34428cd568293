/*
 * Carries risk settings between a RiskConfig and the form controls of the dialog. loadRiskFields
 * spreads one config over the limits, the bias table, the entry conditions of both sides and the
 * technical editor, and read gathers the same parts into a TypedRisk without judging them. Call
 * showFor before loadRiskFields: the account kind it stores decides which maximum loss fields
 * appear and what read reports. Values set by script fire no change event, so the loading code
 * calls the functions that show or hide dependent fields itself.
 */
import { configuredCommentaryRiskRules } from '../../../journal/outlook/bias-filter';
import type { BiasFilterSettings, BiasReader } from '../../../journal/outlook/types';
import { horizonLabels } from '../../../journal/units';
import { biasStrengthLabels } from '../../../journal/words';
import { $ } from '../../../shell/lookup';
import { makeElement } from '../../../shell/make-element';
import { type EntryFilters, hasConditionalEntry } from '../../../tables-alerts/conditions/entry-filter';
import { createConditionEditor } from '../../../tables-alerts/conditions/row-editor';
import { directionOf, type Side } from '../../sides';
import { isRelayKind } from '../brokers';
import { noLimit, riskCountKeys, riskLiquidationAction, usesAutomaticZirivezMll } from '../limits/limits';
import { blocksLosingPositionAdds } from '../orders/order-rules';
import { technicalRiskRules } from '../technical/rules';
import type { ReviewBias, RiskAccountKind, RiskConfig, RiskLimit } from '../types';
import { createTechnicalEditor } from './technical-editor';
import type { TypedRisk } from './typed-config';

/** The conditions that entries on one side must meet. */
function createEntryFilterFields(side: Side) {
  // The side is part of each id: 'buy' leads to risk-conditional-buy and to the same name with
  // -fields, -rules and -add.
  const id = `risk-conditional-${side}`;
  const box = $<HTMLInputElement>(id)!;
  const fields = $<HTMLFieldSetElement>(`${id}-fields`)!;
  // Opened when a field inside proves invalid. That event doesn't bubble, so the listener below
  // has to catch it in the capture phase.
  const fold = box.closest('details')!;
  const editor = createConditionEditor($(`${id}-rules`)!, directionOf(side));

  function sync(): void {
    // Hiding alone isn't enough: the browser would still check the hidden fields and refuse the
    // form. Disabled ones are left out of that check.
    fields.hidden = fields.disabled = !box.checked;
  }

  box.addEventListener('change', () => {
    // Gives the trader a first row to fill in; conditions kept from an earlier tick stay as they
    // are.
    if (box.checked && !editor.read().length) editor.append();
    sync();
  });
  $(`${id}-add`)!.addEventListener('click', () => editor.append());
  // The browser refuses to send a form with a wrong field, and says why only where the field can be seen.
  fields.addEventListener('invalid', () => (fold.open = true), true);

  return {
    sync,
    // The conditions are handed over even when the box is unticked; enabled tells whether they
    // count.
    read: () => ({ enabled: box.checked, conditions: editor.read() }),
    load(config: EntryFilters): void {
      box.checked = fold.open = hasConditionalEntry(config, side);
      // A side without stored conditions empties the editor, so no rows of the settings shown
      // before remain.
      editor.reset(config.conditionalEntries?.[side]?.conditions ?? []);
      sync();
    },
  };
}

/** What the bias fields need of the panel. */
export interface BiasTableNeeds {
  review: ReviewBias;
  /** The horizon that the journal shows. */
  journalHorizon(): string | undefined;
  /** The biases of the shown market; nothing without a price. */
  shownBias(): BiasReader | undefined;
}

/** The fields of the bias filter: which strengths of which horizons an order may not oppose. */
function createBiasTable({ review, journalHorizon, shownBias }: BiasTableNeeds) {
  const table = $<HTMLTableElement>('risk-bias-strengths')!;
  const enabled = $<HTMLInputElement>('risk-bias-enabled')!;
  const action = $<HTMLSelectElement>('risk-bias-action')!;
  const strengths = Object.entries(biasStrengthLabels);
  table.rows[0].append(...strengths.map(([, name]) => makeElement(document, 'th', { scope: 'col' }, name)));
  // One flat list over all rows, with horizon and strength beside each box, so that the functions
  // below needn't walk the table.
  const cells = Object.entries(horizonLabels).flatMap(([horizon, label]) => {
    const row = table.tBodies[0].insertRow();
    row.append(makeElement(document, 'th', { scope: 'row' }, label));
    return strengths.map(([strength, name]) => {
      // The label around the box has no text, so the name for screen readers joins the row and
      // column headings.
      const ariaLabel = `${label} · Biais ${name.toLowerCase()}`;
      const box = makeElement(document, 'input', { type: 'checkbox', ariaLabel });
      row.insertCell().append(makeElement(document, 'label', {}, box));
      return { horizon, strength, box };
    });
  });

  function selectedRiskBias(): Record<string, string[]> {
    const ticked: Record<string, string[]> = {};
    // A horizon gets a key only with its first tick: two ticks in the 15m row give one key, 15m,
    // with two strengths.
    for (const { horizon, strength, box } of cells) if (box.checked) (ticked[horizon] ??= []).push(strength);
    return ticked;
  }

  function watchedHorizons(): string[] {
    const ticked = Object.keys(selectedRiskBias());
    const shown = journalHorizon() ?? '';
    // Never empty. Without ticks it is the journal's horizon, or 15m if the journal shows none or
    // one that the table doesn't know.
    return ticked.length ? ticked : [Object.hasOwn(horizonLabels, shown) ? shown : '15m'];
  }

  function previewRiskBias(): void {
    const biasOf = shownBias();
    // Without a price there is no reader, and each horizon goes to the preview with an undefined
    // bias.
    const horizons = watchedHorizons().map(key => ({ label: horizonLabels[key], bias: biasOf?.(key) }));
    const message = 'Aperçu des arguments du Journal pour les horizons surveillés.';
    void review({ message, horizons }, { preview: true });
  }

  $('risk-bias-preview')!.addEventListener('click', previewRiskBias);
  enabled.addEventListener('change', () => {
    if (!enabled.checked) return;
    // A filter without ticks would oppose nothing, so switching it on ticks every strength of the
    // first watched horizon. Existing ticks stay.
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
      // Settings without this flag count as enabled if they yield at least one rule; a stored
      // false stays false.
      enabled.checked = config.biasProtectionEnabled ?? rules.length > 0;
      // Anything but 'warn', a missing value included, shows as 'block'.
      action.value = config.biasProtectionAction === 'warn' ? 'warn' : 'block';
      for (const { horizon, strength, box } of cells)
        box.checked = rules.some(
          rule => rule.horizon === horizon && rule.strengths.some(one => one === strength),
        );
    },
  };
}

/**
 * Must run from the longest unit to the shortest, because loadLimits takes each unit out of what
 * the one before left over.
 */
const riskDurationUnits = Object.entries({
  days: 86_400_000,
  hours: 3_600_000,
  minutes: 60_000,
  seconds: 1000,
});

/**
 * Serves selects and plain elements too, whatever the type says; a missing id fails at the first
 * use of the result.
 */
const field = (name: string) => $<HTMLInputElement>(`risk-${name}`)!;
/**
 * An empty field reads as 0, since Number('') is 0.
 */
const amount = (name: string) => Number(field(name).value);
const limit = (name: string): RiskLimit => ({
  value: amount(name),
  unit: field(`${name}-unit`).value as RiskLimit['unit'],
});

function loadLimits(config: RiskConfig): void {
  for (const key of ['trade', 'daily', 'gain', 'maximum'] as const) {
    const { value, unit } = config[key] ?? noLimit;
    field(key).value = String(value ?? 0);
    field(`${key}-unit`).value = unit ?? 'usd';
    // A single trade has no day to block, so its usual action is only to liquidate.
    const usual = key === 'trade' ? 'liquidate' : 'liquidate-block';
    field(`${key}-action`).value = riskLiquidationAction(config[`${key}Action`], usual);
  }
  field('maximum-source').value = usesAutomaticZirivezMll(config) ? 'zirivez' : 'manual';
  field('zirivez-mll-action').value = riskLiquidationAction(config.zirivezMllAction);
  for (const key of riskCountKeys) field(`cap-${key}`).value = String(config[key]);
  field('block-losing-adds').checked = blocksLosingPositionAdds(config);
  // 5,400,000 ms shows as 0 days, 1 hour, 30 minutes and 0 seconds. A rest below one second is
  // dropped, so 1,500 ms reads back as 1,000.
  let left = config.duration;
  for (const [name, length] of riskDurationUnits) {
    field(`duration-${name}`).value = String(Math.floor(left / length));
    left %= length;
  }
}

/** All fields of the risk settings. */
export function createRiskFields(needs: BiasTableNeeds) {
  const all = $('risk-settings-fields')!;
  const bias = createBiasTable(needs);
  const technical = createTechnicalEditor();
  const filters = { buy: createEntryFilterFields('buy'), sell: createEntryFilterFields('sell') };
  let kind: RiskAccountKind = 'replay';

  // The kind counts as well, because the select may still hold the automatic source when another
  // kind of account is shown.
  const usesMll = () => kind === 'zirivez' && field('maximum-source').value === 'zirivez';

  function renderMaximumLossFields(): void {
    field('zirivez-mll-field').hidden = !usesMll();
    // The manual amount is disabled along with being hidden, so a wrong number in it can't stop
    // the form.
    field('maximum-manual').hidden = field('maximum').disabled = usesMll();
  }
  field('maximum-source').addEventListener('change', renderMaximumLossFields);

  return {
    /** Hides what an account of this kind doesn't have. */
    showFor(accountKind: RiskAccountKind): void {
      kind = accountKind;
      field('reference-field').hidden = kind === 'replay';
      field('zirivez-note').hidden = field('maximum-source-field').hidden = kind !== 'zirivez';
      field('ibkr-note').hidden = kind !== 'ibkr';
      for (const part of all.querySelectorAll<HTMLElement>('[data-not-external]'))
        part.hidden = isRelayKind(kind);
    },
    loadRiskFields(config: RiskConfig): void {
      loadLimits(config);
      // Has to follow loadLimits, which sets the source that this reads.
      renderMaximumLossFields();
      bias.load(config);
      filters.buy.load(config);
      filters.sell.load(config);
      technical.load(technicalRiskRules(config.technical));
    },
    // Hidden and disabled fields are read too, and the numbers and choices come as typed; save
    // passes them through checkTypedRisk before storing.
    read: (): TypedRisk => ({
      trade: limit('trade'),
      daily: limit('daily'),
      gain: limit('gain'),
      maximum: limit('maximum'),
      tradeAction: field('trade-action').value,
      dailyAction: field('daily-action').value,
      gainAction: field('gain-action').value,
      maximumAction: field('maximum-action').value,
      zirivezMllMode: usesMll() ? 'automatic' : undefined,
      zirivezMllAction: field('zirivez-mll-action').value,
      contracts: amount('cap-contracts'),
      dailyTrades: amount('cap-dailyTrades'),
      weeklyTrades: amount('cap-weeklyTrades'),
      duration: riskDurationUnits.reduce(
        (sum, [name, length]) => sum + amount(`duration-${name}`) * length,
        0,
      ),
      blockLosingAdds: field('block-losing-adds').checked,
      technical: technical.read(),
      conditionalEntries: { buy: filters.buy.read(), sell: filters.sell.read() },
      ...bias.read(),
    }),
    untickAll(): void {
      for (const box of all.querySelectorAll<HTMLInputElement>('[type="checkbox"]')) box.checked = false;
      // Unticking by script fires no change event, so the condition fields would stay open without
      // these two calls.
      filters.buy.sync();
      filters.sell.sync();
      technical.clear();
    },
  };
}
