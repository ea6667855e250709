import type { TimeSpan } from '../../../../common/media/media-time.ts';
import { playTime } from '../../../../common/media/media-time.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import type { SoundEvent } from '../engine/engine-process.ts';

interface SoundLabel {
  label: string;
  peak: number;
  coveredMs: number;
  spans: TimeSpan[];
}

export interface SoundReport extends TimeSpan {
  labels: SoundLabel[];
  /** The time limit ended the tagging early. */
  partial: boolean;
}

export interface SoundCell extends TimeSpan {
  events: SoundEvent[];
}

const maxLabels = 12;
const shownSpans = 6;

/** The strongest labels, in the order in which they are first heard. Cells at most `gapMs` apart make one span. */
export function mergeSoundLabels(cells: SoundCell[], gapMs: number): SoundLabel[] {
  const labels = new Map<string, SoundLabel>();
  for (const { startMs, endMs, events } of cells) {
    for (const { name, prob } of likelyEvents(events)) {
      const label = labels.get(name) ?? { label: name, peak: 0, coveredMs: 0, spans: [] };
      labels.set(name, label);
      label.peak = Math.max(label.peak, Math.round(prob * 100) / 100);
      label.coveredMs += endMs - startMs;
      const last = label.spans.at(-1);
      if (last && startMs - last.endMs <= gapMs) last.endMs = Math.max(last.endMs, endMs);
      else label.spans.push({ startMs, endMs });
    }
  }
  const firstHeard = ({ spans }: SoundLabel) => spans[0]?.startMs ?? 0;
  return [...labels.values()]
    .sort((a, b) => b.coveredMs * b.peak - a.coveredMs * a.peak)
    .slice(0, maxLabels)
    .sort((a, b) => firstHeard(a) - firstHeard(b) || b.peak - a.peak);
}

function likelyEvents(events: SoundEvent[]): SoundEvent[] {
  return events
    .filter(({ name, prob }) => typeof name === 'string' && Number.isFinite(prob))
    .sort((a, b) => b.prob - a.prob)
    .filter(({ name, prob }, rank) => name.trim() && prob >= (rank === 0 ? 0.2 : 0.3))
    .map(({ name, prob }) => ({ name: name.trim(), prob }));
}

export function soundLabelLines(labels: SoundLabel[]): string[] {
  return labels.map(({ label, peak, spans }) => {
    const more = spans.length > shownSpans ? ` +${spans.length - shownSpans} more` : '';
    return `${label} ${spans.slice(0, shownSpans).map(soundSpanText).join(', ')}${more} (${peak.toFixed(2)})`;
  });
}

/** What tools add to their answers. */
export function soundFields(report: SoundReport): { sounds: string[]; soundsSpan: string; soundsNote: string } {
  const soundsSpan = soundSpanText(report);
  const cutShort = report.partial ? ` Only ${soundsSpan} was tagged (time limit).` : '';
  return {
    sounds: report.labels.length > 0 ? soundLabelLines(report.labels) : ['No sound recognised clearly.'],
    soundsSpan,
    soundsNote: `Recognised on this PC (label, when, confidence 0–1); a tag, not a description – it can be wrong.${cutShort}`,
  };
}

function soundSpanText({ startMs, endMs }: TimeSpan): string {
  return endMs - startMs < 2 * secondMs ? playTime(startMs) : `${playTime(startMs)}–${playTime(endMs)}`;
}
