/*
 * Turns the statistics of a pass into the short French lines of the outlook: the run of candles,
 * the last change of bias, the chance of a reversal, the entry signal and the state of the
 * archive. Two steps share the state kept in createSignalLines: follow compares the plan's bias
 * with the one before and stores the sentence about a change, and draw paints that sentence with
 * lines computed afresh from the pass. A change therefore shows in the same pass only if follow
 * runs before draw.
 */
import { moment, number } from '../../shell/formats';
import type { Lookup } from '../../shell/lookup';
import { paintAttribute } from '../../shell/paint';
import { ratioFormat, signed } from '../formats';
import type { JournalLine } from '../journal-line';
import { paintLine } from '../journal-line';
import type { JournalPass } from '../pass/record';
import { frameName } from '../units';
import type { PassStudy } from './types';

const clock = moment({ hour: '2-digit', minute: '2-digit', second: '2-digit' });
/**
 * Stands in for a missing streak; its count of 0 makes streakLine fall back to the closed run.
 */
const noRun = { direction: 0, count: 0 };

/** "3 bougies haussières de suite". */
function runText({ direction, count }: { direction: number; count: number }, isClosed: boolean): string {
  // The noun and both adjectives agree with the count: "1 bougie haussière de suite clôturée", but
  // "3 bougies haussières de suite clôturées". A direction of 0 would read as falling, so callers
  // check first that there is a run.
  const plural = count > 1 ? 's' : '';
  const side = direction > 0 ? 'haussière' : 'baissière';
  return `${count} bougie${plural} ${side}${plural} de suite${isClosed ? ` clôturée${plural}` : ''}`;
}

/** How many candles of one colour follow each other, and whether they ran too far; empty for none. */
export function streakLine(study: PassStudy): JournalLine {
  const { key, streak = noRun, exhaustion, formingSide, currentExtreme } = study;
  // The side of the forming candle has three states: undefined means that there is no such candle,
  // 0 that it is neutral, and any other value that it has a colour. Testing it for truth alone
  // would lose the neutral one.
  const isForming = formingSide !== undefined;
  const series = streak.count ? runText(streak, false) : exhaustion.count ? runText(exhaustion, true) : '';
  if (!series) return { text: '' };
  const details = [frameName(key), series];
  if (isForming) details.push(formingSide ? 'dont la bougie en cours' : 'bougie en cours neutre');
  // A forming candle of the other colour starts a new run and would hide the closed one. After
  // four rising candles, a falling one gives "1 bougie baissière de suite · dont la bougie en
  // cours · 4 bougies haussières de suite clôturées".
  if (formingSide && exhaustion.count && exhaustion.direction !== streak.direction)
    details.push(runText(exhaustion, true));
  if (currentExtreme) {
    // The side and the figures come from the exhaustion and not from the streak, which may point
    // the other way.
    const { direction, emaDistance, smaDistance, rsi } = exhaustion;
    details.push(
      `${direction > 0 ? 'Surachat' : 'Survente'} extrême`,
      `EMA 9 ${signed(emaDistance)} pts`,
      `SMA 10 ${signed(smaDistance)} pts`,
      'hors Bollinger',
      `RSI ${ratioFormat(rsi)}`,
    );
  }
  return {
    text: details.join(' · '),
    title: isForming
      ? 'La série affichée inclut la bougie en cours. Le risque d’épuisement repose sur les bougies clôturées.'
      : 'Bougies clôturées consécutives de la même couleur que sur le graphique.',
  };
}

/** The BUY or the SELL of the pass: a named setup, else the one of the statistics. */
function entrySignalLine({ study, trade }: JournalPass): JournalLine {
  // Once there is a trade call, the study's own signal no longer counts, even if the call has
  // none. The study is still needed, because its key names the unit.
  const signal = trade ? (trade.namedSignal ?? trade.signal) : study?.signal;
  if (!study || !signal) return { text: '' };
  const unit = frameName(study.key);
  const side = signal.side === 'buy' ? 'BUY' : 'SELL';
  // Only a named setup carries a setupLabel, which also tells the compiler that it has a level.
  // Missing statistics are filtered out below, so they leave no stray separator.
  const parts =
    'setupLabel' in signal
      ? [
          signal.setupLabel,
          unit,
          `Niveau ${number(signal.level)}`,
          signal.statsDetails && `Statistiques du biais · ${signal.statsDetails}`,
        ]
      : [unit, signal.statsDetails];
  return {
    text: [side, ...parts].filter(Boolean).join(' · '),
    tone: signal.side === 'buy' ? 'bull-strong' : 'bear-strong',
  };
}

const biasWord = (direction: number) => (direction > 0 ? 'Haussier' : direction < 0 ? 'Baissier' : 'Neutre');

/** The lines that the statistics add to the outlook. */
export interface SignalLines {
  /** Sees every pass: a change of the bias is told also when nobody looked. */
  follow(pass: JournalPass): void;
  /**
   * Paints every line on each call, with empty text where there is nothing to say, so that no text
   * of an earlier pass remains.
   */
  draw(pass: JournalPass): void;
  /** What the bias was before no longer counts. */
  forget(): void;
}

/** The statistical lines; `historyStatus` tells what the archive behind them is doing. */
export function createSignalLines($: Lookup, historyStatus: (pass: JournalPass) => string): SignalLines {
  const streak = $('market-outlook-streak')!;
  let previous: number | undefined;
  let transition = '';
  return {
    follow({ market, bias }) {
      const { direction } = bias.plan;
      // A pass that isn't live or has no direction leaves the memory alone: rising, then unknown,
      // then falling is still told as "Haussier → Baissier". A direction of 0 is a bias of its own
      // and counts as a change.
      if (!market.live || direction === undefined) return;
      if (previous !== undefined && previous !== direction)
        transition = `Changement de biais · ${biasWord(previous)} → ${biasWord(direction)} · ${clock(market.now)} NY`;
      // Must come after the comparison, which needs the old value. The first direction seen is
      // only stored, and the sentence stays until the next change or until forget.
      previous = direction;
    },
    draw(pass) {
      const { study } = pass;
      paintLine(streak, study ? streakLine(study) : { text: '' });
      paintAttribute(streak, 'data-extreme', String(study?.currentExtreme ?? false));
      paintLine($('market-outlook-transition')!, { text: transition });
      paintLine($('market-outlook-reversal')!, { text: study?.reversal ?? '' });
      paintLine($('market-outlook-entry-signal')!, entrySignalLine(pass));
      paintLine($('market-history-status')!, { text: historyStatus(pass) });
    },
    forget() {
      previous = undefined;
      transition = '';
    },
  };
}
