const startFailed =
  'Erreur de chargement Android. Ferme puis rouvre l’application. Si elle persiste, recharge la dernière version.';
const exportFailed = 'Export impossible. Réessaie après avoir libéré de la mémoire sur l’appareil.';

/** Runs something once the whole page is parsed, and still before its modules run. */
export function whenParsed(run: () => void): void {
  if (document.readyState === 'loading') document.addEventListener('readystatechange', run, { once: true });
  else run();
}

/** The line at the top of the workspace that says how the start on Android went. */
export function createBootStatus() {
  let ready = false;
  let failed = false;

  function say(text: string, error = false): void {
    whenParsed(() => {
      const line = document.getElementById('android-boot-status');
      if (!line) return;
      line.textContent = text;
      line.dataset.error = String(error);
      line.hidden = !text;
    });
  }

  const status = {
    say,
    /** The workspace has started. */
    ready(): void {
      ready = true;
      if (!failed) say('');
    },
    fail(): void {
      failed = true;
      say(startFailed, true);
    },
    /** An export has ended; one that worked takes back the failure of an earlier one. */
    exported(saved: boolean): void {
      if (!saved) say(exportFailed, true);
      else say(failed ? startFailed : '', failed);
    },
    /** Reports errors that nothing caught: before the start has ended any of them, later real exceptions only. */
    watchErrors(): void {
      addEventListener('error', ({ error }) => {
        if (!ready || error) status.fail();
      });
      addEventListener('unhandledrejection', () => {
        if (!ready) status.fail();
      });
    },
  };
  return status;
}
