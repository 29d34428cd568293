import { html, type TemplateResult } from 'lit-html';
import { alertDate, preciseClock } from '../../shell/formats';
import type { Lookup } from '../../shell/lookup';
import { makeInlineToolDetachable, type SectionDetachOptions } from '../../shell/windows/floating-tools';

const day = 86_400;
const twoDigits = (value: number) => String(value).padStart(2, '0');

/** The time between two moments: 00:12:05, or 1 j 02:03:04 from a day on. */
export function biasLogDuration(start: number, end: number): string {
  const seconds = Math.max(0, Math.floor((end - start) / 1000));
  const clock = [Math.floor(seconds / 3600) % 24, Math.floor(seconds / 60) % 60, seconds % 60];
  const days = Math.floor(seconds / day);
  return `${days ? `${days} j ` : ''}${clock.map(twoDigits).join(':')}`;
}

/** A moment of a log in New York: the clock, then the date in small, which a slim log leaves out while it is `today`. */
export function chartLogTimestamp(time: number, today?: string): TemplateResult {
  const iso = new Date(time).toISOString();
  const date = alertDate(time);
  return html`<time class="log-time" datetime=${iso} title=${iso} ?data-today=${date === today}><span class="log-figure">${preciseClock(time)}</span> <small>${date}</small></time>`;
}

/** A duration that may run on; nobody wants to hear each of its seconds. */
export const logDuration = (start: number, end: number): TemplateResult =>
  html`<span class="log-figure" role="timer" aria-live="off">${biasLogDuration(start, end)}</span>`;

/** A log beside the chart. */
export interface LogPanel {
  readonly shown: boolean;
  show(open: boolean): void;
}

/** What a log beside the chart needs. */
export interface LogPanelNeeds {
  $: Lookup;
  /** What the button for its size speaks of: "le journal …". */
  name: string;
  /** It can have a window of its own. */
  detachable: boolean;
  toggled(open: boolean): void;
}

/** Connects the buttons of a log beside the chart; its id is the beginning of theirs. It starts closed. */
export function setupLogPanel(id: string, { $, name, detachable, toggled }: LogPanelNeeds): LogPanel {
  const panel = $(id)!;
  const opener = $(`${id}-toggle`)!;
  const size = $(`${id}-size`)!;

  function show(open: boolean): void {
    panel.hidden = !open;
    opener.setAttribute('aria-expanded', String(open));
    toggled(open);
  }

  if (detachable) {
    // Registered first: while the log has a window of its own, its opener only brings that to the front.
    const controls: SectionDetachOptions = {
      title: $(`${id}-title`)!.textContent!,
      button: $<HTMLButtonElement>(`${id}-detach`)!,
      feedback: $(`${id}-window-status`)!,
      openers: [opener],
    };
    makeInlineToolDetachable(panel, controls);
  }
  opener.addEventListener('click', () => show(Boolean(panel.hidden)));
  const nameSize = (action: string) => {
    size.title = action;
    size.textContent = action;
    size.setAttribute('aria-label', `${action} ${name}`);
  };
  nameSize('Agrandir');
  size.addEventListener('click', () => {
    const isWide = panel.dataset.wide !== 'true';
    panel.dataset.wide = String(isWide);
    nameSize(isWide ? 'Réduire' : 'Agrandir');
  });
  return {
    get shown() {
      return !panel.hidden;
    },
    show,
  };
}
