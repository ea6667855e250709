import { newId } from '../../../../../common/ids.ts';
import { holderOf } from '../../../../../common/tasks/task-state.ts';
import { firstLine } from '../../../../../common/text/cut-text.ts';
import { listText } from '../../../../../common/text/present-texts.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { press } from '../../../conversation/outbox/press.ts';
import { putTasks } from '../../../data/tasks/task-store.ts';
import { finishInField } from '../../../voice/dictation/spoken-field.ts';
import { isPersonTask } from '../../task-rules.ts';
import { taskWho } from '../../task-texts.ts';
import { standingChoice, timesToChoose } from '../../time-choice.ts';
import { clearLine, comesOnce, comesOnceText, mayGive, type TaskLine } from './task-line.ts';

/** The lines that did not become tasks stay in the field. */
export async function addTypedTasks(line: TaskLine, slotAt?: number): Promise<void> {
  if (!mayGive(line) || !(await finishInField(line.speech)) || !mayGive(line)) return;
  const text = line.text.value;
  const { picked, dropped } = standingChoice(line.choice.value, timesToChoose(text, {}).phrases);
  const files = line.files.value;
  const attachments = files.length > 0 ? files.map(({ fileId, name }) => ({ fileId, name })) : undefined;
  const params = {
    text,
    attachments,
    slotAt,
    picked,
    dropped: dropped?.slice(-20),
    to: line.mine.value ? ('me' as const) : undefined,
    pasted: line.pasted.value || undefined,
    clientId: newId('up'),
  };
  // The next line is often typed, and gets its files, while this one is on its way.
  const typedSince = () => {
    const now = line.text.peek();
    return (now.startsWith(text) ? now.slice(text.length) : now).trimStart();
  };
  const clear = (rest: string) => {
    const added = line.files.peek().filter((file) => !files.includes(file));
    clearLine(line, rest, added);
  };
  const isOnce = comesOnce(line);
  line.giving.value = true;
  await runOrNotify(async () => {
    const title = firstLine(text.trim()) || attachments?.[0]?.name || 'Task';
    const made = await press({ method: 'tasks.addLine', params }, { title });
    if (!made) return clear(typedSince());
    const { tasks, failed, why } = made;
    putTasks(tasks);
    clear([...failed, typedSince()].filter(Boolean).join('\n'));
    const what = tasks.length === 1 ? 'Task' : `${tasks.length} tasks`;
    const who = listText([...new Set(tasks.map((task) => taskWho(holderOf(task))))]);
    if (!tasks.every(isPersonTask)) showToast({ title: `${what} → ${who}` }, 3000);
    else if (isOnce) showToast({ title: comesOnceText });
    if (failed.length > 0) showToast({ title: 'Could not add it', body: why, tone: 'error' });
  }, 'Could not add it');
  line.giving.value = false;
}
