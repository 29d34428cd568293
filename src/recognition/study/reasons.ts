/*
 * Turns each detected event of the study into a reason for the journal: a line of text, a summary
 * of its past cases and a price line to draw. Undefined evidence gives an empty list.
 */
import type { ReasonArgument } from '../../journal/reasons/types';
import { whole } from '../../shell/formats';
import type { NqStudyEvidence } from './types';
import { studyNumber, studyPercent } from './words';

const unit = 'Étude NQ';

/** The study's events as reasons of the journal. */
export function nqStudyReasonParts(evidence: NqStudyEvidence | undefined): ReasonArgument[] {
  return (evidence?.patterns ?? []).map(reading => {
    const { setup, title, level, triggerTime: time, raw, forward } = reading;
    // A Fibonacci event goes on the one-minute frame, the two other setups on five minutes.
    const frame = setup === 'Fibonacci' ? '1m' : '5m';
    const text = `${title} · ${reading.stateLabel} · ${studyNumber(level)}`;
    const summary = [`${reading.session.label} · heure de New York`];
    // The rate goes to the formatter as a fraction: 30 events in 40 cases are 0.75, shown as 75
    // per cent.
    if (raw) summary.push(`${raw.metric} ${studyPercent(raw.event / raw.n)} sur ${whole(raw.n)} cas`);
    if (forward) {
      const { horizon, tp, valid } = forward;
      summary.push(
        `${horizon} min après confirmation · TP avant SL ${studyPercent(tp / valid)} · ${whole(valid)} cas · brut`,
      );
    }
    const lines = [{ label: title, price: level, time }];
    return {
      key: `nq-study:${setup}:${reading.variant}:${reading.state}`,
      time,
      frame,
      unit,
      direction: reading.direction,
      text,
      visual: { frame, unit, title: text, summary, lines, candle: reading.triggerCandle },
    };
  });
}
