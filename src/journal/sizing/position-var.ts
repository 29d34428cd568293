/*
 * Estimates what a position could lose over a fixed horizon, from past price moves scaled to the
 * present price. The loss comes either from a chart's bars, cut into windows that don't overlap,
 * or from quantiles that an archive has already worked out. Both ways start from the same open
 * result and the same refusals, and a failure returns that result with `available` false and a
 * reason instead of throwing. Before a result may limit a trade, the validation compares it with
 * the trade's horizon, side, price, contract and confidence.
 */
import { firstBarFrom, isWholeBar, soundPrices } from '../../market-time/candles/bars';
import { dollarsPerPoint } from '../../market-time/levels/price-grid';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { VarAnswer } from '../../recognition/archive/client';
import { whole } from '../../shell/formats';
import type { TradeIdea } from '../trade/types';
import type { SizedContract, VarResult } from './types';

/** The horizons for which past losses of a position are known, in ms. */
export const positionVarHorizons: readonly number[] = [5, 10, 15, 30, 60, 120, 240].map(
  minutes => minutes * 60_000,
);

/** Fewest windows by confidence: some losses must lie beyond the quantile. */
export const positionVarMinimum = { 0.95: 100, 0.99: 500 } as const;

/** The position whose loss is asked for. */
export interface PositionVarRequest {
  /**
   * Either 0.95 or 0.99. Both readers take 0.95 when it is absent.
   */
  confidence?: number;
  horizonMs: number;
  /**
   * Time in ms up to which the past may be known.
   */
  asOf: number;
  /**
   * 1 for a long position, -1 for a short one; other values are refused.
   */
  side: number;
  /** Present price or planned entry, to which past returns are scaled. */
  price: number;
  /**
   * Needed for its money value: without dollars per point the request is refused.
   */
  contract?: SizedContract;
}

/**
 * The validation accepts results with this exact text alone, so a new way of counting needs a new
 * text.
 */
const method = 'historical-nonoverlapping-nearest-rank';
const basis =
  "Quantile empirique des pertes à l'échéance, sur fenêtres historiques complètes sans chevauchement, normalisées au prix actuel. Sans hypothèse gaussienne, sans stop ni frais. Ce n'est ni une perte maximale ni une garantie.";
const archiveSource = 'Archive NQ 1 min · prix continus ajustés de la source';
/**
 * Serves as the default and as the ceiling of `maxBars`.
 */
const mostBars = 50_000;

/**
 * Any confidence but 0.99, even NaN, gets the minimum of 0.95, so that a refused result has one
 * too.
 */
const minimumFor = (confidence: number) => positionVarMinimum[confidence === 0.99 ? 0.99 : 0.95];
const known = (value: number) => (Number.isFinite(value) ? value : undefined);
const isCount = (value: number) => Number.isInteger(value) && value >= 0;

/** What tells the contract whose money a result was made with. */
export function positionVarContractKey({ id, name, tickSize, tickValue }: SizedContract = {}): string {
  // The fixed order and the nulls keep an absent field apart from a present one. The contract of
  // the tests gives ["1","MNQZ5",0.25,0.5].
  return JSON.stringify([id ?? null, name ?? null, tickSize ?? null, tickValue ?? null]);
}

/** Why past losses can't be asked for. */
function refusal(
  { confidence, horizonMs, asOf, side, price, contract }: PositionVarRequest,
  frameMs: number,
): string | undefined {
  if (confidence !== 0.95 && confidence !== 0.99)
    return 'Niveau VaR non pris en charge : choisir 95 % ou 99 %.';
  if (!positionVarHorizons.includes(horizonMs))
    return 'Horizon VaR non pris en charge : 5, 10, 15, 30, 60, 120 ou 240 minutes.';
  // The horizon must be a whole number of bars: 30 minutes can't be made of bars of 7.
  if (!Number.isInteger(frameMs) || frameMs < 1000 || horizonMs % frameMs !== 0)
    return "Unité historique connue, non chevauchante et divisant exactement l'horizon requise.";
  // NaN fails both comparisons of the price, so it is refused like 0 or infinity.
  const isPriced = Number.isFinite(asOf) && price > 0 && price < Infinity;
  if (!isPriced || (side !== 1 && side !== -1) || !dollarsPerPoint(contract))
    return 'Heure de référence, prix actuel, sens et valeur monétaire du contrat requis.';
  return undefined;
}

