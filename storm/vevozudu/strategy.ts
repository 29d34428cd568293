import { createFlatEntries } from '../../src/ideas/accounts/flat-entry';
import type { IdeaSource } from '../../src/ideas/accounts/source';
import { type ZirivezSourceNeeds, zirivezSource } from '../../src/ideas/accounts/zirivez-source';
import type { StorageArea } from '../../src/shell/host';
import type { ZirivezController } from '../../src/trading/zirivez/controller';
import type { Refusal, ZirivezEntryDraft } from '../../src/trading/zirivez/types';

/** What the ideas of a window work with. */
interface IdeaNeeds {
  /** The chart's account, while there is a session. */
  account: ZirivezSourceNeeds['chartAccount'];
  chart(): ZirivezController;
  profile: ZirivezSourceNeeds['profile'];
  storage: StorageArea;
  say(text: string): void;
}

/** Marks the requests of a draft, so that the broker's log shows whose they are. */
function marked<Draft extends ZirivezEntryDraft | Refusal>(draft: Draft): Draft {
  if (draft.error === undefined) for (const body of draft.payloads) Object.assign(body, { automatic: true });
  return draft;
}

/** The chart's account behind the ideas. */
export function ideaSource({ account, chart, profile, storage, say }: IdeaNeeds): IdeaSource {
  const needs: Partial<ZirivezSourceNeeds> = {
    chart,
    chartAccount: account,
    show: ({ text }) => say(text),
    prepare: order => marked(chart().prepare(order)),
    profile,
    limits: () => undefined,
    limitsHint: () => '',
    followsPlatform: () => false,
    // An idea's entry is prepared by the chart's controller itself.
    reviewed(draft, send) {
      marked(draft);
      return send();
    },
    entries: createFlatEntries(storage),
  };
  return zirivezSource(needs as ZirivezSourceNeeds);
}
