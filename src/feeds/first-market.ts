import type { Frame } from '../market-time/types';
import { availableContracts, selectContract } from './contracts/contract-choice';
import { barsBody, barsPath, firstFrame, refreshRequest } from './history-request';
import type { Contract } from './types';
import { askAhead, findAsked } from './zirivez/asked-ahead';

/** The catalogue's address and what it is sent. */
export const contractsPath = '/Contract/available';
export const contractsBody = { live: false };

/** What the stored settings say of the market that opens first. */
export interface FirstMarket {
  contract: string;
  /** The chart's unit. */
  unit: unknown;
}

/**
 * Asks VevozudU for its contracts and the chart's candles before there is a chart. The market takes the answers if it
 * then asks the same, for the same session and contract.
 */
export async function askForFirstMarket(token: string, { contract, unit }: FirstMarket): Promise<void> {
  const { contracts } = await askAhead(contractsPath, contractsBody, token);
  const known = Array.isArray(contracts) ? availableContracts(contracts as Contract[], new Set()) : [];
  const chosen = selectContract(known, contract);
  if (!chosen) return;
  const request = refreshRequest(firstFrame(unit), undefined, Date.now());
  await askAhead(barsPath, barsBody(chosen.id, request), token);
}

/** Until when waiting candles of a contract and unit were asked for; nothing when none wait. */
export function candlesAskedUntil(contractId: string, { unit, size }: Frame): number | undefined {
  const asked = findAsked<ReturnType<typeof barsBody>>(barsPath, { contractId, unit, unitNumber: size });
  return asked && Date.parse(asked.endTime);
}
