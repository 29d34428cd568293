import { render } from 'lit-html';
import {
  fillTradeBiasTable,
  readTradeBiasSelection,
  tradeBiasTableMarkup,
} from '../../journal/bias-table/trade-bias-form';
import { createDraft, type Draft } from '../../shell/draft';
import { $ } from '../../shell/lookup';
import { createConditionEditor } from '../../tables-alerts/conditions/row-editor';
import { directionOf, type Side } from '../../trading/sides';
import type { ChartStrategy } from './definition';

const biasPrefix = 'strategyBias';

/** What the fields hold. A list that was never saved has no rows of its own. */
type StrategyParts = { [Part in keyof ChartStrategy]: ChartStrategy[Part] | undefined };

/** The form of a trader who has no strategy yet. */
export const blankStrategy: StrategyParts = {
  name: 'Ma stratégie',
  mode: 'long',
  quantity: 1,
  buy: undefined,
  sell: undefined,
  biasSelection: undefined,
  biasEntryEnabled: false,
};

function editorOf(side: Side) {
  const editor = createConditionEditor($(`strategy-${side}-conditions`)!, directionOf(side));
  $(`strategy-${side}-add`)!.addEventListener('click', () => editor.append());
  return editor;
}

/** The fields of a strategy, as a draft over the stored one. */
export function createStrategyForm(form: HTMLFormElement): Draft<StrategyParts> & { read(): ChartStrategy } {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const editors = { buy: editorOf('buy'), sell: editorOf('sell') };
  render(tradeBiasTableMarkup(biasPrefix), $('strategy-bias-table')!);

  function fill(parts: Partial<StrategyParts>): void {
    for (const name of ['name', 'mode', 'quantity'] as const)
      if (name in parts) field(name).value = String(parts[name]);
    if ('biasEntryEnabled' in parts) field('biasEntryEnabled').checked = parts.biasEntryEnabled === true;
    if ('biasSelection' in parts) fillTradeBiasTable(form, parts.biasSelection, biasPrefix);
    for (const side of ['buy', 'sell'] as const) {
      if (!(side in parts)) continue;
      editors[side].reset(parts[side]);
      if (!parts[side]) editors[side].append();
    }
  }

  const read = (): ChartStrategy => ({
    name: field('name').value.trim(),
    quantity: Number(field('quantity').value),
    mode: field('mode').value as ChartStrategy['mode'],
    buy: editors.buy.read(),
    sell: editors.sell.read(),
    biasSelection: readTradeBiasSelection(new FormData(form), biasPrefix),
    biasEntryEnabled: field('biasEntryEnabled').checked,
  });
  return { ...createDraft<StrategyParts>({ read, fill }), read };
}
