import type { AndroidLayer } from '../../src/shell/android/install';
import { host } from '../../src/shell/host';
import { writeFirstSettings } from '../demo/first-settings';
import type { DeskFacts } from '../demo/installation';
import { loadSampleArchive } from '../demo/sample-archive';

declare const deskFacts: DeskFacts;

async function furnish(facts: DeskFacts): Promise<void> {
  if (localStorage.getItem('android.settings') !== facts.run) {
    await writeFirstSettings(host().storage, facts);
    localStorage.setItem('android.settings', facts.run);
  }
  if (facts.sampleArchive) loadSampleArchive(facts.sampleArchive);
}

// The shipped page knows nothing of the desk. Its storage is the user's only from `scopeWorkspace` on, and the panel
// starts right after that.
let layer: AndroidLayer | undefined;
Object.defineProperty(globalThis, 'quorvantelisAndroid', {
  get: () => layer,
  set(installed: AndroidLayer) {
    const { scopeWorkspace } = installed;
    installed.scopeWorkspace = email => scopeWorkspace(email).then(() => furnish(deskFacts));
    layer = installed;
  },
});
