import { Chip } from '../../controls/chip.tsx';
import { useContextMenu } from '../../controls/menus/use-context-menu.ts';
import { taskRecords } from '../../data/tasks/task-store.ts';
import { taskMenu } from '../actions/task-menu.ts';
import { otherOnly, questLines } from '../board/task-board.ts';
import { openTask } from '../open-task.ts';
import { QuestDot } from '../quest-dot.tsx';
import { SomeRows } from '../some-rows.tsx';

export function QuestChips() {
  const ids = questLines('withYou');
  const hasOther = questLines('other').length > 0 || otherOnly.value;
  if (ids.length === 0 && !hasOther) return null;
  return (
    <div class="line wrap quest-chips">
      <SomeRows ids={ids} Row={QuestChip} />
      {hasOther && (
        <Chip aria-pressed={otherOnly.value} onClick={() => (otherOnly.value = !otherOnly.value)}>
          Other
        </Chip>
      )}
    </div>
  );
}

function QuestChip({ id }: { id: string }) {
  const quest = taskRecords.get(id);
  return (
    <Chip onClick={() => openTask(id)} {...useContextMenu(() => (quest ? taskMenu(quest) : []))}>
      <QuestDot questId={id} /> {quest?.title}
    </Chip>
  );
}
