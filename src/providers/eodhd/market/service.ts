/*
 * Runs the polling of the EODHD channels and keeps their state, the data read and the end of a
 * quota wait. A timer, a change of settings or a click leads to `runPass`, which lets one pass run
 * at a time; `runChannels` checks key and access, then `runChannel` reads the chosen channels side
 * by side and records each result with its next due time. An `AbortController` marks the current
 * pass, so whoever calls `cancel` can start another without waiting for the old one to wind down.
 * Views read the held data through the returned methods, which give nothing for a channel that is
 * off.
 */
import { minute } from '../../../market-time/time/clock';
import { ndxNewsWeights } from '../../../news/nasdaq-scope';
import type { NewsDay } from '../../../news/replay/past-days';
import type { IndexWeights } from '../../../news/types';
import { guard } from '../../../shell/guard';
import type { Settings } from '../../../shell/settings';
import { createSharedChoice } from '../../../shell/shared-choice';
import { after } from '../../../shell/worker-clock';
import { askForEodhd, eodhdCredential, isEodhdAllowed } from '../access';
import { type EodhdQuery, eodhdJson } from '../client';
import type { EodhdNewsScope } from '../news/company-news';
import {
  type ChannelName,
  type ChannelReport,
  cadenceOf,
  channelNames,
  describeChannels,
  type EodhdChannel,
  failureOf,
  idleChannels,
  quotaEnd,
} from './channels';
import { pastQuotaText, readPastDay } from './past-day';
import { noData, type Pass, readEconomy, readNews, readSentiments } from './readings';
import { type EodhdDataSettings, readEodhdSettings } from './settings';

/** What the service needs of its window. */
export interface EodhdMarketOptions {
  settings: Pick<Settings, 'add' | 'save'>;
  onChange(): void;
  /** Some view has a use for the data. */
  needed(): boolean;
  /**
   * When this is undefined or empty, the pass uses `ndxNewsWeights`.
   */
  weights(): IndexWeights | undefined;
  companyScope(): EodhdNewsScope | undefined;
}

/** The ways of the service to the outside. */
const outside = { json: eodhdJson, credential: eodhdCredential, isAllowed: isEodhdAllowed, ask: askForEodhd };
/**
 * One shared empty list, so that a view of a channel that is off gets the same reference each
 * time.
 */
const none = [] as const;

