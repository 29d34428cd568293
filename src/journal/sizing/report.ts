/*
 * Turns one trade idea and its evidence into a sizing report with a probability, a grade, the risk
 * of one contract and a row for each account. The settings are checked first, because their costs
 * feed both the probability test and the contract risk. That test then decides whether a stop risk
 * can be computed, and it supplies the calibration of the grade when the sample isn't split. Risk
 * multiplier, contract risk and shared reasons are gathered in one basis from which the rows are
 * sized. Simulated scenarios take the place of accounts only when none is given.
 */
import { type ContractRisk, type SizingBasis, sizeAccount } from './account-row';
import { contractCost } from './contract-cost';
import { assessQuality, continuationEvidence, type GradedSetup } from './grade';
import { validatedPositionVaR } from './position-var';
import { positionSizingDefaults, positionSizingSettings } from './settings';
import { evaluateTradeProbability } from './trade-probability';
import type {
  CheckedSizingSettings,
  ProbabilityAssessment,
  SizingEligibility,
  SizingInput,
  SizingProbability,
  SizingReport,
  SizingRow,
  VarResult,
} from './types';

/** What one contract of the trade may cost, in US dollars, trading costs included once. */
function contractRisk(
  { idea, contract }: SizingInput,
  settings: CheckedSizingSettings,
  { valid }: ProbabilityAssessment,
  varRisk: VarResult,
): ContractRisk {
  // A distance of zero leaves the trading costs alone. If even these can't be computed, the empty
  // result leaves effectiveRiskPerContract undefined, which sharedReasons is told of as a missing
  // reserve.
  const tradingCost = contractCost(contract, 0, settings);
  if (Number.isNaN(tradingCost)) return {};
  // The loss read from past windows has no costs in it, so they are added here to make it
  // comparable with the stop risk.
  const varRiskPerContract = varRisk.available ? varRisk.lossPerContract! + tradingCost : undefined;
  // An invalid assessment may mean that there is no idea at all, so this return has to come before
  // the levels are read.
  if (!valid) return { tradingCost, varRiskPerContract };
  const stopRiskPerContract = contractCost(contract, Math.abs(idea!.entry - idea!.stop), settings);
  // The larger risk counts, not the sum of both. With 56 dollars at the stop and 80 from the VaR
  // the reserve is 80; without a VaR it stays 56.
  const effectiveRiskPerContract = Math.max(stopRiskPerContract, varRiskPerContract ?? 0);
  return { tradingCost, stopRiskPerContract, varRiskPerContract, effectiveRiskPerContract };
}

/** What the grade rests on: the older cases of an archive, so that the newer ones can check it. */
function gradedSetup(
  input: SizingInput,
  evaluation: ProbabilityAssessment,
): { setup: GradedSetup; calibration: ProbabilityAssessment } {
  const { idea, contract, sample } = input;
  const { fullArchive, splitAt, training, validation } = sample ?? {};
  // Unless the archive is completely split, the whole sample makes the grade and the evaluation
  // already at hand is its calibration.
  if (!fullArchive || !Number.isFinite(splitAt) || !training || !validation)
    return { setup: input, calibration: evaluation };
  // The older cases replace the sample and carry the newer ones as their validation. The test runs
  // again on the older cases alone, with the policy that was already checked, so that both results
  // face the same thresholds.
  return {
    setup: { ...input, sample: { ...training, validation } },
    calibration: evaluateTradeProbability(idea, contract, training, evaluation.policy),
  };
}

/**
 * Assessments mark what can't be computed with NaN; the report leaves such a value undefined.
 */
const finite = (value: number | undefined) => (Number.isFinite(value) ? value : undefined);

/**
 * Here n keeps the number of entries even when it is too small for the test, and is 0 when it is
 * missing, negative or fractional. The rate required for an entry is the higher of the asked one
 * and the break-even: 0.35 asked with a break-even of 0.42 gives 0.42.
 */
function probabilityOf(
  { policy, valid, enough, breakEven, required, interval, ...assessed }: ProbabilityAssessment,
  entered: number | undefined,
): SizingProbability {
  const { frequency, tested, allowed, favorable } = assessed;
  return {
    calibrated: false,
    label: enough && valid ? 'Fréquence historique TP avant SL, non calibrée' : 'TP avant SL : non calibré',
    n: Number.isInteger(entered) && entered! >= 0 ? entered! : 0,
    frequency,
    lower: interval?.low,
    upper: interval?.high,
    valid,
    allowed,
    favorable,
    strict: policy.strict,
    tested,
    breakEven: finite(breakEven),
    required: finite(required),
    entryRequired: valid ? Math.max(required, breakEven) : undefined,
  };
}

