import { sameJson } from './values/same-json';

/** What a dialog says whose first click has saved nothing. */
export const changedMeanwhile =
  'Une autre fenêtre a changé ces réglages entre-temps : rien n’est enregistré. Enregistre encore une fois pour garder les tiens.';

/** The fields of a dialog, as the parts of a stored record. What counts as one thing is one part. */
export interface DraftFields<Parts> {
  read(): Parts;
  /** Writes only the parts that are given. */
  fill(parts: Partial<Parts>): void;
}

/** An open dialog over a record that other windows may change meanwhile. */
export interface Draft<Parts> {
  /** The dialog opens: it shows what is stored. */
  open(stored: Parts): void;
  /** Something else is stored now: the dialog shows it wherever the trader has typed nothing. */
  follow(stored: Parts): void;
  /**
   * What the trader has changed, to be saved over what is stored now. Nothing, once, when another window has changed the
   * same part since the dialog showed it: the dialog then says `changedMeanwhile`.
   */
  changes(stored: Parts): Partial<Parts> | undefined;
}

/** Keeps the trader's own changes in a dialog apart from what it only shows. */
export function createDraft<Parts extends object>({ read, fill }: DraftFields<Parts>): Draft<Parts> {
  type Name = keyof Parts;
  let known = {} as Parts;
  /** How the fields read when they showed what was known. */
  let shown = {} as Parts;

  const differing = (one: Parts, other: Parts) =>
    (Object.keys({ ...one, ...other }) as Name[]).filter(name => !sameJson(one[name], other[name]));
  const pick = (parts: Parts, names: readonly Name[]) =>
    Object.fromEntries(names.map(name => [name, parts[name]])) as Partial<Parts>;

  return {
    open(stored) {
      fill(stored);
      known = stored;
      shown = read();
    },
    follow(stored) {
      const typed = read();
      const own = differing(typed, shown).filter(name => !sameJson(typed[name], stored[name]));
      const news = differing(stored, known).filter(
        name => !own.includes(name) && !sameJson(typed[name], stored[name]),
      );
      if (news.length) fill(pick(stored, news));
      known = { ...stored, ...pick(known, own) };
      shown = { ...read(), ...pick(shown, own) };
    },
    changes(stored) {
      const typed = read();
      const own = differing(typed, shown);
      const isTaken = differing(stored, known).some(
        name => own.includes(name) && !sameJson(typed[name], stored[name]),
      );
      known = stored;
      return isTaken ? undefined : pick(typed, own);
    },
  };
}

/** Saves at each submit of a form, one save at a time. `save` gives what went wrong, for the line under the form. */
export function saveOnSubmit(
  form: HTMLElement,
  line: HTMLElement,
  save: () => Promise<string | undefined>,
): void {
  const button = form.querySelector<HTMLButtonElement>('[type=submit]')!;
  form.addEventListener('submit', async event => {
    event.preventDefault();
    if (button.disabled) return;
    button.disabled = true;
    line.textContent = (await save()) ?? '';
    button.disabled = false;
  });
}
