import type { ExtensionHost } from '../../src/shell/host';
import type { DeskFacts } from './installation';
import { installDemoKeys } from './keys';

/** Writes what the workstation finds at its first start, as if the trader had entered it before. */
export async function writeFirstSettings(
  storage: ExtensionHost['storage'],
  { demoKeys, proposals }: Pick<DeskFacts, 'demoKeys' | 'proposals'>,
): Promise<void> {
  await Promise.all([
    installDemoKeys(storage, demoKeys),
    !proposals && storage.local.set({ biasTradeAutomationV1: { popup: false } }),
  ]);
}
