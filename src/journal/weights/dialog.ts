/*
 * Runs the dialog in which the trader edits the bias weights. Opening it clones the stored weights
 * into one shared `draft`, from which the drawing functions fill the fields. Handlers on those
 * fields write numbers straight back into the draft, whereas the checkboxes and the reversal unit
 * are read only on submit. Because the handlers hold objects of the draft they were drawn from, a
 * new draft must be followed by `draw`. The store gets nothing until `submit` finds no fault in
 * the shares.
 */
import type { Lookup } from '../../shell/lookup';
import { defaultBiasWeights } from '../analysis/bias-weights';
import { validNewsWeight, validPercentages } from '../analysis/normalize-bias-weights';
import type { JournalChoiceStore } from '../panel/choices';
import { liveCandleVoteShare } from '../readings/candle-votes';
import type { BiasWeights, NewsWeights, ReversalSettings } from '../types';
import { frameName, horizonLabels } from '../units';
import { drawFields, newsFields, reversalFields, sessionFields, technicalFields, unitField } from './fields';

/** The weights as the trader edits them. */
interface Draft {
  horizons: Record<string, Record<string, number>>;
  technical: Record<string, number>;
  reversal: ReversalSettings;
  news: NewsWeights;
  sessions: { enabled: boolean; limits: Record<string, number> };
}

/**
 * The deep copy lets handlers change nested numbers without touching the stored weights or the
 * shared defaults, so closing the dialog drops unsaved edits.
 */
const draftOf = ({ horizons, technical, reversal, news, sessions }: BiasWeights): Draft =>
  structuredClone({ horizons, technical, reversal, news, sessions }) as Draft;

const profileName = (key: string) => (key === 'general' ? 'Général' : (horizonLabels[key] ?? frameName(key)));

const profiles = ['general', ...Object.keys(defaultBiasWeights.horizons).filter(key => key !== 'general')];

/**
 * A sum of 0 shows a dash, and so does NaN, which an emptied field brings into the sum: 60 + 25 +
 * 15 gives "100", 60 + NaN gives the dash.
 */
function totalText(weights: Readonly<Record<string, number>>): string {
  const total = Object.values(weights).reduce((sum, weight) => sum + weight, 0);
  return total ? String(total) : '—';
}

