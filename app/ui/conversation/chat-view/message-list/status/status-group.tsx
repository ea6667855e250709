import { countOf } from '../../../../../../common/text/cut-text.ts';
import { lazyView } from '../../../../controls/lazy.tsx';
import { memo } from '../../../../controls/memo.ts';
import type { Line } from '../../../../data/lines/line.ts';
import { authorName } from '../../../../data/organisation.ts';
import { openTask } from '../../../../tasks/open-task.ts';
import { asksForOtherModel } from './asks-for-other-model.ts';
import { cutOffStepText, statusTaskId } from './status-texts.ts';
import { StatusWords } from './status-words.tsx';
import './status-group.css';
import { Fragment } from 'preact';
import { useState } from 'preact/hooks';

const OtherModelOffer = lazyView(async () => (await import('./other-model-offer.tsx')).OtherModelOffer);
const TaskOutcome = lazyView(async () => (await import('./task-outcome.tsx')).TaskOutcome);
const ScheduledRow = lazyView(async () => (await import('./scheduled-row.tsx')).ScheduledRow, PlainRow);

/** A run of status lines, folded to its last one and what still asks something. One from another PC may have come late. */
export function StatusGroup({ lines: asTheyCame }: { lines: readonly Line[] }) {
  const [open, setOpen] = useState(false);
  const lines = [...asTheyCame].sort((a, b) => a.createdAt - b.createdAt);
  const earlier = countOf(lines.length - 1, 'earlier update');
  const last = lines.at(-1);
  const asking = lines.filter(asksForOtherModel);
  return (
    <div class="status-group" data-message-id={last?.id} tabIndex={-1}>
      {lines.length > 1 && (
        <button type="button" class="touch-target" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? `Hide ${earlier}` : earlier}
        </button>
      )}
      {(open ? lines : lines.filter((line) => line === last || asking.includes(line))).map((line) => (
        <Fragment key={line.id}>
          <StatusRow line={line} />
          {asking.includes(line) && <OtherModelOffer line={line} />}
        </Fragment>
      ))}
      {last && isEndOfRoom(last) && <TaskOutcome line={last} />}
    </div>
  );
}

const StatusRow = memo(function StatusRow({ line }: { line: Line }) {
  return line.meta.status?.type === 'schedule_created' ? <ScheduledRow line={line} /> : <PlainRow line={line} />;
});

function PlainRow({ line }: { line: Line }) {
  const taskId = statusTaskId(line);
  const text = (byAgentInItsRoom(line) ? `${authorName(line.authorId)} · ` : '') + cutOffStepText(line);
  return (
    <StatusWords line={line} text={text} title="Open the task" onClick={taskId ? () => openTask(taskId) : undefined} />
  );
}

function byAgentInItsRoom({ authorKind, taskId, conversationId }: Line): boolean {
  return authorKind === 'agent' && taskId === conversationId;
}

function isEndOfRoom(line: Line): boolean {
  return line.meta.status?.type === 'task_done' && byAgentInItsRoom(line);
}
