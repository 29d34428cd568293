/** The countries that the trader can choose, with the currency under which the service holds their series. */
export const fxMacroCountries: Readonly<Record<string, string>> = {
  US: 'USD',
  CA: 'CAD',
  EZ: 'EUR',
  DE: 'EUR',
  FR: 'EUR',
  IT: 'EUR',
  ES: 'EUR',
  GB: 'GBP',
  JP: 'JPY',
  CN: 'CNY',
  AU: 'AUD',
  NZ: 'NZD',
  CH: 'CHF',
};

/** The country of each currency whose observations are read. */
export const currencyCountry: Readonly<Record<string, string>> = {
  USD: 'US',
  CAD: 'CA',
  EUR: 'EZ',
  GBP: 'GB',
  JPY: 'JP',
  CNY: 'CN',
  AUD: 'AU',
  NZD: 'NZ',
  CHF: 'CH',
};
