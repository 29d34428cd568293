import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { type RoadOptions, walk } from './open';
import { loadReplay } from './steps';

const world: RoadOptions = { at: '2026-03-06T09:40', demoKeys: true, news: true };

/** What each tab shows once it has data. */
const filled = {
  technical: ['#market-outlook-context', /Horizon/],
  news: ['#market-news-bull', /\w{4}/],
  flip: ['#market-flip-components', /couverture [1-9]/],
  macro: ['#market-macro-receipt', /^[1-9].*couverture du biais [1-9]/],
  global: ['#market-global-blocks', /Technique.*[1-3]\/3 unités/s],
} as const;

async function visitTabs(page: Page): Promise<void> {
  for (const [tab, [part, text]] of Object.entries(filled)) {
    await page.click(`#market-tab-${tab}`);
    await expect.poll(() => page.locator(part).textContent()).toMatch(text);
    expect(await page.locator('#market-commentary > [role=tabpanel]:visible').count()).toBe(1);
    const journal = page.locator('#market-commentary');
    expect(await journal.evaluate(one => one.scrollWidth - one.clientWidth), tab).toBeLessThanOrEqual(1);
  }
}

test('all five tabs fill, also in the journal’s own window; tab and settings survive a reload', () =>
  walk(world, async ({ page, press, reads, reload }) => {
    await press('market-tab-macro');
    await press('market-macro-public');
    await reads('market-macro-public-status', /4\/4 disponible/);
    await page.selectOption('#market-macro-horizon', 'medium');
    await page.check('#market-macro-countries [value=CA]');
    await reads('market-macro-country-analysis', /FRED · .*Canada/s);
    await page.locator('#market-tab-macro').press('ArrowRight');
    await page.click('#market-global-horizon-4h');
    // The simulated storage may lose what a busy machine is still writing.
    const stored = () => page.evaluate(() => panel.local.get('journalGlobalAnalysisV1'));
    await expect.poll(stored).toMatchObject({ journalGlobalAnalysisV1: { horizon: '4h' } });

    await reload();
    await reads('market-global-bias', /^4 heures continu/);
    await reads('market-global-time', /US, CA$/);
    await press('market-tab-macro');
    await reads('market-macro-time', /^Moyen terme/);
    await reads('market-macro-country-analysis', /FRED · /);

    const [own] = await Promise.all([page.context().waitForEvent('page'), press('market-commentary-detach')]);
    await visitTabs(own);
  }));

test('the tabs fill on the phone, no wider than its screen, also with EODHD’s news and figures', () =>
  walk({ ...world, path: '/android' }, async ({ page, reads }) => {
    await page.locator('#chart-market-commentary').dispatchEvent('click');
    await visitTabs(page);

    for (const id of ['market-tab-macro', 'macro-open-eodhd', 'eodhd-market-connect'])
      await page.click(`#${id}`);
    await reads('eodhd-market-status', /^News : [1-9]\d* titre/);
    await page.click('#eodhd-market-view');
    await page.selectOption('#market-news-source', 'EODHD');
    await reads('market-news-status', /^[1-9]\d* nouvelle/);
    await page.click('#market-tab-flip');
    /** One late answer ends the loading, and the panel says so: then the trader clicks again. */
    const load = async () => {
      const isLoading = /chargement de/.test((await page.textContent('#market-flip-load-status'))!);
      if (!isLoading) await page.locator('#market-fundamental-archive-load').dispatchEvent('click');
      return page.locator('#market-fundamental-top-rows [title*=EODHD]').count();
    };
    await expect.poll(load).toBeGreaterThan(0);
  }));

test('in a replay the tabs know a release from its time on, and forget it on the way back', () =>
  walk(world, async ({ page, press, reads }) => {
    const released = page.locator('#market-macro-publication-rows tr', { hasText: /2026-03-06\s08\sh\s30/ });
    await press('market-tab-macro');
    await reads('market-macro-publication-rows', /Payrolls/);
    await press('chart-open-replay');
    await loadReplay({ page, reads }, '2026-03-06T08:29');
    async function knows(time: string, isKnown: boolean): Promise<void> {
      await press('market-tab-macro');
      await reads('market-macro-time', new RegExp(`lecture 2026-03-06 ${time}`));
      await expect.poll(async () => (await released.count()) > 0).toBe(isKnown);
      await press('market-tab-news');
      await page.fill('#market-news-search', 'Payrolls Change');
      await reads(
        'market-news-status',
        new RegExp(`^${isKnown ? '[1-9]' : '0'} .*Replay 2026-03-06 ${time}`),
      );
    }
    await knows('08 h 29', false);
    for (const _ of [1, 2]) await page.click('#replay-next-bar');
    await knows('08 h 31', true);
    await page.click('#replay-reset');
    await knows('08 h 29', false);

    await press('market-tab-flip');
    await reads('market-flip-load', /rapports historiques/);
    await press('market-flip-load');
    await reads('market-fundamental-coverage', /^Replay · [1-9]\d* titre/);
    await press('market-tab-global');
    await reads('market-global-blocks', /Fondamentaux.*exclus du replay.*Macro.*exclus du replay/s);
  }));

test('one voice at a time: a tab takes it from the journal, and loses it with its analysis', () =>
  walk(world, async ({ page, press, reads }) => {
    await page.evaluate(() => {
      // Every text goes on for ever.
      speechSynthesis.speak = utterance => void utterance.dispatchEvent(new Event('start'));
      Object.defineProperty(speechSynthesis, 'speaking', { value: true });
    });
    const isJournalRead = () => page.getAttribute('#market-commentary-audio', 'aria-pressed');
    await press('market-commentary-audio');
    await expect.poll(isJournalRead).toBe('true');
    await press('market-tab-macro');
    await reads('market-macro-time', /lecture/);
    await press('market-macro-audio');
    await reads('market-macro-audio-status', /Instantané figé · étape 1\//);
    await expect.poll(isJournalRead).toBe('false');

    await page.selectOption('#market-macro-horizon', 'long');
    await reads('market-macro-audio-status', /Sélection macro modifiée/);
    await press('market-macro-audio');
    await press('chart-journal-audio-toggle');
    await reads('market-macro-audio-status', /pour changer d’analyse audio/);

    await press('market-tab-flip');
    await reads('market-fundamental-step-title', /^Étape 1/);
    await press('market-fundamental-audio');
    await reads('market-fundamental-audio-status', /^Lecture de l’instantané/);
    await press('chart-journal-audio-toggle');
    await reads('market-fundamental-audio-status', /^Lecture fondamentale arrêtée pour changer de mode/);
  }));
