/*
 * Runs the strategy dialog from opening to result. On creation it renders the form, wires its
 * events and restores the stored strategy; afterwards a change to a source or file field goes
 * through `detectPeriod`, and a submit goes through `checkSubmission` and `launchBacktest`. `run`
 * and `scan` are the two jobs that can be under way, and `refreshSource` sets the buttons from
 * them, so it must follow each change of either. A strategy is stored only once its run has
 * succeeded.
 */
import { render } from 'lit-html';
import { calendarDay } from '../../market-time/time/clock';
import { nyInputTime } from '../../market-time/time/wall-time';
import { counted } from '../../shell/french';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { launchBacktest } from '../launch/launch';
import { checkSubmission, readsFiles } from '../launch/submission';
import type { BacktestOutcome, BacktestServices } from '../launch/types';
import type { BacktestSource } from '../run/types';
import { control, showField } from './controls';
import { strategyMarkup } from './markup';
import { createPeriodScan } from './period-scan';
import { createRuleEditor } from './rule-editor';
import { readStrategy, restoreFields, restoreRules, strategyKey } from './saved-strategy';
import { chosenSource, refreshCandleFilters, refreshSourceFields } from './source-fields';

/** The dialog in which a strategy is written and started. */
export interface StrategyDialog {
  /**
   * With a source given, selects it and detects its period afresh.
   */
  openSetup(source?: BacktestSource): void;
  close(): void;
}

/** What the dialog needs of its surroundings. */
export interface StrategyDialogOptions {
  services: BacktestServices;
  storage: StorageArea;
  /** A run has succeeded. */
  finished(outcome: BacktestOutcome): void;
  openStats(): void;
}

/** Fields on which the period of the files depends. */
const periodInputs = ['source', 'files', 'rollover', 'zone', 'instrument'];

