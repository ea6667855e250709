import { humanId } from '../../../common/ids.ts';
import type { Task } from '../../../common/records/task.ts';
import { ifBuilt, refuseNotBuilt } from '../../not-built.ts';
import type { Services } from '../../server/services.ts';

/** Has the companion model check a result against its task's done condition. The check is not built yet. */
export class TaskVerifier {
  constructor(private readonly s: Services) {}

  start(task: Task, by: string): void {
    if (task.doneWhen && by !== humanId && ifBuilt(this.s.subconscious)) refuseNotBuilt('TaskVerifier.start');
  }

  /** No check is ever running yet. */
  forget(_taskId: string): void {}
}
