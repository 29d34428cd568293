import { createMemo } from '../../chart/chart-input';
import { hour } from '../../market-time/time/clock';
import type { Lookup } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { paintText } from '../../shell/paint';
import type { SharedChoice } from '../../shell/shared-choice';
import { arrange } from '../paint-rows';
import { type CorrelationChoice, mostCompared, withLabel } from './choice';
import { comparisonPresets, selectComparisonContracts } from './comparison-contracts';
import { contractSymbol, correlationFamily, familyLabel } from './families';
import type { ComparisonSources, CorrelationContext } from './sources';

/** The part of the dialog in which the trader chooses what is compared. */
export interface ChoiceList {
  /** Draws the choice while the dialog is open. */
  draw(
    choice: CorrelationChoice,
    colors: ReadonlyMap<string, string>,
    context: CorrelationContext,
    sources: ComparisonSources,
  ): void;
}

/** Connects the dialog with what the trader has chosen; `opened` asks for a fresh drawing. */
export function createChoiceList(
  $: Lookup,
  chosen: SharedChoice<CorrelationChoice>,
  opened: () => void,
): ChoiceList {
  const dialog = $<HTMLDialogElement>('chart-correlation-dialog')!;
  const enabled = $<HTMLInputElement>('chart-correlation-enabled')!;
  const list = $('chart-correlation-contracts')!;
  const extra = $<HTMLSelectElement>('chart-correlation-add')!;
  const memo = createMemo();
  let drawLast = () => {};

  // What is drawn may be older than the choice.
  const choose = (label: string, on: boolean) => chosen.change(withLabel(chosen.value, label, on));

  function makeRow(label: string) {
    const box = makeElement(document, 'input', { type: 'checkbox' });
    const text = makeElement(document, 'span');
    const row = makeElement(document, 'label', { className: 'chart-overlay-toggle' }, box, text);
    box.addEventListener('change', () => choose(label, box.checked));
    return { row, box, text };
  }
  const rows = new Map<string, ReturnType<typeof makeRow>>();

  $('chart-open-correlation')!.addEventListener('click', () => {
    if (!dialog.open) dialog.showModal();
    drawLast();
    opened();
  });
  enabled.addEventListener('change', () => chosen.change({ ...chosen.value, enabled: enabled.checked }));
  extra.addEventListener('change', () => {
    if (extra.value) choose(extra.value, true);
    extra.value = '';
    extra.focus();
  });

  /** The contract that stands for a label: the one that gave bars, else the one that would be asked. */
  function nameOf(
    label: string,
    { contracts, contract, now }: CorrelationContext,
    sources: ComparisonSources,
  ) {
    const family = correlationFamily(label);
    const source = [...sources.plot, ...sources.study].find(
      each => each.family === family && each.bars.length,
    );
    if (source) return source.contractName;
    return selectComparisonContracts(contracts, [label], contract, now)[0]?.contractName;
  }

  function drawLabels(
    { selected }: CorrelationChoice,
    labels: readonly string[],
    colors: ReadonlyMap<string, string>,
    names: readonly (string | undefined)[],
  ): void {
    const shown = labels.map((label, index) => {
      let known = rows.get(label);
      if (!known) rows.set(label, (known = makeRow(label)));
      const { row, box, text } = known;
      const isSelected = selected.includes(label);
      box.checked = isSelected;
      box.disabled = !isSelected && selected.length >= mostCompared;
      row.style.setProperty('--compared', isSelected ? colors.get(label)! : 'transparent');
      const market = familyLabel(correlationFamily(label)) ?? label;
      paintText(text, names[index] ? `${market} · ${names[index]}` : market);
      return row;
    });
    arrange(list, shown);
  }

  /** Offers the listed products that aren't in the list yet and have another market than the shown contract. */
  function drawExtra(
    { selected }: CorrelationChoice,
    labels: readonly string[],
    { contracts = [], contract }: CorrelationContext,
  ): void {
    const own = contract && correlationFamily(contractSymbol(contract));
    const offered = new Map(
      contracts
        .filter(({ activeContract }) => activeContract !== false)
        .map(each => [contractSymbol(each), each.name] as const)
        .filter(([symbol]) => !labels.includes(symbol) && correlationFamily(symbol) !== own),
    );
    const options = Array.from(offered, ([symbol, name]) => new Option(name, symbol));
    extra.replaceChildren(new Option('Ajouter un contrat…', ''), ...options);
    extra.disabled = !options.length || selected.length >= mostCompared;
  }

  return {
    draw(choice, colors, context, sources) {
      enabled.checked = choice.enabled;
      drawLast = () => {
        const labels = [...new Set([...comparisonPresets, ...choice.selected])];
        const { contracts, contract, now } = context;
        const used = sources.plot.map(({ bars, contractName }) => (bars.length ? contractName : ''));
        memo('list', [choice, contracts, contract?.id, used.join(), Math.floor(now / hour)], () => {
          drawLabels(
            choice,
            labels,
            colors,
            labels.map(label => nameOf(label, context, sources)),
          );
          drawExtra(choice, labels, context);
        });
      };
      if (dialog.open) drawLast();
    },
  };
}
