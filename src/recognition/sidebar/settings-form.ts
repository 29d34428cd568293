/*
 * Connects the settings form, the choice of source and the file import with the recognition, and
 * draws the shape that is searched for. Events go one way, from a control to a method of the
 * recognition; the returned function goes the other way and copies the state into the controls.
 * Both directions rely on the controls being named like the keys of the settings. While the
 * section is closed, neither painting nor resizing draws anything.
 */
import type { Lookup } from '../../shell/lookup';
import { paintDisabled, paintHidden, paintText } from '../../shell/paint';
import type { ChartRecognition } from '../control/controller';
import { recognitionProjection } from '../forecast/projection';
import { drawRecognitionMini } from './mini-chart';

/** The section "Source et paramètres". Gives back what paints it; closed, it costs nothing. */
export function createSettingsForm($: Lookup, recognition: ChartRecognition): () => void {
  const { state } = recognition;
  const section = $<HTMLDetailsElement>('chart-recognition-dialog')!;
  const form = $<HTMLFormElement>('recognition-settings')!;
  const source = $<HTMLSelectElement>('recognition-source')!;
  const file = $<HTMLInputElement>('recognition-file')!;
  const zone = $<HTMLSelectElement>('recognition-file-zone')!;
  const frame = $<HTMLSelectElement>('recognition-file-frame')!;
  const cancel = $('recognition-import-cancel')!;
  const fileStatus = $('recognition-file-status')!;
  const status = $('recognition-status')!;
  const search = $<HTMLButtonElement>('recognition-search')!;
  const canvas = $<HTMLCanvasElement>('recognition-source-canvas')!;
  // One control is named "length": the form's own list of controls can't be asked for it.
  const controls = [...form.querySelectorAll<HTMLInputElement>('[name]')];
  // The import the zone select was last set for. The select is overwritten only when another
  // import arrives, so a zone just picked survives the paints that run while the file is read.
  let shownFile = state.imported;

  // Also runs when the zone changes, which imports the same file again under the other zone.
  // Without a chosen file nothing happens.
  function readFile(): void {
    const chosen = file.files?.[0];
    if (chosen) void recognition.importFile(chosen, zone.value === 'UTC' ? 'UTC' : 'NY');
  }

  function paintSource(): void {
    const { current, imported, settings } = state;
    // The pattern of the current result goes before the imported bars. With the chart as source
    // and no result there is no shape, and the canvas is hidden.
    const shape = current?.result.pattern ?? (state.source === 'file' ? imported?.bars : undefined);
    // Has to run before drawing: a hidden canvas measures 0 and would be drawn at the fallback
    // size.
    paintHidden(canvas, !shape);
    if (!shape) return;
    const projection = settings.draw ? recognitionProjection(current?.result, settings) : undefined;
    drawRecognitionMini(canvas, { history: shape, future: projection?.displayPath ?? [] }, shape, {
      projection: true,
    });
  }

  for (const control of controls)
    control.addEventListener('change', () => {
      const { name, type, checked, value } = control;
      recognition.choose({ [name]: type === 'checkbox' ? checked : Number(value) });
    });
  form.addEventListener('submit', event => {
    // Keeps the browser from sending the form and leaving the page.
    event.preventDefault();
    recognition.search();
  });
  section.addEventListener('toggle', () => recognition.setSettingsOpen(section.open));
  source.addEventListener('change', () =>
    recognition.chooseSource(source.value === 'file' ? 'file' : 'chart'),
  );
  file.addEventListener('change', readFile);
  zone.addEventListener('change', readFile);
  // Handed over without its object, so `cancelImport` has to work without its own `this`.
  cancel.addEventListener('click', recognition.cancelImport);
  new ResizeObserver(() => state.settingsOpen && !canvas.hidden && paintSource()).observe(canvas);

  return () => {
    if (!state.settingsOpen) return;
    const { imported, settings } = state;
    // Settings without a control in this form are skipped.
    for (const [name, value] of Object.entries(settings)) {
      const control = controls.find(each => each.name === name);
      if (control?.type === 'checkbox') control.checked = value;
      else if (control) control.value = String(value);
    }
    source.value = state.source;
    paintDisabled(source.options[1], !imported);
    frame.value = String(imported?.minutes ?? '');
    // Any zone other than UTC is shown as NY, as `readFile` also reads the select.
    if (imported && imported !== shownFile) zone.value = imported.zone === 'UTC' ? 'UTC' : 'NY';
    shownFile = imported;
    paintHidden(cancel, !state.fileRead);
    paintDisabled(search, state.search !== undefined);
    // An empty status leaves the last text in place.
    if (state.fileStatus) paintText(fileStatus, state.fileStatus);
    if (state.status) paintText(status, state.status);
    paintSource();
  };
}
