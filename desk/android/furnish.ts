import type { AndroidLayer } from '../../src/shell/android/install';
import { host } from '../../src/shell/host';
import type { DeskFacts } from '../demo/installation';
import { installDemoKeys } from '../demo/keys';
import { loadSampleArchive } from '../demo/sample-archive';

declare const deskFacts: DeskFacts;

async function furnish({ demoKeys, sampleArchive, run }: DeskFacts): Promise<void> {
  if (demoKeys && localStorage.getItem('android.keys') !== run) {
    await installDemoKeys(host().storage);
    localStorage.setItem('android.keys', run);
  }
  if (sampleArchive) loadSampleArchive(sampleArchive);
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
