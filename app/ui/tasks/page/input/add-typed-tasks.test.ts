import { expect, test, vi } from 'vitest';
import { rpc } from '../../../foundation/link/rpc.ts';
import { addTypedTasks } from './add-typed-tasks.ts';
import { taskLines } from './task-line.ts';

const fileNamed = (name: string) => ({ fileId: name, name, mime: 'text/plain', size: 1 });

test('what is typed and added while a line is on its way stays for the next one', async () => {
  const line = taskLines.main;
  const [sent, next] = [fileNamed('sent'), fileNamed('next')];
  vi.spyOn(rpc, 'isOpen', 'get').mockReturnValue(true);
  vi.spyOn(rpc, 'call').mockImplementation((async () => {
    line.text.value += ' Then this';
    line.files.value = [...line.files.value, next];
    return { tasks: [], failed: [] };
  }) as never);
  line.text.value = 'Read this';
  line.files.value = [sent];
  await addTypedTasks(line);
  expect([line.text.value, line.files.value]).toEqual(['Then this', [next]]);
  vi.restoreAllMocks();
});