/** Lets the trader weigh the units, the signals, the sessions and the news of the bias. */
export function setupBiasSettings(
  $: Lookup,
  choices: Pick<JournalChoiceStore, 'read' | 'weights' | 'saveWeights'>,
): void {
  const part = <Kind extends HTMLElement>(name: string) => $<Kind>(`bias-weights-${name}`)!;
  const dialog = $<HTMLDialogElement>('market-bias-settings')!;
  const profile = part<HTMLSelectElement>('profile');
  const reversalUnit = part<HTMLSelectElement>('reversal-unit');
  const save = part<HTMLButtonElement>('save');
  const status = part('status');
  const boxes = {
    sessions: part<HTMLInputElement>('sessions-enabled'),
    news: part<HTMLInputElement>('news-enabled'),
    reversal: part<HTMLInputElement>('reversal-enabled'),
  };
  let draft = draftOf(defaultBiasWeights);

  function drawTotals(): void {
    part('unit-total').textContent = totalText(draft.horizons[profile.value]);
    part('technical-total').textContent = totalText(draft.technical);
  }

  /** Fields whose numbers must add up: they are taken as they are typed and checked when they are saved. */
  function drawShares(name: string, fields: typeof technicalFields, weights: Record<string, number>): void {
    // One share can't change without the total leaving 100 for a while: going from 60/40 to 70/30
    // passes through 110. So the number is stored unchecked, even NaN, and only the totals are
    // redrawn, which leaves the trader's focus in the field.
    drawFields(part(name), fields, weights, (field, value) => {
      weights[field] = value;
      drawTotals();
    });
  }

  function drawUnits(): void {
    const weights = draft.horizons[profile.value];
    const fields = Object.keys(weights).map(key => unitField(key, frameName(key)));
    drawShares('units', fields, weights);
    drawTotals();
  }

  // Newly drawn inputs start enabled, so this has to run after the groups are drawn. The reversal
  // fields stay enabled whatever their box says.
  function followBoxes(): void {
    for (const name of ['sessions', 'news'] as const)
      for (const field of part(name).querySelectorAll('input')) field.disabled = !boxes[name].checked;
  }

  function draw(): void {
    const { technical, sessions, news, reversal } = draft;
    drawUnits();
    drawShares('technical', technicalFields, technical);
    drawFields(part('sessions'), sessionFields, sessions.limits, (name, value) => {
      if (validNewsWeight(value)) sessions.limits[name] = value;
    });
    // The spread copy only feeds the display, with `enabled: 0` standing in for the boolean so
    // that the values are all numbers. Edits go to `news` itself; a refused number leaves the last
    // accepted one in the draft.
    drawFields(part('news'), newsFields, { ...news, enabled: 0 }, (name, value) => {
      if (validNewsWeight(value)) Object.assign(news, { [name]: value });
    });
    drawFields(part('reversal'), reversalFields, { ...reversal, enabled: 0 }, (name, value) => {
      Object.assign(reversal, { [name]: value });
    });
    boxes.sessions.checked = sessions.enabled;
    boxes.news.checked = news.enabled;
    boxes.reversal.checked = reversal.enabled;
    reversalUnit.value = String(reversal.maxMinutes);
    followBoxes();
  }

  function open(): void {
    // Going on would replace the draft under an open dialog and lose the edits made so far.
    if (dialog.open) return;
    const { horizon } = choices.read();
    draft = draftOf(choices.weights());
    profile.value = profiles.includes(horizon) ? horizon : 'general';
    status.textContent = '';
    draw();
    dialog.showModal();
  }

  /** Why the weights can't be saved; shows the horizon that is wrong. */
  function findFault(): string | undefined {
    const wrong = profiles.find(key => !validPercentages(draft.horizons[key]));
    if (wrong !== undefined) {
      // Setting the value from code fires no `change` event, so the units are redrawn here.
      profile.value = wrong;
      drawUnits();
      return 'Le total de ce consensus doit être de 100 %.';
    }
    return validPercentages(draft.technical)
      ? undefined
      : 'Le total des signaux techniques doit être de 100 %.';
  }

  async function submit(): Promise<void> {
    // The disabled button doubles as the lock while an earlier save is still running.
    if (save.disabled) return;
    status.textContent = findFault() ?? '';
    if (status.textContent) return;
    draft.sessions.enabled = boxes.sessions.checked;
    draft.news.enabled = boxes.news.checked;
    draft.reversal.enabled = boxes.reversal.checked;
    draft.reversal.maxMinutes = Number(reversalUnit.value);
    save.disabled = true;
    try {
      // The dialog closes only after the save has succeeded; when it fails, the dialog stays open
      // with the edits kept for another try.
      await choices.saveWeights(draft);
      dialog.close();
    } catch {
      status.textContent = 'Impossible d’enregistrer les réglages.';
    }
    save.disabled = false;
  }

  profile.append(...profiles.map(key => new Option(profileName(key), key)));
  part('live-share').textContent = String(liveCandleVoteShare * 100);
  profile.addEventListener('change', drawUnits);
  boxes.sessions.addEventListener('change', followBoxes);
  boxes.news.addEventListener('change', followBoxes);
  part('defaults').addEventListener('click', () => {
    // Only the draft takes the defaults, and the selected profile stays as it is.
    draft = draftOf(defaultBiasWeights);
    draw();
    status.textContent = 'Réglages de base chargés. Enregistre pour les appliquer.';
  });
  part('form').addEventListener('input', () => {
    status.textContent = '';
  });
  part('form').addEventListener('submit', event => {
    // Stops the browser's own handling of the form, so that the dialog stays until the save is
    // done.
    event.preventDefault();
    void submit();
  });
  $('market-bias-settings-button')!.addEventListener('click', open);
}