/** A result that has no loss yet. */
function openResult(request: PositionVarRequest, frameMs: number): VarResult {
  // NaN stands for an absent confidence and becomes undefined below.
  const { confidence = Number.NaN, horizonMs, asOf, side, price, contract } = request;
  return {
    available: false,
    confidence: known(confidence),
    horizonMs: known(horizonMs),
    frameMs: known(frameMs),
    asOf: known(asOf),
    side: side === 1 || side === -1 ? side : undefined,
    price: known(price),
    dollarsPerPoint: dollarsPerPoint(contract),
    contractKey: positionVarContractKey(contract),
    n: 0,
    minSamples: minimumFor(confidence),
    calibrated: false,
    costsIncluded: false,
    method,
    basis,
    reason: '',
  };
}

interface Losses {
  /**
   * In points at the present price, in order of time; a gain is negative.
   */
  points: number[];
  /**
   * Includes the skipped bars.
   */
  examinedBars: number;
  skippedBars: number;
  /**
   * Whether older bars were left out because of the limit.
   */
  truncated: boolean;
}

/** What the position lost in each complete window. A gap or another contract begins a new one; no two overlap. */
function windowLosses(
  bars: readonly Bar[],
  { horizonMs, asOf, side, price }: PositionVarRequest,
  frameMs: number,
  limit: number,
): Losses {
  // A whole number, as the refusals run first: 30 minutes of 5-minute bars make 6.
  const size = horizonMs / frameMs;
  const started = firstBarFrom(bars, asOf);
  // The limit counts back from `asOf`, not from the end of the list. With 300 bars, a time after
  // 150 of them and a limit of 120, indexes 30 to 149 are read.
  const first = Math.max(0, started - limit);
  const points: number[] = [];
  let skippedBars = 0;
  let held = 0;
  let opening = 0;
  let previousEnd = 0;
  // End of the last full window. A bar that starts before it would count the same time twice.
  let takenUntil = -Infinity;
  let code: string | undefined;
  let latestStart = -Infinity;
  for (let index = first; index < started; index++) {
    const bar = bars[index];
    const { time, endTime = time + frameMs, o, c } = bar;
    // A bar must come later than those before it, last exactly one frame and be over by `asOf`. An
    // absent `lastTime` passes, since comparing undefined gives false.
    const isUsable =
      time > latestStart &&
      time >= takenUntil &&
      endTime - time === frameMs &&
      endTime <= asOf &&
      soundPrices(bar) &&
      isWholeBar(bar) &&
      !(bar.lastTime! > asOf);
    // Raised before the bar is judged, so a rejected bar also bars a later one with the same
    // start.
    latestStart = Math.max(latestStart, time);
    if (!isUsable) {
      skippedBars++;
      // A window never spans an unusable bar: the bars gathered so far are dropped.
      held = 0;
      continue;
    }
    const barCode = bar.contractCode ?? bar.contractId;
    // Codes are compared when both are known, so a bar without one doesn't break the window.
    if (time !== previousEnd || (code && barCode && barCode !== code)) held = 0;
    if (!held) {
      opening = o;
      code = undefined;
    }
    // Keeps the last known code across bars without one, so a change of contract behind them is
    // still noticed.
    code = barCode ?? code;
    previousEnd = endTime;
    if (++held < size) continue;
    held = 0;
    takenUntil = endTime;
    // Return from the first open to the last close, turned into a loss. For a long, 10,000 to
    // 9,906 at a price of 20,000 gives 188 points; for a short, -188.
    points.push(-side * (c / opening - 1) * price);
  }
  return { points, examinedBars: started - first, skippedBars, truncated: first > 0 };
}

