import { render } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { alertDate } from '../../../shell/formats';
import type { StorageArea } from '../../../shell/host';
import type { Lookup } from '../../../shell/lookup';
import { paintHidden, paintText } from '../../../shell/paint';
import { setupLogPanel } from '../log-panels';
import { unpackReasons } from '../packed-reasons';
import type { ConsensusLogRow, ConsensusObservation } from '../types';
import { packedReasonsOf } from './reasons-database';
import { type ProposalActions, proposalRow } from './row-view';
import { readConsensus } from './setup';
import { createConsensusStore } from './store';
import { coverageText, emptyMessage, firstMessage } from './texts';
import { createConsensusTimeline } from './timeline';

/** The log of what the consensus proposes, beside the chart. */
export interface ConsensusLog {
  /** Ends when the stored proposals are there. */
  readonly ready: Promise<void>;
  /** Takes a pass of the journal. */
  observe(observation: ConsensusObservation): void;
  /** The proposal that the trader chose to see on the chart. */
  selection(): ConsensusLogRow | undefined;
  /** The page goes away. */
  dispose(): void;
}

/** What the consensus log needs. */
export interface ConsensusLogNeeds extends Pick<ProposalActions, 'explain'> {
  $: Lookup;
  storage: Pick<StorageArea, 'get' | 'set'>;
  detachable: boolean;
  /** Another proposal is chosen, the same one again, or none. */
  selected(row: ConsensusLogRow | undefined): void;
  wallTime?(): number;
}

/** Passes that wait for the stored log. */
const queueLimit = 64;

/** How far a proposal that merely goes on may be ahead of its stored copy. */
const savePause = 5000;

const unsaved = 'Enregistrement impossible : les nouvelles propositions seront perdues à la fermeture.';

/** Connects the consensus log. It records also while it is closed. */
export function setupChartConsensusLog({
  $,
  storage,
  detachable,
  selected,
  explain,
  wallTime = Date.now,
}: ConsensusLogNeeds): ConsensusLog {
  const status = $('chart-consensus-log-status')!;
  const body = $('chart-consensus-log-entries')!;
  const clearer = $<HTMLButtonElement>('chart-consensus-log-clear')!;
  const timeline = createConsensusTimeline({ wallTime });
  const store = createConsensusStore({ area: storage, owned: timeline.owned, wallTime });
  let rows: readonly ConsensusLogRow[] = [];
  let selectedId: string | undefined;
  let savedAt: number | undefined;
  let message = firstMessage;
  let today: string | undefined;
  /** Until the stored log is there. */
  let queue: ConsensusObservation[] | undefined = [];

  const panel = setupLogPanel('chart-consensus-log', {
    $,
    name: 'le journal du consensus',
    detachable,
    toggled: open => (open ? draw() : select(undefined)),
  });
  const selection = () => rows.find(({ id }) => id === selectedId);

  function select(row: ConsensusLogRow | undefined): void {
    if (!row && selectedId === undefined) return;
    selectedId = row?.id;
    draw();
    selected(row);
  }

  async function openReasons(row: ConsensusLogRow, button: HTMLElement): Promise<void> {
    select(row);
    const packedReasons = await packedReasonsOf(row);
    const reasons = packedReasons
      ? await unpackReasons(packedReasons, row.reasonsAt ?? row.start)
      : undefined;
    // Meanwhile the trader may have gone on to another proposal.
    if (selectedId === row.id) explain?.({ ...row, reasons }, button);
  }

  const actions: ProposalActions = {
    select,
    explain: explain && ((row, button) => void openReasons(row, button)),
  };

  function draw(): void {
    if (!panel.shown) return;
    const { active, paused, session } = timeline;
    const texts = [coverageText(session, rows), rows.length ? '' : message, store.failed ? unsaved : ''];
    const text = texts.filter(Boolean).join(' ');
    paintText(status, text);
    paintHidden(status, !text);
    clearer.disabled = selectedId === undefined;
    const view = (row: ConsensusLogRow) => {
      const state = { selected: row.id === selectedId, paused: paused && row.id === active?.id, today };
      return guard([row, ...Object.values(state)], () => proposalRow(row, state, actions));
    };
    render(
      repeat(rows, ({ id }) => id, view),
      body,
    );
  }

  function refresh(): void {
    rows = timeline.list();
    if (selectedId !== undefined && !selection()) select(undefined);
    draw();
  }

  /** Each change is stored at once; that a proposal goes on, now and then. */
  function save(changed: boolean): void {
    const seen = timeline.active?.lastSeen;
    const isDue = seen !== undefined && !(Math.abs(seen - savedAt!) < savePause);
    if (changed || isDue) {
      savedAt = seen;
      void store.save();
    } else void store.retry();
  }

  function observe(observation: ConsensusObservation): void {
    if (queue) {
      // What stands behind a proposal is of its moment: it can't be asked later.
      const reasons = readConsensus(observation).setup && observation.reasons?.();
      queue = [...queue, { ...observation, reasons: () => reasons }].slice(-queueLimit);
      return;
    }
    message = emptyMessage(observation);
    today = alertDate(observation.time);
    const changed = timeline.observe(observation);
    refresh();
    save(changed);
  }

  async function load(): Promise<void> {
    timeline.restore(await store.load());
    const waiting = queue ?? [];
    queue = undefined;
    for (const observation of waiting) observe(observation);
    refresh();
    if (timeline.owned().length) void store.save();
  }

  clearer.addEventListener('click', () => select(undefined));
  return {
    ready: load(),
    observe,
    selection,
    dispose() {
      if (timeline.owned().length) void store.save();
      select(undefined);
    },
  };
}
