import { withFields, withRows } from './changes';
import { isRecord } from './records';
import { sameJson } from './same-json';

/**
 * What is stored by now, with all that has changed from `before` to `after`: field by field in records, row by row in
 * lists of names. What others have changed meanwhile stays.
 */
export function rebase<Value>(stored: Value, before: Value, after: Value): Value;
export function rebase(stored: unknown, before: unknown, after: unknown): unknown {
  if (sameJson(before, after)) return stored;
  if (Array.isArray(stored) && Array.isArray(before) && Array.isArray(after))
    return withRows({
      added: after.filter(row => !before.includes(row)),
      removed: before.filter(row => !after.includes(row)),
    })(stored);
  if (!isRecord(stored) || !isRecord(before) || !isRecord(after)) return after;
  const names = Object.keys({ ...before, ...after });
  return withFields(
    Object.fromEntries(names.map(name => [name, rebase(stored[name], before[name], after[name])])),
  )(stored);
}
