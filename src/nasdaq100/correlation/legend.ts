/*
 * Turns the study and the chart's lines into one span per selected contract under the chart. At
 * each call itemOf joins what the report, the lines and the issues hold under the same label,
 * paintItem writes it to the span, and arrange gets the spans in the order of the selection. The
 * spans stay in a map as long as the legend lives, so a contract keeps its element from one
 * painting to the next.
 */
import { journalSignedPercent, journalSignedPercentNumber } from '../../journal/formats';
import { makeElement } from '../../shell/make-element';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { arrange } from '../paint-rows';
import type { ComparisonLine } from './comparison-lines';
import { correlationLevel } from './returns';
import type { ShownStudy } from './study';
import type { CorrelationRow } from './summary';

/**
 * The root may stand alone or with its delivery: "MESH6" gives MES, while "MESX" gives nothing
 * because a delivery letter needs a digit.
 */
const knownRoot = /(?:^|[\s/])(M?ES|M?YM|M?GC|M?CL)(?:[FGHJKMNQUVXZ]\d{1,4})?(?=$|[\s·])/i;

/** The contract as far as it isn't what the label says: a large one for a small one, and always that of crude oil. */
function otherContract(label: string, contractName: string | undefined): string | undefined {
  if (label === 'MCL') return contractName;
  const root = knownRoot.exec(contractName ?? '')?.[1].toUpperCase();
  // Under the label MES, "ESH6" has the root ES and is told, "MESH6" is left out, and so is a name
  // without a known root.
  return root && root !== label ? contractName : undefined;
}

function performance(row: CorrelationRow | undefined, line: ComparisonLine | undefined): string {
  // The move over the horizon goes first; that of the line counts from the line's own base, so the
  // text names the stretch in both cases.
  if (row?.move !== undefined) return `${journalSignedPercent(row.move)} / ${row.horizon} min`;
  return line ? `${journalSignedPercent(line.move)} depuis la base affichée` : '% indisponible';
}

/** One compared contract as the legend tells it. */
interface LegendItem {
  label: string;
  color: string;
  text: string;
  title: string;
  divergence: boolean;
}

function itemOf(label: string, { colors, report, issues }: ShownStudy, lines: readonly ComparisonLine[]) {
  const line = lines.find(each => each.label === label);
  const row = report?.rows.find(each => each.label === label);
  const issue = issues.get(label);
  const contract = row?.contractName ?? line?.contractName;
  // Parts that are undefined, false or empty drop out when joined. The test of r against undefined
  // keeps a correlation of exactly 0.
  const parts = [
    label,
    otherContract(label, contract),
    performance(row, line),
    issue ?? correlationLevel(row?.r).label,
    row?.r !== undefined && `r ${journalSignedPercentNumber(row.r)}`,
    row?.divergence && 'DIVERGENCE',
  ];
  const details = [
    contract && `Cours utilisé : ${contract}`,
    row?.primaryMove !== undefined &&
      `Contrat principal : ${journalSignedPercent(row.primaryMove)} sur ${row.horizon} min`,
    line && `Courbe normalisée depuis ${new Date(line.baseTime).toISOString()}`,
    issue,
    !row && 'Données communes insuffisantes ou flux comparatif non connecté.',
  ];
  return {
    label,
    color: line?.color ?? colors.get(label)!,
    text: parts.filter(Boolean).join(' · '),
    title: details.filter(Boolean).join(' · '),
    divergence: row?.divergence === true,
  };
}

/** Connects the legend under the chart. */
export function createCorrelationLegend(
  legend: HTMLElement,
): (study: ShownStudy, lines: readonly ComparisonLine[]) => void {
  const elements = new Map<string, HTMLElement>();

  function paintItem({ label, color, text, title, divergence }: LegendItem): HTMLElement {
    let element = elements.get(label);
    if (!element) elements.set(label, (element = makeElement(document, 'span')));
    if (element.style.getPropertyValue('--compared') !== color)
      element.style.setProperty('--compared', color);
    paintText(element, text);
    paintAttribute(element, 'title', title);
    paintAttribute(element, 'data-divergence', String(divergence));
    return element;
  }

  return (study, lines) => {
    const { enabled, selected } = study.choice;
    paintHidden(legend, !enabled || !selected.length);
    // The spans of a hidden legend stay as they were until a call that shows it paints them again.
    if (legend.hidden) return;
    arrange(
      legend,
      selected.map(label => paintItem(itemOf(label, study, lines))),
    );
  };
}
