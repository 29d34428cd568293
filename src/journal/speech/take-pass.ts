import type { JournalPass } from '../pass/record';
import type { LiveReading, VoiceSnapshot } from './types';

/**
 * What a pass of the journal gives to be read. Without fresh quotes, or while the market is closed, only the session is
 * said; without a session there is nothing.
 */
export function voiceSnapshot(pass: JournalPass, live?: LiveReading): VoiceSnapshot | undefined {
  const { market, session, bias } = pass;
  const { horizon } = market.choices;
  const { cue } = session;
  const isTrading = cue?.context.isTrading !== false;
  if (market.live && isTrading) {
    const hasData = cue || bias.plan.direction !== undefined || bias.rows.some(({ bar }) => bar);
    return hasData ? { horizon, pass, live } : undefined;
  }
  if (!cue) return undefined;
  const limit = isTrading
    ? 'Les cotations ne sont pas suffisamment récentes pour une analyse de trade.'
    : 'Aucune analyse de nouveau trade pendant cette fermeture habituelle.';
  const notice = 'Cotation récente indisponible : aucun encadrement de prix périmés.';
  return {
    horizon,
    pass,
    sessionOnly: {
      liveKey: 'voiceSession',
      audioSection: 'session',
      signature: cue.signature,
      text: `${cue.text} ${limit}`,
      visual: { ...cue.visual, sessionFocus: undefined, summary: [cue.text, notice] },
    },
  };
}
