/*
 * Builds the spoken report part by part, on demand. A key is first held against the scope, then
 * sent to its builder: keys that begin with `report:` go to the report sections, the others to the
 * trade, the forecast, the consensus or the evidence cues. Results are kept for one snapshot and
 * one scope at a time, and the technical report is computed when a section first needs it. Callers
 * list the keys, ask for each part and hand the parts back to be ordered, which is when they get
 * their argument factors.
 */
import { journalNewsWeightReading } from '../../adjustments/news-texts';
import { visualCue } from '../../analysis/visual-cues';
import { journalAudioSection } from '../../arguments/audio-sections';
import { withArgumentFactors } from '../../arguments/factors';
import { tradeAverages200 } from '../../arguments/foundation-averages';
import { presentJournalArgument } from '../../arguments/presentation';
import { rankJournalArguments } from '../../arguments/ranking';
import type { VoicePart } from '../../arguments/types';
import { rankingContext } from '../../pass/ranking-context';
import type { JournalPass } from '../../pass/record';
import type { JournalReaders } from '../../readers';
import type { JournalReport, ReadingScope, VoiceSnapshot } from '../types';
import { finalDecision } from './closing';
import { confluenceForVoice, consensusForVoice } from './consensus';
import { evidenceCues, journalOptionalEvidence } from './evidence';
import { reportKeys } from './keys';
import { correlationForVoice, potForVoice } from './market-cues';
import { orderJournalReport } from './order';
import { spokenPosition } from './position-cue';
import { isRecognitionPending, recognitionVoiceSummary } from './recognition';
import { selectedTrend } from './selected-trend';
import { riskPart, setupQualification, tradePart } from './setup-part';
import { reportRow, topDownRows } from './subject';
import { journalTechnicalReport, type TechnicalReport } from './technical-report';
import { topDownForVoice } from './top-down';

/** What was built for a snapshot and a choice of sections. */
interface Built {
  /**
   * Compared by identity, as the scope is: an equal copy starts a new build, while a snapshot
   * changed in place would still be answered with its old parts.
   */
  snapshot: VoiceSnapshot;
  scope: ReadingScope;
  /**
   * A key held with undefined was tried and gave nothing or failed; a key that is absent has not
   * been asked for yet.
   */
  parts: Map<string, VoicePart | undefined>;
  /**
   * Shared by the sections that reach the default branch of `reportSection`; it stays unset when
   * none of them is asked for.
   */
  technical?: TechnicalReport;
}

const sectionOf = (liveKey: string) => journalAudioSection({ liveKey });

function technicalReport(pass: JournalPass): TechnicalReport {
  const { now, tickSize, equity, quote, sources } = pass.market;
  const row = reportRow(pass);
  // This source feeds only the 200 averages; the row that the report describes comes from
  // `reportRow`.
  const source = sources.chart(row.key) ?? sources.of(row.key);
  return journalTechnicalReport(row, {
    now,
    tickSize,
    equity,
    averages200: tradeAverages200(row.key, source, quote?.price, now),
    foundation: pass.context.foundation,
  });
}

function sessionPart({ session, bias }: JournalPass, name: string): VoicePart | undefined {
  // Any name but `opening-gap` has to match an opening of the plan that already has a test; an
  // opening still without one gives no part.
  const choice =
    name === 'opening-gap'
      ? session.gapCue
      : bias.plan.openingTests?.find(({ opening, test }) => opening === name && test);
  return choice && { ...choice, text: choice.speech };
}

