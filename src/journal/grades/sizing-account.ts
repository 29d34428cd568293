/**
 * The account that a trade was sized for. Brokers' keys may go on with the contract or have the feed's name before them;
 * when several accounts fit, none is taken.
 */
export function matchingSizingAccount<Account extends { key?: string }>(
  accounts: readonly Account[],
  scope: { key?: string } | undefined,
): Account | undefined {
  const wanted = scope?.key;
  if (wanted === undefined) return undefined;
  const [match, ...others] = accounts.filter(
    ({ key }) =>
      key !== undefined &&
      (wanted === key ||
        wanted === `zirivez:${key}` ||
        (/^(ibkr|rithmic):/.test(key) && wanted.startsWith(`${key}:`))),
  );
  return others.length ? undefined : match;
}
