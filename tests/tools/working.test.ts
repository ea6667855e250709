import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { processAlive } from '../../machine/processes/process-alive.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { talk } from '../turns/talk.ts';

test('an agent writes a script and runs it, and the person’s Stop ends it', async () => {
  const { runtime, page, say, runs, runsAre, chatId } = await talk();
  const cwd = tempFolder();
  const script = { path: join(cwd, 'job.sh'), content: 'echo $$ > next; mv next pid; exec sleep 600' };
  await say(
    `[[tool:files.write ${JSON.stringify(script)}]] [[tool:shell.exec ${JSON.stringify({ command: 'sh job.sh; true', cwd })}]]`,
  );
  await expect.poll(() => existsSync(join(cwd, 'pid'))).toBe(true);

  await page.call('messages.stop', { conversationId: chatId });
  await runsAre('interrupted');
  await expect.poll(() => processAlive(Number(readFileSync(join(cwd, 'pid'), 'utf8')))).toBe(false);
  const [run] = await runs();
  const calls = (await page.call('runs.items', { runId: run!.id })).filter(({ kind }) => kind === 'tool_call');
  expect(calls).toMatchObject([{ name: 'files.write' }, { name: 'shell.exec', effectStatus: 'unknown' }]);
  expect(runtime.problems()).toEqual([]);
});
