import { missing, number } from '../../shell/formats';
import { priceLinesCue } from '../analysis/visual-cues';
import { ratioFormat } from '../formats';
import type { JournalPass } from '../pass/record';
import { journalManualTarget, journalTargetConflict } from '../trade/targets/targets';
import type { ChartChoice, PlanLevel } from '../types';
import { horizonLabels, supplementalNames } from '../units';
import { joined } from './bias-lines';

/** The indicative stop or target of the horizon. */
export interface LevelLine {
  choice: ChartChoice;
  title: string;
}

/** The indicative levels of the horizon. */
export interface LevelLines {
  stop: LevelLine;
  target: LevelLine;
}

/** The target that the trader chose for the side of the bias, with the levels that go with it once there is an entry. */
function ownTarget({ trade, market, bias }: JournalPass) {
  const levels = trade?.levels;
  const target = journalManualTarget(trade?.targets, levels?.side ?? bias.plan.direction);
  return target && { levels: market.live && levels?.ready ? levels : undefined };
}

function levelsOf(pass: JournalPass): { stop?: PlanLevel; target?: PlanLevel } | undefined {
  const own = ownTarget(pass);
  const { general, plan } = pass.bias;
  if (!own) return general ? undefined : { stop: plan.sl, target: plan.tp };
  if (!own.levels) return {};
  return {
    stop: { price: own.levels.stop, label: 'SL protégé · mèches et Reward/Risk' },
    target: { price: own.levels.target, label: 'TP personnalisé' },
  };
}

/** The indicative stop and target, each with its line on the chart. The general horizon has only those of the trader. */
export function levelLines(pass: JournalPass): LevelLines | undefined {
  const levels = levelsOf(pass);
  if (!levels) return undefined;
  const line = (key: string, level: PlanLevel | undefined, absent: string): LevelLine => {
    if (!level) return { choice: { key, text: missing }, title: absent };
    const price = number(level.price);
    const visual = priceLinesCue(pass.bias.main, `${key} · ${price}`, level.price);
    return { choice: { key, text: price, visual }, title: level.label };
  };
  return {
    stop: line('SL indicatif', levels.stop, 'Aucun niveau de stop indicatif'),
    target: line('TP indicatif', levels.target, 'Aucun objectif indicatif'),
  };
}

/** What the levels are made of, where that isn't a level of the market. */
function projectionText(pass: JournalPass): string {
  const { trade, bias, market } = pass;
  const { general, plan } = bias;
  const basis = trade?.levels?.ready ? trade.levels.basis : undefined;
  const own = ownTarget(pass);
  // Only the trader's own levels are those beside this text; without them the ratio is that of the scenario's.
  const reached = `${own?.levels ? 'R/R' : 'R/R du scénario'} ${ratioFormat(basis?.actualRewardRisk)}:1`;
  const notice =
    basis?.rewardRiskMet === false ? `${reached} · visé ${ratioFormat(trade?.rewardRisk)}:1` : undefined;
  if (own?.levels) return `TP personnalisé · ${notice ?? reached}`;
  if (own)
    return (
      (market.live && journalTargetConflict(trade?.levels)) ||
      'TP personnalisé en attente d’une entrée valide.'
    );
  if (general) return notice ?? '';
  return joined([plan.sl?.projected && 'SL projeté', plan.tp?.projected && 'TP projeté', notice]);
}

/** What the bias of the horizon rests on. */
export function contextText(pass: JournalPass): string {
  const { general, plan, main } = pass.bias;
  const projection = projectionText(pass);
  if (general) return joined([plan.reason, projection]);
  const { horizon } = pass.market.choices;
  return joined([
    `Horizon ${supplementalNames[horizon] ?? horizonLabels[horizon] ?? horizonLabels['15m']}`,
    plan.context,
    main?.partial && 'Bougie partielle',
    projection,
  ]);
}
