import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { VisualCue } from '../types';
import { missingForecastTitle } from './focus';

function write(element: HTMLElement, text: string): void {
  paintText(element, text);
  paintHidden(element, !text);
}

/** Writes under the chart what it shows: unit and title, and the explanation. Nothing of it without a focus. */
export function drawFocusTexts($: Lookup, cue: VisualCue | undefined): void {
  const { unit, title, weightLabel, summary = [] } = cue ?? {};
  const name = $('chart-audio-focus')!;
  const text = summary.join(' · ');
  write(name, [unit, title, weightLabel].filter(Boolean).join(' · '));
  paintAttribute(name, 'title', text);
  const isNotice = title === missingForecastTitle;
  write($('chart-forecast-status')!, isNotice ? text : '');
  write($('chart-argument-summary')!, isNotice ? '' : text);
}