/** The spoken report of the journal. */
export function createReport(readers: JournalReaders): JournalReport {
  // Holds the latest pair only, so switching back and forth between two scopes builds everything
  // again at each switch.
  let built: Built | undefined;

  function builtFor(snapshot: VoiceSnapshot, scope: ReadingScope): Built {
    if (built?.snapshot !== snapshot || built.scope !== scope) built = { snapshot, scope, parts: new Map() };
    return built;
  }

  /** The forecast of the chart; one that is still being computed is only told in silence. */
  function recognitionPart(pass: JournalPass, isSpoken: boolean): VoicePart | undefined {
    // A missing reader and a reader with nothing to give end alike, without a part.
    const input = readers.recognition?.();
    if (!input) return undefined;
    const pending = isRecognitionPending(input);
    // The time that comes with the forecast wins over that of the market.
    const report = recognitionVoiceSummary(input, input.now ?? pass.market.now);
    const { available, text, signature, lines, summary, frame, unit = frame } = report;
    // Without a usable forecast, a pending one is dropped from audio but kept for show, and one
    // that isn't pending is kept only if its summary has a status.
    if (!available && (pending ? isSpoken : !input.summary?.status)) return undefined;
    // `unit` falls back to `frame`, so it is there whenever a frame is; without a frame the
    // picture goes to the described unit.
    const row = frame === undefined ? reportRow(pass) : { key: frame, label: unit! };
    const { forecast } = input;
    const { asOf = 0, horizon = 0 } = summary ?? {};
    // Stands in for the forecast in the picture when only a summary is at hand; a missing time or
    // horizon becomes 0.
    const counted = { ...summary, frame: row.key, asOf, horizon };
    return {
      text,
      signature,
      visual: visualCue(row, 'Chart Recognition', {
        forecastKind: 'recognition',
        recognitionForecast: available ? (forecast ?? counted) : undefined,
        summary: [text],
        lines,
      }),
    };
  }

  function reportSection(key: string, entry: Built, isSpoken: boolean): VoicePart | undefined {
    const { pass } = entry.snapshot;
    // `report:trend:1d` gives the section `trend` and the name `1d`; `report:structure` leaves the
    // name undefined.
    const [, section, name] = key.split(':');
    switch (section) {
      case 'session':
        return sessionPart(pass, name);
      case 'trend': {
        const rows = topDownRows(pass);
        // The place in the list goes along with the row into the text, so the search yields an
        // index; a unit that isn't listed gives -1 and no part.
        const place = rows.findIndex(row => row.key === name);
        return place < 0 ? undefined : topDownForVoice(rows[place], place, isSpoken);
      }
      case 'news':
        return journalNewsWeightReading(pass.context.news);
      case 'intermarket':
        return correlationForVoice(pass);
      case 'confluence':
        return confluenceForVoice(pass, isSpoken);
      case 'orderBlock':
        return pass.context.orderBlock;
      default: {
        entry.technical ??= technicalReport(pass);
        // The cast checks nothing at run time: a section that the technical report doesn't have
        // simply reads as undefined.
        const part = entry.technical[section as keyof TechnicalReport];
        // Of the technical sections, the structure alone swaps its text for a spoken one here; the
        // copy leaves the shared technical report as it was for later reads.
        return isSpoken && section === 'structure' && part ? { ...part, text: part.speech } : part;
      }
    }
  }

  function buildPart(key: string, entry: Built): VoicePart | undefined {
    const { snapshot, scope } = entry;
    const { pass } = snapshot;
    // Has to come before the `sessionOnly` test, because this is the one part that is still told
    // then, as advice to wait.
    if (key === 'closing-trade') return finalDecision(snapshot);
    // Whatever else the pass knows is no longer of now.
    if (snapshot.sessionOnly) return undefined;
    const isSpoken = scope.mode === 'audio';
    if (key.startsWith('report:')) return reportSection(key, entry, isSpoken);
    switch (key) {
      case 'trade-call':
        // The grade is fetched through `part` instead of its builder, so it obeys the scope and is
        // built once even if it is also asked for by itself. The inner call uses another key and
        // the same entry, so it can't loop.
        return tradePart(pass, spokenPosition(pass), part('setup-qualification', snapshot, scope));
      case 'setup-qualification':
        return setupQualification(pass);
      case 'selected-trend':
        return selectedTrend(pass);
      case 'voiceSizing':
        return riskPart(pass);
      case 'recognition-conclusion':
        return recognitionPart(pass, isSpoken);
      case 'future-outlook':
        return potForVoice(pass.study?.forecast, pass.market.now);
      case 'conclusion':
        return consensusForVoice(pass);
      default:
        return evidenceCues[key]?.(pass, readers);
    }
  }

  function part(key: string, snapshot: VoiceSnapshot, scope: ReadingScope): VoicePart | undefined {
    const audioSection = sectionOf(key);
    // Refused before the cache is touched, so a section out of scope costs no work and leaves no
    // entry.
    if (!scope.includes(audioSection)) return undefined;
    const entry = builtFor(snapshot, scope);
    // `has` tells a key that gave nothing from one that was never tried; `get` would return
    // undefined for both and build again. An error still reaches the first caller, and later calls
    // get undefined.
    if (!entry.parts.has(key)) {
      // A builder that fails isn't asked again for the same data.
      entry.parts.set(key, undefined);
      const made = buildPart(key, entry);
      // The key and section are written onto a copy, since some builders return objects that
      // belong to the pass.
      if (made) entry.parts.set(key, { ...made, liveKey: key, audioSection, reportLead: true });
    }
    return entry.parts.get(key);
  }

  const withFactors = (each: VoicePart, { pass }: VoiceSnapshot) =>
    withArgumentFactors(each, each.liveKey, reportRow(pass).key);

  return {
    part,
    // The trade counts twice: it decides which keys are listed at all, and then each key is
    // filtered by its own section.
    keys: ({ pass }, { includes }) =>
      reportKeys(pass, includes('trade')).filter(key => includes(sectionOf(key))),
    evidence: ({ pass }) => journalOptionalEvidence(pass, readers),
    order: (parts, snapshot, { mode }) =>
      orderJournalReport(
        parts.map(each => withFactors(each, snapshot)),
        rankingContext(snapshot.pass),
        { earlyConsensus: mode === 'audio' },
      ),
    present(original, snapshot) {
      const context = rankingContext(snapshot.pass);
      // Ranking works on lists, so the single argument goes in as a list of one and comes back
      // with what the presentation reads from it.
      const [ranked] = rankJournalArguments([withFactors(original, snapshot)], context);
      return presentJournalArgument(ranked, {
        technical: context.technical,
        metrics: context.metrics,
        side: snapshot.pass.bias.plan.direction,
        showHistoricalSuccess: true,
      });
    },
    decision: ({ pass, sessionOnly }) => (sessionOnly ? undefined : pass.grades?.decision),
    // Asks the reader at each call and bypasses the cache, so the answer can change while the
    // snapshot stays the same.
    forecastPending: () => isRecognitionPending(readers.recognition?.()),
  };
}
