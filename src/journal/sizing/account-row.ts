/*
 * Works out how many contracts one account may take for a trade, and gathers the French texts that
 * explain the figure. The path runs through drawdown, budget, existing exposure, risk quantity and
 * margin, each step lowering the quantity or adding a text. Two flags go along with it: a blocked
 * row ends with quantity 0, while a conditional one may still show a quantity but has nothing
 * executable. The helpers change no shared state and return undefined for a figure that is missing
 * or unusable, which is kept apart from a real 0.
 */
import { maximumAccountRiskPercent } from './settings';
import type {
  CheckedSizingSettings,
  ProbabilityAssessment,
  SizingAccount,
  SizingEligibility,
  SizingRow,
} from './types';

/** What one contract of a trade may cost. */
export type ContractRisk = Pick<
  SizingRow,
  'tradingCost' | 'stopRiskPerContract' | 'varRiskPerContract' | 'effectiveRiskPerContract'
>;

/** What all accounts of a report share. */
export interface SizingBasis {
  settings: CheckedSizingSettings;
  evaluation: ProbabilityAssessment;
  eligibility: SizingEligibility;
  /** Share of the risk budget that the grade allows. */
  riskMultiplier: number;
  /** What one contract may cost; without an effective risk none may be proposed. */
  risk: ContractRisk;
  /** French texts that hold for every account. */
  reasons: readonly string[];
}

/** Which row of a report it is. */
export interface RowPlace {
  /**
   * Counts from 0: it goes unchanged into the fallback key, but plus one into the fallback label.
   */
  index: number;
  simulated: boolean;
  /** The budget of a scenario without an account. */
  fixedBudget?: number;
}

/**
 * NaN and the infinities become undefined, so a bad figure counts as missing instead of spreading
 * through the sums.
 */
const known = (value: number | undefined) => (Number.isFinite(value) ? value : undefined);
/**
 * A missing value fails the comparison just as a negative one or NaN does, so all three give
 * undefined; known then drops Infinity.
 */
const notNegative = (value: number | undefined) => (value! >= 0 ? known(value) : undefined);
const wholeCount = (value: number | undefined) =>
  Number.isInteger(value) && value! >= 0 ? value : undefined;

/** An amount of the account under the ceiling that the trader typed. */
function limited(broker: number | undefined, typed: number | undefined) {
  if (typed === undefined) return { amount: broker, isTyped: false };
  // The typed amount can lower the broker's but not raise it: with 2000 from the broker, 1500
  // typed gives 1500, and 2500 typed leaves 2000 with isTyped false. Without a broker figure the
  // typed one stands alone.
  return { amount: Math.min(broker ?? Infinity, typed), isTyped: broker === undefined || broker > typed };
}

/** What the account already holds, and what that takes from its budget. */
function readExposure(account: SizingAccount, { tradingCost, varRiskPerContract = 0 }: ContractRisk) {
  const given = notNegative(account.existingQuantity);
  // An inventory declared incomplete makes the count unknown even when a quantity is given.
  // Fractions round up, so 1.2 contracts take the room of 2.
  const existingQuantity =
    account.inventoryComplete === false || given === undefined ? undefined : Math.ceil(given);
  // The 0 serves the sums below only; the returned quantity stays undefined, and sizeAccount
  // blocks the row for it.
  const held = existingQuantity ?? 0;
  // A missing risk may be read as 0 only when the account is known to hold nothing. Otherwise it
  // stays unknown, and so does the reserve.
  const existingRisk = notNegative(account.existingRisk) ?? (existingQuantity === 0 ? 0 : undefined);
  const existingStopRisk = notNegative(account.existingStopRisk);
  const stops =
    existingStopRisk === undefined || tradingCost === undefined ? 0 : existingStopRisk + held * tradingCost;
  // Takes the largest of the estimates, not their sum, because they measure the same holdings.
  // With a risk of 250, stops of 300 plus 2 contracts at 5 of cost, and a VaR of 140 per contract,
  // it is the maximum of 250, 310 and 280: 310.
  const existingReserve =
    existingRisk === undefined ? undefined : Math.max(existingRisk, stops, held * varRiskPerContract);
  return { existingQuantity, existingRisk, existingStopRisk, existingReserve };
}

/** What a trade may risk in the account, before the existing exposure; no budget without verified capital. */
function readBudget(
  equity: number | undefined,
  cushion: number | undefined,
  needsCushion: boolean,
  fixedBudget: number | undefined,
  { settings: { riskPercent, cushionPercent }, riskMultiplier }: SizingBasis,
) {
  const shareOf = (percent: number) => (equity! > 0 ? (equity! * percent) / 100 : undefined);
  const accountRiskLimit = shareOf(Math.min(riskPercent, maximumAccountRiskPercent));
  // A missing cushion passes only where none is needed. A negative one never passes, while 0 does
  // and leaves a capital budget of 0.
  const isCovered = cushion === undefined ? !needsCushion : cushion >= 0;
  const ofCushion = cushion === undefined ? Infinity : (cushion * cushionPercent) / 100;
  // The tighter limit wins: 1 % of 50000 is 500, 20 % of a cushion of 2000 is 400, so the budget
  // is 400. An absent cushion counts as Infinity and leaves the limit of the capital.
  const ofCapital =
    accountRiskLimit !== undefined && isCovered ? Math.min(accountRiskLimit, ofCushion) : undefined;
  // A fixed budget goes before the capital, so it holds even when equity or cushion would give
  // none.
  const baseBudget = fixedBudget ?? ofCapital;
  return {
    accountRiskLimit,
    baseBudget,
    budget: baseBudget === undefined ? undefined : baseBudget * riskMultiplier,
  };
}

