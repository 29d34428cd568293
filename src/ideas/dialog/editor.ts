/*
 * Runs the Trade Ideas dialog from one mutable state that every change replaces before a redraw.
 * Submitting turns the form into a typed idea; drawing then reads samples for the ticked units,
 * judges the viewed one and derives an order draft from it. That pair of findings and draft stays
 * in `shown`, which sending, the toolbar buttons and `analysis` read, so it must always match the
 * last draw. Sending passes a recheck to the sender, because conditions can move between the click
 * and the order's departure.
 */
import { html, render } from 'lit-html';
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { minimumRewardRisk } from '../../journal/sizing/reward-risk';
import { evaluateTradeProbability } from '../../journal/sizing/trade-probability';
import { guard } from '../../shell/guard';
import { paintAttribute, paintDisabled, paintText } from '../../shell/paint';
import { frameLabel, selectedTradeProfile } from '../model/analysis-frames';
import { validIdea } from '../model/idea';
import type { IdeaAnalysis, ProposedIdea, StoredIdea, TypedIdea } from '../model/types';
import { createMarginPreview } from '../sending/margin-preview';
import { captureIdeaExecution, readIdeaExecution } from '../sending/prepared-execution';
import { sameScope } from '../sending/sender';
import { createAnalysisView } from './analysis-view';
import { comparisonTable } from './comparison';
import { type Findings, readFindings } from './findings';
import { createIdeaForm } from './form';
import { chooseContract, chooseUnit, formValuesOf, readTypedIdea } from './form-rules';
import { isStillCurrent, reviewOf } from './order-click';
import { draftOrder, type OrderDraft } from './order-draft';
import { createOrderView } from './order-view';
import { createSavedList } from './saved-list';
import { type EditorState, edited, invalidatePreparedMarket, submitted } from './state';
import type { DialogChange, EditorNeeds } from './types';
import { createUnitSamples } from './unit-samples';

/** How long the first count of an idea may take, in ms. */
const countingTime = 30_000;

const failure = 'Impossible de terminer l’analyse. Vérifie les données du flux puis relance Analyser.';

