/*
 * A click on the button starts one load under an `AbortController` of its own, and `running` holds
 * that controller until the load ends or `stop` aborts it. Every text goes through `show`, which
 * also settles `running` and whether the button can be pressed. A load in progress and a replay
 * each disable the button.
 */
import type { MacroSeriesSource } from '../../calendar-macro/series/series-source';
import type { Lookup } from '../../shell/lookup';
import { paintDisabled, paintText } from '../../shell/paint';

const texts = {
  alpha: {
    loading: 'Chargement Alpha Vantage · États-Unis uniquement…',
    short:
      ' Choisis Moyen terme ou Long terme pour analyser ces séries ; le court terme exige un consensus du calendrier.',
    stopped: 'Chargement Alpha Vantage arrêté ; séries reçues conservées.',
  },
  public: {
    loading: 'Chargement des sources publiques FRED…',
    short:
      ' Choisis Moyen terme ou Long terme pour ces séries ; le court terme conserve les surprises du calendrier.',
    stopped: 'Chargement public arrêté ; séries reçues conservées.',
  },
};

/** A button that loads the US series of one service; nothing loads them by itself. */
export interface SeriesButton {
  stop(): void;
  /** Today's series have no place in a replay. */
  setReplay(replay: boolean): void;
}

/** Connects the button and its status line. */
export function connectSeriesButton(
  $: Lookup,
  name: keyof typeof texts,
  source: MacroSeriesSource,
  { isShort, arrived }: { isShort(): boolean; arrived(): void },
): SeriesButton {
  const button = $<HTMLButtonElement>(`market-macro-${name}`)!;
  const status = $(`market-macro-${name}-status`)!;
  const { loading, short, stopped } = texts[name];
  let running: AbortController | undefined;
  let isReplay = false;

  // Without `run` the load counts as over, so the final texts free the button, unless a replay
  // still blocks it.
  function show(text: string, run?: AbortController): void {
    running = run;
    paintText(status, text);
    paintDisabled(button, isReplay || run !== undefined);
  }

  button.addEventListener('click', async () => {
    const own = new AbortController();
    const { signal } = own;
    show(loading, own);
    // A late message of an aborted load would otherwise set `running` again and disable the button
    // for good.
    const onStatus = (text: string) => signal.aborted || show(text, own);
    const result = await source.load({ force: true, signal, onStatus }).catch(() => undefined);
    // `stop` has already painted its text, and a newer load may be running by now.
    if (signal.aborted) return;
    show(result ? result.message + (isShort() ? short : '') : stopped);
    arrived();
  });
  return {
    stop() {
      if (!running) return;
      running.abort();
      show(stopped);
    },
    setReplay(replay) {
      isReplay = replay;
      paintDisabled(button, replay || running !== undefined);
    },
  };
}
