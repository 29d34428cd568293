/*
 * Drives the wired market journal through its page over a replay and checks what a trader would
 * read there. Each test calls openJournal, which builds a fresh document and real choices, journal
 * and pass around a bare panel object, then repeats passes until the unit cards are filled. The
 * panel's scheduleRender does nothing, so a test that needs the page redrawn calls run itself. The
 * passes read one market made for a fixed instant.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createJournalChoices } from '../../journal/panel/choices';
import markup from '../../journal/panel/dom.html?raw';
import { createJournal } from '../../journal/pass/journal';
import { testMarket } from '../../journal/pass/market.fixture';
import weightsMarkup from '../../journal/weights/dom.html?raw';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createPanelPass } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';
import { wireJournalPanel } from './wire-journal-panel';

/**
 * The offset is written out, so the instant doesn't depend on the machine's time zone. New York is
 * at UTC-5 on this date, which gives the 10 h 37 min 20 s expected in the status line.
 */
const now = Date.parse('2026-03-05T10:37:20-05:00');
const text = (id: string) => $(id)!.textContent!.trim();
/**
 * Names of the visible cards in page order. Each heading is cut at its first separator, so "15 min
 * · …" becomes "15 min" and the tests compare units, not the readings behind them.
 */
const shownCards = () =>
  [...$('market-commentary-frames')!.children]
    .filter(card => !(card as HTMLElement).hidden)
    .map(card => card.querySelector('h3')!.textContent!.split(' · ')[0]);
const comments = () => [...$('market-commentary-log')!.children].map(line => line.textContent!);

/**
 * Setting a value from script fires no event, so the change is dispatched by hand. It doesn't
 * bubble: only listeners on the select itself hear it.
 */
function choose(id: string, value: string): void {
  const select = $<HTMLSelectElement>(id)!;
  select.value = value;
  select.dispatchEvent(new Event('change'));
}

/** The test page is small, but everything in it counts as seen. */
class FullSight {
  constructor(private readonly tell: (entries: { target: Element; isIntersecting: boolean }[]) => void) {}

  observe(target: Element) {
    // Reported in a microtask, so that observe returns first, as with a real observer: the caller
    // can finish its wiring before the callback draws.
    queueMicrotask(() => this.tell([{ target, isIntersecting: true }]));
  }
}

/** The journal over a replay, which runs when asked. */
async function openJournal() {
  // The template tags are stripped because what stands inside a template isn't part of the
  // document, and lookups by id would miss it. The viewport and the level select are added here
  // since the journal's own markup is joined to a chart page.
  document.body.innerHTML = `<main id="chart-viewport"></main><select id="chart-level-frame"><option value="5m">5 min</option></select>
    ${`${markup}${weightsMarkup}`.replaceAll(/<\/?template[^>]*>/g, '')}`;
  const local = createMemoryArea();
  const choices = createJournalChoices({ settings: createSettings(local), local, refresh: () => {} });
  const journal = createJournal({
    choices,
    readers: {},
    isNasdaq: () => true,
    chartUnit: () => '5m',
    cards: () => [],
  });
  const market = testMarket(now, { replay: true });
  const pass = createPanelPass({ market: () => market, threshold: () => 1.5 });
  pass.add(1, 'journal', reading => void journal.run(reading));
  // Holds just what the wiring needs for these tests, hence the cast. With android set, the
  // journal isn't made detachable; fullWindow stays unset, so closeChartJournal is still provided.
  const panel = {
    journal,
    journalChoices: choices,
    journalReaders: {},
    scheduleRender: () => {},
    displayMarket: () => market,
    mode: { android: true },
  } as unknown as Panel;
  wireJournalPanel(panel);
  // The result of journal.run isn't awaited, so passes are repeated until each visible card has a
  // name and at least nine are shown.
  await vi.waitFor(() => {
    pass.run();
    expect(shownCards()).not.toContain('');
    expect(shownCards().length).toBeGreaterThan(8);
  });
  return { panel, local, choices, run: pass.run };
}

beforeEach(() => void vi.stubGlobal('IntersectionObserver', FullSight));

test('the journal and its copy over the chart say the same, and a pass without news writes nothing', async () => {
  const { run } = await openJournal();
  expect(text('market-commentary-status')).toMatch(/^MNQH6 · Replay · 10 h 37 min 20 s NY$/);
  // The part's name travels in both arrays so that a failure tells which part differs.
  for (const part of ['bias', 'context', 'consensus', 'stop', 'target', 'gap'])
    expect([part, text(`chart-journal-${part}`)]).toEqual([part, text(`market-outlook-${part}`)]);
  expect(text('market-outlook-context')).toMatch(/^Horizon 15 min · /);
  expect(text('market-outlook-consensus')).toMatch(/^Unités du consensus · 1 min .+ · 1 j /);
  expect(comments()[0]).toMatch(/Tendances observées|Attention · Confluence/);

  const observer = new MutationObserver(() => {});
  // Watching starts after the page has settled. Even writing the same text again through
  // textContent would leave a record, so this pass must skip unchanged values altogether.
  // takeRecords reads the queue at once, without waiting for the observer's callback.
  observer.observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true });
  run();
  expect(observer.takeRecords().map(({ target }) => target)).toEqual([]);
});

