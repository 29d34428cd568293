/*
 * Ties together the dialog's settings, its lazily imported editor and its listeners. A change runs
 * through follow: the editor first, then the listeners, then a refresh. Before the first opening,
 * calls such as draw pass over the missing editor. The latest snapshot is shared state that the
 * editor reads through a function, so update stores it before it tells anyone.
 */
import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { guard } from '../../shell/guard';
import type { createIdeaEditor } from './editor';
import { setupProbabilityControls } from './probability-controls';
import type { DialogChange, IdeaDialog, IdeaDialogNeeds } from './types';
import { setupUnitBoxes } from './unit-boxes';

type Editor = ReturnType<typeof createIdeaEditor>;

/** The dialog with what the panel tells it. */
export interface TradeIdeas extends IdeaDialog {
  update(snapshot: TradeIdeaSnapshot | undefined): void;
  /** The account or a send has changed. */
  draw(): void;
  sizingChanged(): void;
}

/** The ids of the buttons that open the dialog. */
export const ideaOpeners = ['chart-open-trade-ideas', 'open-trade-ideas'];

/** The Trade Ideas dialog. Its settings are in force from the start; all else is loaded when it is first opened. */
export function setupTradeIdeas(needs: IdeaDialogNeeds): TradeIdeas {
  const { get, storage, refresh } = needs;
  const dialog = get<HTMLDialogElement>('trade-ideas-dialog')!;
  const listeners: ((change: DialogChange) => void)[] = [];
  let snapshot: TradeIdeaSnapshot | undefined;
  let editor: Editor | undefined;

  function announce(change: DialogChange): void {
    for (const listener of listeners) guard('trade ideas', () => listener(change));
  }

  function follow(change: Parameters<Editor['follow']>[0]): void {
    editor?.follow(change);
    announce(change);
    refresh();
  }

  const frames = setupUnitBoxes(get('trade-idea-analysis-frames')!, storage, () => follow('units'));
  const probabilityPolicy = setupProbabilityControls(get, storage, () => follow('policy'));

  function open(then?: (editor: Editor) => void): void {
    announce('open');
    void guard('trade ideas', async () => {
      if (!editor) {
        const { createIdeaEditor } = await import('./editor');
        // Two openings can both be waiting for the import; the later one must find the editor of
        // the first rather than make another.
        editor ??= createIdeaEditor({
          ...needs,
          dialog,
          frames,
          probabilityPolicy,
          announce,
          snapshot: () => snapshot,
        });
      }
      if (!dialog.open) dialog.showModal();
      (then ?? editor.draw)(editor);
      refresh();
    });
  }

  for (const id of ideaOpeners) get(id)?.addEventListener('click', () => open());

  return {
    open: () => open(),
    close: () => dialog.close(),
    prepare(idea) {
      // The contract is noted before the loading starts. If another has come in by the time the
      // editor is ready, the idea no longer fits and the dialog is only drawn.
      const contract = snapshot?.contract.id;
      if (contract) open(ready => (snapshot?.contract.id === contract ? ready.prepare(idea) : ready.draw()));
    },
    frames,
    probabilityPolicy,
    analysis: () => editor?.analysis(),
    onChange: listener => void listeners.push(listener),
    update(next) {
      // Compared before the snapshot is replaced. Going from a contract to none, or from none to
      // one, counts as another contract too.
      const isAnotherContract = next?.contract.id !== snapshot?.contract.id;
      snapshot = next;
      if (isAnotherContract) follow('contract');
      else editor?.draw();
    },
    draw: () => editor?.draw(),
    sizingChanged: () => follow('sizing'),
  };
}