/** The inside of the Trade Ideas dialog. It draws nothing while that is closed. */
export function createIdeaEditor(needs: EditorNeeds) {
  const { get, dialog, sender, snapshot, frames, probabilityPolicy, announce } = needs;
  // The non-null assertion makes the markup a precondition: `part('audio')` needs an element
  // called `trade-idea-audio`.
  const part = <Kind extends HTMLElement>(name: string) => get<Kind>(`trade-idea-${name}`)!;
  const rewardRisk = part<HTMLSelectElement>('reward-risk');
  let state: EditorState = { viewed: '1m', message: '', status: '' };
  // Result of the last draw that had an idea, a market and a unit. It is undefined otherwise,
  // which blocks `send` and disables the arguments and audio buttons.
  let shown: { found: Findings; draft: OrderDraft } | undefined;
  let deadline: ReturnType<typeof setTimeout> | undefined;

  const readUnit = createUnitSamples(needs.archive.historicalPot);
  // Passing `draw` lets a margin answer that comes later rebuild the order draft.
  const margin = createMarginPreview(needs.margin, draw);
  const analysisView = createAnalysisView(get, needs.archive);
  const form = createIdeaForm(get, {
    snapshot,
    submitted: () => submit(),
    edited() {
      announce('edit');
      become(edited(state));
    },
  });
  const drawOrder = createOrderView(get, {
    // A size chosen by hand survives redraws in the state, but the prepared market data is
    // invalidated first.
    choose: manualSize => become({ ...invalidatePreparedMarket(state), manualSize }),
    send: click => void send(click),
  });
  const drawList = createSavedList(get, {
    storage: needs.storage,
    analysed: () => state.idea,
    reopen: idea => fill(idea),
    failed: message => become({ ...state, message }),
    changed: draw,
  });

  // Falls back to the first ticked unit when the viewed one is unticked: with `viewed` at 5m and
  // 1m and 15m ticked, in that order, 1m is used. It is undefined when nothing is ticked.
  // `state.viewed` itself is left alone, so ticking 5m again brings it back.
  const unitInForce = () => (frames().includes(state.viewed) ? state.viewed : frames().at(0));
  // Read afresh at every call, so that the draft and the later recheck of a click each see the
  // account and policies of their own moment.
  const present = () => ({
    ...sender.account(),
    policy: needs.sizingPolicy(),
    probabilityPolicy: probabilityPolicy(),
  });

  // The state is replaced before drawing because `draw` reads it directly. Code that assigns
  // `state` without this function must bring about a draw itself if the change has to show.
  function become(next: EditorState): void {
    state = next;
    draw();
  }

  function prepareOrder(found: Findings): OrderDraft {
    const { idea } = found;
    const conditions = present();
    const { scope } = conditions;
    // Identifies a margin answer by idea, account key and account state, so that a change in one
    // of them asks for another answer.
    const id = [idea, scope?.key, scope?.state];
    const draft = draftOrder(found, {
      ...conditions,
      isSameScope: sameScope(scope, state.scope),
      margin: margin.read(id),
      manualSize: state.manualSize,
      isSent: scope !== undefined && sender.submitted(scope, idea),
      isLate: state.isLate,
    });
    // The draft is built from the margin known so far, and a request goes out only if that draft
    // wants one and no order is being sent. The last argument tells whether the answer still
    // matters: the dialog is open and the same idea object is in force.
    if (scope && draft.wantsMargin && !sender.sending)
      margin.start(id, scope, idea, draft.sizing.maximum!, () => dialog.open && state.idea === idea);
    return draft;
  }

  function drawAnalysis(idea: TypedIdea | undefined, market: TradeIdeaSnapshot | undefined): typeof shown {
    const table = part('frame-results');
    // Returns undefined, so each `return note(…)` below also empties `shown` through the
    // assignment in `draw`.
    const note = (text: string) => void render(html`<p class="detail">${text}</p>`, table);
    const viewed = unitInForce();
    if (!idea || !market)
      return note('Saisis l’idée puis clique sur Analyser pour comparer les unités cochées.');
    if (!viewed) {
      analysisView.drawWithout({
        title: chooseUnit,
        text: 'Sélectionne au moins une case pour calculer une analyse.',
        tone: '',
      });
      return note(chooseUnit);
    }
    const { isLate = false } = state;
    const policy = probabilityPolicy();
    // Keeps the order of `frames()`, which the `indexOf` lookup further down relies on to find the
    // viewed unit.
    const units = frames().map(key => readUnit(idea, selectedTradeProfile(idea.durationMs, key)!, market));
    // Uses the same policy object as `readFindings`, so the table's rows and the verdict are
    // judged by the same rules.
    const qualify = (sample: Findings['sample']) =>
      evaluateTradeProbability(idea, market.contract, sample, policy);
    // Without a live quote the table gives way to a note, yet the findings are still read: their
    // verdict then says that the analysis is waiting.
    if (market.live) render(comparisonTable(units, { viewed, isLate, qualify, view }), table);
    else note('En attente d’une cotation active.');
    const found = readFindings(idea, units[frames().indexOf(viewed)], market, policy, isLate);
    const draft = prepareOrder(found);
    analysisView.draw(found, draft.sizing);
    return { found, draft };
  }

  function draw(): void {
    // A closed dialog keeps its old `shown`, since nothing below runs. Code that makes the
    // analysis obsolete while closed has to clear it itself, as `follow` does for a contract.
    if (!dialog.open) return;
    const [market, unit, { idea }] = [snapshot(), unitInForce(), state];
    const isDrawn = guard('trade ideas dialog', () => {
      const minimum = String(minimumRewardRisk(market?.minimumRewardRisk));
      // Written only when different, so that redraws leave an unchanged select alone.
      if (rewardRisk.value !== minimum) rewardRisk.value = minimum;
      drawList(market?.contract.id);
      form.draw(idea !== undefined);
      paintText(part('frames'), unit ? `Unités du biais · ${frameLabel(unit)}` : '');
      shown = drawAnalysis(idea, market);
      return true;
    });
    // The callback's final `true` marks a complete draw. After a failure `shown` may still hold
    // the previous draft, so it is cleared before the order view is painted; otherwise the old
    // order would remain on offer.
    if (!isDrawn) {
      shown = undefined;
      analysisView.drawWithout({ title: 'Calcul indisponible', text: failure, tone: 'warn' });
    }
    analysisView.show(idea !== undefined);
    paintText(part('message'), isDrawn ? state.message : failure);
    drawOrder(shown?.draft, state.status, sender.sending);
    paintDisabled(part<HTMLButtonElement>('arguments'), !shown);
    paintDisabled(part<HTMLButtonElement>('audio'), !shown || !needs.canSpeak);
    paintAttribute(
      part('audio'),
      'title',
      needs.canSpeak ? 'Lire l’analyse de Trade Ideas' : 'Synthèse vocale indisponible',
    );
  }

  // Returns either an idea or the French message that explains why there is none; `submitted`
  // takes both. Execution details of a prepared idea are merged over the typed values.
  function typedIdea(): TypedIdea | string {
    const contract = snapshot()?.contract;
    if (!contract) return chooseContract;
    if (!frames().length) return chooseUnit;
    const idea = readTypedIdea(form.read(), contract);
    return typeof idea === 'string'
      ? idea
      : { ...idea, ...readIdeaExecution(idea, contract.id, state.prepared) };
  }

  function submit(manualSize?: number): void {
    announce('edit');
    // Stops the previous idea's timer, which would otherwise mark the new one late before its own
    // 30 seconds had passed.
    clearTimeout(deadline);
    // `manualSize` is overwritten even when undefined, so a plain submit drops a size chosen for
    // an earlier idea, while a proposal brings its quantity.
    become({ ...submitted(state, typedIdea(), sender.account().scope, frames().length), manualSize });
    if (!state.idea) return void part('message').scrollIntoView({ block: 'nearest' });
    deadline = setTimeout(() => become({ ...state, isLate: true }), countingTime);
    analysisView.revealTradeAnalysis();
    needs.refresh();
  }

  // Order matters: the form is written and `prepared` is set before `submit`, because `typedIdea`
  // reads both. The state is assigned without a draw, as `submit` does one. A stored idea has no
  // proposal, so it clears `prepared`.
  function fill(idea: StoredIdea | ProposedIdea, proposal?: ProposedIdea): void {
    const market = snapshot();
    if (!market) return;
    const viewed = proposal?.key && frames().includes(proposal.key) ? proposal.key : state.viewed;
    form.write(formValuesOf(idea, market.contract, market.legacyKey));
    state = { ...state, viewed, prepared: proposal && captureIdeaExecution(proposal, market.contract.id) };
    submit(proposal?.quantity);
  }

  function view(viewed: string): void {
    announce('view');
    // Dropped before the redraw, which may ask for a margin again for the newly viewed unit.
    margin.drop();
    become({ ...state, viewed });
    analysisView.revealTradeAnalysis();
    needs.refresh();
  }

  async function send(click: Event): Promise<void> {
    const scope = shown?.draft.input.scope;
    if (!shown?.draft.canSend || !scope || sender.sending) return;
    // Keeps the clicked pair, since redraws during the send replace `shown`.
    const { found, draft } = shown;
    // The answer to this click says nothing of an idea that was typed meanwhile.
    const tell = (status: string) => become(state.idea === found.idea ? { ...state, status } : state);
    // Gives no idea once the dialog is closed, which makes `isStillCurrent` refuse the order.
    const analysed = () => (dialog.open ? state.idea : undefined);
    announce('edit');
    // Clears the last status without drawing; the `draw` after `sender.send` shows this together
    // with the sender's new state.
    state = { ...state, status: '' };
    const receipt = sender.send({
      click,
      scope,
      idea: { ...found.idea, quantity: draft.sizing.quantity },
      review: reviewOf(found, draft),
      still: () =>
        isStillCurrent(found, draft, {
          ...present(),
          idea: analysed(),
          unit: unitInForce(),
          snapshot: snapshot(),
        }),
      onLeave: () => tell('Envoi de l’ordre…'),
    });
    draw();
    // Even if another idea has taken over, `tell` redraws with the unchanged state, so the send
    // button follows `sender.sending` again.
    tell((await receipt).text);
  }

  // The choice is handed to the journal's select and announced with a bubbling change event, since
  // setting `value` from code fires none. The next `draw` takes the select's value from the market
  // snapshot, not from this state.
  rewardRisk.addEventListener('change', () => {
    state = invalidatePreparedMarket(state);
    const journals = get<HTMLSelectElement>('market-reward-risk');
    if (!journals) return;
    journals.value = String(minimumRewardRisk(rewardRisk.value));
    journals.dispatchEvent(new Event('change', { bubbles: true }));
  });
  dialog.addEventListener('close', margin.drop);

  return {
    draw,
    prepare(idea: ProposedIdea): void {
      if (validIdea(idea)) fill(idea, idea);
    },
    /** Takes in a change that was made outside the form. */
    follow(change: Extract<DialogChange, 'contract' | 'units' | 'policy' | 'sizing'>): void {
      // Needed because `draw` returns early while the dialog is closed, and `analysis` would go on
      // giving the old contract's findings.
      if (change === 'contract') shown = undefined;
      if (change === 'units' || change === 'sizing') margin.drop();
      // A new contract keeps only the viewed unit; idea, scope, manual size and prepared execution
      // all go. Other changes keep the idea and invalidate its prepared market.
      become(
        change === 'contract'
          ? { viewed: state.viewed, message: '', status: '' }
          : invalidatePreparedMarket(state),
      );
    },
    analysis: (): IdeaAnalysis | undefined => shown && { ...shown.found, sizing: shown.draft.sizing },
  };
}
