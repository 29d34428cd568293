import type { TradeIdea } from '../../journal/trade/types';
import type { IdeaAccounts, MarginAnswer, Still, TradeIdeaScope } from '../accounts/types';

/** A question to the broker about margin, and its answer once it is there. */
export interface MarginReading extends MarginAnswer {
  pending: boolean;
}

/** One question at a time. It is known by a list of values, which are compared one by one. */
export interface MarginPreview {
  /** Nothing unless this is what was asked last. */
  read(id: readonly unknown[]): MarginReading | undefined;
  /** Takes the place of the last question. */
  start(
    id: readonly unknown[],
    scope: TradeIdeaScope,
    idea: Pick<TradeIdea, 'side' | 'entry'>,
    quantity: number,
    wanted: Still,
  ): void;
  drop(): void;
}

/** Previews the initial margin of ideas; `changed` hears of the answer to the last question only. */
export function createMarginPreview(margin: IdeaAccounts['margin'], changed: () => void): MarginPreview {
  let last: { id: readonly unknown[]; reading: MarginReading } | undefined;
  return {
    read: id => (last?.id.every((value, place) => value === id[place]) ? last.reading : undefined),
    start(id, scope, idea, quantity, wanted) {
      const question: typeof last = { id, reading: { pending: true } };
      last = question;
      const ask = async () => margin(scope, idea, quantity, () => last === question && wanted());
      void ask()
        .catch(() => ({ error: 'Aperçu de marge IBKR indisponible.' }))
        .then(answer => {
          question.reading = { ...answer, pending: false };
          if (last === question) changed();
        });
    },
    drop: () => void (last = undefined),
  };
}
