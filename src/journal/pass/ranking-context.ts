import type { RankingContext } from '../arguments/types';
import type { JournalPass } from './record';

/** What the arguments of a pass are ranked by: the trader's weights and the units that made the bias. */
export function rankingContext({ market, bias }: JournalPass): RankingContext {
  const { recap, consensus } = bias.plan;
  const units = (bias.general ? recap : consensus?.units) ?? [];
  return {
    technical: market.settings.technical,
    frames: units
      .filter(({ direction }) => Number.isFinite(direction))
      .map(({ key, weight, row }) => ({ key, weight, row })),
    metrics: bias.main,
  };
}
