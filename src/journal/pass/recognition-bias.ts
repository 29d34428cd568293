import { frameName } from '../units';
import type { JournalPass } from './record';

/** The journal's bias as the chart recognition weighs it. */
export interface RecognitionBias {
  asOf: number;
  direction: number;
  strength?: string;
  label?: string;
  horizonLabel: string;
  newsAdjusted: boolean;
}

/** The bias of a pass for the chart recognition; nothing without a fresh price and a direction. */
export function recognitionBias({ market, bias }: JournalPass): RecognitionBias | undefined {
  const { plan, mainKey } = bias;
  const { direction, strength, label, newsAdjusted = false } = plan;
  if (!market.live || !market.quote || direction === undefined) return undefined;
  const horizonLabel = mainKey === undefined ? 'Général' : frameName(mainKey);
  return { asOf: market.now, direction, strength, label, horizonLabel, newsAdjusted };
}
