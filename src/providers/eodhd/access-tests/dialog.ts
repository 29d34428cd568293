/*
 * Runs the EODHD access tests from a dialog and shows their progress in a table. `results` holds
 * the rows and `running` the controller of the current run; `draw` paints the table and the button
 * from these two, so it must follow a change to either. Starting, stopping, choosing another stock
 * and closing the dialog all go through them. Received corporate actions go to `onCorporate`, and
 * fundamentals to the company records.
 */
import { html, nothing, render } from 'lit-html';
import { originPatterns } from '../../../shell/endpoints';
import { $ } from '../../../shell/lookup';
import { askFor } from '../../../shell/net/permission';
import { paintText } from '../../../shell/paint';
import { companyRecords } from '../../fundamentals/loading/store';
import type { EodhdCorporateAction } from '../corporate-actions';
import { offerRoster } from '../roster-choice';
import { type EodhdTestResult, eodhdTestTypes, runEodhdDataTest } from './accesses';

const accessTexts = {
  verified: 'Données reçues',
  testing: 'Test en cours…',
  error: 'Accès non validé',
  limited: 'Réception partielle / à vérifier',
  idle: 'Non testé',
};

function testRow(label: string, result?: EodhdTestResult) {
  const { state = 'idle' as const, message, sample } = result ?? {};
  // Only undefined hides the data; an empty list can still be opened and shows as `[]`.
  const data =
    sample === undefined
      ? nothing
      : html`<details><summary>Voir les données</summary><pre tabindex="0">${JSON.stringify(sample, null, 2)}</pre></details>`;
  return html`<tr data-state=${state}>
    <th scope="row">${label}</th><td>${accessTexts[state]}</td><td>${message}</td><td>${data}</td>
  </tr>`;
}

/** Connects the dialog that tests the five accesses of the trader's subscription, one after another. */
export function setupEodhdDataTests(onCorporate: (rows: EodhdCorporateAction[]) => void) {
  const dialog = $<HTMLDialogElement>('eodhd-tests-dialog')!;
  const choice = $<HTMLSelectElement>('eodhd-tests-symbol')!;
  const runButton = $<HTMLButtonElement>('eodhd-tests-run')!;
  const say = (text: string) => paintText($('eodhd-tests-status')!, text);
  const results = new Map<string, EodhdTestResult>();
  let running: AbortController | undefined;

  function draw(): void {
    runButton.disabled = running !== undefined;
    render(
      eodhdTestTypes.map(({ id, label }) => testRow(label, results.get(id))),
      $('eodhd-tests-rows')!,
    );
  }

  // Marks the interrupted row itself, because `testAll` leaves its loop after an abort without
  // writing one. Replacing the value of an existing key while looping over the map is harmless.
  // Rows with a finished result stay as they are.
  function cancel(): void {
    running?.abort();
    running = undefined;
    for (const [id, { state }] of results)
      if (state === 'testing')
        results.set(id, { state: 'limited', message: 'Test interrompu ; aucun accès retenu.' });
    draw();
  }

  async function testAll(symbol: string, signal: AbortSignal): Promise<string> {
    const origins = [...originPatterns('eodhd'), ...originPatterns('eodhdRealtime')];
    // A refusal, or a request that fails, ends the run before any test has started.
    if (!(await askFor({ origins }, 'allowed').catch(() => false))) return 'Autorisation EODHD refusée.';
    for (const { id, test } of eodhdTestTypes) {
      if (signal.aborted) break;
      results.set(id, { state: 'testing', message: '' });
      draw();
      const result = await runEodhdDataTest(test, symbol, signal);
      // The test may finish after the abort. Its late result must not overwrite the interrupted
      // row, or a row of a newer run, nor be passed on.
      if (signal.aborted) break;
      results.set(id, result);
      // An empty list is truthy, so `onCorporate` also hears of an answer without actions.
      if (result.actions) onCorporate(result.actions);
      if (result.record)
        void companyRecords()
          .keep('eodhd', [result.record])
          .catch(() => {});
    }
    const verified = [...results.values()].filter(({ state }) => state === 'verified').length;
    // The 5 is written out and must follow the length of `eodhdTestTypes`.
    return `Tests terminés pour ${symbol} · ${verified}/5 accès avec données ou réponse valide. Les droits d’une API ne valident pas ceux des autres.`;
  }

  function stop(): void {
    cancel();
    say('Tests arrêtés ; résultats déjà reçus conservés.');
  }

  offerRoster(choice);
  runButton.addEventListener('click', async () => {
    running = new AbortController();
    // Keeps the signal of this run, as `running` may be cleared or belong to another run by the
    // time the tests return.
    const { signal } = running;
    results.clear();
    draw();
    say('Vérification des cinq accès EODHD…');
    const message = await testAll(choice.value, signal);
    // Whoever aborted has already cleared `running` and written a message. Going on would replace
    // that message and could drop the controller of a newer run.
    if (signal.aborted) return;
    running = undefined;
    draw();
    say(message);
  });
  $('eodhd-tests-stop')!.addEventListener('click', stop);
  choice.addEventListener('change', () => {
    // Clearing comes before `cancel`, so no interrupted row is left and its `draw` shows all
    // accesses as untested for the new stock.
    results.clear();
    cancel();
    say('Titre modifié · lance les tests.');
  });
  // Closing after a finished run keeps its summary; `stop` would replace it.
  dialog.addEventListener('close', () => running && stop());
  addEventListener('pagehide', cancel, { once: true });

  return {
    say,
    open(): void {
      draw();
      if (!dialog.open) dialog.showModal();
    },
  };
}
