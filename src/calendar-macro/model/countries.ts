import { currencyCountry, fxMacroCountries } from '../fxmacro/series/countries';

const labels: Record<string, string> = {
  US: 'États-Unis',
  CA: 'Canada',
  EZ: 'Zone euro',
  DE: 'Allemagne',
  FR: 'France',
  IT: 'Italie',
  ES: 'Espagne',
  GB: 'Royaume-Uni',
  JP: 'Japon',
  CN: 'Chine',
  AU: 'Australie',
  NZ: 'Nouvelle-Zélande',
  CH: 'Suisse',
};

/** The countries that can be analysed, in the order of their boxes. */
export const macroCountries = Object.entries(fxMacroCountries).map(([id, currency]) => ({
  id,
  label: labels[id],
  currency,
}));

/** The French name of a country; its id when it has none. */
export const countryLabel = (id: string): string => labels[id] ?? id;

const euroMembers: [string, RegExp][] = [
  ['DE', /\b(german|germany|allemagne|allemand)\b/i],
  ['FR', /\b(french|france|français)\b/i],
  ['IT', /\b(italian|italy|italie)\b/i],
  ['ES', /\b(spanish|spain|espagne)\b/i],
];

/** The one country that a publication tells of: a figure in euros is never copied to every member. */
export function macroCountry(event: {
  country?: string;
  currency?: string;
  title?: string;
}): string | undefined {
  const { country = '', currency, title = '' } = event;
  if (Object.hasOwn(labels, country)) return country;
  // Another member of the euro zone, such as NL, is not the zone.
  if (/^[A-Z]{2}$/.test(country)) return undefined;
  const code = (currency || country || '').toUpperCase();
  if (code === 'EUR') return euroMembers.find(([, words]) => words.test(title))?.[0] ?? 'EZ';
  return currencyCountry[code];
}
