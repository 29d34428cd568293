/*
 * Reads the NQ study for a market and lets it act on the journal's plan, its reasons and two
 * panels. One reader serves the pass preparation, the bias step and the reasons. The bias step
 * stores the study in the plan, and both panels take it from there, so what they show is the study
 * that the plan was adjusted with.
 */
import { biasOrder } from '../../journal/pass/bias-chain';
import type { PassMarket } from '../../journal/pass/record';
import { areSame } from '../../recognition/closed-minutes';
import { applyNqStudyBias } from '../../recognition/study/bias';
import { renderNqStudy } from '../../recognition/study/panel';
import { createNqStudyReader, studyAtHorizon } from '../../recognition/study/reader';
import { nqStudyReasonParts } from '../../recognition/study/reasons';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

/** How old the journal's reading may be for the live chart. */
const readingLife = 15_000;

/** Connects the NQ study with the journal's bias and reasons, and with its two panels. */
export function wireNqStudy(panel: Panel): void {
  const { journal, chart } = panel;
  if (!journal || !chart) return;
  const reader = createNqStudyReader();
  const read = ({ state, sources, now, choices }: PassMarket) =>
    reader(state, sources.minutes, now, choices.tradeMinutes);

  panel.pass?.prepare('NQ study', reading => read(journal.marketOf(reading)));
  journal.adjust(biasOrder.study, 'NQ study', (plan, { market, forIdea }) => {
    // A plan made for an idea skips the study, and so does a market without one; both get their
    // plan back unchanged.
    const nqStudy = forIdea ? undefined : read(market);
    if (!nqStudy) return plan;
    // A quote may be present on a market that isn't marked as quoted; its price is then left out.
    const price = market.quoted ? market.quote?.price : undefined;
    return applyNqStudyBias(
      { ...plan, nqStudy },
      nqStudy,
      market.choices.tradeMinutes,
      price,
      market.tickSize,
    );
  });
  panel.journalReaders.studyReasons = market => nqStudyReasonParts(read(market));
  journal.view(
    'NQ study',
    ({ bias, market }) =>
      renderNqStudy($('market-nq-study')!, bias.plan.nqStudy, {
        horizon: market.choices.tradeMinutes,
        replay: market.replay,
      }),
    () => panel.journalOpen?.() ?? true,
  );

  let shown: unknown[] = [];
  chart.layer({
    id: 'NQ study',
    order: 90,
    plan: () => undefined,
    // Without a layout, or with an end time set, `pass` stays undefined and the panel is rendered
    // without a study.
    after(layout, { market, now, endTime, replay }) {
      // A playing replay runs ahead of the journal's passes: the panel would blink.
      const pass =
        layout && endTime === undefined
          ? journal.latest(market, now, replay ? Infinity : readingLife)
          : undefined;
      const evidence = pass?.bias.plan.nqStudy;
      const horizon = panel.forecastMinutes?.() ?? 15;
      // The layer ends far more often than the study changes, so equal inputs skip the rendering.
      // The horizon is compared too: going from 15 to 30 minutes needs a new picture of the same
      // study.
      if (areSame(shown, [evidence, horizon])) return;
      shown = [evidence, horizon];
      // Uses the moment of the journal's pass, not the chart's `now`, which can be later than the
      // study.
      renderNqStudy($('chart-nq-study')!, evidence && studyAtHorizon(evidence, pass.market.now, horizon), {
        horizon,
        replay,
      });
    },
  });
}
