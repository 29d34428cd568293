/*
 * Shows the arguments of one bias or of one consensus unit in a dialog, and keeps which of them
 * are marked for the chart. Opening sets the subject, draws it and then places the dialog; a press
 * on an argument replaces the set of marks, redraws the groups and reports the change, after which
 * the owner can read the layers through biasFocus or unitFocus. Marks of a bias outlive the
 * closing of the dialog, while those of a unit end with it or with a step to another unit.
 */
import { html, render, type TemplateResult } from 'lit-html';
import { timeFormat } from '../../../shell/formats';
import type { Lookup } from '../../../shell/lookup';
import { paintHidden, paintText } from '../../../shell/paint';
import { createDialogPlace } from '../../../shell/windows/dialog-place';
import type { FocusLayers } from '../../chart/focus';
import type { ConsensusUnitEntry, JournalTradeReason } from '../../reasons/types';
import { logDuration } from '../log-panels';
import type { BiasLogEntry } from '../types';
import { markedLayers, reasonGroups } from './reason-marks';
import { biasCaption, formingText } from './texts';

/** Reads another unit of the consensus; nothing once the market on screen is another one. */
export type ReadUnitEntry = (key: string) => ConsensusUnitEntry | undefined;

/** The arguments of one bias of the log, or of one unit of the consensus. */
export interface ReasonsDialog {
  /** The bias that it shows, or showed last: what is marked of it stays on the chart. */
  readonly bias: BiasLogEntry | undefined;
  /**
   * Opening the same entry again keeps its marks; another entry, or a unit shown before, clears
   * them first.
   */
  openBias(entry: BiasLogEntry, reasons: readonly JournalTradeReason[], page: Document): void;
  /** `opener` tells in which window it opens. */
  openUnit(entry: ConsensusUnitEntry, opener: HTMLElement, read: ReadUnitEntry): void;
  closeUnit(): void;
  /** Closes it and takes everything that it had marked off the chart. */
  close(): void;
  /** Writes what has changed since in the bias on screen. */
  refresh(now: number): void;
  biasFocus(): FocusLayers | undefined;
  unitFocus(): FocusLayers | undefined;
}

/** What the dialog needs. */
export interface ReasonsDialogNeeds {
  $: Lookup;
  detachable: boolean;
  /** Other arguments are marked, of a bias or of a unit. */
  changed(what: 'bias' | 'unit'): void;
}

interface OpenUnitEntry {
  entry: ConsensusUnitEntry;
  /**
   * Taken from the entry that was opened first and kept while stepping, so the order and the count
   * stay the same from unit to unit.
   */
  keys: readonly string[];
  read: ReadUnitEntry;
}

/**
 * Shared as the empty state, so it must not be changed in place; toggle works on a copy.
 */
const none: ReadonlySet<string> = new Set();
const unitTitle = 'Unités du consensus';

function moment(time: number): TemplateResult {
  return html`<time datetime=${new Date(time).toISOString()}>${timeFormat(time)}</time>`;
}

function biasTiming({ start, end, interrupted }: BiasLogEntry, now: number): TemplateResult {
  const ending = end === undefined ? 'En cours' : html`${moment(end)} NY`;
  const duration = logDuration(start, end ?? now);
  return html`Début ${moment(start)} NY · Fin ${ending} · Durée ${duration}${interrupted ? ' · Suivi interrompu' : ''}`;
}

