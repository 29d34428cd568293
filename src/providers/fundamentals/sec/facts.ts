import { calendarDay } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';

/** A filed figure of a company. */
export interface FactRow {
  value: number;
  /** Absent for a balance, which holds at its end. */
  start?: string;
  end: string;
  filed: string;
  concept: string;
  taxonomy: string;
  unit: string;
  form: string;
  accession?: string;
  startTime: number;
  endTime: number;
}

/** What is read of the filed facts of a company. */
export interface FactQuery {
  /** Facts of periods that end, or of filings made, after this time are not known yet. */
  asOf: number;
  /** Balances instead of periods. */
  instant?: boolean;
  forms?: ReadonlySet<string>;
}

const annualNames = ['10-K', '20-F', '40-F'];
const withAmendments = (names: string[]) => new Set(names.flatMap(name => [name, `${name}/A`]));
/** The forms that close a fiscal year. */
export const annualForms = withAmendments(annualNames);
const allForms = withAmendments([...annualNames, '10-Q']);

const concepts = {
  eps: ['EarningsPerShareDiluted'],
  revenue: [
    'RevenueFromContractWithCustomerExcludingAssessedTax',
    'RevenueFromContractWithCustomerIncludingAssessedTax',
    'Revenues',
    'SalesRevenueNet',
  ],
  netIncome: ['NetIncomeLoss', 'ProfitLoss'],
  operatingIncome: ['OperatingIncomeLoss'],
  assets: ['Assets'],
  equity: ['StockholdersEquity', 'StockholdersEquityIncludingPortionAttributableToNoncontrollingInterest'],
  operatingCashFlow: ['NetCashProvidedByUsedInOperatingActivities'],
  capitalExpenditure: ['PaymentsToAcquirePropertyPlantAndEquipment'],
  currentAssets: ['AssetsCurrent'],
  currentLiabilities: ['LiabilitiesCurrent'],
  totalLiabilities: ['Liabilities'],
  cash: ['CashAndCashEquivalentsAtCarryingValue'],
};

/** A figure of the statements that companies file under one or several names. */
export type StatementField = keyof typeof concepts;

/** One member of an untrusted record. */
export function member(value: unknown, name: string): unknown {
  return typeof value === 'object' && value !== null && Object.hasOwn(value, name)
    ? (value as Record<string, unknown>)[name]
    : undefined;
}

/** A text of a file as it can be shown. */
export function cleanText(value: unknown): string | undefined {
  return typeof value === 'string' ? value.replace(/\s+/g, ' ').trim().slice(0, 160) || undefined : undefined;
}

/** The ten digits of an issuer's number. */
export function cikValue(value: unknown): string | undefined {
  const digits = String(value ?? '').replace(/^CIK/i, '');
  return /^\d{1,10}$/.test(digits) && Number(digits) > 0 ? digits.padStart(10, '0') : undefined;
}

function readFact(fact: unknown, { asOf, instant = false, forms = allForms }: FactQuery) {
  const [value, start, end, filed, form] = ['val', 'start', 'end', 'filed', 'form'].map(name =>
    member(fact, name),
  );
  const dateOf = (text: unknown) => (typeof text === 'string' ? calendarDate(text) : undefined);
  const [startTime, endTime, filedTime] = [start, end, filed].map(dateOf);
  if (typeof value !== 'number' || !Number.isFinite(value) || !forms.has(String(form))) return undefined;
  if (endTime === undefined || filedTime === undefined) return undefined;
  if (endTime > asOf || filedTime > asOf || filedTime < endTime) return undefined;
  const isInstant = start === undefined || start === null;
  if (instant !== isInstant) return undefined;
  if (!instant && (startTime === undefined || startTime > endTime)) return undefined;
  return {
    value,
    ...(instant ? {} : { start: String(start) }),
    end: String(end),
    filed: String(filed),
    form: String(form),
    accession: cleanText(member(fact, 'accn')),
    startTime: startTime ?? endTime,
    endTime,
  };
}

/** The known facts under one name, by end and start. Of several filings of one period the last one counts. */
export function factRows(
  file: unknown,
  { taxonomy, concept, unit }: Pick<FactRow, 'taxonomy' | 'concept' | 'unit'>,
  query: FactQuery,
): FactRow[] {
  const path = ['facts', taxonomy, concept, 'units', unit];
  const facts = path.reduce(member, file);
  const windows = new Map<string, FactRow>();
  for (const fact of Array.isArray(facts) ? facts : []) {
    const found = readFact(fact, query);
    if (!found) continue;
    const row: FactRow = { ...found, concept, taxonomy, unit };
    const key = `${row.start} ${row.end}`;
    const known = windows.get(key);
    const isLater =
      !known ||
      row.filed > known.filed ||
      (row.filed === known.filed && (row.accession ?? '') > (known.accession ?? ''));
    if (isLater) windows.set(key, row);
  }
  return [...windows.values()].sort((a, b) => a.endTime - b.endTime || a.startTime - b.startTime);
}

/** The known facts of a field, a list for each name under which it is filed; the first names count most. */
export function fieldRows(file: unknown, field: StatementField, query: FactQuery): FactRow[][] {
  const unit = field === 'eps' ? 'USD/shares' : 'USD';
  return concepts[field].map(concept => factRows(file, { taxonomy: 'us-gaap', concept, unit }, query));
}

/** The days of a period, with its first and its last one. */
export const daysOf = ({ startTime, endTime }: Pick<FactRow, 'startTime' | 'endTime'>) =>
  (endTime - startTime) / calendarDay + 1;

const within = (least: number, most: number) => (days: number) => days >= least && days <= most;
const isYearLong = within(350, 380);
const isQuarterLong = within(75, 105);

/** Whether a fact tells of a fiscal year. */
export const isYear = (row: FactRow) => isYearLong(daysOf(row));
/** Whether a fact tells of a quarter. */
export const isQuarter = (row: FactRow) => isQuarterLong(daysOf(row));
/** Whether so many days are about a year. */
export const isAboutYear = isYearLong;
