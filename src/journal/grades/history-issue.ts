/*
 * Explains in French why past trades don't support an entry. The checks run from the most basic to
 * the finest: unusable levels, then too little history, then a result that misses its threshold.
 * The first that applies decides the text, and undefined means that the history speaks for the
 * entry.
 */
import { counted } from '../../shell/french';
import { audioNumber, entryShare } from '../formats';
import { historicalMinimum } from '../sizing/trade-probability';
import type { SizingProbability } from '../sizing/types';

/** Why past trades don't speak for an entry: a French label and the sentences behind it. */
export interface HistoryIssue {
  label: string;
  detail: string;
}

/** What past trades have against an entry; nothing when they speak for it. */
export function journalHistoryIssue(
  probability: SizingProbability,
  pending = false,
): HistoryIssue | undefined {
  const { valid, n, frequency, tested, strict, allowed, favorable, entryRequired, breakEven } = probability;
  if (!valid)
    return {
      label: 'TP/SL à vérifier',
      detail:
        'Vérifie les niveaux TP/SL et la valeur du point du contrat pour calculer le seuil après frais.',
    };
  // Pending matters only here: once a frequency exists, it is judged even while counting goes on.
  if (frequency === undefined)
    return pending
      ? {
          label: 'Calcul TP/SL en cours',
          detail: 'Le calcul des entrées historiques comparables est en cours.',
        }
      : {
          label: 'Historique TP/SL insuffisant',
          detail: `${counted(n, 'entrée comparable')} sur les ${historicalMinimum} requises pour tester le TP avant le SL.`,
        };
  if (allowed && favorable) return undefined;

  const observed = `TP avant SL observé dans ${entryShare(frequency)} des ${audioNumber(n)} entrées comparables.`;
  // The negated test also takes in a missing or NaN figure, as well as a tested rate that reaches
  // the threshold while the entry is still not both allowed and favorable.
  if (!(tested! < entryRequired!))
    return {
      label: 'Avantage TP/SL non confirmé',
      detail: `${observed} Le score historique conservateur après frais doit être positif.`,
    };
  const basis = strict ? 'Borne basse à 95 %' : 'Fréquence observée';
  const [reached, needed] = [entryShare(tested), entryShare(entryRequired)];
  const short = `${strict ? 'Borne' : 'TP/SL'} ${reached} < ${needed}`;
  // Two different rates can be written alike once formatted. The label then says "sous le seuil"
  // in words, as the same figure on both sides of "<" would contradict itself.
  return {
    label: reached === needed ? `${basis} sous le seuil` : short,
    detail: `${observed} ${basis} retenue ${reached}. Seuil d’entrée ${needed}, équilibre après frais ${entryShare(breakEven)}.`,
  };
}
