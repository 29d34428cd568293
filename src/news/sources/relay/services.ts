/** The two subscriptions that the trader may pay for at IBKR. */
export type PaidNewsService = 'benzinga' | 'dowjones';

/** What a provider of TWS belongs to. */
export type IbkrNewsService = PaidNewsService | 'newsletters' | 'other';

/** The service behind a provider's code and name. */
export function ibkrNewsService(code: string, name = ''): IbkrNewsService {
  const namesDowJones = /dow\s*jones/i.test(name);
  if (code === 'DJNL' || /newsletter/i.test(name))
    return code.startsWith('DJ') || namesDowJones ? 'newsletters' : 'other';
  if (code === 'BZ' || /\bbenzinga\b/i.test(name)) return 'benzinga';
  return /^DJ($|-|RT)/.test(code) || namesDowJones ? 'dowjones' : 'other';
}

/** The codes of a service among the announced providers; of Dow Jones only the institutional wire. */
export function serviceProviderCodes(
  providers: Record<string, string> | undefined,
  service: IbkrNewsService,
): string[] {
  return Object.entries(providers ?? {})
    .filter(([code, name]) => ibkrNewsService(code, name) === service)
    .filter(([code, name]) => service !== 'dowjones' || code === 'DJ-GM' || /\binstitutional\b/i.test(name))
    .map(([code]) => code);
}
