/*
 * Paints the outlook of the journal from a pass: the bias and its context, the lines that explain
 * it, then the signals in three columns by side. The places are looked up once, when the view is
 * made, and each pass rewrites them in a fixed order. Empty lists are hidden rather than left
 * blank. The details and the recap belong to the general horizon and are drawn last, since any
 * other horizon stops before them.
 */
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { sessionVwapChoice } from '../arguments/vwap-choices';
import { paintLine } from '../journal-line';
import type { JournalPass } from '../pass/record';
import type { JournalReaders } from '../readers';
import { sessionBiasChoices } from '../session/session-choices';
import type { ChartChoice } from '../types';
import { frameName } from '../units';
import {
  biasLine,
  breakoutText,
  foundationLine,
  intermarketLine,
  marketIndicesText,
  type RangeLine,
  rangeLine,
  recentLine,
  setupLine,
} from './bias-lines';
import type { ChoiceLists } from './choice-lists';
import { type OpenUnit, paintConsensusUnits } from './consensus-units';
import { createGeneralRecap } from './general-recap';
import { contextText } from './level-lines';
import { signalColumn, signalItems } from './signal-columns';

/** What the outlook needs beside its part of the page. */
export interface OutlookNeeds {
  $: Lookup;
  lists: ChoiceLists;
  readers: JournalReaders;
  /** Opens the arguments of a unit of the consensus. */
  openUnit(): OpenUnit | undefined;
  /** What the calm of the market foretells; it speaks for no side. */
  squeezeLine(pass: JournalPass): ChartChoice | undefined;
}

/**
 * The order is that in which `paintRange` writes its nodes, so the joined text can be compared
 * with what the element shows.
 */
const parts = ({ before, volatility, after }: RangeLine) => [before, volatility, after].filter(Boolean);

/** Writes the range and the activity, with the activity set off. */
export function paintRange(element: HTMLElement, line: RangeLine | undefined): void {
  paintHidden(element, !line);
  if (!line) return;
  paintAttribute(element, 'title', line.title);
  // With "A" before, "B" as volatility and nothing after, the nodes hold "A · ", "B" and an empty
  // text. Together they read "A · B", as the joined parts do, so the next equal pass stops here.
  if (element.textContent === parts(line).join(' · ')) return;
  // New nodes at each pass would have the whole summary restyled.
  if (!element.firstElementChild) {
    const span = element.ownerDocument.createElement('span');
    span.className = 'journal-volatility-reading';
    // The two empty strings become text nodes around the span. The writes below rely on them being
    // the first and last child.
    element.replaceChildren('', span, '');
  }
  element.firstChild!.textContent = `${line.before} · `;
  paintText(element.firstElementChild!, line.volatility);
  element.lastChild!.textContent = line.after ? ` · ${line.after}` : '';
}

/** What the price does with the last extremes; among several units each names its own. */
function swingChoices({ bias, context }: JournalPass): readonly ChartChoice[] {
  return context.swings.map(choice => {
    // A visual may also be a function or absent; only an object can name its unit here.
    const unit = typeof choice.visual === 'object' ? choice.visual.unit : undefined;
    // A choice without a phase counts as a reaction too. For "holding" and "unheld" the level type
    // is cleared, even if the choice brought one.
    const isReaction = choice.phase !== 'holding' && choice.phase !== 'unheld';
    return {
      ...choice,
      text: bias.general && unit ? `${unit} · ${choice.text}` : choice.text,
      levelType: isReaction ? 'swing-reaction' : undefined,
    };
  });
}

/** The average price of the session for the chart's unit. */
function vwapChoices({ session, context }: JournalPass): readonly ChartChoice[] {
  // Nothing at all when the VWAP is off, which hides its list; when it is on but can't be told
  // yet, a waiting text takes its place.
  if (!session.vwapActive) return [];
  const key = context.selectedKey ?? '';
  // A row with just what the VWAP needs; its levels are empty because the session's VWAP is handed
  // over on its own.
  const row = { key, label: frameName(key), levels: [], sessionVwap: session.vwap };
  return [sessionVwapChoice(row) ?? { key: 'vwap-waiting', text: 'VWAP de séance · en attente de données' }];
}

/** The bias of the trader's horizon with everything that explains it. Gives back what draws it from a pass. */
export function createOutlookView({
  $,
  lists,
  readers,
  openUnit,
  squeezeLine,
}: OutlookNeeds): (pass: JournalPass) => void {
  const part = (name: string) => $(`market-outlook-${name}`)!;
  const outlook = $('market-outlook')!;
  const details = $('market-general-details')!;
  const columns = [part('bull'), part('bear'), part('neutral')];
  // Goes with `columns` by index: 1 for bull, -1 for bear, 0 for neutral. Changing the order of
  // one means changing the other.
  const sides = [1, -1, 0];
  const drawRecap = createGeneralRecap(part('general'), lists);

  // For lists that may be empty: the choices are updated even then, so that no old ones wait
  // behind the hidden element.
  const drawList = (name: string, items: readonly ChartChoice[]) => {
    lists.update(part(name), items);
    paintHidden(part(name), !items.length);
  };

  function drawSignals(pass: JournalPass): void {
    // The squeeze line joins the items before the split, so its direction picks its column like
    // that of any other signal.
    const items = [...signalItems(pass), squeezeLine(pass)].filter(item => item !== undefined);
    // The general horizon keeps its columns without any signal as long as one unit has a bar; each
    // column then says that it is empty.
    const isEmpty =
      !items.length && !(pass.bias.general && pass.units.rows.some(({ bar }) => bar !== undefined));
    paintHidden(part('signals'), isEmpty);
    const groups = columns.map((element, index) => ({ element, items: signalColumn(items, sides[index]) }));
    lists.updateGroups(part('signals'), groups);
  }

  return pass => {
    const { session, bias, context } = pass;
    const { impulse, gapCue } = session;
    paintAttribute(outlook, 'data-tone', biasLine(pass).tone ?? 'neutral');
    paintLine(part('bias'), biasLine(pass));
    // The key stays the same from pass to pass although the text changes, so the list sees one
    // lasting choice.
    lists.update(part('context'), [{ key: 'context', text: contextText(pass) }]);
    paintConsensusUnits(part('consensus'), context.consensus.units, openUnit());

    paintLine(part('breakout'), { text: breakoutText(pass) });
    paintLine(part('impulse'), { text: impulse?.reading ?? '', title: impulse?.detail, tone: impulse?.tone });
    paintLine(part('pullback'), setupLine(pass));
    paintLine(part('gap'), { text: gapCue?.text ?? '', title: gapCue?.description });

    paintRange(part('range'), rangeLine(pass));
    drawList('session-bias', sessionBiasChoices(bias.plan.sessionBias));
    drawList('vwap', vwapChoices(pass));
    drawList('swings', swingChoices(pass));
    paintLine(part('foundation'), foundationLine(context.foundation));
    paintLine(part('confluence'), {
      text: context.unitConfluence?.text ?? '',
      title: context.confluenceDetail,
    });
    paintLine(part('recent'), recentLine(pass));
    paintLine(part('intermarket'), intermarketLine(pass, readers));
    paintLine(part('finviz-indices'), { text: marketIndicesText(pass, readers) });

    drawSignals(pass);
    for (const element of [details, part('general')]) paintHidden(element, !bias.general);
    // Elsewhere the details and the recap keep what they last showed, hidden by the line above,
    // until the general horizon is drawn again.
    if (!bias.general) return;
    paintText(details, bias.plan.context ?? '');
    drawRecap(bias.plan.recap ?? []);
  };
}
