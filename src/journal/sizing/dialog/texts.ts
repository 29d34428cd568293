/*
 * Turns a sizing snapshot and the settings into the French lines of the dialog. `sizingView` first
 * derives from the rows the capital and the flags that the texts depend on; `sizingTexts` then
 * takes that view with the snapshot and settings and returns one record keyed by place. Missing
 * figures are worded as missing, not shown as zero, and observed frequencies are labelled as
 * uncalibrated. Nothing is kept between calls.
 */
import { moment, whole } from '../../../shell/formats';
import { journalPercent, journalPercentNumber as twoDecimals } from '../../formats';
import { maximumAccountRiskPercent } from '../settings';
import type { SizingRow, SizingSettings } from '../types';
import type { SizingSnapshot } from './snapshot';

const analysisTime = moment({ month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' });
/**
 * Undefined and NaN fail the comparisons, so a missing frequency or bound counts as no share.
 */
const isShare = (value: number | undefined) => value! >= 0 && value! <= 1;
/**
 * Drops every falsy part, which lets callers write `condition && text`; a bare 0 or an empty
 * string would vanish too.
 */
const present = (parts: unknown[], between = ' · ') => parts.filter(Boolean).join(between);

/** An amount of dollars, or that there is none. */
export const money = (amount: number | undefined): string =>
  Number.isFinite(amount) ? `${twoDecimals(amount)} $ US` : 'Non fourni';

function continuationTexts({ continuation }: SizingSnapshot) {
  // Without a frequency between 0 and 1 no number is shown, even if the record says available; its
  // own label, when not empty, becomes the detail.
  if (!continuation?.available || !isShare(continuation.frequency))
    return {
      continuation: 'Continuation : non calibrée',
      'continuation-detail':
        continuation?.label || 'Échantillon historique comparable insuffisant ou indisponible.',
    };
  const { frequency, direction, n, definition, aligned, lower, upper } = continuation;
  // A direction other than 1 or -1 gives false, and `present` then leaves the side out.
  const side = direction === 1 ? 'haussière' : direction === -1 && 'baissière';
  return {
    continuation: present([`Continuation observée : ${journalPercent(frequency)}`, side]),
    'continuation-detail': present([
      Number.isFinite(n) ? `${whole(n)} cas historiques` : 'Nombre de cas non fourni',
      definition,
      !aligned && 'Mesure dans le sens opposé au setup.',
      isShare(lower) &&
        isShare(upper) &&
        `Intervalle observé ${journalPercent(lower)}–${journalPercent(upper)}`,
      'Fréquence descriptive, non calibrée pour le prochain trade.',
    ]),
  };
}

function probabilityText({ probability }: SizingSnapshot): string {
  const { allowed, frequency, n, label } = probability ?? {};
  if (allowed && isShare(frequency))
    return `TP avant SL observé : ${journalPercent(frequency)} sur ${whole(n)} cas. Fréquence non calibrée.`;
  // The bare label gets its full stop here; a longer one that already starts with the words is
  // kept as is, and others get them as a prefix.
  if (!label || label === 'TP avant SL : non calibré') return 'TP avant SL : non calibré.';
  return label.startsWith('TP avant SL') ? label : `TP avant SL : ${label}`;
}

function varTexts({ varRisk }: SizingSnapshot, settings: SizingSettings) {
  // Without a VaR record the confidence comes from the settings, so the line still names a level:
  // 0.95 reads 95 %.
  const { confidence = settings.varConfidence, lossPerContract, pending, source, coverage } = varRisk ?? {};
  // The zero defaults make a missing horizon or minimum fail its `> 0` test and read as not
  // supplied. A horizon of 300 000 ms reads as 5 minutes.
  const { horizonMs = 0, n, minSamples = 0, reason } = varRisk ?? {};
  // A loss of 0 is a known one; a missing one fails the comparison, even with `available` set.
  const isKnown = varRisk?.available && lossPerContract! >= 0;
  const lack = pending ? 'chargement de l’archive' : 'indisponible';
  const loss = isKnown ? `${money(lossPerContract)} / contrat, hors frais` : lack;
  return {
    var: `VaR historique ${Math.round(confidence * 100)} % : ${loss}`,
    'var-detail': present([
      source,
      coverage && `Données du ${coverage.start.slice(0, 10)} au ${coverage.end.slice(0, 10)}`,
      horizonMs > 0 ? `Horizon ${twoDecimals(horizonMs / 60_000)} min` : 'Horizon VaR non fourni',
      n === undefined ? 'Nombre de fenêtres non fourni' : `${n} fenêtre(s) historique(s)`,
      minSamples > 0 ? `Minimum requis : ${minSamples}` : 'Minimum requis non fourni',
      reason?.trim() || (!isKnown && 'Historique de pertes comparable indisponible.'),
    ]),
  };
}

/** The rows of a report, and what they ask of the trader's own figures. */
export function sizingView({ accounts = [], scenarios = [] }: SizingSnapshot, settings: SizingSettings) {
  const rows: readonly SizingRow[] = [...accounts, ...scenarios];
  // `every` is true for an empty list: without accounts the view counts as simulated.
  const simulated = accounts.every(row => row.simulated);
  // A scenario's equity comes first; an account's is taken only when all accounts are simulated.
  // If the result is missing, zero or negative, the typed size stands in: 0 with a size of 50 000
  // gives 50 000.
  const given = scenarios[0]?.equity ?? (simulated ? accounts[0]?.equity : undefined);
  const capital = given! > 0 ? given : settings.accountSize;
  const isCustom = settings.mode === 'custom';
  const isTyped = isCustom && simulated;
  // Below, a missing cushion becomes -1 and so counts as lacking, as does having no rows, while a
  // cushion of 0 counts as given.
  const wantsDrawdown = isTyped && settings.accountType === 'prop-firm';
  return {
    rows,
    simulated,
    capital,
    isCustom,
    isTyped,
    onlyPropFirms: rows.length > 0 && rows.every(row => row.propFirm),
    lacksCapital: isTyped && !(capital! > 0),
    lacksDrawdown: wantsDrawdown && (rows[0]?.cushion ?? -1) < 0,
    needsDrawdown: wantsDrawdown && (rows[0]?.brokerCushion ?? -1) < 0,
  };
}

/** What the dialog makes of a report's rows. */
export type SizingView = ReturnType<typeof sizingView>;

function tableHint(
  { simulationFallback, accounts }: SizingSnapshot,
  { simulated, isCustom }: SizingView,
): string {
  if (simulationFallback)
    return 'Données du compte indisponibles. Le dimensionnement simulé utilise le capital et le drawdown de référence affichés ci-dessous.';
  if (!simulated)
    return 'Capital et limites reçus des comptes, en lecture seule. La marge initiale n’est pas requise pour un compte prop firm identifié. Les fonds de plusieurs comptes ne sont jamais regroupés pour augmenter une position.';
  // `simulated` is true here with or without accounts, so the length tells a simulated account
  // from none selected.
  if (accounts?.length)
    return 'Compte Replay simulé : les limites saisies ne représentent pas un compte réel.';
  return isCustom
    ? 'Aucun compte sélectionné. La simulation utilise le capital retenu et le pourcentage de risque choisi.'
    : 'Aucun compte sélectionné. Ces budgets de risque sont simulés ; ils ne représentent pas un solde réel.';
}

function capitalHelp({ simulated, capital }: SizingView, { accountSize }: SizingSettings): string {
  if (!simulated)
    return 'Capital de simulation seulement. Pour les comptes sélectionnés, le capital réel reçu reste prioritaire.';
  // Capital differs from the typed size only when the report supplied it. A supplied equity equal
  // to that size reads like a typed one.
  return capital !== accountSize
    ? `Capital du compte simulé fourni : ${money(capital)}. Ce capital fourni est prioritaire pour cette simulation ; ce montant ne représente pas un solde réel.`
    : 'Obligatoire en mode personnalisé pour simuler sans capital déjà fourni. Le capital saisi ne représente pas un solde réel.';
}

/** Every changing line of the dialog, by the name of its place. */
export function sizingTexts(
  snapshot: SizingSnapshot,
  view: SizingView,
  settings: SizingSettings,
  warning: string,
): Record<string, string> {
  const { symbol, horizonLabel, sideLabel, asOf, score, accounts = [], total, policy } = snapshot;
  const { riskPercent } = settings;
  // With a capital of 50 000 and 1 %, the ceiling also reads as an amount, 500. In automatic mode,
  // or once an account isn't simulated, it stays a share of the capital.
  const base =
    view.isTyped && view.capital! > 0
      ? ` de la taille du compte : ${money((view.capital! * riskPercent) / 100)}`
      : ' du capital';
  // The total appears only for several accounts and never beside a simulation fallback. The status
  // joins its parts with spaces, the warning passed in first and the report's own last.
  return {
    ...continuationTexts(snapshot),
    ...varTexts(snapshot, settings),
    context:
      present([symbol, horizonLabel, sideLabel, asOf && `${analysisTime(asOf)} NY`]) ||
      'Instantané du Journal du marché actif',
    'mode-hint': view.isCustom
      ? `Paramètres personnalisés : risque par trade et par compte réglable de 0,01 à ${maximumAccountRiskPercent} %. Le capital réel et les plafonds de marge restent prioritaires.`
      : 'Profil automatique : risque 0,25 % par trade et par compte, coussin 5 %, 3 contrats maximum, VaR historique 95 %. La note ajuste le budget disponible.',
    cap: `Plafond choisi par trade et par compte : ${twoDecimals(riskPercent)} %${base}. Maximum réglable : ${maximumAccountRiskPercent} %. Ce plafond ne garantit pas la perte réalisée.`,
    'capital-help': capitalHelp(view, settings),
    'margin-help': view.onlyPropFirms
      ? 'Non requise · prop firm. Le drawdown disponible et les limites de contrats restent applicables.'
      : 'Simulation ou limite supplémentaire. La marge du courtier, si plus basse, reste prioritaire. Ce montant ne définit pas la marge requise par contrat.',
    score: Number.isFinite(score)
      ? `Score ${twoDecimals(score)}/100 · classement selon les critères affichés, pas une probabilité.`
      : 'Classement en attente de données exploitables.',
    probability: probabilityText(snapshot),
    heading: view.simulated ? 'Scénarios simulés' : 'Quantité par compte',
    'table-hint': tableHint(snapshot, view),
    total:
      accounts.length > 1 && total && !snapshot.simulationFallback
        ? `Total indicatif : ${total.quantity} contrat(s), chaque compte plafonné séparément.`
        : '',
    status: present(
      [
        warning,
        view.lacksCapital &&
          'Taille du compte requise : saisis un capital positif pour calculer la simulation personnalisée.',
        view.lacksDrawdown && 'Drawdown disponible requis pour la simulation prop firm.',
        ...(policy?.warnings ?? []),
      ],
      ' ',
    ),
  };
}