/** Polls EODHD's news, sentiment and economic calendar: one pass at a time, under one quota for all of them. */
export function createEodhdMarketData(options: EodhdMarketOptions, access = outside) {
  const channels = idleChannels();
  const choice = createSharedChoice(options.settings, {
    name: 'EODHD',
    key: 'eodhdMarketDataV1',
    parse: readEodhdSettings,
    changed,
  });
  // A pass keeps the object it started with. `keyChanged` puts a new one here, out of reach of the
  // pass it cancels.
  let held = noData();
  // Zero, or any time gone by, means that no quota wait is on.
  let quotaUntil = 0;
  let key: string | undefined;
  let running: AbortController | undefined;
  let stopTimer = () => {};
  let disposed = false;

  const state = () => describeChannels(choice.value, channels, running !== undefined, Date.now());
  const isOn = (name: ChannelName) => choice.value.enabled && choice.value[name];
  const isWaiting = () => Date.now() < quotaUntil;
  // The key is kept after the first successful look; an absent one is looked up again at the next
  // need.
  const readKey = async () => (key ??= await access.credential());
  const notify = () => void (disposed || guard('EODHD', options.onChange));
  function change(names: readonly ChannelName[], values: Partial<EodhdChannel>): void {
    for (const name of names) channels[name] = { ...channels[name], ...values };
  }
  // Gives 0 for an error that has no quota end, so it also serves as a filter. A later end
  // replaces an earlier one, never the reverse.
  function noteQuota(error: unknown): number {
    const end = quotaEnd(error, Date.now());
    quotaUntil = Math.max(quotaUntil, end);
    return end && quotaUntil;
  }

  // The planner knows nothing of a refused access, so its label is replaced here while the news
  // channel is in error.
  function readCompanyCoverage() {
    const wanted = isOn('news') && choice.value.companyNews;
    const coverage = held.planner.coverage(options.companyScope(), wanted, isWaiting());
    const isRefused = wanted && channels.news.state === 'error';
    return coverage && isRefused
      ? { ...coverage, label: 'EODHD par symbole · accès indisponible' }
      : coverage;
  }

  // Reads the general news when their turn has come, and whatever company requests the planner has
  // due. It gives `undefined` when nothing was asked, which leaves the channel's state alone.
  async function newsStep(
    pass: Pass,
    isRegular: boolean,
    force: boolean,
  ): Promise<ChannelReport | undefined> {
    // After a failure, company requests wait for the next regular turn instead of repeating the
    // failure in between.
    if (!isRegular && channels.news.state === 'error') return undefined;
    const { companyNews, interval } = choice.value;
    const targets = companyNews
      ? held.planner.take(options.companyScope(), pass.weights, Date.now(), force)
      : [];
    if (!isRegular && !targets.length) return undefined;
    const issues = await readNews(pass, isRegular, targets);
    // The filter visits every issue, so each quota end is noted even though one error is kept.
    const [quota] = issues.filter(noteQuota);
    // Total failure is thrown, a quota error first. With six targets and the general news, seven
    // issues throw, while six still give a `limited` report.
    if (issues.length === targets.length + Number(isRegular)) throw quota ?? issues[0];
    // A refusal before this reading no longer holds.
    change(['news'], { state: 'verified' });
    // The label depends on the channel's state, so it is read after the change above; a former
    // error would otherwise still show.
    const label = readCompanyCoverage()?.label;
    const parts = [
      `${held.news.list.length} titre(s) · contrôle REST ${interval} s`,
      label ?? (companyNews && 'compléments Top 10 en rotation 60 s'),
      quota ? `${label ? '' : 'quota atteint, '}reprise différée` : issues.length && 'collecte partielle',
    ];
    return { state: issues.length ? 'limited' : 'verified', message: parts.filter(Boolean).join(' · ') };
  }

  async function runChannel(name: ChannelName, pass: Pass, force: boolean): Promise<void> {
    // `force` makes every chosen channel due. News go on even when not due, because company
    // requests follow the planner's own times.
    const isRegular = force || Date.now() >= channels[name].next;
    if (!isRegular && name !== 'news') return;
    try {
      const steps = {
        news: () => newsStep(pass, isRegular, force),
        sentiments: readSentiments,
        economy: readEconomy,
      };
      const report = await steps[name](pass);
      if (!report || pass.signal.aborted) return;
      const received = Date.now();
      // `next` moves after a regular reading alone. If company batches moved it too, they would
      // keep putting off the general news.
      change([name], {
        ...report,
        received,
        ...(isRegular && { next: received + cadenceOf(name, choice.value) }),
      });
    } catch (error) {
      // Whoever aborted the pass has already set the state that should show, so this failure is
      // dropped.
      if (pass.signal.aborted) return;
      noteQuota(error);
      const { next, ...report } = failureOf(error, Date.now(), choice.value);
      change([name], { ...report, ...(isRegular && { next }) });
    }
  }

  async function runChannels(force: boolean, signal: AbortSignal): Promise<void> {
    const chosen = channelNames.filter(isOn);
    const [token, isAllowed] = await Promise.all([readKey(), access.isAllowed()]);
    if (signal.aborted) return;
    if (!token || !isAllowed) {
      const message = token
        ? 'Autorise EODHD avec Connecter / actualiser.'
        : 'Clé absente : API Data → EODHD → Enregistrer.';
      // `Infinity` stops the regular turns until `connect`, a new key or switching the service on
      // sets `next` to 0.
      return change(chosen, { state: 'error', message, next: Infinity });
    }
    async function ask(route: string, query: EodhdQuery): Promise<unknown> {
      const answer = await access.json(route, query, { token, signal });
      // An answer may arrive after the abort; throwing here keeps the readings from storing it.
      signal.throwIfAborted();
      return answer;
    }
    const weights = options.weights();
    const pass = { held, signal, ask, weights: weights?.size ? weights : ndxNewsWeights };
    // `runChannel` handles the failures of its reading, so one channel doesn't end the others.
    await Promise.all(chosen.map(name => runChannel(name, pass, force)));
  }

  function schedule(ms: number): void {
    // Standard timers hold a delay in 31 bits, about 24.8 days. A longer wait is cut there, and
    // `runPass` then schedules the rest.
    stopTimer = after(Math.min(ms, 2 ** 31 - 1), () => void guard('EODHD', () => runPass(false)));
  }

  async function runPass(force: boolean): Promise<void> {
    if (disposed || running) return;
    // Passes can also start without the timer, so the old one is stopped before a new one is set.
    stopTimer();
    if (!choice.value.enabled) return;
    if (!force && !options.needed()) return schedule(5000);
    // Even a forced pass waits for the quota to end.
    if (isWaiting()) return schedule(quotaUntil - Date.now());
    const own = new AbortController();
    running = own;
    notify();
    // This catches failures before the channels run, such as a key that can't be read.
    await runChannels(force, own.signal).catch(() =>
      change(channelNames.filter(isOn), {
        state: 'error',
        message: 'Connexion EODHD indisponible',
        next: Infinity,
      }),
    );
    // After `cancel`, `running` is no longer this controller. The state and the timer then belong
    // to whoever cancelled.
    if (running !== own) return;
    running = undefined;
    // Passes come at least every 30 seconds so that company batches get their turn: an interval of
    // 120 gives 30 seconds, one of 5 gives 5. The `next` of each channel still decides when it is
    // due.
    schedule(isWaiting() ? quotaUntil - Date.now() : Math.min(30_000, choice.value.interval * 1000));
    notify();
  }

  function cancel(): void {
    running?.abort();
    running = undefined;
    stopTimer();
  }

  /** Begins anew with other settings; what was read so far stays. */
  function changed(_: EodhdDataSettings, before: EodhdDataSettings): void {
    // Must come first, since `runPass` returns at once while another pass is running.
    cancel();
    // What failed while it was off may be in order now.
    if (!before.enabled) change(channelNames, { next: 0 });
    notify();
    void guard('EODHD', () => runPass(false));
  }

  return {
    state,
    /** The same list until an article changes. */
    read: () => (isOn('news') ? held.news.list : none),
    readSentiment: () => (isOn('sentiments') ? held.sentiment : undefined),
    readEvents: () => (isOn('economy') ? held.events : none),
    readCompanyCoverage,
    refresh: () => runPass(false).then(state),
    /** Only a click may lead here. */
    async connect(values: Partial<EodhdDataSettings>): Promise<{ state: string; message: string }> {
      if (!(await access.ask())) return { state: 'error', message: 'Accès EODHD refusé.' };
      // The forced pass ignores these times. During a quota wait, however, it just sets a timer,
      // and the unforced pass that follows must find the channels due.
      change(channelNames, { next: 0 });
      void choice.change({ ...choice.value, ...values, enabled: true });
      // The pass that began with them gives way to one that reads everything.
      cancel();
      await runPass(true);
      return state();
    },
    pause: () => choice.change({ ...choice.value, enabled: false }),
    /** Nothing that was read with the old key stays. */
    keyChanged(): void {
      cancel();
      held = noData();
      key = undefined;
      quotaUntil = 0;
      change(channelNames, { state: 'idle', next: 0 });
      notify();
      void guard('EODHD', () => runPass(false));
    },
    // Works outside the passes and with its own signal, but shares their key and quota: a quota
    // error here also holds back the polling.
    async replayDay(date: string, signal: AbortSignal): Promise<NewsDay | undefined> {
      if (!isOn('news')) return undefined;
      if (isWaiting()) return { rows: [], message: pastQuotaText, retryAt: quotaUntil };
      const token = await readKey();
      if (!token || !(await access.isAllowed()))
        return {
          rows: [],
          message: 'Historique EODHD · clé et accès News requis.',
          retryAt: Date.now() + minute,
        };
      const ask = (query: EodhdQuery) => access.json('news', query, { token, signal });
      return readPastDay(date, signal, { ask, failed: noteQuota });
    },
    dispose(): void {
      // Set before `cancel`, so that nothing still under way can notify the window or start a
      // pass.
      disposed = true;
      cancel();
    },
  };
}

/** The EODHD market data of a window. */
export type EodhdMarketData = ReturnType<typeof createEodhdMarketData>;