/**
 * What a position without a stop lost in past windows of a chart's closed bars. It reads nothing after `asOf`.
 */
export function historicalPositionVaR(
  bars: readonly Bar[],
  options: PositionVarRequest & { frameMs: number; maxBars?: number },
): VarResult {
  const { frameMs, maxBars = mostBars } = options;
  // The default is filled in first, because the refusals accept no absent confidence.
  const request = { ...options, confidence: options.confidence ?? 0.95 };
  const { confidence } = request;
  const result = openResult(request, frameMs);
  const reason = refusal(request, frameMs);
  if (reason) return { ...result, reason };
  if (!bars.length) return { ...result, reason: 'Aucune bougie historique clôturée disponible.' };

  // A limit that isn't a positive whole number is replaced by the default, not refused.
  const limit = Number.isInteger(maxBars) && maxBars > 0 ? Math.min(maxBars, mostBars) : mostBars;
  const { points, ...counted } = windowLosses(bars, request, frameMs, limit);
  const n = points.length;
  const found = { ...result, n, ...counted };
  // A whole percentage keeps the rank below exact: 95 * 120 / 100 is 114, with no rounding error
  // for the ceiling to lift.
  const level = Math.round(100 * confidence);
  if (n < result.minSamples)
    return {
      ...found,
      reason: `Historique VaR ${level} % insuffisant : ${n}/${result.minSamples} fenêtres complètes sans chevauchement. Minimum indicatif de cas de queue, sans garantie de calibration.`,
    };
  // Without a comparator the numbers would be sorted as text.
  points.sort((a, b) => a - b);
  // Nearest rank, without interpolation: for 101 losses at 95 %, 95.95 rises to rank 96, index 95.
  // If even that rank is a gain, the loss is 0.
  const lossPoints = Math.max(0, points[Math.ceil((level * n) / 100) - 1]);
  return {
    ...found,
    available: true,
    lossPoints,
    lossPerContract: lossPoints * result.dollarsPerPoint!,
    reason: `VaR historique ${level} % estimée sur ${n} fenêtres complètes, sans chevauchement ; les pertes peuvent dépasser cette valeur.`,
  };
}

/** The same from the archive's answer, whose losses are shares of the price. */
export function archivePositionVaR(answer: VarAnswer, options: PositionVarRequest): VarResult {
  const request = { ...options, confidence: options.confidence ?? 0.95 };
  const { confidence, horizonMs, asOf, side, price } = request;
  // The archive is read in frames of one minute, which divide each supported horizon.
  const result = openResult(request, minute);
  const reason = refusal(request, minute);
  if (reason) return { ...result, reason };
  const archived: VarResult = { ...result, source: archiveSource, fullArchive: true };
  if ('pending' in answer)
    return {
      ...archived,
      pending: true,
      reason: 'Chargement de l’archive NQ 2008–2026 pour la VaR…',
    };
  if ('error' in answer) return { ...archived, reason: answer.error };

  const { n, examinedBars, skippedBars, coverage, quantiles } = answer;
  // An answer may be older than the request but not newer, or it would know what came after.
  const fits = answer.horizonMs === horizonMs && answer.frameMs === minute && answer.asOf <= asOf;
  if (!fits || !isCount(n) || !isCount(examinedBars))
    return {
      ...archived,
      reason: 'Distribution VaR d’archive incompatible avec la durée ou la date étudiée.',
    };
  // Windows that don't overlap can't cover more minutes than were examined.
  if (n > Math.floor((examinedBars * minute) / horizonMs))
    return {
      ...archived,
      reason: 'Nombre de fenêtres VaR incompatible avec les minutes examinées.',
    };
  const found: VarResult = { ...archived, n, examinedBars, skippedBars, coverage, truncated: false };
  if (n < result.minSamples)
    return {
      ...found,
      reason: `Historique VaR ${Math.round(100 * confidence)} % insuffisant dans l’archive : ${n}/${result.minSamples} fenêtres complètes sans chevauchement.`,
    };
  // May be undefined. The range check below then fails, as it does for a date that can't be
  // parsed, since comparisons with NaN are false.
  const share = quantiles[side > 0 ? 'long' : 'short'][confidence === 0.99 ? 0.99 : 0.95];
  const start = Date.parse(coverage?.start ?? '');
  const end = Date.parse(coverage?.end ?? '');
  if (!coverage || !(share! >= 0 && share! < Infinity && start <= end && end <= answer.asOf))
    return { ...found, reason: 'Quantile ou couverture causale de la VaR d’archive non vérifié.' };
  // A share of 0.0025 at 20,000 is 50 points.
  const lossPoints = share! * price;
  const lossPerContract = lossPoints * result.dollarsPerPoint!;
  // Catches a product that has overflowed to infinity.
  if (!Number.isFinite(lossPerContract))
    return { ...found, reason: 'Conversion monétaire de la VaR indisponible.' };
  const [from, to] = [coverage.start, coverage.end].map(date => date.slice(0, 10));
  return {
    ...found,
    available: true,
    lossPoints,
    lossPerContract,
    reason: `Archive NQ ${from} au ${to} : ${whole(n)} fenêtres complètes sans chevauchement, rendements ramenés au prix actuel. Les pertes peuvent dépasser la VaR.`,
  };
}

