import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden } from '../../shell/paint';
import type { Broker } from './account-key';

/** What decides which account controls show. */
export interface AccountControlsState {
  replay: boolean;
  /** A session is open or a relay lists accounts. */
  connected: boolean;
  /** The broker of the chart's account. */
  broker?: Broker;
}

/** Shows the picker and the ticket buttons that apply, and has the dock keep that account's room. */
export function showAccountControls({ replay, connected, broker }: AccountControlsState): void {
  paintHidden($('zirivez-chart-account-field')!, replay || !connected);
  paintHidden($('open-selected-ibkr-ticket')!, replay || broker !== 'ibkr');
  paintHidden($('open-rithmic-order')!, replay || broker !== 'rithmic');
  paintAttribute($('dock-head')!, 'data-account', replay ? 'replay' : (broker ?? ''));
}
