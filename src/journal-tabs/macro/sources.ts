import type { FxMacroSource } from '../../calendar-macro/fxmacro/series/macro-source';
import type { MacroRelease } from '../../calendar-macro/model/types';
import { createAlphaMacroSource } from '../../calendar-macro/series/alpha-macro';
import { createPublicMacroSource } from '../../calendar-macro/series/public-macro';
import type { StorageArea } from '../../shell/host';
import type { CalendarLoader } from './calendar-load';

/** What the macro analyses read of the other features. */
export interface MacroSourceNeeds {
  storage: StorageArea;
  calendar: CalendarLoader & { getEvents(): readonly MacroRelease[] };
  fx: Pick<FxMacroSource, 'read' | 'readSchedule' | 'restore'>;
  alphaKey(): Promise<string | undefined> | undefined;
}

/** Opens everything that tells of the economy, with what stands on the device. */
export async function openMacroSources({ storage, calendar, fx, alphaKey }: MacroSourceNeeds) {
  const alpha = createAlphaMacroSource(storage, alphaKey);
  const fred = createPublicMacroSource(storage);
  await Promise.allSettled([alpha.restore(), fred.restore(), fx.restore()]);
  return { calendar, fx, alpha, fred, series: () => [...alpha.read(), ...fred.read()] };
}

/** The sources that the Macro and the Global tab share. */
export type MacroSources = Awaited<ReturnType<typeof openMacroSources>>;
