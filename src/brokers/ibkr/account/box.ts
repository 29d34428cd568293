import type { Contract } from '../../../feeds/types';
import { number, quoteDateTime, timeFormat } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { color, paint, paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import { accountMoney } from '../../lane/account-money';
import { sentence } from '../../venue/sentence';
import type { IbkrAccounts } from '../accounts';
import { relayFuture } from '../snapshot';
import { ibkrAge } from '../times';
import { ibkrAccountValues, ibkrMarginProjection } from './values';

const reported = (time: number | undefined) => (time ? `Relevé TWS · ${quoteDateTime(time)} NY` : '');
const lastReport = (time: number | undefined) => `Dernier relevé ${timeFormat(time)} NY`;

function write(name: string, text: string, hint = text, tone = ''): void {
  const node = $(`ibkr-pnl-${name}`)!;
  paint(node, text, tone);
  paintAttribute(node, 'title', hint);
}

/** Writes the cards of the chart's IBKR account, and gives its estimated margin call. */
export function renderIbkrAccount(
  accounts: IbkrAccounts,
  id: string | undefined,
  contract: Contract | undefined,
  now: number,
): ReturnType<typeof ibkrMarginProjection> {
  paintHidden($('ibkr-pnl')!, !id);
  if (!id) return {};
  const { connected, mode } = accounts.summary();
  // Nothing old is shown while the relay or TWS is offline.
  const snapshot = connected ? accounts.snapshot() : undefined;
  const values = ibkrAccountValues(snapshot, id, now);
  const { displayDaily, displayUnrealized, displayRealized, pnlAt, unrealizedAt, cash, cushion } = values;
  const money = (amount: number | undefined) => accountMoney(amount, values.base);
  const profit = (amount: number | undefined) => (amount === undefined ? 'En attente de TWS' : money(amount));

  write('balance', money(values.balance), reported(values.balanceAt));
  write(
    'daily',
    profit(displayDaily),
    reported(pnlAt) || 'PnL journalier en attente du flux TWS.',
    color(displayDaily),
  );
  const openHint =
    sentence(values.pnlSource, reported(unrealizedAt)) || 'PnL ouvert du compte en attente de TWS.';
  write('open', profit(displayUnrealized), openHint, color(displayUnrealized));
  const realized = displayRealized !== undefined && `Réalisé ${money(displayRealized)}`;
  write('realized', sentence(realized, now - pnlAt! > ibkrAge.stream && lastReport(pnlAt)));
  write(
    'cash',
    cash === undefined ? 'Valeur nette TWS' : `Liquidités ${money(cash)}`,
    reported(values.cashAt),
  );
  write('mll', money(values.futuresMargin ?? values.accountMargin), reported(values.marginAt));
  const isTotalOnly = values.accountMargin !== undefined && values.futuresMargin === undefined;
  const withoutCushion = isTotalOnly ? 'Marge totale · détail futures en attente' : '';
  write(
    'cushion',
    cushion ? `${cushion.value < 0 ? 'Déficit' : 'Coussin'} futures ${money(cushion.value)}` : withoutCushion,
  );
  write(
    'account',
    sentence(id, mode === 'live' ? 'Réel' : 'Paper', values.unrealizedStale && lastReport(unrealizedAt)),
  );

  const future = contract && relayFuture(snapshot, contract.name, now);
  const projection = ibkrMarginProjection(snapshot, id, contract, future, values, now);
  const { message, price, markTime } = projection;
  const estimate =
    price &&
    `Appel de marge estimé · ${contract?.name} · ${number(price)} pts · relevé TWS à ${quoteDateTime(markTime)} NY`;
  const status = snapshot ? message || estimate || '' : 'Relais IBKR ou TWS hors ligne.';
  paintText($('ibkr-margin-status')!, status);
  paintAttribute($('ibkr-margin-status')!, 'title', status);
  return projection;
}
