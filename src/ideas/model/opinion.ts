/*
 * Turns a plan, the past cases and the nearby levels into French verdicts with a title, a text and
 * a tone. `opinion` goes through its conditions in order and returns at the first that applies, so
 * the favourable verdict is reached only when none of them does. The reversal and regime functions
 * give separate cautions, or undefined where they have none. Sides and directions are 1 and -1
 * throughout, so `-side` is the opposite one and a product with `side` serves long and short
 * alike.
 */
import { entryShare } from '../../journal/formats';
import type { IdeaLevel, TradeBiasPlan } from '../../journal/review/types';
import { probabilitySummary } from '../../journal/sizing/trade-probability';
import type { ProbabilityAssessment } from '../../journal/sizing/types';
import { minimumPotCases } from '../../journal/statistics/comparable-windows';
import type { OutcomeSample } from '../../journal/statistics/types';
import { journalEntryGuard } from '../../journal/trade/entry/entry-guards';
import type { EntryGuardResult, TradeIdea } from '../../journal/trade/types';
import { number } from '../../shell/formats';
import type { TradeOpinion } from './types';

const warn = (title: string, text: string): TradeOpinion => ({ title, text, tone: 'warn' });
const against = (title: string, text: string): TradeOpinion => ({ title, text, tone: 'negative' });

/** Whether the journal lets the side in, both at the present price and at the idea's entry. */
export function ideaEntryRestriction(
  { side, entry }: Pick<TradeIdea, 'side' | 'entry'>,
  plan: TradeBiasPlan | undefined,
  asOf?: number,
): EntryGuardResult {
  // Without a plan there is no guard to consult, so the entry is let in.
  if (!plan) return { allowed: true };
  // A given time of 0 is kept, since only a missing one falls back to the plan's.
  const time = asOf ?? plan.entryAsOf;
  // The present price comes first: its refusal is returned as it is, and the idea's own entry is
  // checked only after it passes.
  const atPresent = journalEntryGuard(plan.entry, side, plan.entryReference, time);
  return atPresent.allowed ? journalEntryGuard(plan.entry, side, entry, time) : atPresent;
}

/** The account's technical rule where it refuses the idea's side. */
export function technicalBlock({ side }: Pick<TradeIdea, 'side'>, plan: TradeBiasPlan | undefined) {
  const verdict = plan?.technicalRisk?.[side];
  // Only an explicit false blocks. A plan without a technical verdict for this side lets the idea
  // through.
  return verdict?.allowed === false ? verdict : undefined;
}

function belowThreshold({ tested, required, policy }: ProbabilityAssessment): string {
  // Without a finite tested value there is nothing to compare, so the title gives no percentages.
  // Otherwise 0.3 against 0.35 reads as 30 and 35 percent.
  if (!Number.isFinite(tested)) return 'Probabilité non disponible';
  const measure = policy.strict ? 'Borne statistique' : 'Fréquence historique';
  return `${measure} ${entryShare(tested)} · seuil ${entryShare(required)}`;
}

/** What the journal and the past cases make of an idea. */
export function opinion(
  idea: TradeIdea,
  plan: TradeBiasPlan,
  { entered }: Pick<OutcomeSample, 'entered'>,
  qualification: ProbabilityAssessment,
  obstacle: IdeaLevel | undefined,
): TradeOpinion {
  const { side } = idea;
  const restriction = ideaEntryRestriction(idea, plan);
  // Refusals precede the sample check, so a blocked idea stays blocked however few or many cases
  // there are.
  if (!restriction.allowed) return against('Entrée bloquée par le Journal', restriction.reason);
  const block = technicalBlock(idea, plan);
  if (block) return against('Entrée filtrée par le risque', block.reason ?? '');
  // A direction of 0 is not opposed to either side and passes here; it becomes a caution further
  // down, once there are enough cases.
  if (plan.direction === -side)
    return against('À éviter selon le Journal', 'Le sens de l’idée va à l’encontre du biais actuel.');
  // The empty tone marks a lack of knowledge, not a judgement. This return also keeps the
  // probability verdicts below from resting on too few entries.
  if (entered < minimumPotCases)
    return {
      title: `Historique insuffisant · ${entered}/${minimumPotCases} cas`,
      text: `Il faut ${minimumPotCases} entrées comparables; ${entered} ${entered < 2 ? 'est disponible' : 'sont disponibles'} pour cette idée.`,
      tone: '',
    };
  if (plan.extreme) return warn('Prudence', 'Le Journal signale un risque de retournement.');
  if (plan.direction !== side)
    return warn('Prudence', 'Le Journal ne confirme pas de tendance dans le sens de l’idée.');
  if (plan.marketConfirmation?.direction === -side)
    return warn(
      'Prudence · divergence intermarchés',
      'Les contrats comparés ou les principales pondérations du Nasdaq-100 s’opposent à cette idée.',
    );
  // Built once here because each remaining outcome shows it, alone or after a sentence of its own.
  const summary = probabilitySummary(qualification);
  if (!qualification.allowed) return warn(belowThreshold(qualification), summary);
  if (qualification.exploratory) return warn('Idée exploratoire · avantage non établi', summary);
  // An obstacle is named only for an idea that already passed the probability checks; otherwise
  // their warning takes precedence.
  if (obstacle)
    return warn('Prudence', `${obstacle.label} à ${number(obstacle.price)} avant le TP. ${summary}`);
  return {
    title: 'Idée favorable selon le modèle',
    text: `Le Journal confirme le sens de l’idée. ${summary}`,
    tone: 'positive',
  };
}

