import type { Bar } from '../../market-time/types';
import type { ArchiveClient } from '../../recognition/archive/client';
import { audioNumber } from '../formats';
import type { PositionSizing } from '../grades/types';
import {
  archivePositionVaR,
  historicalPositionVaR,
  type PositionVarRequest,
  positionVarContractKey,
} from './position-var';
import { assessPositionSizing } from './report';
import { positionSizingSettings } from './settings';
import type { JournalSizingInput, SizingInput, SizingRow, VarResult } from './types';

/** The usual simulated account of a prop firm, in US dollars. */
const simulatedEquity = 50_000;
const simulatedDrawdown = 2000;

/** Whether enough is known of an account to size it, if only that it has nothing left. */
function isKnown(row: SizingRow): boolean {
  const { simulated, equity, cushion, propFirm, availableMargin, baseBudget, existingReserve } = row;
  const margin = propFirm ? undefined : availableMargin;
  const isEmpty = [equity, cushion, margin].some(amount => amount !== undefined && amount <= 0);
  return simulated || isEmpty || (baseBudget !== undefined && existingReserve !== undefined);
}

/** Sizes a trade in the trader's accounts; where none is known, in a simulated one of a prop firm. */
export function assessJournalPositionSizing(input: SizingInput): PositionSizing {
  const real = input.accounts?.length ? assessPositionSizing(input) : undefined;
  if (real?.accounts.some(isKnown)) return real;
  const settings = real?.policy ?? positionSizingSettings(input.policy);
  const { accountSize: equity = simulatedEquity, manualAvailableDrawdown: cushion = simulatedDrawdown } =
    settings;
  const account = {
    key: 'journal-prop-simulation',
    label: `Simulation prop firm · ${audioNumber(equity)} USD · drawdown ${audioNumber(cushion)} USD`,
    propFirm: true,
    equity,
    cushion,
    existingQuantity: 0,
  };
  const simulated = assessPositionSizing({ ...input, accounts: [], simulation: { account } });
  return { ...simulated, accounts: real?.accounts ?? [], simulationFallback: true };
}

interface KnownLosses {
  count: number;
  results: Map<string, VarResult>;
}

const knownLosses = new WeakMap<readonly Bar[], KnownLosses>();

/** Reads the losses in closed bars again only when another bar has closed: they are shares of the price. */
export function lossesInBars(
  bars: readonly Bar[],
  request: PositionVarRequest & { frameMs: number },
): VarResult {
  const { confidence, horizonMs, side, price, asOf, contract } = request;
  const count = bars.length;
  let known = knownLosses.get(bars);
  if (known?.count !== count) knownLosses.set(bars, (known = { count, results: new Map() }));
  const key = `${confidence} ${horizonMs} ${side} ${positionVarContractKey(contract)}`;
  let result = known.results.get(key);
  if (!result) known.results.set(key, (result = historicalPositionVaR(bars, request)));
  if (!result.available) return result;
  const lossPoints = (result.lossPoints! * price) / result.price!;
  return { ...result, price, asOf, lossPoints, lossPerContract: lossPoints * result.dollarsPerPoint! };
}

/** What a position like the idea lost in the past: from the archive, else from the bars of the pass. */
function pastLosses(
  { idea, contract, policy, varBars, varFrameMs }: JournalSizingInput,
  archive: Pick<ArchiveClient, 'historicalVarSummary'> | undefined,
  asOf: number,
): VarResult | undefined {
  if (!idea) return undefined;
  const { side, entry: price, durationMs: horizonMs } = idea;
  const { varConfidence: confidence } = positionSizingSettings(policy);
  const request = { confidence, horizonMs, asOf, side, price, contract };
  const answer = archive?.historicalVarSummary(contract?.name, horizonMs, asOf);
  return answer
    ? archivePositionVaR(answer, request)
    : lossesInBars(varBars, { ...request, frameMs: varFrameMs });
}

/** The sizing report of a trade idea with its value at risk. It answers at once: the archive may know more later. */
export function readJournalSizing(
  input: JournalSizingInput,
  archive?: Pick<ArchiveClient, 'historicalVarSummary'>,
): PositionSizing {
  const varRisk = input.asOf === undefined ? undefined : pastLosses(input, archive, input.asOf);
  return assessJournalPositionSizing({ ...input, varRisk });
}