/** Builds the form, with the strategy of the last successful run in it. */
export async function createStrategyDialog(options: StrategyDialogOptions): Promise<StrategyDialog> {
  const { services, storage } = options;
  const dialog = $<HTMLDialogElement>('backtest-dialog')!;
  const form = $<HTMLFormElement>('bt-form')!;
  render(strategyMarkup(), $('bt-fields')!);
  const [start, end] = [control(form, 'start'), control(form, 'end')];
  const periodLine = $('bt-file-period')!;
  const rules = createRuleEditor({ entry: $('bt-entry-rules')!, exit: $('bt-exit-rules')! });
  // Serves both as the handle for cancelling and as the sign that a test is running.
  let run: AbortController | undefined;
  const scan = createPeriodScan(
    text => {
      periodLine.textContent = text;
    },
    () => {
      // The dates mirror the scan: blank when it starts or fails, and the bounds of the files when
      // it succeeds.
      start.value = scan.period?.startValue ?? '';
      end.value = scan.period?.endValue ?? '';
      refreshSource();
    },
  );

  function say(text: string, failed = false): void {
    $('bt-status')!.textContent = text;
    $('bt-status')!.classList.toggle('bt-failed', failed);
  }

  function refreshSource(): void {
    const isFiles = readsFiles(chosenSource(form));
    refreshSourceFields(form, services.getConnection().contract, Boolean(scan.period));
    periodLine.hidden = !isFiles;
    // A source read from files can't run before its period is known.
    $<HTMLButtonElement>('bt-run')!.disabled = Boolean(run) || (isFiles && !scan.period);
    $<HTMLButtonElement>('bt-cancel')!.disabled = !run && !scan.isRunning;
  }

  function refreshEntryMode(): void {
    const technical = $<HTMLFieldSetElement>('bt-technical')!;
    // Disabling the fieldset as well takes its fields out of validation.
    technical.hidden = technical.disabled = control(form, 'biasEntryEnabled').checked;
  }

  // Fills only empty dates, so what the user typed stays.
  function proposeLastWeek(): void {
    start.value ||= nyInputTime(Date.now() - 7 * calendarDay);
    end.value ||= nyInputTime(Date.now());
  }

  function detectPeriod(): void {
    // Comes first, so that an earlier scan can't write its period over the new choice.
    scan.forget();
    const source = chosenSource(form);
    if (readsFiles(source)) {
      start.value = end.value = '';
      void scan.start(new FormData(form));
    } else proposeLastWeek();
    if (source === 'rithmic')
      control(form, 'rithmicExpiry').value ||= services.getConnection().contract?.name ?? '';
    // Needed even after a scan was asked for, since one without suitable files returns before it
    // reports a change.
    refreshSource();
  }

  async function submit(): Promise<void> {
    if (run || scan.isRunning) return;
    // Read before the launch, so what is stored later is the strategy that ran, even if the form
    // is edited meanwhile.
    const strategy = readStrategy(form, rules);
    const submission = checkSubmission(new FormData(form), strategy, scan.period);
    // A text in place of a submission is the reason for the refusal.
    if (typeof submission === 'string') return say(submission, true);
    run = new AbortController();
    const { signal } = run;
    refreshSource();
    let outcome: BacktestOutcome | undefined;
    try {
      outcome = await launchBacktest(submission, services, {
        signal,
        say: text => signal.aborted || say(text),
        offerPartial: offered => showField(control(form, 'rithmicPartial'), offered),
      });
    } catch (error) {
      // A cancellation is reported without the failure style.
      say(signal.aborted ? 'Test annulé.' : messageOf(error), !signal.aborted);
    }
    run = undefined;
    refreshSource();
    // After a failure or a cancellation the message stays, and the stored strategy remains that of
    // the last success.
    if (!outcome) return;
    // Failing to store doesn't spoil a finished test.
    storage.set({ [strategyKey]: strategy }).catch(() => {});
    say(`${counted(outcome.result.trades.length, 'trade terminé')}.`);
    options.finished(outcome);
  }

  function abort(): void {
    run?.abort();
    scan.abort();
  }

  // Listens on the whole form, so the rows added later are covered too. A new start date changes
  // the expiries on offer, hence the full refresh.
  form.addEventListener('change', ({ target }) => {
    const { name } = target as HTMLInputElement;
    if (periodInputs.includes(name)) detectPeriod();
    else if (name === 'start') refreshSource();
    else if (name === 'biasEntryEnabled') refreshEntryMode();
    else refreshCandleFilters(form);
  });
  // The browser can't point at a field inside a closed fold.
  form.addEventListener(
    'invalid',
    ({ target }) => (target as Element).closest('details')?.setAttribute('open', ''),
    { capture: true },
  );
  form.addEventListener('submit', event => {
    event.preventDefault();
    void submit();
  });
  $('bt-add-entry')!.addEventListener('click', () => rules.bindRule('entry'));
  $('bt-add-exit')!.addEventListener('click', () => rules.bindRule('exit'));
  $('bt-cancel')!.addEventListener('click', abort);
  $('bt-show-results')!.addEventListener('click', options.openStats);
  // Closing the dialog in whatever way cancels the test and the scan.
  dialog.addEventListener('close', abort);

  proposeLastWeek();
  showField(control(form, 'rithmicPartial'), false);
  // A starting condition for a first visit; restoring a stored strategy replaces it.
  rules.bindRule('entry', { type: 'price-average', frame: '5m', length: 20 });
  // Storage that can't be read counts as empty.
  const stored = (await storage.get(strategyKey).catch(() => undefined))?.[strategyKey];
  if (stored) {
    restoreRules(rules, stored);
    restoreFields(form, stored);
    // The expiries on offer follow the restored start: only then can the stored one be chosen.
    refreshSource();
    restoreFields(form, stored);
    // Ticking a box from code fires no change event, so the entry mode is brought in line here.
    refreshEntryMode();
  }

  return {
    openSetup(source) {
      if (source) control(form, 'source').value = source;
      if (!dialog.open) dialog.showModal();
      // A restored strategy can name a file source, but never its files. Detecting then asks the
      // user to pick them.
      const lacksPeriod = !scan.isRunning && !scan.period && chosenSource(form) !== 'zirivez';
      if (source || lacksPeriod) detectPeriod();
      else refreshSource();
    },
    close: () => dialog.close(),
  };
}
