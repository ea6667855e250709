import { humanId } from '../../common/ids.ts';
import type { NewTask } from '../../runtime/tasks/work/changes/create-task.ts';
import { testCompany } from './test-company.ts';
import type { StandIns } from './test-services.ts';

/** The test company, with short ways to make work and to see what followed from it. */
export async function testWork(standIns: StandIns = {}) {
  const company = await testCompany(standIns);
  const { services } = company;
  const notices = company.heard('notify');
  return {
    ...company,
    tasks: services.tasks,
    /** The id of a new task of the owner's making; without an owner it is their own to-do. */
    add: (title: string, assigneeId?: string, more: Partial<NewTask> = {}) =>
      services.tasks.create({ title, createdBy: humanId, assigneeId, ...more }).id,
    done: (id: string, by: string, summary = 'Finished') => services.tasks.finish(id, { status: 'done', summary }, by),
    drop: (id: string, by: string, summary = 'Not needed') =>
      services.tasks.finish(id, { status: 'dropped', summary }, by),
    /** The texts in a task's room. */
    lines: (roomId: string) => services.chats.messages(roomId).map(({ body }) => body),
    /** The owner's notices since the last call. */
    takeNotices: () => notices.splice(0),
  };
}

/** What a refused call threw, as it would go over the wire. */
export async function refusalOf(call: () => unknown): Promise<unknown> {
  try {
    await call();
  } catch (error) {
    return { ...(error as Error), message: (error as Error).message };
  }
  throw new Error('The call was not refused.');
}