test('a unit that is switched off and on again comes back to its place', async () => {
  const { run } = await openJournal();
  const all = shownCards();
  const box = $('market-commentary-options')!.querySelector<HTMLInputElement>('[value="15m"]')!;
  box.click();
  run();
  // Only the switched-off unit may vanish; the others keep their order. The second click must
  // bring it back in the middle of the list, not at its end.
  expect(shownCards()).toEqual(all.filter(name => name !== '15 min'));
  box.click();
  run();
  expect(shownCards()).toEqual(all);
});

test('the general horizon tells each unit with its weight and has no levels', async () => {
  const { run } = await openJournal();
  choose('market-outlook-horizon', 'general');
  run();
  const units = [...$('market-outlook-general')!.querySelectorAll('h3')].map(name => name.textContent);
  expect([units[0], units.length]).toEqual([expect.stringMatching(/^Weekly 16,00\s%/), 9]);
  expect(['market-outlook-stop-field', 'chart-journal-stop-field'].map(id => $(id)!.hidden)).toEqual([
    true,
    true,
  ]);
  choose('market-outlook-horizon', '5m');
  run();
  expect([$('market-outlook-general')!.hidden, $('market-outlook-stop-field')!.hidden]).toEqual([
    true,
    false,
  ]);
});

test('the journal comes over the chart and goes home with it', async () => {
  const { panel } = await openJournal();
  const journal = $<HTMLDetailsElement>('market-commentary')!;
  const dialog = $<HTMLDialogElement>('chart-fullscreen-journal-dialog')!;
  const viewport = $('chart-viewport')!;
  const detach = $('market-commentary-detach')!;
  // The button is shown and the journal closed first, so the later checks can tell that opening
  // over the chart hides the one and opens the other.
  detach.hidden = false;
  journal.open = false;
  viewport.dataset.expanded = 'screen';
  // The same call is made twice in this test: here, with the viewport expanded, and below, after
  // the mark is gone, when it must bring the journal home and restore its closed state.
  panel.closeChartJournal!();
  $('chart-fullscreen-journal')!.click();
  expect([dialog.open, dialog.contains(journal), journal.open]).toEqual([true, true, true]);
  // A window would take it out of the dialog, which then puts it back under the trader's eyes.
  expect(detach.hidden).toBe(true);
  delete viewport.dataset.expanded;
  panel.closeChartJournal!();
  await vi.waitFor(() =>
    expect([dialog.open, dialog.contains(journal), journal.open]).toEqual([false, false, false]),
  );
  expect(detach.hidden).toBe(false);
});

test('weights are saved only when they add up, and the faulty horizon is shown', async () => {
  const { choices, local } = await openJournal();
  const field = (part: string, index: number) =>
    $(`bias-weights-${part}`)!.querySelectorAll<HTMLInputElement>('input')[index];
  const type = (input: HTMLInputElement, value: string) => {
    input.value = value;
    // Bubbles, as real typing does, so a listener on an element around the inputs hears it too.
    input.dispatchEvent(new Event('input', { bubbles: true }));
  };
  const save = () => {
    $('bias-weights-save')!.click();
    return text('bias-weights-status');
  };
  $('market-bias-settings-button')!.click();
  const dialog = $<HTMLDialogElement>('market-bias-settings')!;
  // One point less gives 99, so the untouched weights add up to 100. The fault is made in the 15m
  // profile before 1h is chosen; saving must return to 15m, where the trader can mend it.
  const first = Number(field('units', 0).value);
  type(field('units', 0), String(first - 1));
  expect(text('bias-weights-unit-total')).toBe('99');
  choose('bias-weights-profile', '1h');
  expect(save()).toBe('Le total de ce consensus doit être de 100 %.');
  expect($<HTMLSelectElement>('bias-weights-profile')!.value).toBe('15m');

  type(field('units', 0), String(first));
  type(field('news', 0), '60');
  expect([save(), dialog.open]).toEqual(['', true]);
  // The 60 typed above keeps the dialog open while news counts. Once news is switched off, the
  // same save goes through.
  $('bias-weights-news-enabled')!.click();
  choose('bias-weights-reversal-unit', '5');
  save();
  await vi.waitFor(() => expect(dialog.open).toBe(false));
  expect(choices.weights()).toMatchObject({
    news: { enabled: false, majorMacro: 30 },
    reversal: { maxMinutes: 5 },
  });
  expect(await local.get('marketBiasWeights')).toMatchObject({ marketBiasWeights: { revision: 2 } });
});
