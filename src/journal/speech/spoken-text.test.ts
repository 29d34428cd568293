/*
 * Checks that spokenText turns the screen's signs and abbreviations into words, and that it leaves
 * text alone which already reads well.
 */
import { expect, test } from 'vitest';
import { spokenText } from './spoken-text';

test('reads signs and abbreviations as words', () => {
  // Each pair gives the written text and what is said. Several replacements meet in one text, so a
  // change in their order can show up here.
  const cases = [
    ['FVG. FVG baissier de 21\u00a0721,50 à 21\u00a0980,75', 'FVG baissier de 21721,50 à 21980,75'],
    ['Pente -12,79 point · volume 0,75×', 'Pente moins 12,79 point. volume 0,75 fois'],
    ['Biais 15 min LONG, 1 clôture(s), 2 clôture(s)', 'Biais 15 minutes Long, 1 clôture, 2 clôtures'],
    ['NVDA : 1 opération(s) P/S récente(s), 11 vente(s)', 'NVDA : 1 opération P/S récente, 11 ventes'],
    ['P95 1,6 ATR (500 bougies, NQ_1min_2026-03-05.csv).', 'P95 1,6 ATR (500 bougies).'],
    ['Milieu du range · 1 J continu · 2 J continu', 'Milieu du range. 1 jour en continu. 2 jours en continu'],
    ['Tampon 2.97 pts sur 4 h continu', 'Tampon 2,97 points sur 4 heures en continu'],
  ];
  for (const [written, said] of cases) expect(spokenText(written)).toBe(said);
});

test('leaves clocks, dates and plain sentences alone', () => {
  // The h of a clock time must stay because digits follow it, and "en continu" must not get a
  // second "en".
  const texts = [
    'De 9 h 30 à 11 h 05, heure de New York. Décision finale. Attendre.',
    'Archive du 2010-01-04 au 2026-03-06. Lecture en continu sur 240 minutes.',
  ];
  for (const text of texts) expect(spokenText(text)).toBe(text);
});
