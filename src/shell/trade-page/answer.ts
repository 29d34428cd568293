import { fieldsOf } from '../values/records';

/** The part of the extension host that a script on a foreign page gets. */
interface ContentRuntime {
  id: string;
  onMessage: {
    addListener(
      listener: (message: unknown, sender: { id?: string }, respond: (answer: unknown) => void) => void,
    ): void;
  };
}

/** Answers one type of question, and only to this extension's own pages. */
export function answerPanel(type: string, answer: (message: Record<string, unknown>) => unknown): void {
  const { runtime } = (globalThis as unknown as { chrome: { runtime: ContentRuntime } }).chrome;
  runtime.onMessage.addListener((message, sender, respond) => {
    const fields = fieldsOf(message);
    if (sender.id === runtime.id && fields.type === type) respond(answer(fields));
  });
}
