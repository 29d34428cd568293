/*
 * Reads the replay dialog's fields into a range or a full request, and shows, fills and limits
 * them to suit the chosen source. Nothing here listens for changes: whoever changes a field calls
 * `sync`, which sets the session, then what depends on the source, then the choices of duration
 * and the preview of the end. `range` is computed from the fields at each call, and only
 * `fileStart` is remembered beside them. Unreadable input comes out as NaN and isn't refused here.
 */
import { sessionClock } from '../../market-time/time/clock';
import { nyInputTime, replayStart } from '../../market-time/time/wall-time';
import { $ } from '../../shell/lookup';
import { offerChoices } from '../../shell/offer-choices';
import { replayFrames, replaySecondKeys, secondReplayLimit } from '../data/frames';
import { replaySessions } from '../data/times';
import { limitChoices, showField, showLine } from './controls';
import { type AskedRange, endPreview, rangeEndLimit, selectedDuration } from './range';
import type { FileReach, ReplayRequest, ReplaySource } from './types';

/** The fields of the replay dialog, kept in step with the chosen source. `fileReach` is that of the tick files. */
export function createReplayForm(sources: readonly ReplaySource[], fileReach: () => FileReach | undefined) {
  const list = (id: string) => $<HTMLSelectElement>(id)!;
  const input = (id: string) => $<HTMLInputElement>(id)!;
  const fields = {
    source: list('replay-source'),
    resolution: list('replay-ibkr-resolution'),
    instrument: list('replay-provider-instrument'),
    expiry: list('replay-contract-expiry'),
    session: list('replay-session-start'),
    start: input('replay-start'),
    balance: input('replay-starting-balance'),
    duration: list('replay-duration'),
    end: input('replay-end'),
    frame: list('replay-timeframe'),
    lookback: list('replay-lookback'),
  };
  /** A start that the files gave: the field can't name a time in the hour that the clocks show twice. */
  let fileStart: { time: number; text: string } | undefined;

  fields.frame.append(...replayFrames.map(({ key, label }) => new Option(label, key, false, key === '1m')));
  fields.session.append(...replaySessions.map(({ from, label }) => new Option(`${from} · ${label}`, from)));
  for (const option of fields.source.options)
    option.hidden = option.disabled = !sources.some(({ id }) => id === option.value);

  // Relies on the selected option naming one of the given sources; the loop above hides and
  // disables the others.
  const source = () => sources.find(({ id }) => id === fields.source.value)!;
  const isLocal = () => fields.source.value === 'local';
  // The resolution list keeps its value while it is hidden, so '1s' counts only if the source
  // offers seconds.
  const bySecond = () => source().broker?.hasSeconds === true && fields.resolution.value === '1s';
  const resolution = () => (bySecond() ? '1s' : '1m');

  function range(): AskedRange {
    const text = fields.start.value;
    // The remembered time holds only while the field still shows the text that was set with it.
    // After an edit the text is parsed, and one that names no single time gives NaN.
    const start = isLocal() && fileStart?.text === text ? fileStart.time : (replayStart(text) ?? Number.NaN);
    const minutes = selectedDuration(fields.duration.value, start, fields.end.value, Date.now());
    return { start, minutes, bySecond: bySecond(), reach: isLocal() ? fileReach() : undefined };
  }

  function syncSource(): void {
    const { broker } = source();
    $('replay-tick-panel')!.hidden = !isLocal();
    showField(fields.resolution, broker?.hasSeconds === true);
    showField(fields.instrument, broker !== undefined);
    showLine('replay-connect-provider', broker?.connect ? `Connexion ${broker.name}` : '');
    if (broker) {
      $('replay-connect-provider')!.setAttribute('aria-controls', broker.dialogId);
      offerChoices(
        fields.instrument,
        broker.instruments.map(name => [name, name]),
      );
    }
    // Minute bars from a broker can't fill frames of seconds. Tick files have no broker and keep
    // every frame.
    const lacksSeconds = broker !== undefined && !bySecond();
    limitChoices(fields.frame, key => lacksSeconds && replaySecondKeys.has(key), '1m');
    // The instrument list must be filled by now, since the expiries depend on its value.
    const choices = source().expiries(fields.instrument.value, range().start);
    offerChoices(fields.expiry, [
      ['Automatique selon la date', ''],
      ...choices.map(({ label, id }) => [label, id] as const),
    ]);
    showField(fields.expiry, choices.length > 0);
  }

  function syncEnd(isScanning: boolean): void {
    const { broker } = source();
    const { reach } = range();
    // A broker has no reach, so 'roll' is refused for it, while 'custom' is refused for files.
    // Bars of one second also limit the length: 1440 minutes pass, 1800 don't.
    function isRefused(choice: string): boolean {
      // While the files are looked at, nobody knows yet whether they have a roll.
      if (choice === 'roll') return reach?.maximumEnd === undefined && !(isLocal() && isScanning);
      return choice === 'custom' ? !broker : bySecond() && Number(choice) > secondReplayLimit;
    }
    limitChoices(fields.duration, isRefused, '30');
    const isCustom = fields.duration.value === 'custom';
    showField(fields.end, isCustom);
    // A hidden field that is required would block the submission of a form, so it is disabled and
    // optional unless the end is custom.
    fields.end.disabled = !isCustom;
    fields.end.required = isCustom;
    // The range is read anew, as the limits above can affect the duration. A broker's data ends
    // now, that of files at their reach; without a reach the preview is empty.
    showLine('replay-end-preview', endPreview(range(), broker ? Date.now() : reach && rangeEndLimit(reach)));
  }

  return {
    fields,
    source,
    isLocal,
    range,
    resolution,
    /** Shows and offers what goes with the source and the start. */
    sync(isScanning: boolean): void {
      // Cuts the date and seconds of zero: '2026-03-04T09:30:00' gives '09:30', whereas '09:30:15'
      // stays as it is.
      const clock = fields.start.value.slice(11).replace(/^(\d\d:\d\d):00$/, '$1');
      fields.session.value = replaySessions.some(({ from }) => from === clock) ? clock : '';
      syncSource();
      syncEnd(isScanning);
    },
    // `minutes` is Infinity for 'roll' and may be NaN for a custom end, so the range needs its
    // check before a load.
    request(): ReplayRequest {
      const { start, minutes } = range();
      const { lookback, frame, instrument, expiry } = fields;
      return {
        start,
        minutes,
        count: Number(lookback.value),
        frame: frame.value,
        instrument: instrument.value,
        resolution: resolution(),
        expiry: expiry.value,
      };
    },
    useFileStart(time: number): void {
      fields.start.value = nyInputTime(time, true);
      // Read back from the field, because `range` compares with what the field holds, not with
      // what it was given.
      fileStart = { time, text: fields.start.value };
    },
    /** Moves the start to the chosen session of its date. */
    useSessionStart(): void {
      // Without a date in the field, the session date of the present moment is used.
      const date = fields.start.value.slice(0, 10) || sessionClock(Date.now()).date;
      if (fields.session.value) fields.start.value = `${date}T${fields.session.value}`;
    },
  };
}
