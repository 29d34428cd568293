import { nyInputTime } from '../../market-time/time/wall-time';
import { $ } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import type { ReplayData } from '../data/types';
import { createFilePanel } from './file-panel';
import { createReplayForm } from './form';
import type { Loads } from './loads';
import { latestFileStart, rangeRefusal, suggestedStart } from './range';
import type { LiveConnection, ReplayRequest, ReplaySource } from './types';
import { zirivezSource } from './zirivez-source';

/** What the replay dialog needs. */
export interface ReplayDialogContext {
  connection(): LiveConnection;
  /** The sources beside VevozudU and the tick files. */
  brokers: readonly ReplaySource[];
  loads: Loads;
  /** Whether a replay may take the panel, after asking the trader where this page guards a live position. */
  mayStart(): Promise<boolean>;
  /** The replay that is running. */
  shown(): ReplayData | undefined;
  play(data: ReplayData, request: ReplayRequest): void;
}

/** The dialog in which the trader chooses a past range and has it loaded. */
export function setupReplayDialog({
  connection,
  brokers,
  loads,
  mayStart,
  shown,
  play,
}: ReplayDialogContext) {
  const dialog = $<HTMLDialogElement>('replay-dialog')!;
  const files = createFilePanel(scanChanged);
  const zirivez = zirivezSource(connection);
  const form = createReplayForm([zirivez, ...brokers, files.source], files.reach);
  const { fields } = form;
  let isSourceChosen = false;

  function say(text: string, tone = ''): void {
    const line = $('replay-status')!;
    line.textContent = text;
    line.dataset.tone = tone;
  }
  const describe = () => say(form.source().describe(form.resolution()));

  function showButtons(): void {
    $<HTMLButtonElement>('replay-load-button')!.disabled =
      loads.isRunning() || (form.isLocal() && files.isScanning());
    $<HTMLButtonElement>('replay-tick-latest')!.disabled = !files.reach();
    $('replay-next-expiry')!.hidden = !files.nextAfter(shown()?.localCode);
  }

  function sync(): void {
    form.sync(files.isScanning());
    showButtons();
  }

  function useDefaultStart(): void {
    const reach = files.reach();
    if (form.isLocal() && reach) form.useFileStart(reach.defaultStart);
  }

  function scanChanged(step: 'began' | 'ended'): void {
    if (step === 'ended') useDefaultStart();
    else if (form.isLocal()) {
      loads.abort();
      say('');
    }
    sync();
  }

  /** Gives the text that says why the range has no replay. */
  async function loadAndPlay(startingBalance: number, signal: AbortSignal): Promise<string | undefined> {
    const request = form.request();
    async function isWanted(): Promise<boolean> {
      if (signal.aborted) return false;
      describe();
      return (await mayStart()) && !signal.aborted;
    }
    if (!(await isWanted())) return undefined;
    const loaded = await form.source().load(request, signal, text => signal.aborted || say(text));
    if (typeof loaded === 'string') return loaded;
    // A load can take minutes, in which the trader may have opened a position.
    if (!(await isWanted())) return undefined;
    if (loaded.requestedStart !== undefined) form.useFileStart(loaded.start);
    play({ ...loaded, startingBalance }, request);
    dialog.close();
    return undefined;
  }

  async function submit(): Promise<void> {
    loads.abort();
    sync();
    const source = form.source();
    const balance = fields.balance.valueAsNumber;
    const refusal = source.refusal?.() ?? rangeRefusal(form.range(), balance, Date.now());
    if (refusal) return say(refusal, 'error');
    const failure = await loads
      .run(signal => loadAndPlay(balance, signal), source === zirivez)
      .catch(error => `Chargement impossible. ${messageOf(error)}`);
    if (failure) say(failure, 'error');
  }

  function giveUp(): void {
    if (loads.abort()) say('Paramètres modifiés. Clique sur Charger pour lancer le Replay.');
  }

  function onChange(field: HTMLElement, first?: () => void): void {
    field.addEventListener('change', () => {
      first?.();
      giveUp();
      sync();
    });
  }

  function onSourceChange(field: HTMLElement, first?: () => void): void {
    field.addEventListener('change', () => {
      loads.abort();
      first?.();
      sync();
      describe();
    });
  }

  for (const field of [fields.start, fields.end, fields.balance]) field.addEventListener('input', giveUp);
  for (const field of [fields.start, fields.end, fields.duration, fields.frame, fields.lookback])
    onChange(field);
  onChange($('replay-tick-instrument')!);
  onChange(fields.session, form.useSessionStart);
  onSourceChange(fields.instrument);
  onSourceChange(fields.expiry);
  onSourceChange(fields.resolution, () => {
    if (form.resolution() === '1s') fields.frame.value = '1s';
  });
  onSourceChange(fields.source, () => {
    isSourceChosen = true;
    useDefaultStart();
    if (form.isLocal()) files.ensureScanned();
  });
  $('replay-tick-latest')!.addEventListener('click', () => {
    form.useFileStart(latestFileStart(files.reach()!, form.range().minutes));
    giveUp();
    sync();
  });
  $('replay-connect-provider')!.addEventListener('click', () => form.source().broker?.connect?.());
  $('replay-load')!.addEventListener('submit', event => {
    event.preventDefault();
    void submit();
  });
  dialog.addEventListener('close', () => {
    // The event comes late: the dialog may be open again.
    if (dialog.open) return;
    loads.abort();
    files.stop();
  });
  loads.onChange(showButtons);

  function open(localOnly = false): void {
    const { contract, provider, lastTime } = connection();
    const live = isSourceChosen ? undefined : brokers.find(({ id }) => id === provider);
    const wasLocal = form.isLocal();
    if (localOnly) fields.source.value = 'local';
    else if (live) fields.source.value = live.id;
    else if (form.source() === zirivez && zirivez.refusal?.()) fields.source.value = 'local';
    fields.start.value ||= nyInputTime(suggestedStart(lastTime, Date.now()));
    if (!wasLocal) useDefaultStart();
    sync();
    const { broker } = form.source();
    const nearest = broker?.nearestInstrument(contract) ?? '';
    if (!isSourceChosen && broker?.instruments.includes(nearest)) fields.instrument.value = nearest;
    sync();
    describe();
    if (!dialog.open) dialog.showModal();
    if (form.isLocal()) files.ensureScanned();
  }

  return {
    open,
    /** Opens on the tick files of the expiry after the replayed one. */
    openNextExpiry(): void {
      const next = files.nextAfter(shown()?.localCode);
      open(true);
      if (next) files.choose(next);
    },
    /** The next load starts in the unit that the trader has chosen on the chart meanwhile. */
    followUnit(key: string): void {
      if (![...fields.frame.options].some(({ value, disabled }) => value === key && !disabled)) return;
      fields.frame.value = key;
      sync();
    },
    /** Sets the fields to a broker's replay that was started elsewhere. */
    follow(source: string, { instrument, resolution, frame }: FollowedReplay): void {
      isSourceChosen = true;
      fields.source.value = source;
      fields.resolution.value = resolution;
      sync();
      fields.instrument.value = instrument;
      fields.frame.value = frame;
      sync();
    },
  };
}

/** What the dialog takes over from a replay that changed its instrument. */
export type FollowedReplay = Pick<ReplayRequest, 'instrument' | 'resolution' | 'frame'>;

/** The replay dialog, once its code is there. */
export type ReplayDialog = ReturnType<typeof setupReplayDialog>;
