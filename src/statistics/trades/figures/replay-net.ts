/** A replay trade's result after its costs. Costs are dollars: a result in points stays as it is. */
export function replayNet(
  { gross, quantity, usd }: { gross: number; quantity: number; usd: boolean },
  { commission, fee }: { commission: number; fee: number },
): number {
  return usd ? gross - quantity * (commission + fee) : gross;
}