/** How many more contracts the margin of the account allows; without a limit, as many as there are. */
function readMargin(account: SizingAccount, typed: number | undefined, propFirm: boolean) {
  const brokerAvailableMargin = known(account.availableMargin);
  const { amount: availableMargin, isTyped } = limited(brokerAvailableMargin, typed);
  // A margin of 0 or less per contract counts as unknown, which also keeps the division below from
  // dividing by 0.
  const marginPerContract = account.marginPerContract! > 0 ? known(account.marginPerContract) : undefined;
  const marginMaximum = wholeCount(account.marginMaximum);
  const byMargin =
    availableMargin === undefined || marginPerContract === undefined
      ? undefined
      : Math.floor(availableMargin / marginPerContract);
  // Without any limit marginQuantity is Infinity, so it means something only together with
  // marginKnown. An available margin of 0 or less counts as known, since the answer is then 0
  // whatever a contract needs.
  return {
    brokerAvailableMargin,
    availableMargin,
    manualMarginUsed: !propFirm && isTyped,
    marginPerContract,
    marginMaximum,
    marginQuantity: Math.min(byMargin ?? Infinity, marginMaximum ?? Infinity),
    marginKnown: propFirm || availableMargin! <= 0 || marginMaximum !== undefined || byMargin !== undefined,
  };
}

