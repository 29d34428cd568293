import type { VisualCue } from '../types';

/** The kinds of news that the bias weighs apart. */
export type NewsCategory =
  'majorMacro' | 'otherMacro' | 'topEarnings' | 'otherEarnings' | 'analyst' | 'headlines';

/** One scored piece of news. Of all pieces about one subject the bias keeps the best. */
export interface BiasEvidence {
  /** The subject. */
  key: string;
  /** Publication time: its points fade from then on. */
  time: number;
  title: string;
  /** Expected effect on the Nasdaq-100: 1 up, -1 down, 0 none. */
  direction: number;
  category: NewsCategory;
  /** Points of bias before they fade. */
  weight?: number;
  /** Signed points of a context that doesn't fade, in place of `weight`. */
  points?: number;
  /** Read from published figures, not from the words of a headline. */
  verified?: boolean;
  /** From 0 to 4; the higher ones are served first. */
  priority?: number;
  source?: string;
  /** What the direction rests on. */
  signalBasis?: string;
  /** Importance from 1 to 5. */
  stars?: number;
  /** Of the company that published results: its weight in the index in per cent and its rank. */
  exposure?: number;
  rank?: number;
  /** The weight of the company's results at a full surprise. */
  capacity?: number;
  guidanceDirection?: number;
  /** The headline about the outlook that goes with published results. */
  guidance?: { title?: string; source?: string; time?: number };
  link?: string;
  /** An English headline that the voice translates first. */
  speechHeadline?: SpeechHeadline;
  timeLabel?: string;
  /** It tells the background, not an event. */
  contextOnly?: boolean;
}

/** A headline to translate before it is spoken. */
export interface SpeechHeadline {
  title: string;
  public?: boolean;
}

/** A piece of news with the signed points that it moves. */
export interface WeighedNews extends BiasEvidence {
  points: number;
  pointsLabel: string;
}

/** What recent news say about the Nasdaq-100 together. */
export interface NewsBias {
  /** Signed points of bias; positive ones are bullish. */
  points: number;
  pointsLabel: string;
  /** 0 below half a point. */
  direction: number;
  label: 'haussier' | 'baissier' | 'neutre';
  items: readonly WeighedNews[];
  /** The most points that all news together may move. */
  ceiling: number;
}

/** The weighing of the news, as the voice says it and the chart explains it. */
export interface NewsWeightReading {
  text: string;
  speechHeadlines: readonly SpeechHeadline[];
  visual: VisualCue;
}

/** The quote of a fund that stands for an index. */
export interface IndexFundQuote {
  symbol: string;
  instrument?: string;
  price: number;
  /** Change since the previous close, in per cent. */
  changePct?: number;
  delay?: string;
  time?: number;
  /** A market time ("exchange", "market") or the time of arrival. */
  timeBasis?: 'exchange' | 'market' | 'received';
  /** The answer that brought it came fresh from the service. */
  freshnessVerified?: boolean;
}

/** The quotes of the funds behind the VIX and the dollar index, as a feed gives them. */
export interface IndexFundSnapshot {
  source: string;
  fetchedAt: number;
  quotes: { VIX?: IndexFundQuote; DXY?: IndexFundQuote };
}

/** Why a quote counts or not. */
export type IndexFundStatus =
  'unavailable' | 'closed' | 'unknown-delay' | 'unverified' | 'stale' | 'missing-change' | 'eligible';

/** What one fund says about the bias. */
export interface IndexFundReading {
  key: 'VIX' | 'DXY';
  symbol: string;
  label: string;
  status: IndexFundStatus;
  details: readonly string[];
  maxPoints: number;
  /** Points before the bias limits them. */
  contextPoints: number;
  direction: number;
  price?: number;
  changePct?: number;
  time?: number;
  timeBasis?: IndexFundQuote['timeBasis'];
  points: number;
  text: string;
}

/** What the volatility and the dollar say about the bias together. */
export interface MarketIndexReading {
  /** Funds that count. */
  available: number;
  /** One is bullish and the other one bearish. */
  divergent: boolean;
  items: readonly IndexFundReading[];
  points: number;
  direction: number;
  text: string;
}

/** What the other markets say to a bias. */
export interface MarketConfirmation {
  direction: number;
  opposed?: boolean;
  confirms?: boolean;
  items: readonly {
    text: string;
    speech?: string;
    direction?: number;
    /** The reading of the options. */
    options?: boolean;
    /** Compared contracts have labels, companies of the index have symbols. */
    rows?: readonly { label?: string; symbol?: string }[];
  }[];
}