/** The trade that a result must belong to. */
export interface VarContext {
  idea?: TradeIdea;
  contract?: SizedContract;
  confidence?: number;
  /** Time of the sizing. */
  asOf?: number;
}

/** A result that may limit this very trade, else why it may not. */
export function validatedPositionVaR(
  value: VarResult | undefined,
  { idea, contract, confidence = 0.95, asOf = Number.NaN }: VarContext,
): VarResult {
  const minSamples = minimumFor(confidence);
  // Builds a new result without loss figures, so a refused value can't be used by mistake. Source,
  // coverage and `pending` are kept to tell where it stands.
  const refuse = (reason: string): VarResult => ({
    available: false,
    confidence,
    horizonMs: idea?.durationMs,
    n: value && isCount(value.n) ? value.n : 0,
    minSamples,
    calibrated: false,
    costsIncluded: false,
    basis: value?.basis,
    reason,
    source: value?.source,
    coverage: value?.coverage,
    pending: value?.pending,
  });
  if (!value?.available) {
    // A reason given for another confidence would mislead here, so the general one replaces it.
    const reason = value?.confidence === confidence ? value.reason : '';
    return refuse(reason || 'Historique VaR non fourni pour ce niveau de confiance.');
  }
  const pointValue = dollarsPerPoint(contract);
  // Equality is exact: a result made for an entry of 200 doesn't count at 200.25. Without an idea
  // the horizon can't match either.
  const isSameTrade =
    value.confidence === confidence &&
    positionVarHorizons.includes(value.horizonMs!) &&
    value.horizonMs === idea?.durationMs &&
    value.side === idea?.side &&
    value.price === idea?.entry &&
    value.dollarsPerPoint === pointValue &&
    value.contractKey === positionVarContractKey(contract);
  if (!isSameTrade)
    return refuse(
      'VaR non appliquée : horizon, sens, prix, contrat ou niveau de confiance différent du scénario courant.',
    );
  // Absent losses become NaN and fail the checks below.
  const { lossPoints = Number.NaN, lossPerContract = Number.NaN } = value;
  // The loss per contract must equal this very product, to the last bit. Code that makes results
  // has to multiply the same two numbers, or rounding may get them refused. An absent sizing time
  // is NaN and refuses as well.
  const isSound =
    value.method === method &&
    !value.costsIncluded &&
    isCount(value.n) &&
    value.n >= minSamples &&
    lossPoints >= 0 &&
    lossPerContract < Infinity &&
    lossPerContract === lossPoints * pointValue! &&
    value.asOf! <= asOf;
  if (!isSound)
    return refuse(
      'VaR non appliquée : échantillon, méthode, coûts ou horodatage non vérifiés pour le scénario courant.',
    );
  return { ...value, minSamples };
}
