/*
 * Collects what the session as a whole gives to say, then adds two statements drawn from history:
 * the outlook for the bias and the usual range of the current window. Parts of the session are
 * built directly as voice parts, while the historical ones pass through `unitSignal`, which names
 * the unit first and puts the row's key in the id. `past` is expected to come from
 * `archivedWindow`, since its text needs a history.
 */
import type { VoicePart } from '../../arguments/types';
import { audioNumber, journalPercent } from '../../formats';
import { sessionBiasChoices } from '../../session/session-choices';
import type { SessionWindowReading } from '../../session/types';
import { realtimeHistoricalOutlook } from './history';
import { type LiveMoment, pictureOf, unitSignal } from './moment';

/** The active session window that counts most among those that an archive knows. */
export function archivedWindow({ pass }: Pick<LiveMoment, 'pass'>): SessionWindowReading | undefined {
  // The plan's reading is preferred; the session's own is used only when the plan has none.
  const reading = pass.bias.plan.sessionBias ?? pass.session.bias;
  // Windows without a history are dropped before the largest `limit` is chosen. `toSorted` leaves
  // the reading's own rows in their order.
  return reading?.rows
    .filter(({ history }) => history)
    .toSorted((first, second) => second.limit - first.limit)[0];
}

function windowText({ label, open = 0, history }: SessionWindowReading): string {
  const { n, range, highTime, lowTime } = history!;
  // `range` is a percentage: 0.8 at an open of 20,000 gives 160 points. Without a positive open,
  // the points are left out.
  const points =
    open > 0 ? `, soit environ ${audioNumber((range * open) / 100)} points au prix de l’ouverture` : '';
  // Both times are needed, and this one window never gets them.
  const hours =
    label !== 'NY MOC' && highTime && lowTime
      ? ` Horaires les plus fréquents, plus haut ${highTime}, plus bas ${lowTime}, heure de New York.`
      : '';
  return `${label}. Sur ${n} séances NQ, amplitude médiane ${journalPercent(range / 100)}${points}.${hours}`;
}

/** What belongs to the session and not to a unit. */
function sessionParts({ pass }: LiveMoment): VoicePart[] {
  // The ids carry the state of each item, such as a gap's status or a test's time and text, so
  // that a change makes it news again.
  const { session, bias } = pass;
  const { cue, gap, gapCue } = session;
  const parts: VoicePart[] = [];
  if (cue?.context.isTrading)
    parts.push({
      id: `session:${cue.signature}`,
      text: cue.text,
      visual: cue.visual,
      audioSection: 'session',
      priority: 46,
    });
  if (gap && gapCue)
    parts.push({
      ...gapCue,
      id: [gapCue.key, gap.status, gap.inProgress].join(':'),
      text: gapCue.speech,
      priority: 88,
    });
  for (const choice of bias.plan.openingTests ?? []) {
    const { key, test, direction, text, speech } = choice;
    if (test)
      parts.push({ ...choice, id: [key, test.time, direction, text].join(':'), text: speech, priority: 64 });
  }
  const { sequence } = bias.plan.sessionBias ?? session.bias ?? {};
  if (sequence?.history) {
    // Empty `rows` leave the sequence as the only input, so the first choice is the one about it.
    const [choice] = sessionBiasChoices({ rows: [], sequence });
    parts.push({ ...choice, id: `sequence:${choice.signature}`, text: choice.speech, priority: 82 });
  }
  // Pictures given as functions are drawn here, so every part leaves with a finished one or none.
  return parts.map(part => ({ ...part, visual: pictureOf(part) }));
}

/** What the session does, and what usually followed at this time of day. */
export function sessionSignals(moment: LiveMoment, past: SessionWindowReading | undefined): VoicePart[] {
  const { row, realtime, now, counter } = moment;
  const parts = sessionParts(moment);
  const forecast = realtime.forecast?.visual.forecast;
  const outlook = realtimeHistoricalOutlook(row, { forecast, odds: realtime.odds }, now);
  if (outlook)
    parts.push(
      unitSignal(moment, {
        ...outlook,
        section: 'forecast',
        priority: counter ? 73 : 49,
        title: 'Projection historique du biais',
      }),
    );
  if (past)
    parts.push(
      unitSignal(moment, {
        section: 'session',
        priority: 45,
        id: `session-history:${past.label}:${past.start}`,
        text: windowText(past),
        title: 'Volatilité historique de séance',
      }),
    );
  return parts;
}
