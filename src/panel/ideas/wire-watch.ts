import { marketNow } from '../../feeds/market-clock';
import { setupChartArguments } from '../../ideas/voice/chart-arguments';
import { createTradeIdeaWatch } from '../../ideas/watch/scan';
import { setupTradeIdeaWatch } from '../../ideas/watch/trade-idea-watch';
import { watchSizing } from '../../ideas/watch/watch-sizing';
import { historicalCriteria } from '../../recognition/archive/pot-query';
import { replayQuoteTime } from '../../replay/data/jumps';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';
import type { Ideas } from './ideas';

/** Connects the trend watch and the arguments of the dialog's idea with the journal and the chart. */
export function wireWatch(panel: Panel, { accounts, dialog, review, sender, sizing, voice }: Ideas): void {
  const scan = createTradeIdeaWatch({
    historicalPot: (idea, options) => panel.nqArchive?.historicalPot(idea, options) ?? {},
    refresh: panel.scheduleRender,
  });
  const update = setupTradeIdeaWatch(panel.local, {
    ...voice,
    sender,
    snapshot: review.latest,
    now: ({ state }) => state.replayTime ?? marketNow(state),
    scan(input, scope) {
      const replay = input.replay ? panel.replay?.state() : undefined;
      const { time: quoted, now } = input;
      const time = replay && quoted ? replayQuoteTime(replay.replayData, quoted, now) : quoted;
      return scan(
        { ...input, time },
        scope,
        watchSizing(input, sizing.policy(), () => sender.account().accounts),
      );
    },
    policy: () => dialog.probabilityPolicy(),
    frames: () => dialog.frames(),
    margin: (...question) => accounts.margin(...question),
    historicalCriteria,
    reserveTicks: () => sizing.policy().slippageTicks,
  });
  review.onSnapshot('trend watch', update);
  dialog.onChange(change => {
    if (change === 'units' || change === 'policy' || change === 'sizing') update();
  });
  setupChartArguments(dialog, voice.narrator, cue =>
    panel.chartFocus?.offer('trade', cue, cue !== undefined),
  );
  // On the phone the tools of the chart are folded away: these stay under the candles.
  if (panel.mode.android)
    $('live-chart')!.parentElement!.after($('trade-idea-chart-navigation')!, $('chart-trade-idea-details')!);
}
