import type { Task } from '../../../../common/records/task.ts';
import { IconButton } from '../../controls/button.tsx';
import { usePopover } from '../../controls/layers/use-popover.ts';
import { Menu } from '../../controls/menus/menu.tsx';
import { taskMenu } from './task-menu.ts';

export function MoreButton({ task }: { task: Task }) {
  const { button, popover } = usePopover();
  return (
    <>
      <IconButton icon="dots-three" size="small" label="More" {...button} />
      {popover.open && <Menu label="Task" sections={taskMenu(task)} {...popover} />}
    </>
  );
}