/** Connects the dialog with the arguments of a bias. */
export function createReasonsDialog({ $, detachable, changed }: ReasonsDialogNeeds): ReasonsDialog {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`chart-bias-reasons-${name}`)!;
  const dialog = $<HTMLDialogElement>('chart-bias-reasons')!;
  const title = part('title');
  const timing = part('timing');
  const caption = part('caption');
  const groups = part('groups');
  const navigation = part('navigation');
  const position = part('position');
  const previous = part<HTMLButtonElement>('previous');
  const next = part<HTMLButtonElement>('next');
  const clearer = part<HTMLButtonElement>('clear');

  // At most one of bias and unit is set: each way of opening forgets the other first. With
  // neither, the last drawn title stays.
  let bias: BiasLogEntry | undefined;
  let biasReasons: readonly JournalTradeReason[] = [];
  let unit: OpenUnitEntry | undefined;
  let marks = none;
  let clock = 0;

  const place = createDialogPlace(dialog, {
    controls: detachable
      ? { button: part<HTMLButtonElement>('detach'), feedback: part('window-status') }
      : undefined,
    windowTitle: unitTitle,
    moved: nameWindow,
    closed: leaveUnit,
  });
  part('detach').hidden = !detachable;

  function nameWindow(): void {
    if (place.detached)
      dialog.ownerDocument.title = `Quorvantelis · ${unit ? unitTitle : 'Arguments du Biais Log'}`;
  }

  // Without marks before and after there is nothing to redraw or report. The report depends on
  // `unit`, so callers clear the marks before they drop the subject.
  function mark(chosen: ReadonlySet<string>): void {
    if (!marks.size && !chosen.size) return;
    marks = chosen;
    drawReasons();
    changed(unit ? 'unit' : 'bias');
  }

  // A set keeps the order of insertion: with a and b marked, pressing a twice leaves b, a.
  function toggle(id: string): void {
    const chosen = new Set(marks);
    if (!chosen.delete(id)) chosen.add(id);
    mark(chosen);
  }

  /** The marks of a unit end with the dialog; those of a bias stay. */
  function leaveUnit(): void {
    if (!unit) return;
    mark(none);
    unit = undefined;
  }

  // The marks go first, while `unit` still tells which kind of change to report.
  function forget(): void {
    mark(none);
    unit = undefined;
    bias = undefined;
    biasReasons = [];
  }

  const shownReasons = () => unit?.entry.reasons ?? biasReasons;

  function drawReasons(): void {
    const reasons = shownReasons();
    render(reasonGroups({ reasons, marks }, toggle), groups);
    clearer.disabled = !marks.size;
    paintHidden(clearer, !reasons.length);
  }

  function drawBias(entry: BiasLogEntry): void {
    const { label, bias: name, forming } = entry;
    paintText(title, `${label} · ${name}`);
    render(biasTiming(entry, clock), timing);
    paintText(
      caption,
      ['Arguments relevés au début du biais', formingText(forming)].filter(Boolean).join(' · '),
    );
  }

  function drawUnit({ entry, keys }: OpenUnitEntry): void {
    const { key, label, direction, time } = entry;
    paintText(
      title,
      `${label} · ${direction === undefined ? 'Analyse indisponible' : biasCaption(direction)}`,
    );
    render(time === undefined ? '' : html`Analyse du ${moment(time)} NY`, timing);
    paintText(caption, 'Arguments de cette unité');
    // The second of three keys reads "2 / 3". A key outside the list gives -1, but draw then hides
    // the navigation.
    const index = keys.indexOf(key);
    paintText(position, `${index + 1} / ${keys.length}`);
    previous.disabled = index === 0;
    next.disabled = index === keys.length - 1;
  }

  function draw(): void {
    if (unit) drawUnit(unit);
    else if (bias) drawBias(bias);
    // Stepping needs at least two keys and a known place among them. The buttons' steps and the
    // arrow keys both check this hidden state.
    paintHidden(navigation, !unit || unit.keys.length < 2 || !unit.keys.includes(unit.entry.key));
    drawReasons();
  }

  // The window is named last, because nameWindow reads where the dialog stands once it is open.
  function open(page: Document): void {
    draw();
    place.open(page);
    nameWindow();
  }

  function step(offset: 1 | -1): void {
    if (!unit || navigation.hidden) return;
    const key = unit.keys[unit.keys.indexOf(unit.entry.key) + offset];
    // Past either end there is no key, so an arrow key there does nothing.
    if (key === undefined) return;
    const entry = unit.read(key);
    if (!entry) {
      dialog.close();
      return;
    }
    // Marks are ids among the reasons of one unit, so they end before the next entry takes its
    // place.
    mark(none);
    unit = { ...unit, entry };
    draw();
    // Focus stays on the button of the direction taken, unless the end disables it: going on from
    // the first of two units disables `next`, so `previous` gets the focus.
    const [wanted, other] = offset > 0 ? [next, previous] : [previous, next];
    (wanted.disabled ? other : wanted).focus();
  }

  previous.addEventListener('click', () => step(-1));
  next.addEventListener('click', () => step(1));
  clearer.addEventListener('click', () => mark(none));
  dialog.addEventListener('keydown', event => {
    const offset = event.key === 'ArrowLeft' ? -1 : event.key === 'ArrowRight' ? 1 : undefined;
    if (!offset || navigation.hidden) return;
    event.preventDefault();
    step(offset);
  });

  return {
    get bias() {
      return bias;
    },
    openBias(entry, reasons, page) {
      // Compares the entry object itself, not its id or key.
      if (unit || entry !== bias) forget();
      bias = entry;
      biasReasons = reasons;
      open(page);
    },
    openUnit(entry, opener, read) {
      forget();
      unit = { entry, keys: entry.keys, read };
      open(opener.ownerDocument);
    },
    closeUnit() {
      if (unit) dialog.close();
    },
    close() {
      // Forgetting first also drops the marks of a bias, which a plain closing would keep, and
      // leaves nothing for leaveUnit to do.
      forget();
      if (dialog.open) dialog.close();
    },
    refresh(now) {
      // The time is kept even while the dialog is closed, so a bias opened later starts with a
      // current duration.
      clock = now;
      if (dialog.open && bias && !unit) drawBias(bias);
    },
    // Doesn't ask whether the dialog is open, so marks stay readable after closing. They are dated
    // at the start of the bias, the moment its reasons belong to.
    biasFocus: () => (bias && !unit ? markedLayers({ reasons: biasReasons, marks }, bias.start) : undefined),
    unitFocus() {
      // A unit without a time or without reasons has nothing to draw, just like no unit at all.
      const { time, reasons } = unit?.entry ?? {};
      return time === undefined || !reasons ? undefined : markedLayers({ reasons, marks }, time);
    },
  };
}