/** How many contracts one account may have, with every reason that limits them. */
export function sizeAccount(
  account: SizingAccount,
  { index, simulated, fixedBudget }: RowPlace,
  basis: SizingBasis,
): SizingRow {
  const { settings, evaluation, eligibility, risk } = basis;
  const reserve = risk.effectiveRiskPerContract;
  const { valid, enough, allowed, favorable } = evaluation;
  // A copy, because the notes of this account must not end up in the reasons that all accounts
  // share.
  const constraints = [...basis.reasons];
  // Too small a sample does not block; it makes the row conditional and caps it at one contract
  // further down. Only an explicit refusal of eligibility blocks here, not a missing one.
  let isBlocked =
    !valid || (enough && !(allowed && favorable)) || eligibility.allowed === false || reserve === undefined;
  let isConditional = !enough;
  const note = (text: string) => constraints.push(text);
  const condition = (text: string) => {
    isConditional = true;
    note(text);
  };
  // Goes through condition, so a row blocked this way is also marked conditional and carries the
  // text.
  const block = (text: string) => {
    isBlocked = true;
    condition(text);
  };

  // The account type in the settings touches simulated rows only; a real account must carry the
  // flag itself.
  const propFirm = account.propFirm === true || (simulated && settings.accountType === 'prop-firm');
  const equity = known(account.equity);
  const brokerCushion = known(account.cushion);
  const { amount: cushion, isTyped: manualDrawdownUsed } = limited(
    brokerCushion,
    settings.manualAvailableDrawdown,
  );
  const drawdownConditional = !simulated && manualDrawdownUsed && brokerCushion === undefined;
  // A real account and a prop firm need a cushion; an ordinary simulated account may be sized from
  // its equity alone.
  const budgets = readBudget(equity, cushion, !simulated || propFirm, fixedBudget, basis);
  const { accountRiskLimit, budget } = budgets;
  if (budget === undefined) {
    if (!simulated) block('Solde positif et marge de perte vérifiée requis pour le budget du compte.');
    else if (!(equity! > 0))
      block('Taille du compte requise : saisir un capital positif pour la simulation personnalisée.');
    else if (cushion === undefined)
      block(
        'Drawdown disponible requis pour simuler un compte prop firm : aucun coussin n’est déduit du capital nominal.',
      );
    else block('Coussin de perte négatif : aucune quantité supplémentaire proposée.');
  }
  if (manualDrawdownUsed)
    note(
      'Drawdown disponible saisi appliqué comme plafond ; il ne peut pas augmenter le coussin reçu du compte.',
    );
  if (drawdownConditional)
    condition(
      'Drawdown saisi non vérifié auprès du compte : analyse conditionnelle, aucune exécution autorisée.',
    );
  if (cushion === 0) note('Drawdown disponible nul : quantité 0.');
  if (accountRiskLimit !== undefined)
    note(
      `Plafond de risque choisi par trade : ${settings.riskPercent} % du capital de ce compte (${accountRiskLimit.toFixed(2)} USD), exposition existante, frais et glissement inclus. Réglable jusqu’à ${maximumAccountRiskPercent} %.`,
    );

  const exposure = readExposure(account, risk);
  const { existingQuantity, existingRisk, existingReserve } = exposure;
  if (existingQuantity === undefined) block('Exposition existante du compte non vérifiée.');
  if (existingRisk === undefined) block('Risque des positions/ordres existants non vérifié : aucun ajout.');
  if (account.error || account.eligible === false) {
    isBlocked = true;
    note(account.error || 'Compte non éligible selon les contrôles existants.');
  }

  // The lower ceiling minus what is held: with 5 in the settings, 3 for the account and 1 held, 2
  // remain. An account already above its ceiling gets 0, not a negative count.
  const room = Math.max(
    0,
    Math.min(settings.maxContracts, wholeCount(account.contracts) ?? Infinity) - (existingQuantity ?? 0),
  );
  const remainingBudget =
    budget === undefined || existingReserve === undefined ? 0 : Math.max(0, budget - existingReserve);
  // Rounds down so that the budget is not exceeded: 600 left at 250 per contract gives 2.
  const riskQuantity = reserve === undefined ? 0 : Math.floor(remainingBudget / reserve);
  const { requestedQuantity } = settings;
  let quantity = Math.min(riskQuantity, room, requestedQuantity ?? Infinity, enough ? Infinity : 1);
  if (room === 0) note('Plafond de contrats atteint, exposition existante incluse.');
  if (riskQuantity === 0 && reserve !== undefined && budget !== undefined)
    note("Budget disponible inférieur au risque d'un contrat : quantité 0.");
  if (requestedQuantity! > quantity)
    note('Quantité demandée limitée par le risque, la marge ou le plafond de contrats.');

  // marginQuantity is taken out here because the rest is spread into the row at the end.
  const { marginQuantity, ...margins } = readMargin(account, settings.manualAvailableMargin, propFirm);
  const { marginPerContract } = margins;
  if (propFirm)
    note(
      'Marge initiale non requise · compte prop firm. Drawdown, limites de risque et plafond de contrats restent applicables.',
    );
  else if (margins.availableMargin! <= 0) {
    quantity = 0;
    note('Marge disponible nulle ou négative : quantité 0.');
  } else {
    // Runs when the margin is unknown too: marginQuantity is then Infinity and changes nothing, so
    // the condition below has to mark the row.
    quantity = Math.min(quantity, marginQuantity);
    if (!margins.marginKnown)
      condition('Quantité conditionnelle : marge initiale par contrat ou capacité de marge non vérifiée.');
    else if (quantity === 0 && riskQuantity > 0 && room > 0)
      note('Marge initiale insuffisante : quantité 0.');
  }
  if (margins.manualMarginUsed) {
    note('Marge disponible saisie manuellement ; elle ne peut pas augmenter la marge reçue du courtier.');
    if (margins.brokerAvailableMargin === undefined)
      condition('Marge saisie non vérifiée auprès du courtier : validation requise avant exécution.');
  }
  if (!favorable) condition("Avantage net après frais non confirmé : aucune éligibilité d'exécution.");

  // Both must be exactly true, so a missing answer does not count as permission.
  const isEligible = eligibility.allowed === true && account.eligible === true;
  if (simulated) note('Simulation uniquement : aucun compte réel et aucune exécution.');
  else if (!isEligible)
    condition('Validation finale des gardes existantes requise ; aucun ordre autorisé par cette analyse.');
  // Comes after all the checks, so that their texts are complete, and before the amounts below, so
  // that these match the final quantity.
  if (isBlocked) quantity = 0;
  const executionAllowed = !simulated && isEligible && !isBlocked && !isConditional && quantity > 0;
  // The fallback does not alter the result: without a reserve the row is blocked and the quantity
  // already 0.
  const riskAmount = quantity * (reserve ?? 0);
  return {
    key: account.key ?? `${simulated ? 'simulation' : 'account'}-${index}`,
    label: account.label ?? (simulated ? 'Compte simulé' : `Compte ${index + 1}`),
    simulated,
    equity,
    cushion,
    brokerCushion,
    manualAvailableDrawdown: settings.manualAvailableDrawdown,
    manualDrawdownUsed,
    drawdownConditional,
    propFirm,
    manualAvailableMargin: settings.manualAvailableMargin,
    ...margins,
    marginRequired: propFirm || marginPerContract === undefined ? undefined : quantity * marginPerContract,
    ...exposure,
    combinedRisk: existingReserve === undefined ? undefined : existingReserve + riskAmount,
    riskPercent: settings.riskPercent,
    ...budgets,
    remainingBudget,
    ...risk,
    riskQuantity,
    quantity,
    executableQuantity: executionAllowed ? quantity : 0,
    conditional: isConditional,
    maximum: room,
    riskAmount,
    constraints: [...new Set(constraints)],
  };
}
