/*
 * Runs one panel that shows either the live reasons of a trade side or those of a past proposal,
 * and tells the chart what to draw for the ticked ones. All handlers share the closure variables:
 * `sync` and `position` bring in the market, the summary and the room, clicks change the side and
 * the ticks, and `draw` repaints from the result. While `past` is set, title, list, ticks and
 * status come from the proposal and the live ticks wait beneath. Actions on the panel end in
 * `changed`, which also calls `onChange`; `sync` does so only when it leaves a past proposal.
 */
import type { MarketState } from '../../feeds/types';
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { makeInlineToolDetachable } from '../../shell/windows/floating-tools';
import type { FocusLayers } from '../chart/focus';
import type { TradeGradeGeometry } from '../grades/card-geometry';
import { areGradesFresh } from '../grades/fresh';
import type { TradeGradeSummary } from '../grades/types';
import { sideName } from '../trade/texts';
import type { TradeSide } from '../trade/types';
import type { VisualCue } from '../types';
import { createCardButtons } from './card-buttons';
import { type CardDetails, scoreDetails, sizingDetails } from './card-details';
import { isSameProposal, isSameScope, type PastView, pastFocus, pastReasons, pastStatus } from './past-view';
import { createReasonList } from './reason-list';
import type { JournalTradeReason, LogScope, PastProposal, TradeReasons } from './types';

/** What the chart shows when the panel is brought up to date. */
export interface ReasonsMoment {
  summary?: TradeGradeSummary;
  state?: MarketState;
  now: number;
  /** The journal's forecast is shown. */
  visible: boolean;
  /** The market as the logs name it. */
  scope?: LogScope;
}

/** The arguments of the journal over the chart, for a scenario of now or a proposal of the past. */
export interface TradeReasonsPanel {
  readonly detached: boolean;
  sync(moment: ReasonsMoment): void;
  /** Follows the drawn forecast; without one there is nothing to click. */
  position(geometry: TradeGradeGeometry | undefined): void;
  /** Sides whose stop and target the trader wants on the chart. */
  levelSides(): readonly TradeSide[];
  /** The ticked reasons of the open scenario. */
  focus(): VisualCue | undefined;
  /** Shows the reasons of a past proposal; `trigger` gets the focus back. */
  openHistory(entry: PastProposal, trigger: HTMLElement): void;
  closeHistory(): void;
  /** Gives the proposal on screen reasons made from closed bars, or says that they are being loaded. */
  setHistoryReconstruction(entry: PastProposal, reasons?: readonly JournalTradeReason[]): boolean;
  historyFocus(): FocusLayers | undefined;
  dispose(): void;
}

/** What the panel needs. */
export interface TradeReasonsNeeds {
  $: Lookup;
  /** The reasons of now. */
  read(): TradeReasons | undefined;
  /** The trader did something that the chart must follow. */
  onChange(): void;
  /** It can have a window of its own. */
  detachable: boolean;
}

const windowTitle = 'Arguments du Journal';
/**
 * One shared empty set, because the reason list compares `selected` by reference: resetting to a
 * fresh set at each `sync` would make it redraw for nothing.
 */
const none: ReadonlySet<string> = new Set();

/**
 * French keeps the singular for zero and one: 0 gives "0 repère affiché", 2 gives "2 repères
 * affichés".
 */
const countText = (count: number) => {
  const plural = count > 1 ? 's' : '';
  return `${count} repère${plural} affiché${plural}`;
};

/**
 * Works on a copy so that the reference changes and the list notices it. `delete` returns false
 * for an absent id, which is then added: {a, b} with b gives {a}, with c gives {a, b, c}.
 */
function toggled(selected: ReadonlySet<string>, id: string): ReadonlySet<string> {
  const next = new Set(selected);
  if (!next.delete(id)) next.add(id);
  return next;
}

function paintDetails(node: HTMLElement, details: CardDetails | undefined): void {
  paintHidden(node, !details);
  if (!details) return;
  paintText(node.querySelector('summary')!, details.summary);
  paintText(node.querySelector('p')!, details.text);
}

