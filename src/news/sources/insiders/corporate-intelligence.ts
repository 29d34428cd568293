/*
 * Runs the fold that shows insider transactions and analyst actions, and supplies the rest of the
 * news section with evidence and markers drawn from them. A stored record shared by all windows
 * holds settings and collected rows; a change to it redraws the table and notifies the owner.
 * Controls write to the record and the collector fills it, one company at a time, driven by the
 * owner's tick. Ticks have no effect until the record has been loaded.
 */
import { html, render } from 'lit-html';
import { createMemo } from '../../../chart/chart-input';
import { ndxConstituents } from '../../../market-time/nasdaq-roster';
import { minute } from '../../../market-time/time/clock';
import type { StorageArea } from '../../../shell/host';
import { paintText } from '../../../shell/paint';
import { createSharedValue } from '../../../shell/shared-value';
import { insiderEvidence, insiderMarkers } from '../../evidence/insiders';
import type { CorporateNews } from '../../hub/reading';
import type { IndexWeights, NewsArticle } from '../../types';
import { type Choice, fillChoices } from '../../views/options';
import { createSteadyList } from '../steady-list';
import { createInsiderCollector, type InsiderService } from './collector';
import { corporateRecord, corporateSwitches, selectedCompanies } from './record';
import { analystStatus, corporateLines } from './table';

/** What the insiders and analysts need. */
export interface CorporateParts {
  storage: StorageArea;
  service: InsiderService;
  weights(): IndexWeights;
  /** The ranked headlines, and how the relay stands. */
  news(): {
    headlines: readonly NewsArticle[];
    providers: Readonly<Record<string, string>>;
    connected: boolean;
  };
  /** Collecting is of use now. */
  needed(): boolean;
  /** The rows or the switches have changed. */
  changed(): void;
  openKeyDialog(): void;
}

/** The insiders and analysts of the desktop. */
export interface CorporateIntelligence extends CorporateNews {
  /** Every two seconds: collects what is due, and draws. */
  tick(): void;
  /** The trader has another key. */
  keyChanged(): void;
  dispose(): void;
}

const boxNames = { insider: 'insider-bias', analyst: 'analyst-bias', markers: 'markers', auto: 'auto' };
/**
 * One shared empty list, so a switched-off result keeps the same identity from call to call.
 */
const none: readonly never[] = [];

/** Connects the fold "Initiés et recommandations d’analystes" of the news section. */
export function setupCorporateIntelligence(
  section: HTMLElement,
  parts: CorporateParts,
): CorporateIntelligence {
  const find = <Kind extends HTMLElement = HTMLElement>(name: string) =>
    section.querySelector<Kind>(`[data-corporate-${name}]`)!;
  const fold = find<HTMLDetailsElement>('intelligence');
  const company = find<HTMLSelectElement>('symbol');
  const filter = find<HTMLSelectElement>('filter');
  const memo = createMemo();
  const steadyMarkers = createSteadyList();
  // Stays false until the stored record has been read, so no tick collects on the strength of
  // default settings.
  let isRunning = false;

  const record = createSharedValue(parts.storage, 'corporateIntelligenceV1', corporateRecord, () => {
    draw();
    parts.changed();
  });
  const collector = createInsiderCollector(parts.storage, record, parts.service, status =>
    paintText(find('status'), status),
  );
  const settings = () => record.value.settings;
  const selected = () => selectedCompanies(settings().symbol, parts.weights());
  const rows = () =>
    memo('rows', [record.value.cache], () => Object.values(record.value.cache).flatMap(({ rows }) => rows));
  // With the automatic switch off nothing is queued. Otherwise the collector itself skips
  // companies already waiting or collected within a day, so calling this often is harmless.
  const enqueueDaily = () => settings().auto && collector.enqueue(selected());

  function draw(): void {
    // A closed fold costs nothing; its toggle event draws it on opening.
    if (!fold.open) return;
    const { headlines, providers, connected } = parts.news();
    // Everything the drawing reads must be among these inputs, or a change to it would leave an
    // old table standing. The filter is listed because it lives only in the select, not in the
    // record.
    memo('drawn', [record.value, headlines, providers, connected, filter.value, parts.weights()], () => {
      fillChoices(company, [
        ['top5', 'Top 5 Nasdaq-100 par poids'],
        ...ndxConstituents.map(([symbol, name]): Choice => [symbol, `${symbol} · ${name}`]),
      ]);
      // Set after the choices are filled, since a select can only show a value that has an option.
      company.value = settings().symbol;
      for (const name of corporateSwitches) find<HTMLInputElement>(boxNames[name]).checked = settings()[name];
      const lines = corporateLines(rows(), headlines, selected(), filter.value);
      render(
        lines.map(
          ({ cells, tooltip }) =>
            html`<tr title=${tooltip}>${cells.map(cell => html`<td>${cell}</td>`)}</tr>`,
        ),
        find('rows'),
      );
      const cached = Object.keys(record.value.cache).length;
      paintText(
        find('count'),
        `${lines.length} ligne(s) affichée(s) · ${cached} entreprise(s) en cache. Données absentes ≠ absence de transactions.`,
      );
      paintText(find('analyst-status'), analystStatus(headlines, providers, connected));
    });
  }

  // The name is a settings key: "symbol" with a string, or one of the switches with a boolean.
  // Queueing comes after the change so that it works from the new choice.
  function choose(name: string, value: string | boolean): void {
    record.change(before => ({ ...before, settings: { ...before.settings, [name]: value } }));
    enqueueDaily();
  }

  for (const name of corporateSwitches) {
    const box = find<HTMLInputElement>(boxNames[name]);
    box.addEventListener('change', () => choose(name, box.checked));
  }
  company.addEventListener('change', () => choose('symbol', company.value));
  filter.addEventListener('change', draw);
  fold.addEventListener('toggle', draw);
  find('alpha').addEventListener('click', parts.openKeyDialog);
  // A forced request ignores the automatic switch, the one-day freshness and any pause, and starts
  // without waiting for the next tick. The daily budget still applies.
  find('refresh').addEventListener('click', () => {
    collector.enqueue(selected(), true);
    void collector.loadOne();
  });
  // A failed read is swallowed, so collecting can still start with what the record then holds.
  void record
    .load()
    .catch(() => {})
    .then(() => {
      isRunning = true;
    });

  return {
    rows,
    analystEnabled: () => settings().analyst,
    // The minute number is an input because the result depends on the time: at 90,000 ms and
    // 119,999 ms it is 1, at 120,000 ms it becomes 2 and the evidence is worked out again.
    evidence: (now, weights) =>
      settings().insider
        ? memo('evidence', [rows(), weights, Math.floor(now / minute)], () =>
            insiderEvidence(rows(), now, weights),
          )
        : none,
    markers: now =>
      settings().markers
        ? memo('markers', [rows(), Math.floor(now / minute)], () =>
            steadyMarkers(insiderMarkers(rows(), now)),
          )
        : none,
    // Drawing comes before the check of need, so an open table stays current even when collecting
    // is pointless. The queue is refilled only once it is empty and no pause runs; loadOne then
    // takes at most one company.
    tick() {
      if (!isRunning) return;
      draw();
      if (!parts.needed()) return;
      if (collector.isIdle()) enqueueDaily();
      void collector.loadOne();
    },
    // The reset ends the request made with the old key and lifts the pause a failure may have set,
    // so the new key is tried without an hour's wait.
    keyChanged() {
      collector.reset();
      if (isRunning) enqueueDaily();
    },
    dispose() {
      isRunning = false;
      collector.reset();
    },
  };
}
