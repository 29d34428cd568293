import { render } from 'lit-html';
import {
  fillTradeBiasTable,
  readTradeBiasSelection,
  tradeBiasTableMarkup,
} from '../../journal/bias-table/trade-bias-form';
import { $ } from '../../shell/lookup';
import { createConditionEditor } from '../../tables-alerts/conditions/row-editor';
import { directionOf, type Side } from '../../trading/sides';
import type { ChartStrategy } from './definition';

const biasPrefix = 'strategyBias';

function editorOf(side: Side) {
  const editor = createConditionEditor($(`strategy-${side}-conditions`)!, directionOf(side));
  $(`strategy-${side}-add`)!.addEventListener('click', () => editor.append());
  return editor;
}

/** Writes and reads the fields of a strategy. */
export function createStrategyForm(form: HTMLFormElement) {
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  const [buy, sell] = [editorOf('buy'), editorOf('sell')];
  render(tradeBiasTableMarkup(biasPrefix), $('strategy-bias-table')!);
  return {
    fill(strategy: ChartStrategy | undefined): void {
      field('name').value = strategy?.name ?? 'Ma stratégie';
      field('mode').value = strategy?.mode ?? 'long';
      field('quantity').value = String(strategy?.quantity ?? 1);
      field('biasEntryEnabled').checked = strategy?.biasEntryEnabled === true;
      fillTradeBiasTable(form, strategy?.biasSelection, biasPrefix);
      buy.reset(strategy?.buy);
      sell.reset(strategy?.sell);
      if (!strategy) for (const editor of [buy, sell]) editor.append();
    },
    read: (): ChartStrategy => ({
      name: field('name').value.trim(),
      quantity: Number(field('quantity').value),
      mode: field('mode').value as ChartStrategy['mode'],
      buy: buy.read(),
      sell: sell.read(),
      biasSelection: readTradeBiasSelection(new FormData(form), biasPrefix),
      biasEntryEnabled: field('biasEntryEnabled').checked,
    }),
  };
}
