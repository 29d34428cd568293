/*
 * Binds the typed fields of an idea to `FormValues` and reports edits and submits to the dialog.
 * Reading and writing go through the elements' names, so these must equal the keys of
 * `FormValues`. Each level also remembers its last unit, which lets a change of unit convert the
 * number and keep the price. `draw` repaints the context, the last-price button and the previews,
 * but never the typed numbers.
 */
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { dollarsPerPoint, roundToTick } from '../../market-time/levels/price-grid';
import { minuteClock, number } from '../../shell/formats';
import type { Lookup } from '../../shell/lookup';
import { paintDisabled, paintHidden, paintText } from '../../shell/paint';
import { joinParts } from '../model/formats';
import { isPrice } from '../model/idea';
import type { DurationUnit, LevelUnit } from '../model/types';
import { chooseContract, convertedLevel, type FormValues, formLevels, levelPreview } from './form-rules';

/** What the form tells the dialog. */
export interface IdeaFormNeeds {
  snapshot(): TradeIdeaSnapshot | undefined;
  edited(): void;
  submitted(): void;
}

/**
 * Conditions that fail yield false in place of a text, so a missing price or time is not printed
 * as NaN.
 */
function contextLine(snapshot: TradeIdeaSnapshot | undefined): string {
  if (!snapshot?.contract.name) return chooseContract;
  const { contract, replay, live, price, time } = snapshot;
  const feed = live ? 'Direct' : 'Cotation en attente';
  return joinParts(' · ', [
    contract.name,
    replay ? 'Replay' : feed,
    Number.isFinite(price) && number(price),
    Number.isFinite(time) && `${minuteClock(time)} NY`,
  ]);
}

/** The fields in which an idea is typed. */
export function createIdeaForm(get: Lookup, { snapshot, edited, submitted }: IdeaFormNeeds) {
  const form = get<HTMLFormElement>('trade-idea-form')!;
  const useLast = get<HTMLButtonElement>('trade-idea-use-last')!;
  const context = get('trade-idea-context')!;
  const field = (name: string) => form.elements.namedItem(name) as HTMLInputElement;
  // `before` holds the unit that the typed number was written in. It is needed because the select
  // already has the new unit when its input event arrives.
  const levels = formLevels.map(level => ({
    level,
    before: field(level.unit).value as LevelUnit,
    dollars: field(level.unit).querySelector<HTMLOptionElement>('[value="usd"]')!,
    preview: get(`trade-idea-${level.field}-preview`)!,
  }));

  // `valueAsNumber` gives NaN for an empty field, which the form's rules then refuse.
  const read = (): FormValues => ({
    side: field('side').value === '-1' ? -1 : 1,
    entry: field('entry').valueAsNumber,
    stop: field('stop').valueAsNumber,
    stopUnit: field('stopUnit').value as LevelUnit,
    target: field('target').valueAsNumber,
    targetUnit: field('targetUnit').value as LevelUnit,
    duration: field('duration').valueAsNumber,
    durationUnit: field('durationUnit').value as DurationUnit,
  });

  // Undefined without a live, valid price. The price is put on the contract's grid: 200.30 with a
  // tick of 0.25 becomes 200.25, so the entry passes the tick check.
  function lastPrice(): number | undefined {
    const { live, price, contract } = snapshot() ?? {};
    return live && contract && isPrice(price) ? roundToTick(price, contract.tickSize) : undefined;
  }

  // One listener serves all fields because input events bubble; only a change of a level's unit
  // needs more than `edited`.
  form.addEventListener('input', ({ target }) => {
    const changed = levels.find(({ level }) => target === field(level.unit));
    if (changed) {
      const [values, contract] = [read(), snapshot()?.contract];
      const value = contract && convertedLevel(values, changed.level, changed.before, contract);
      // Going from 10 points to ticks of 0.25 writes 40. If no price can be derived, the typed
      // number stays as it is.
      if (value !== undefined) field(changed.level.field).value = String(value);
      // Updated even when nothing was converted, so that the next change starts from the unit now
      // displayed.
      changed.before = values[changed.level.unit];
    }
    // Called after the conversion, so that a redraw reads the new number together with its new
    // unit.
    edited();
  });
  form.addEventListener('submit', event => {
    // Keeps the browser from submitting the form itself, which would navigate away from the page.
    event.preventDefault();
    submitted();
  });
  useLast.addEventListener('click', () => {
    const price = lastPrice();
    if (price === undefined) return;
    // Setting a value from code fires no input event, hence the direct call to `edited`.
    field('entry').value = String(price);
    edited();
  });

  return {
    read,
    write(values: FormValues): void {
      for (const [name, value] of Object.entries(values)) field(name).value = String(value);
      // Writing fires no input event either. A stale `before` would make the next change of unit
      // convert from the wrong one.
      for (const entry of levels) entry.before = values[entry.level.unit];
    },
    /** The previews give way to the summaries of an analysed idea. */
    draw(isAnalysed: boolean): void {
      const contract = snapshot()?.contract;
      paintText(context, contextLine(snapshot()));
      paintDisabled(useLast, lastPrice() === undefined);
      for (const { level, dollars, preview } of levels) {
        // Previews need a contract and vanish once the idea is analysed; an empty text also hides
        // the element.
        const text = contract && !isAnalysed ? levelPreview(read(), level, contract) : '';
        paintDisabled(dollars, !dollarsPerPoint(contract));
        paintText(preview, text);
        paintHidden(preview, !text);
      }
    },
  };
}
