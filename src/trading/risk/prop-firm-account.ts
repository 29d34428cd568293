/**
 * Tells whether an account belongs to a prop firm by trying its provider, then its flags, then its
 * type, and last the names in these fields against patterns; the first sign that decides ends the
 * check.
 */
const nameFields = [
  ...['firm', 'firmName', 'company', 'companyName', 'propFirmName'],
  ...['system', 'name', 'accountName', 'label'],
];
const firms = [
  ...['Lucid', 'Lucid Trading', 'Zirivez', 'VevozudU', 'Take Profit', 'Take Profit Trader'],
  ...['Apex Trader Funding', 'My Funded Futures', 'Tradeify', 'Earn2Trade', 'Leeloo'],
  ...['Elite Trader Funding', 'Bulenox'],
];
/**
 * The lookarounds keep a name from matching inside a longer word, and `\s*` in place of a space
 * lets "TakeProfit" match as well.
 */
const firmName = new RegExp(`(?<!\\p{L})(?:${firms.join('|').replaceAll(' ', '\\s*')})(?!\\p{L})`, 'iu');
const apexAccount = /^apex(?:$|\s*[-:|·]|\s+\d)/i;
const broker = /apex\s+clearing|brokerage|\bbank\b/i;

const namesFirm = (name: unknown) =>
  typeof name === 'string' && !broker.test(name) && (firmName.test(name) || apexAccount.test(name.trim()));

/** Whether an account is one of a prop firm. That says nothing of its capital or its rights. */
export function isPropFirmAccount(account: object | undefined, options: { provider?: string } = {}): boolean {
  const fields = (account ?? {}) as Record<string, unknown>;
  const provider = String(options.provider ?? fields.provider ?? '').toLowerCase();
  if (provider === 'ibkr' || provider === 'interactivebrokers') return false;
  if (provider === 'zirivez' || provider === 'vevozudu') return true;
  const flags = [fields.propFirm, fields.isPropFirm];
  // One false outweighs a true in the other flag, and the type and names are then not looked at.
  if (flags.includes(false)) return false;
  if (flags.includes(true)) return true;
  const type = String(fields.accountType ?? fields.type ?? '')
    .toLowerCase()
    .replace(/[ _]/g, '-');
  return (
    ['prop', 'prop-firm', 'proprietary', 'proprietary-trading'].includes(type) ||
    nameFields.some(field => namesFirm(fields[field]))
  );
}
