import type { Task } from '../../../../common/records/task.ts';
import { isOpenTask } from '../../../../common/tasks/task-state.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { Button } from '../../controls/button.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { pageNow } from '../../foundation/minute-clock.ts';
import { closeTask } from '../actions/change-task.ts';
import { giveTargets } from '../actions/give-targets.ts';
import { MoreButton } from '../actions/more-button.tsx';
import { hasDoneAction } from '../actions/todo-rules.ts';
import { checklistProgress } from '../task-progress.ts';
import { ageText, stuckText } from '../task-texts.ts';

// What a task's details and those of its parts both show.

export function FactsActions({ task }: { task: Task }) {
  const { button, popover } = usePopover();
  const targets = giveTargets(task);
  return (
    <div class="line wrap">
      {hasDoneAction(task) && (
        <Button icon="check" onClick={() => closeTask(task, 'done')}>
          Done
        </Button>
      )}
      {targets.length > 0 && <Button {...button}>Give to…</Button>}
      <MoreButton task={task} />
      <Menu label="Give to…" sections={targets} {...popover} />
    </div>
  );
}

export function TaskAge({ task }: { task: Task }) {
  if (!isOpenTask(task)) return null;
  const stuck = stuckText(task, pageNow());
  return (
    <small>
      Open for {ageText(task.createdAt, pageNow())}
      {stuck && (
        <>
          {' '}
          · <span class="toned tone-error">{stuck}</span>
        </>
      )}
    </small>
  );
}

export function DoneWhen({ task: { doneWhen } }: { task: Task }) {
  return doneWhen ? (
    <p>
      <b>Done when:</b> {doneWhen}
    </p>
  ) : null;
}

export function PlanSummary({ task }: { task: Task }) {
  const progress = checklistProgress(task);
  if (!progress) return null;
  const { text, next } = progress;
  return (
    <small class="ellipsis" title={next && `Next step: ${next}`}>
      {presentTexts([text, next]).join(' · ')}
    </small>
  );
}
