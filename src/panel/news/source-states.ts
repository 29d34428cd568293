/*
 * Asks each owning feature afresh on every call and stores nothing, so a feature that the window
 * lacks leaves its entry undefined and newer states need another call.
 */
import type { SourceStates } from '../../news/hub/source-statuses';
import type { Panel } from '../panel';

/** How the sources that other features keep stand now. */
export function readSourceStates({
  newsSubscriptions,
  fxMacroConnection,
  eodhdNews,
  finviz,
}: Panel): SourceStates {
  return {
    benzingaDirect: newsSubscriptions?.benzingaDirect.state(),
    benzingaIbkr: newsSubscriptions?.paid.state('benzinga'),
    dowJones: newsSubscriptions?.paid.state('dowjones'),
    fxMacro: fxMacroConnection?.status(),
    eodhd: eodhdNews?.state(),
    finviz: finviz?.newsStatus(),
  };
}
