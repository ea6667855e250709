import { fullTime, runTimeLabel } from '../../../../controls/time-texts.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { chatPanel } from '../../../../foundation/page-signals.ts';
import { statusText } from './status-texts.ts';
import { StatusWords } from './status-words.tsx';

/** What was scheduled in the chat, with its next time. */
export function ScheduledRow({ line }: { line: Line }) {
  const nextAt = nextRunOf(line);
  const title = nextAt === undefined ? undefined : fullTime(nextAt);
  return <StatusWords line={line} text={scheduledLineText(line)} title={title} onClick={openScheduledSection} />;
}

function nextRunOf({ meta }: Line): number | undefined {
  const nextAt = meta.status?.details?.nextAt;
  return typeof nextAt === 'number' && Number.isFinite(nextAt) ? nextAt : undefined;
}

/** It stands under the day on which it was written, so its time is said as seen from then. */
function scheduledLineText(line: Line): string {
  const nextAt = nextRunOf(line);
  if (nextAt === undefined) return statusText(line);
  const rest = statusText(line)
    .replace(/^\s*Scheduled\s*[:·]/, '')
    .trim();
  return ['Scheduled', runTimeLabel(nextAt, line.createdAt), rest].filter(Boolean).join(' · ');
}

/** Looks a second time, when the details have come and have their height. */
function openScheduledSection(): void {
  chatPanel.value = 'details';
  const show = () => document.querySelector('section[aria-label="Scheduled"]')?.scrollIntoView();
  requestAnimationFrame(show);
  setTimeout(show, 250);
}