/** The French reasons that hold for every account, in their order. */
function sharedReasons(
  { warnings }: CheckedSizingSettings,
  { valid, enough, allowed }: ProbabilityAssessment,
  varRisk: VarResult,
  hasReserve: boolean,
  eligibility: SizingEligibility,
): string[] {
  // A copy, because the warnings also go out with the settings as the policy of the report.
  const reasons = [...warnings];
  reasons.push(
    varRisk.available
      ? `Réserve par contrat : maximum du risque au SL et de la VaR ${Math.round(100 * varRisk.confidence!)} %, frais et glissement comptés une seule fois. La VaR n'est pas une perte maximale.`
      : `${varRisk.reason} Dimensionnement au SL conservé ; aucune VaR inventée.`,
  );
  // Valid levels aren't enough: contractRisk gives no reserve either when the trading cost can't
  // be computed.
  if (!valid || !hasReserve)
    reasons.push('Entrée, SL, TP ou valeur monétaire du contrat invalide : aucune quantité proposée.');
  // Too few cases also make allowed false, so the else keeps the threshold message for samples
  // that are large enough.
  if (!enough)
    reasons.push(
      'Historique TP/SL insuffisant : quantité de risque indicative limitée à un contrat, non calibrée et sans exécution.',
    );
  else if (!allowed) reasons.push('Seuil statistique existant non atteint : proposition bloquée.');
  // The caller's own text replaces the general one and is added whatever allowed says. Without a
  // text only an explicit false adds a reason; undefined adds none.
  if (eligibility.reason) reasons.push(eligibility.reason);
  else if (eligibility.allowed === false)
    reasons.push('Garde de risque/exécution existante : proposition bloquée.');
  return reasons;
}

/** What may be simulated while there is no account: the given or the typed one, else some plain budgets. */
function simulate({ simulation }: SizingInput, basis: SizingBasis): SizingRow[] {
  const { settings } = basis;
  const account = { existingQuantity: 0, ...simulation?.account };
  if (settings.mode === 'custom') {
    // A positive equity of the simulated account goes before the typed size. Zero, negative or
    // missing equity falls back to that size, which may be undefined too.
    const equity = account.equity! > 0 ? account.equity : settings.accountSize;
    const custom = {
      key: 'simulation-custom',
      label: 'Compte personnalisé · simulation',
      ...account,
      equity,
    };
    return [sizeAccount(custom, { index: 0, simulated: true }, basis)];
  }
  if (simulation?.account) return [sizeAccount(account, { index: 0, simulated: true }, basis)];
  // Each default budget makes a scenario of its own, so 25, 50 and 100 dollars give three rows
  // that have a fixed budget instead of an equity.
  return positionSizingDefaults.simulationRiskBudgets.map((fixedBudget, index) => {
    const label = `Simulation · risque maximal ${fixedBudget} USD`;
    const scenario = { key: `simulation-${fixedBudget}`, label, existingQuantity: 0 };
    return sizeAccount(scenario, { index, simulated: true, fixedBudget }, basis);
  });
}

const sumOf = (rows: readonly SizingRow[], field: 'quantity' | 'riskAmount' | 'executableQuantity') =>
  rows.reduce((sum, row) => sum + row[field], 0);

/**
 * Proposes how many contracts a trade may have in each account, with the grade of its setup and everything that limits
 * it. It sends no order: the guards of the accounts have the last word.
 */
export function assessPositionSizing(input: SizingInput): SizingReport {
  const { idea, contract, sample, accounts: given = [], eligibility = {}, asOf } = input;
  const settings = positionSizingSettings(input.policy);
  const { commission, slippageTicks, varConfidence } = settings;
  // The costs come last so that they override those of probabilityPolicy: the test and
  // contractRisk must charge the same commission and slippage.
  const evaluation = evaluateTradeProbability(idea, contract, sample, {
    ...input.probabilityPolicy,
    commission,
    slippage: slippageTicks,
  });
  const continuation = continuationEvidence(input.continuation, idea?.side);
  // Only the grade works with the split sample; the reported probability and the reasons keep to
  // the evaluation of the whole one.
  const { setup, calibration } = gradedSetup(input, evaluation);
  const quality = assessQuality(setup, calibration, continuation);
  const varRisk = validatedPositionVaR(input.varRisk, { idea, contract, confidence: varConfidence, asOf });
  const risk = contractRisk(input, settings, evaluation, varRisk);
  const reasons = sharedReasons(
    settings,
    evaluation,
    varRisk,
    risk.effectiveRiskPerContract !== undefined,
    eligibility,
  );
  const { riskMultiplier } = quality;
  const basis: SizingBasis = { settings, evaluation, eligibility, riskMultiplier, risk, reasons };

  const accounts = given.map((account, index) =>
    sizeAccount(account, { index, simulated: account.simulationOnly === true }, basis),
  );
  // A single given account is enough to leave out the scenarios, so the rows never mix the two
  // kinds.
  const scenarios = accounts.length ? [] : simulate(input, basis);
  const rows = accounts.length ? accounts : scenarios;
  // The joined reasons have to follow the spread, or those of the grade alone would overwrite
  // them.
  return {
    ...quality,
    reasons: [...quality.reasons, ...reasons],
    probability: probabilityOf(evaluation, sample?.entered),
    continuation,
    varRisk,
    policy: settings,
    accounts,
    scenarios,
    rows,
    total: {
      quantity: sumOf(rows, 'quantity'),
      riskAmount: sumOf(rows, 'riskAmount'),
      executableQuantity: sumOf(rows, 'executableQuantity'),
      label: accounts.length
        ? 'Comptes indépendants, sans mutualisation des budgets'
        : 'Scénarios alternatifs de simulation, non cumulables',
    },
  };
}
