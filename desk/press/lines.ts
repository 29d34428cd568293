/** The page of a newspaper on which a story stands. */
export type Section = 'market' | 'company' | 'macro' | 'canada' | 'europe' | 'asia' | 'social';

/** A headline in both languages, with gaps for a company, a whole number, an amount or a rate. */
export type Line = readonly [section: Section, english: string, french: string];

/** What moves the index. */
export const flashLines: readonly Line[] = [
  [
    'company',
    '{company} shares jump {rate}% on record data centre orders',
    'L’action {company} bondit de {rate} % grâce à des commandes records',
  ],
  [
    'company',
    '{company} shares fall {rate}% as regulators open a probe',
    'L’action {company} chute de {rate} % après l’ouverture d’une enquête',
  ],
  [
    'company',
    '{company} unveils a {dollars} billion buyback',
    '{company} annonce un rachat d’actions de {count} milliards de dollars',
  ],
  [
    'company',
    '{company} faces a {dollars} billion antitrust lawsuit',
    '{company} visée par une plainte antitrust de {count} milliards de dollars',
  ],
  [
    'macro',
    'FOMC member sees rates on hold for {count} weeks',
    'Un membre du FOMC voit les taux inchangés pendant {count} semaines',
  ],
];

/** The daily life of companies. */
export const companyLines: readonly Line[] = [
  [
    'company',
    '{company} wins a {dollars} billion supply contract',
    '{company} remporte un contrat de {count} milliards de dollars',
  ],
  [
    'company',
    '{company} delays a product launch by {count} days',
    '{company} reporte un lancement de {count} jours',
  ],
  [
    'company',
    '{company} plans {count} new sites next year',
    '{company} prévoit {count} nouveaux sites l’an prochain',
  ],
  [
    'company',
    '{company} stock slides {rate}% on weak demand',
    'Le titre {company} recule de {rate} % sur une demande faible',
  ],
];

/** The daily life of the markets. */
export const marketLines: readonly Line[] = [
  [
    'market',
    'Nasdaq chip stocks rally {rate}% in heavy trading',
    'Nasdaq : les fabricants de puces gagnent {rate} %',
  ],
  [
    'market',
    'Software stocks drop {rate}% as bond yields climb',
    'Bourse : les éditeurs de logiciels perdent {rate} %',
  ],
  ['market', 'Oil steadies after a {count}-day run', 'Le pétrole se stabilise après {count} jours de hausse'],
  [
    'macro',
    'Treasury yields move {count} basis points as traders weigh the Fed',
    'Les taux américains bougent de {count} points de base',
  ],
  [
    'macro',
    'Federal Reserve surveys {count} banks on lending',
    'La Réserve fédérale sonde {count} banques sur le crédit',
  ],
  [
    'canada',
    'Bank of Canada polls {count} firms on inflation',
    'La Banque du Canada sonde {count} entreprises sur l’inflation',
  ],
  ['europe', 'ECB says euro zone lending grew {rate}%', 'BCE : le crédit progresse de {rate} % en zone euro'],
  ['europe', 'Bank of England reviews {count} UK lenders', 'La Banque d’Angleterre examine {count} prêteurs'],
  [
    'asia',
    'Nikkei gains {rate}% as Bank of Japan waits',
    'Le Nikkei gagne {rate} %, la Banque du Japon patiente',
  ],
  [
    'social',
    'Korvane: tariffs of {count}% on foreign chips are coming',
    'Korvane : des droits de {count} % sur les puces étrangères arrivent',
  ],
];
