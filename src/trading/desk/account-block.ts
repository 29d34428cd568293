/*
 * Paints the chart account's cards: PnL, balance, account value, the MLL and the margin above it.
 * renderZirivezPnl hides the cards when there are no readings and otherwise passes them to
 * renderZirivezBalances, which works out the totals and the loss display once. The risk dialog's
 * readouts are fed from that same result, so both places agree. Nothing is kept between calls, and
 * the MLL projection line is painted by a call of its own.
 */
import { missing, replayBalanceUSD as money, number, replaySessionDate } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paint, paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { freshReadings, zirivezLiveTotals } from '../loss-limits/live-totals';
import { zirivezLossDisplay } from '../loss-limits/mll';
import type { LossDisplay, MllProjection, MllSource, ZirivezRiskSnapshot } from '../loss-limits/types';
import { accountName } from '../zirivez/records';
import type { BrokerView } from '../zirivez/types';
import { moneyColor, signedMoney } from './money';

/**
 * The Record type makes a source without words here a compile error.
 */
const mllSources: Record<MllSource, string> = {
  dashboard: 'Seuil lu dans le tableau de bord lié',
  header: 'Seuil lu dans VevozudU',
  entry: 'Seuil saisi · Séance en cours',
  allowance: 'Montant de perte détecté · Utilise Saisir le MLL pour indiquer le seuil ou la marge',
};
const dmllSources = {
  calculated: 'Valeur du compte − seuil MLL',
  zirivez: 'Marge actuelle lue dans VevozudU',
};

/** All that the account block shows. */
export interface AccountReadings {
  view: BrokerView;
  openPnl?: number;
  limits?: ZirivezRiskSnapshot;
  /** Why no loss limit was found. */
  limitStatus: string;
  /**
   * Governs the margin and its detail on the card only; the risk dialog's readouts don't depend on
   * it.
   */
  showsDmll: boolean;
  /** The risk dialog is open on this account. */
  inRiskDialog: boolean;
}

/**
 * The id must exist in the page, as the element is taken for granted.
 */
const write = (id: string, text: string) => paintText($(id)!, text);
const writeAmount = (id: string, amount: number | undefined) =>
  paint($(id)!, signedMoney(amount), moneyColor(amount));
/**
 * A margin of exactly 0 counts as negative; an unknown one gets no colour.
 */
const marginColor = (dmll: number | undefined) =>
  dmll === undefined ? '' : dmll > 0 ? 'positive' : 'negative';

/** A line that the dock may cut short tells the rest in its tooltip. */
function writeLine(id: string, text: string): void {
  write(id, text);
  paintAttribute($(id)!, 'title', text);
}

/**
 * Called without arguments it resets the readouts: no amounts, no colour, and the breakdown line
 * hidden.
 */
function renderRiskReadouts(loss: LossDisplay = {}, breakdown = ''): void {
  write('risk-zirivez-mll-threshold', money(loss.mll));
  paint($('risk-zirivez-dmll-distance')!, money(loss.dmll), marginColor(loss.dmll));
  write('risk-zirivez-dmll-breakdown', breakdown);
  paintHidden($('risk-zirivez-dmll-breakdown')!, !breakdown);
}

function renderZirivezBalances(readings: AccountReadings, now: number): void {
  const { view, openPnl, limits, showsDmll } = readings;
  const { stats, account } = view;
  const totals = zirivezLiveTotals(view, openPnl, now);
  const day = stats?.end === undefined ? '' : ` · ${replaySessionDate(stats.end)} NY`;
  const elsewhere = totals.otherContracts ? ' · Position sur un autre contrat' : '';
  writeLine('zirivez-realized-pnl', `Réalisé ${signedMoney(totals.realized)}${day}`);
  writeLine(
    'zirivez-account-line',
    `${accountName(account)} · Solde VevozudU ${signedMoney(totals.balance)}${elsewhere}`,
  );
  write('zirivez-account-value', signedMoney(totals.equity));
  writeAmount('zirivez-daily-pnl', totals.daily);
  // The limit shows as a loss whichever sign it arrives with: 1000 and -1000 both give -1000.
  // Without one, or at 0, the line is empty.
  writeLine('zirivez-dll', limits?.dll ? `DLL VevozudU ${signedMoney(-Math.abs(limits.dll))}` : '');

  // The card above shows the day's PnL in either case, but the loss calculation gets it only while
  // its reading is fresh.
  const daily = freshReadings(view, now).daily ? totals.daily : undefined;
  // The balance of the statistics goes first; the account's own stands in only where they have
  // none.
  const loss = zirivezLossDisplay(limits, totals.freshEquity, stats?.balance ?? account.balance, daily);
  const breakdown =
    loss.sessionDmll === undefined
      ? ''
      : `Début de séance ${money(loss.sessionDmll)} · PnL du jour ${signedMoney(daily)}`;
  write('zirivez-mll', money(loss.mll));
  write('zirivez-mll-detail', loss.mllSource ? mllSources[loss.mllSource] : readings.limitStatus);
  paint($('zirivez-dmll')!, money(loss.dmll), marginColor(loss.dmll));
  // The breakdown wins over the source's words, and the last text remains when neither is there.
  write(
    'zirivez-dmll-detail',
    breakdown || (loss.dmllSource ? dmllSources[loss.dmllSource] : 'Marge indisponible'),
  );
  for (const id of ['zirivez-dmll-field', 'zirivez-dmll-detail']) paintHidden($(id)!, !showsDmll);
  // Outside the dialog the readouts are emptied, so that figures of an earlier account don't
  // linger in them.
  if (readings.inRiskDialog) renderRiskReadouts(loss, breakdown);
  else renderRiskReadouts();
}

/** Writes the cards of the chart's VevozudU account; without one they go. */
export function renderZirivezPnl(readings: AccountReadings | undefined, now = Date.now()): void {
  const view = readings?.view;
  paintHidden($('zirivez-pnl')!, !view);
  // Only an explicit false marks the account as real; an unknown value or no view removes the
  // mark.
  $('zirivez-chart-account')?.toggleAttribute('data-real', view?.account.simulated === false);
  paintHidden($('zirivez-protection-controls')!, !view);
  // A stale view hides this too, since its orders may no longer be the current ones.
  paintHidden($('zirivez-flat-orders')!, !view?.flatWithOrders || view.stale);
  if (!readings) {
    renderRiskReadouts();
    return;
  }
  write('zirivez-pnl-contract', view?.contract.name ?? missing);
  writeAmount('zirivez-open-pnl', readings.openPnl);
  renderZirivezBalances(readings, now);
}

/** Says how many points lie between the position, or the planned entry, and the MLL. */
export function renderZirivezMllProjection(projection: MllProjection | undefined): void {
  const line = $('zirivez-mll-projection')!;
  paintHidden(line, !projection);
  if (!projection) return;
  // A margin of 500 at 20 per point reads as 25 pts. The contracts are shown but don't enter the
  // division, so usdPerPoint has to cover the whole size.
  const { margin, usdPerPoint, contracts, planned } = projection;
  const basis = planned ? 'Depuis l’entrée prévue' : 'Depuis le dernier prix';
  paintText(
    line,
    `${basis} · ${money(margin)} ÷ ${money(usdPerPoint)}/pt = ${number(margin / usdPerPoint)} pts · ${contracts} ct`,
  );
}