/** What a recent reversal means for an idea, where it calls for caution. */
export function reversalOpinion(
  { side }: TradeIdea,
  plan: TradeBiasPlan | undefined,
): TradeOpinion | undefined {
  if (!plan?.recent) return undefined;
  const { reversal, active, label, kind, direction } = plan.recent;
  // The order matters: a reversal towards the idea that is still forming returns here, so the next
  // check sees only an active one.
  if (reversal === side && !active)
    return warn(
      'Retournement possible',
      `Sur ${label}, le mouvement appuie l’idée. La bougie est en formation.`,
    );
  // Here `direction` is read from the plan, whereas the destructured one belongs to the recent
  // move. An active reversal that the plan already agrees with gives no caution from this check.
  if (reversal === side && plan.direction !== side)
    return warn(
      'Retournement à surveiller',
      `Cassure confirmée sur ${label} dans le sens de l’idée. Le consensus reste partagé ou opposé.`,
    );
  if (reversal === -side && active)
    return warn(
      'Retournement opposé à l’idée',
      `Cassure confirmée sur ${label} dans le sens inverse de l’idée.`,
    );
  // An opposite reversal that is not yet active passes the check above and gives a caution only if
  // this one applies.
  if (kind === 'exhausted' && direction === -side)
    return warn(
      'Épuisement de la tendance opposée',
      `Sur ${label}, la tendance montre des signes d’épuisement. Une cassure reste à confirmer.`,
    );
  return undefined;
}

/** What a break of regime means for an idea, where it calls for caution. */
export function regimeTradeOpinion(
  { side }: TradeIdea,
  plan: TradeBiasPlan | undefined,
): TradeOpinion | undefined {
  if (!plan?.regimeShift) return undefined;
  const { phase, active, direction, entryExtended } = plan.regimeShift;
  // Also replaces an empty message, so the texts below never start with a bare separator.
  const message = plan.regimeMessage || 'Rupture prix-volume locale';
  // The phase is judged before the conflict and the distance of the entry, so an unconfirmed or
  // invalidated break hides both of those cautions.
  if (phase === 'forming' || phase === 'testing')
    return warn(
      'Rupture à confirmer',
      `${message} · attendre une clôture ou un maintien du seuil, puis réévaluer l’entrée.`,
    );
  if (phase === 'invalidated')
    return warn(
      'Cassure invalidée',
      'Le prix a réintégré les anciennes bornes. Le nouveau régime n’est plus confirmé.',
    );
  if (plan.regimeConflict)
    return warn(
      'Divergence de régimes',
      `${message} · le mouvement local et le biais de fond restent opposés.`,
    );
  // Only a shift towards the idea's side matters here. Its direction is that of the regime shift,
  // not of the plan.
  if (active && direction === side && entryExtended)
    return warn(
      'Nouveau régime · entrée étendue',
      'Cassure prix-volume confirmée, mais le prix est déjà éloigné du seuil : attendre un repli ou retest.',
    );
  return undefined;
}

/** The levels from the nearest on, with the first tested one before the target and the first before the stop. */
export function bringLevelsToTrade(
  { side, entry, stop, target }: Pick<TradeIdea, 'side' | 'entry' | 'stop' | 'target'>,
  found: readonly IdeaLevel[],
): { obstacle?: IdeaLevel; protective?: IdeaLevel; levels: IdeaLevel[] } {
  // Sorting a copy leaves the caller's array untouched. The order by distance from the entry is
  // what lets `find` below return the nearest match.
  const levels = found.toSorted((a, b) => Math.abs(a.price - entry) - Math.abs(b.price - entry));
  // Both bounds are strict. For a long from 100 to 120, a level at 103 gives 3 and 17, both
  // positive; for a short from 100 to 80, a level at 97 gives the same two values.
  const between = (from: number, to: number, wanted: number) =>
    levels.find(
      ({ tested, direction, price }) =>
        tested && direction === wanted && (price - from) * side > 0 && (to - price) * side > 0,
    );
  // An obstacle pushes against the idea between entry and target; a protection pushes with it
  // between stop and entry.
  return { obstacle: between(entry, target, -side), protective: between(stop, entry, side), levels };
}