/** Connects the panel of the journal's arguments. */
export function setupChartTradeReasons({
  $,
  read,
  onChange,
  detachable,
}: TradeReasonsNeeds): TradeReasonsPanel {
  const root = $('chart-trade-reasons')!;
  const panel = $('chart-trade-reasons-panel')!;
  const title = $('chart-trade-reasons-title')!;
  const closer = $('chart-trade-reasons-close')!;
  const clearer = $<HTMLButtonElement>('chart-trade-reasons-clear')!;
  const status = $('chart-trade-reasons-status')!;
  const feedback = $('chart-trade-reasons-feedback')!;
  const counts = panel.querySelector<HTMLElement>('.chart-trade-reasons-counts')!;
  const columns = panel.querySelector<HTMLElement>('.chart-trade-reasons-columns')!;
  // Taken by their order in the markup: the score block has to stand before the sizing block.
  const [score, sizing] = panel.querySelectorAll('details');

  let state: MarketState | undefined;
  let summary: TradeGradeSummary | undefined;
  let visible = false;
  // Undefined while no forecast is drawn; `isLive` needs both this and `visible`.
  let area: TradeGradeGeometry['reasons'] | undefined;
  // Outlives the closing of the panel together with `selected`, so ticked pictures can stay on the
  // chart while `opened` is false.
  let side: TradeSide | undefined;
  let opened = false;
  let model: TradeReasons | undefined;
  let selected = none;
  let past: PastView | undefined;

  const cards = createCardButtons(root, { open, changed: onChange });
  const drawReasons = createReasonList(panel, id => {
    if (past) past = { ...past, selected: toggled(past.selected, id) };
    else selected = toggled(selected, id);
    changed();
  });

  // Read from the document that holds the panel, so there is no separate flag to keep in step when
  // it moves between windows.
  const isDetached = () => panel.ownerDocument !== root.ownerDocument;
  const toolWindow = () => (isDetached() ? panel.ownerDocument.defaultView : null);
  const isLive = () => visible && area !== undefined;
  const cardOf = (wanted: TradeSide | undefined) => summary?.cards.find(card => card.side === wanted);

  function changed(): void {
    draw();
    onChange();
  }

  /** The panel stands where the chart leaves room; in a window of its own it fills that. */
  function place(): void {
    const { style } = panel;
    panel.toggleAttribute('data-past', past !== undefined);
    // A past proposal or a detached panel gets no box, which clears the three properties. An area
    // with left 120 sets `--left` to "120px"; an unset property reads as an empty string, so
    // clearing it twice writes nothing.
    const box = past || isDetached() ? undefined : area;
    for (const name of ['left', 'top', 'width'] as const) {
      const value = box ? `${box[name]}px` : '';
      if (style.getPropertyValue(`--${name}`) !== value) style.setProperty(`--${name}`, value);
    }
  }

  /** Forgets what was chosen for a scenario; only a panel in its own window keeps its card. */
  function resetLive(): void {
    selected = none;
    model = undefined;
    if (isDetached()) return;
    side = undefined;
    opened = false;
  }

  /** Takes the newest reasons. A reason that is gone is no longer ticked. */
  function readModel(): void {
    // The scope is kept from before the read. When it differs, `resetLive` also drops the model
    // just read, so no id counts as drawable below and the next call has no old scope to compare
    // with.
    const known = model?.scope;
    model = read();
    if (model && known !== undefined && model.scope !== known) resetLive();
    // Live reasons without a picture are left out, so one that loses its picture is unticked too.
    // The set is replaced only if an id really goes, which keeps its reference stable otherwise.
    const drawable = new Set(model?.reasons.filter(({ visual }) => visual).map(({ id }) => id));
    if ([...selected].some(id => !drawable.has(id)))
      selected = new Set([...selected].filter(id => drawable.has(id)));
  }

  function drawTitle(): void {
    const { entry } = past ?? {};
    const name = entry ? 'Arguments du consensus' : `${windowTitle} · Carte`;
    // The proposal's side wins over the live one. Without either the visible title is empty,
    // though a window of its own still gets a page title.
    const shownSide = entry?.side ?? side;
    const text = shownSide ? `${name}${entry ? ' · ' : ' '}${sideName(shownSide)}` : '';
    paintText(title, text);
    paintAttribute(
      closer,
      'aria-label',
      entry
        ? 'Fermer les arguments du consensus et retirer leurs repères'
        : 'Fermer les motifs et conserver les repères',
    );
    const page = panel.ownerDocument;
    const pageTitle = `Quorvantelis · ${entry ? text : windowTitle}`;
    // Inline, `page` is the main document, whose title must stay as it is.
    if (isDetached() && page.title !== pageTitle) page.title = pageTitle;
  }

  function draw(): void {
    const detached = isDetached();
    const live = isLive();
    // An inline past proposal keeps the root shown even without a forecast; a detached panel
    // doesn't need it.
    paintHidden(root, !live && (detached || !past));
    const open = live && !detached && !past && opened ? side : undefined;
    cards.draw({ visible: live, detached, open });
    // A detached panel with an opened side stays shown when the forecast goes, whereas an inline
    // one is hidden until it is live again.
    const isShown = past !== undefined || (opened && side !== undefined && (live || detached));
    paintHidden(panel, !isShown);
    // A hidden panel keeps its old content; the next call that shows it repaints all of it.
    if (!isShown) return;

    drawTitle();
    const card = past ? undefined : cardOf(side);
    paintDetails(score, scoreDetails(card));
    paintDetails(sizing, sizingDetails(card));
    const reasons = past ? pastReasons(past) : (model?.reasons ?? []);
    const isMissing = past !== undefined && !reasons.length;
    paintHidden(counts, isMissing);
    paintHidden(columns, isMissing);
    const ticked = past ? past.selected : selected;
    // Captions are allowed for past proposals alone, since `pastFocus` can write a reason without
    // a picture as text while the live `focus` draws pictures only.
    drawReasons({ reasons, selected: ticked, captions: past !== undefined, detached });
    const count = countText(ticked.size);
    if (past) paintText(status, pastStatus(past, count));
    else paintText(status, detached && !summary ? 'En attente d’une analyse du Journal' : count);
    clearer.disabled = !ticked.size;
  }

  function focusPanel(): void {
    // The window comes first, then the button in it; inline there is no window to raise.
    toolWindow()?.focus();
    closer.focus({ preventScroll: true });
  }

  function open(clicked: TradeSide): void {
    // Must be read before `past` is cleared. A second click on the same side closes an inline
    // panel, but coming from a past proposal or in its own window it leaves the panel open.
    const isKept = past !== undefined || isDetached();
    past = undefined;
    if (clicked === side) opened = isKept || !opened;
    else {
      const card = cardOf(clicked);
      side = clicked;
      opened = true;
      selected = none;
      // The two blocks are unfolded by the card's content only when the side changes, so reopening
      // the same side leaves them as the reader had them.
      sizing.open = Boolean(card?.rewardRiskShortfall || card?.entryBlocked);
      score.open = Boolean(card?.gradeDetails?.components.length);
    }
    feedback.hidden = true;
    // With no old model `readModel` sees no change of scope; otherwise it could reset the side and
    // the opening that were just set.
    model = undefined;
    readModel();
    place();
    changed();
    if (opened) focusPanel();
  }

  function leaveHistory(trigger?: HTMLElement): void {
    // Cleared before the window closes, so that whatever the closing sets off already finds the
    // live state. The focus goes back last, after the redraw.
    past = undefined;
    toolWindow()?.close();
    place();
    changed();
    trigger?.focus({ preventScroll: true });
  }

  function close(): void {
    if (past) {
      leaveHistory(past.trigger);
      return;
    }
    // `side` and `selected` are left alone: closing the live panel keeps its marks on the chart,
    // and the focus returns to the card of that side.
    opened = false;
    toolWindow()?.close();
    changed();
    cards.focus(side);
  }

  closer.addEventListener('click', close);
  panel.addEventListener('keydown', event => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    // Keeps the key from handlers further out, which might close something else as well.
    event.stopPropagation();
    close();
  });
  clearer.addEventListener('click', () => {
    if (past) past = { ...past, selected: none };
    else selected = none;
    changed();
  });
  if (detachable)
    makeInlineToolDetachable(panel, {
      title: windowTitle,
      button: $<HTMLButtonElement>('chart-trade-reasons-detach')!,
      feedback,
      onWindowChange() {
        // Both the box and the drawing depend on which document holds the panel, so each move
        // needs both.
        place();
        changed();
      },
    });

  return {
    get detached() {
      return isDetached();
    },
    sync({ summary: found, state: market, now, visible: isShown, scope }) {
      // Comes first so that the rest works on the live view. A proposal is left when the market's
      // scope changes or when the clock stands before its start, as after going back in a replay.
      if (past && (!isSameScope(past.entry, scope) || past.entry.start > now)) leaveHistory();
      if (market !== state) resetLive();
      state = market;
      const known = summary;
      // A stale summary or one without cards counts as none, which then resets the live choice.
      summary = found && areGradesFresh(found, now) && found.cards.length ? found : undefined;
      visible = summary !== undefined && isShown;
      if (!summary) resetLive();
      else {
        if (summary !== known) cards.update(summary.cards);
        // The reasons are read again only while they are on screen or ticked.
        if (side !== undefined && (opened || selected.size)) readModel();
      }
      draw();
    },
    position(geometry) {
      // Has to be taken before `area` changes. The place is updated at each call, but a full
      // redraw follows only when the panel becomes live or stops being so.
      const wasLive = isLive();
      area = geometry?.reasons;
      if (geometry) cards.place(geometry);
      else if (visible) resetLive();
      place();
      if (isLive() !== wasLive) draw();
    },
    levelSides: () => (isLive() ? cards.levelSides() : []),
    focus() {
      // `opened` is not asked for, so marks survive a closed panel. A past proposal silences the
      // live ones and is served by `historyFocus` instead.
      if (past || side === undefined || !selected.size || !(isLive() || isDetached())) return undefined;
      const chosen = model?.reasons.filter(({ id }) => selected.has(id)) ?? [];
      if (!chosen.length) return undefined;
      return {
        title: `Motifs ${sideName(side)} · ${chosen.length} repère${chosen.length > 1 ? 's' : ''}`,
        unit: summary?.label,
        summary: chosen.map(({ label }) => label),
        manual: true,
        fitLevels: true,
        layers: chosen.flatMap(({ visual }) => visual ?? []),
      };
    },
    openHistory(entry, trigger) {
      if (entry.side !== 1 && entry.side !== -1) return;
      // Opening the same proposal again keeps its ticks and rebuilt reasons, while the entry and
      // the trigger are renewed; another one starts empty.
      const isKnown = past && isSameProposal(past.entry, entry);
      past = isKnown ? { ...past!, entry, trigger } : { entry, trigger, selected: none };
      opened = false;
      feedback.hidden = true;
      place();
      changed();
      focusPanel();
    },
    closeHistory() {
      if (past) leaveHistory();
    },
    setHistoryReconstruction(entry, reasons) {
      // False tells the caller that the result has no place: another view is on screen, or the
      // proposal has recorded reasons, which come before rebuilt ones.
      if (!past || !isSameProposal(past.entry, entry) || past.entry.reasons?.length) return false;
      // A call without a list stores `rebuilt` with undefined reasons, which the status reads as
      // loading. Ticks are dropped because the list they refer to is replaced.
      past = { ...past, rebuilt: { reasons }, selected: none };
      changed();
      return true;
    },
    historyFocus: () => past && pastFocus(past),
    dispose() {
      // The state is emptied before the window closes, so a redraw set off by the closing finds
      // nothing to show.
      past = undefined;
      summary = undefined;
      visible = false;
      opened = false;
      toolWindow()?.close();
      resetLive();
      draw();
    },
  };
}
