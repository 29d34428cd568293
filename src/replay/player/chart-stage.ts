import type { ChartNavigation } from '../../chart/history/navigation';
import { showActiveContract } from '../../feeds/contracts/active-contract';
import type { Contract } from '../../feeds/types';
import { setPricePrecision } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { replaySecondKeys } from '../data/frames';
import type { ReplayState } from '../types';
import { isMinuteReplay } from './candles';
import { syncReplayFrames } from './unit-lists';

/** What the replay borrows of the chart. */
export interface StageContext {
  navigation: ChartNavigation;
  /** Chooses the unit as the trader would: the journal and the overlays follow. */
  setChartUnit(key: string): void;
  liveContract(): Contract | undefined;
  /** Without an id the picker shows the live choice. */
  renderContractPicker(id?: string): void;
}

/** The chart as the trader left it on the live market. */
interface LiveChartOptions {
  frame: string;
  count: string;
  end?: number;
  targetsVisible: boolean;
  technicalRows: Node[];
  technicalStatus: string;
}

/** Turns the chart's controls over to a replay, and gives them back as they were. */
export function createChartStage(context: StageContext) {
  const unit = $<HTMLSelectElement>('chart-frame')!;
  const count = $<HTMLSelectElement>('chart-bar-count')!;
  const targets = $<HTMLInputElement>('chart-targets')!;
  const log = () => $('technical-log')!;
  const logStatus = () => $('technical-log-status')!;
  let liveChartOptions: LiveChartOptions | undefined;

  return {
    /** `state` is on screen already. A run that goes on keeps its number of candles. */
    show(state: ReplayState, key: string, goesOn: boolean): void {
      const { contract, replayData: data } = state;
      liveChartOptions ??= {
        frame: unit.value,
        count: count.value,
        end: context.navigation.chartEndTime,
        targetsVisible: targets.checked,
        technicalRows: [...log().childNodes],
        technicalStatus: logStatus().textContent,
      };
      const hasSeconds = !isMinuteReplay(data);
      syncReplayFrames(hasSeconds ? 'seconds' : 'minutes');
      log().replaceChildren();
      logStatus().textContent = 'Journal technique du replay';
      context.renderContractPicker(contract.microRoot ? contract.symbolId : contract.id);
      showActiveContract(contract, true);
      setPricePrecision(contract.tickSize);
      $('chart-title')!.textContent = 'Graphique · Replay';
      $('replay-live')!.textContent = context.liveContract() ? 'Retour au direct' : 'Quitter le replay';
      targets.checked = state.targetsVisible;
      if (!goesOn && [...count.options].some(({ value }) => Number(value) === data.count))
        count.value = String(data.count);
      const shown = key === 'tick' || (!hasSeconds && replaySecondKeys.has(key)) ? '1m' : key;
      if (unit.value !== shown) context.setChartUnit(shown);
      context.navigation.toLive();
    },
    /** The live market is on screen again. */
    giveBack(): void {
      if (!liveChartOptions) return;
      const { frame, end, targetsVisible, technicalRows, technicalStatus } = liveChartOptions;
      count.value = liveChartOptions.count;
      liveChartOptions = undefined;
      const shown = unit.value;
      syncReplayFrames('live');
      if (shown !== frame) context.setChartUnit(frame);
      const contract = context.liveContract();
      context.renderContractPicker();
      showActiveContract(contract);
      if (contract) setPricePrecision(contract.tickSize);
      targets.checked = targetsVisible;
      if (end === undefined) context.navigation.toLive();
      else context.navigation.toBar(end);
      log().replaceChildren(...technicalRows);
      logStatus().textContent = technicalStatus;
    },
  };
}
